#include "fs/common/guid.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

TEST(Guid, DiffersWithinOneMicrosecond) {
  ManualClock clock(1'700'000'000'250);
  GUID a, b;
  GenerateGuid(&a);
  GenerateGuid(&b);
  EXPECT_NE(a.id64[0], b.id64[0]);
  EXPECT_EQ(a.id64[1], 1'700'000'000ul << 24 | 250'000);
  EXPECT_FALSE(GUIDEquals(a, b));
  EXPECT_TRUE(GUIDEquals(a, a));
}

TEST(Guid, TextHasTheBytesInTheirOrder) {
  ManualClock clock(0x0102030405 * 1000);
  char text[40];
  GenerateGuidAsString(text);
  EXPECT_THAT(text, testing::MatchesRegex("[0-9A-F]{8}-[0-9A-F]{4}-[0-9A-F]{4}-0000-000504030201"));
}

TEST(Guid, HashesIntoABucket) {
  GUID guid;
  guid.id64[0] = 0x1000;
  guid.id64[1] = 0x1001;
  EXPECT_EQ(GUIDHashFunc(guid), 1u);
}

}  // namespace
}  // namespace vorl::fs
