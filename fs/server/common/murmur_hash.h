#pragma once

#include <cstdint>

namespace vorl::fs {

// MurmurHash2 with 64 bits. Ids, the placement of rows, and the bloom filters
// that servers keep depend on its results, so these must never change.
uint64_t MurmurHash64A(const void* key, int32_t length, uint32_t seed);

}  // namespace vorl::fs
