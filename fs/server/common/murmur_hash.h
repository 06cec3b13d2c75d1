#pragma once

#include <cstdint>

namespace vorl::fs {

// MurmurHash2 with 64 bits. Ids, row placement and bloom filters that servers
// keep are made of it: its results never change.
uint64_t MurmurHash64A(const void* key, int32_t length, uint32_t seed);

}  // namespace vorl::fs
