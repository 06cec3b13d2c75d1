#include "fs/rpc/host_addresses.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cerrno>

namespace vorl::fs {
namespace {

using testing::ElementsAre;

constexpr uint32_t Ip(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  return a << 24 | b << 16 | c << 8 | d;
}

// This has to be the first test, for a process learns the addresses only once.
TEST(HostAddresses, AreAskedForAgainAfterAShortage) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at objects";
#endif
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none = {0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_EQ(HostAddresses::Learn(), EMFILE);
  EXPECT_FALSE(HostAddresses::Get().IsLocalIP(Ip(127, 0, 0, 1)));
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_TRUE(HostAddresses::Get().IsLocalIP(Ip(127, 0, 0, 1)));
}

TEST(HostAddresses, Subnets) {
  const struct {
    const char* text;
    uint32_t ip;
    bool admitted;
  } kCases[] = {
      {"", Ip(10, 11, 0, 1), true},
      {"10.10.0.0/16,192.168.1.0/24", Ip(10, 10, 3, 4), true},
      {"10.10.0.0/16,192.168.1.0/24", Ip(192, 168, 1, 9), true},
      {"10.10.0.0/16,192.168.1.0/24", Ip(10, 11, 0, 1), false},
      {"10.1/16", Ip(10, 1, 2, 3), true},
      {"10.1/16", Ip(10, 2, 2, 3), false},
      {"1.2.3.4/32", Ip(1, 2, 3, 4), true},
      {"1.2.3.4/32", Ip(1, 2, 3, 5), false},
      {"10.0.0.0/8,0.0.0.0/0", Ip(99, 1, 1, 1), true},
      {",,10.0.0.0/8,", Ip(11, 1, 1, 1), false},
      {"10.0.0.0/8,nonsense,11.0.0.0/8", Ip(11, 1, 1, 1), false},
      {"10.0.0.0/8,11.0.0.0/33,11.0.0.0/8", Ip(11, 1, 1, 1), false},
      {"1/8,2/8,3/8,4/8,5/8", Ip(5, 1, 1, 1), false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(IpInGivenSubnets(c.ip, ExtractSubnets(c.text, 4)), c.admitted) << c.text;
  }
}

TEST(HostAddresses, External) {
  const struct {
    const char* text;
    bool good;
    size_t ips;
    std::vector<std::vector<uint16_t>> ports;
  } kCases[] = {
      {"1.2.3.4", true, 1, {}},
      {"10.0.0.1,10.0.0.2;5660,5661:5670", true, 2, {{5660, 5661}, {5670}}},
      {" 1.2.3.4 ; ", true, 1, {}},
      {"1.2.3.4;5660; ", true, 1, {{5660}}},
      {"", false, 0, {}},
      {"1.2.3.4,,5.6.7.8", false, 1, {}},
      {"1.2.3.4,999.1.1.1", false, 1, {}},
      {"1.2.3.4,host", false, 1, {}},
      {"1.2.3.4;70000", false, 1, {}},
      {"1.2.3.4;5660;x", false, 1, {{5660}}},
      {"1.2.3.4;1,2,3,4,5", false, 1, {{1, 2, 3, 4}}},
  };
  for (const auto& c : kCases) {
    std::vector<uint32_t> ips;
    ExternalPorts ports;
    EXPECT_EQ(ExtractExternalIPs(c.text, &ips, &ports), c.good) << c.text;
    EXPECT_EQ(ips.size(), c.ips) << c.text;
    EXPECT_EQ(ports.instances, c.ports) << c.text;
  }

  std::string manyInstances = "1.2.3.4;1";
  for (int i = 0; i < 40; ++i) manyInstances += ":1";
  std::vector<uint32_t> ips;
  ExternalPorts ports;
  EXPECT_FALSE(ExtractExternalIPs(manyInstances.c_str(), &ips, &ports));
  EXPECT_EQ(ports.instances.size(), ExternalPorts::MaxInstances);
}

}  // namespace
}  // namespace vorl::fs
