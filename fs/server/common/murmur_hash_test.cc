#include "fs/server/common/murmur_hash.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

TEST(MurmurHash64A, KeepsItsResults) {
  struct Case {
    const char* what;
    const char* key;
    int length;
    uint32_t seed;
    uint64_t hash;
  };
  const Case kCases[] = {
      {"nothing", "", 0, 0, 0},
      {"a tail alone", "\xff\xfe\xfd", 3, 0x7fffffff, 0xabb15423d134c1dc},
      {"a tail of seven", "abcdefg", 7, 0, 0x241aa52b0a62005d},
      {"one block", "abcdefgh", 8, 0x7fffffff, 0x2e21cbcbe972cd98},
      {"blocks and a tail", "/user/x/stream:topic", 20, 0x7fffffff, 0x81af11b40b25112d},
      {"a seed above 2^31", "row", 3, 0xdeadf00d, 0xce35f555494b4618},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(MurmurHash64A(c.key, c.length, c.seed), c.hash) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
