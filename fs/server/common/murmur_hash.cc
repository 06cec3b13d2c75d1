/*
 * Hashes the key in blocks of 8 bytes, then the 1 to 7 bytes left over, and mixes the result once
 * more at the end.
 */
#include "fs/server/common/murmur_hash.h"

#include <cstring>

namespace vorl::fs {

uint64_t MurmurHash64A(const void* key, int32_t length, uint32_t seed) {
  constexpr uint64_t Multiplier = 0xC6A4A7935BD1E995;
  constexpr int Shift = 47;

  uint64_t hash = seed ^ (length * Multiplier);
  const auto* p = static_cast<const uint8_t*>(key);
  for (; length >= 8; p += 8, length -= 8) {
    uint64_t block;
    memcpy(&block, p, 8);
    block *= Multiplier;
    block ^= block >> Shift;
    block *= Multiplier;
    hash ^= block;
    hash *= Multiplier;
  }
  if (length > 0) {
    // Zeros fill the missing bytes: on a little-endian machine, "row" gives 0x776F72.
    uint64_t tail = 0;
    memcpy(&tail, p, length);
    hash ^= tail;
    hash *= Multiplier;
  }
  hash ^= hash >> Shift;
  hash *= Multiplier;
  hash ^= hash >> Shift;
  return hash;
}

}  // namespace vorl::fs
