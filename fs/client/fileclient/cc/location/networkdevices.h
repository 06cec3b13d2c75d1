#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vorl::fs {

// What others reach this host through.
struct NetworkDevice {
  std::string name;
  std::string macAddress;  // as text
  uint32_t ip = 0;         // its first IPv4 address, in host byte order; 0: none
  uint32_t netmask = 0;

  bool operator==(const NetworkDevice&) const = default;
};

// Any network interface, as the system describes it.
struct NetworkLink : NetworkDevice {
  unsigned flags = 0;  // IFF_LOOPBACK and others
  bool hasCarrier = false;
};

std::vector<NetworkLink> ReadNetworkLinks();

// Only those in the subnets that VORL_SUBNETS names, if NFS_LOOPBACK_HONOUR_SUBNETS
// says that these count.
std::vector<NetworkDevice> SelectDevices(const std::vector<NetworkLink>& links);

}  // namespace vorl::fs
