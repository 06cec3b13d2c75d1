#include "fs/common/guid.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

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

TEST(MacAddress, IsThatOfAnInterface) {
  uint8_t address[6] = {1, 2, 3};
  const int rc = GetMACAddress(address, sizeof(address));
  char text[18];
  sprintf(text, "%02x:%02x:%02x:%02x:%02x:%02x", address[0], address[1], address[2], address[3],
          address[4], address[5]);
  std::set<std::string> known;
  for (const auto& interface : std::filesystem::directory_iterator("/sys/class/net")) {
    std::string line;
    std::getline(std::ifstream(interface.path() / "address"), line);
    if (line != "00:00:00:00:00:00") known.insert(line);  // the loopback's
  }
  if (rc == 0) {
    EXPECT_THAT(known, testing::Contains(text));
  } else {
    EXPECT_STREQ(text, "01:02:03:00:00:00");
  }
}

TEST(Guid, HashesIntoABucket) {
  GUID guid;
  guid.id64[0] = 0x1000;
  guid.id64[1] = 0x1001;
  EXPECT_EQ(GUIDHashFunc(guid), 1u);
}

}  // namespace
}  // namespace vorl::fs
