#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vorl::fs {

// A network interface through which other hosts reach this one.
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

// Selects the interfaces through which other hosts can reach this one. If the environment variable
// NFS_LOOPBACK_HONOUR_SUBNETS is "true", only those count that are in the subnets of VORL_SUBNETS.
std::vector<NetworkDevice> SelectDevices(const std::vector<NetworkLink>& links);

}  // namespace vorl::fs
