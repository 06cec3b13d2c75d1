#include "fs/common/host/host_lookup.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

TEST(GetIpv4AddrByName, WritesWhatFits) {
  uint32_t addresses[2] = {};
  struct Case {
    const char* what;
    const char* host;
    uint32_t* buffer;
    size_t bytes;
    int result, count;
  };
  const Case kCases[] = {
      {"an address", "127.0.0.1", addresses, 4, 0, 1},
      {"no host", nullptr, addresses, 4, 0, -7},
      {"no buffer", "127.0.0.1", nullptr, 4, 0, -7},
      {"no length", "127.0.0.1", addresses, 0, 0, -7},
      {"no room", "127.0.0.1", addresses, 3, 0, 0},
      {"not a host", "no host", addresses, 4, -1, 0},
      {"no IPv4 address", "::1", addresses, 4, -1, 0},
  };
  for (const Case& c : kCases) {
    int count = -7;
    EXPECT_EQ(GetIpv4AddrByName(c.host, c.buffer, c.bytes, &count), c.result) << c.what;
    EXPECT_EQ(count, c.count) << c.what;
  }
  EXPECT_EQ(addresses[0], htonl(INADDR_LOOPBACK));
  EXPECT_EQ(addresses[1], 0u);
}

}  // namespace
}  // namespace vorl::fs
