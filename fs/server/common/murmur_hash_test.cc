#include "fs/server/common/murmur_hash.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

// The published test of this function. It hashes texts of 0 to 255 bytes, each
// with another seed, and then hashes the results.
TEST(MurmurHash64A, IsThePublishedOne) {
  uint8_t key[256];
  uint64_t hashes[256];
  for (int i = 0; i < 256; ++i) {
    key[i] = i;
    hashes[i] = MurmurHash64A(key, i, 256 - i);
  }
  EXPECT_EQ(static_cast<uint32_t>(MurmurHash64A(hashes, sizeof(hashes), 0)), 0x1F0D3804u);
  EXPECT_EQ(MurmurHash64A("row", 3, 0xDEADF00D), 0xCE35F555494B4618u);
}

}  // namespace
}  // namespace vorl::fs
