#include "fs/server/common/xor_crc.h"

#include <bit>
#include <cstring>

namespace vorl::fs {
namespace {

static_assert(std::endian::native == std::endian::little);

using Vector = uint32_t __attribute__((vector_size(16)));

Vector Load(const uint8_t* p, size_t length = sizeof(Vector)) {
  Vector v = {};
  memcpy(&v, p, length);
  return v;
}

}  // namespace

uint32_t XorCrc32::ComputeAt(const void* data, uint64_t position, size_t length) {
  const auto* p = static_cast<const uint8_t*>(data);
  // Four sums, so that none waits for the one before.
  Vector a = {}, b = {}, c = {}, d = {};
  constexpr size_t Step = sizeof(Vector);
  for (; length >= 4 * Step; p += 4 * Step, length -= 4 * Step) {
    a ^= Load(p);
    b ^= Load(p + Step);
    c ^= Load(p + 2 * Step);
    d ^= Load(p + 3 * Step);
  }
  for (; length >= Step; p += Step, length -= Step) a ^= Load(p);
  if (length > 0) b ^= Load(p, length);
  a ^= b ^ c ^ d;

  // So far the words were cut at the first byte; turn them to the stream's.
  return std::rotl(a[0] ^ a[1] ^ a[2] ^ a[3], static_cast<int>(position % 4) * 8);
}

}  // namespace vorl::fs
