#include "fs/server/common/xor_crc.h"

#include <bit>
#include <cstring>

namespace vorl::fs {
namespace {

static_assert(std::endian::native == std::endian::little);

using Vector = uint32_t __attribute__((vector_size(16)));
constexpr size_t Step = sizeof(Vector);

Vector Load(const uint8_t* p, size_t length) {
  Vector v = {};
  memcpy(&v, p, length);
  return v;
}

template <bool Copies>
uint32_t Sum(const uint8_t* p, uint8_t* to, uint64_t position, size_t length) {
  const auto take = [&](size_t at, size_t size = Step) {
    Vector v = Load(p + at, size);
    if constexpr (Copies) {
      // Without this, the compiler may read the memory twice, for the sum and for the copy. Another
      // thread may change it in between.
      asm("" : "+x"(v));
      memcpy(to + at, &v, size);
    }
    return v;
  };
  // This makes four sums, so that the processor can compute them at the same
  // time.
  Vector a = {}, b = {}, c = {}, d = {};
  size_t at = 0;
  for (; length - at >= 4 * Step; at += 4 * Step) {
    a ^= take(at);
    b ^= take(at + Step);
    c ^= take(at + 2 * Step);
    d ^= take(at + 3 * Step);
  }
  for (; length - at >= Step; at += Step) a ^= take(at);
  if (length > at) b ^= take(at, length - at);
  a ^= b ^ c ^ d;

  // So far the words have begun at `p`. Turning the sum gives the one for words
  // that begin at multiples of 4 in the stream.
  return std::rotl(a[0] ^ a[1] ^ a[2] ^ a[3], static_cast<int>(position % 4) * 8);
}

}  // namespace

uint32_t XorCrc32::ComputeAt(const void* data, uint64_t position, size_t length) {
  return Sum<false>(static_cast<const uint8_t*>(data), nullptr, position, length);
}

uint32_t XorCrc32::CopyAt(void* to, const void* data, uint64_t position, size_t length) {
  return Sum<true>(static_cast<const uint8_t*>(data), static_cast<uint8_t*>(to), position, length);
}

}  // namespace vorl::fs
