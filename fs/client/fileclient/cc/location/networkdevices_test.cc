#include "fs/client/fileclient/cc/location/networkdevices.h"

#include <gmock/gmock.h>
#include <net/if.h>
#include <netinet/in.h>
#include <stdlib.h>

#include <algorithm>

namespace vorl::fs {
namespace {

TEST(NetworkDevices, AreWhatOthersReachThisHostThrough) {
  const struct {
    const char* what;
    unsigned flags;
    bool hasCarrier;
    const char* macAddress;
    uint32_t ip;
    const char* subnets;
    const char* honour;
    bool isDevice;
  } kCases[] = {
      {"a device", IFF_UP, true, "02:00", 0x0a010203, nullptr, nullptr, true},
      {"without an address", IFF_UP, true, "02:00", 0, nullptr, nullptr, true},
      {"no cable", IFF_UP, false, "02:00", 0x0a010203, nullptr, nullptr, false},
      {"loopback", IFF_LOOPBACK, true, "02:00", 0x7f000001, nullptr, nullptr, false},
      {"part of a bond", IFF_SLAVE, true, "02:00", 0x0a010203, nullptr, nullptr, false},
      {"no hardware", IFF_UP, true, "", 0x0a010203, nullptr, nullptr, false},
      {"within the subnet", IFF_UP, true, "02:00", 0x0a010203, "10.1/16", "true", true},
      {"in another subnet", IFF_UP, true, "02:00", 0x0a020203, "10.1/16", "true", false},
      {"in no subnet", IFF_UP, true, "02:00", 0, "10.1/16", "true", false},
      {"subnets don't count", IFF_UP, true, "02:00", 0x0a020203, "10.1/16", "false", true},
      {"nor do they by default", IFF_UP, true, "02:00", 0x0a020203, "10.1/16", nullptr, true},
      {"nor with a typing error", IFF_UP, true, "02:00", 0x0a020203, "10.1/16", "True", true},
  };
  for (const auto& c : kCases) {
    for (const auto& [name, value] : {std::pair("VORL_SUBNETS", c.subnets),
                                      std::pair("NFS_LOOPBACK_HONOUR_SUBNETS", c.honour)}) {
      value ? setenv(name, value, 1) : unsetenv(name);
    }
    NetworkLink link;
    link.flags = c.flags;
    link.hasCarrier = c.hasCarrier;
    link.macAddress = c.macAddress;
    link.ip = c.ip;
    EXPECT_EQ(c.isDevice ? 1 : 0, SelectDevices({link}).size()) << c.what;
  }
}

TEST(NetworkDevices, AreRead) {
  const std::vector<NetworkLink> links = ReadNetworkLinks();
  const auto loopback = std::find_if(links.begin(), links.end(),
                                     [](const NetworkLink& link) { return link.name == "lo"; });
  ASSERT_NE(links.end(), loopback);
  EXPECT_TRUE(loopback->flags & IFF_LOOPBACK);
  EXPECT_EQ(INADDR_LOOPBACK, loopback->ip);
  EXPECT_EQ(0xff000000, loopback->netmask);
  EXPECT_TRUE(loopback->hasCarrier);
  EXPECT_EQ("00:00:00:00:00:00", loopback->macAddress);
}

}  // namespace
}  // namespace vorl::fs
