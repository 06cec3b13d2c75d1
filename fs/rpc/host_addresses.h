#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Which addresses this host has, and which of them count. All are IPv4, in host
// byte order.
namespace vorl::fs {

// " 10.0.0.1 10.0.0.2", for log lines.
std::string IpsAsText(const std::vector<uint32_t>& ips);

struct Subnet {
  uint32_t prefix;
  uint8_t shift;  // of an address, to compare it with the prefix
};

// Reads "10.1/16,192.168.1.0/24", at most `max` of them, up to the first that
// makes no sense.
std::vector<Subnet> ExtractSubnets(const char* text, size_t max);
// An empty list admits every address.
bool IpInGivenSubnets(uint32_t ip, const std::vector<Subnet>& subnets);

// The external ports of each instance's servers.
struct ExternalPorts {
  static constexpr size_t MaxInstances = 32;
  static constexpr size_t MaxPorts = 4;
  std::vector<std::vector<uint16_t>> instances;
};

// Reads "10.0.0.1,10.0.0.2;5660,5661:5670": addresses, then the ports, with a
// colon between instances. False for a fault; what came before it counts.
bool ExtractExternalIPs(const char* text, std::vector<uint32_t>* ips, ExternalPorts* ports);

struct HostAddresses {
  static constexpr size_t MaxIps = 16;

  std::vector<uint32_t> local;  // without loopback
  std::vector<uint32_t> loopback;
  std::vector<uint32_t> external;  // where others see this host, from VORL_EXTERNAL
  uint16_t externalPort = 0;       // 0 if none is given

  // What VORL_SUBNETS and VORL_EXTERNAL say beside.
  std::vector<Subnet> subnets;
  std::optional<ExternalPorts> externalPorts;  // none unless the variable is set

  // As they were when first asked for, or none for as long as Learn fails.
  static const HostAddresses& Get();
  // 0, or why they can't be had at this moment.
  static int Learn();

  bool IsLocalIP(uint32_t ip) const;

  // Tells all this, for a process that was asked to listen on `port`.
  void Trace(uint16_t port) const;
};

}  // namespace vorl::fs
