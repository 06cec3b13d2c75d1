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
  uint8_t shift;  // shift an address right by this to compare it with the prefix
};

// Reads "10.1/16,192.168.1.0/24". Stops after `max` subnets, or at the first that makes no sense.
std::vector<Subnet> ExtractSubnets(const char* text, size_t max);
// An empty list admits every address.
bool IpInGivenSubnets(uint32_t ip, const std::vector<Subnet>& subnets);

// The external ports of each instance's servers.
struct ExternalPorts {
  static constexpr size_t MaxInstances = 32;
  static constexpr size_t MaxPorts = 4;
  std::vector<std::vector<uint16_t>> instances;
};

// Reads "10.0.0.1,10.0.0.2;5660,5661:5670": addresses, then the ports, with a colon between
// instances. False if there is a fault in the text; what came before the fault is used.
bool ExtractExternalIPs(const char* text, std::vector<uint32_t>* ips, ExternalPorts* ports);

struct HostAddresses {
  static constexpr size_t MaxIps = 16;

  std::vector<uint32_t> local;  // without loopback
  std::vector<uint32_t> loopback;
  std::vector<uint32_t> external;  // where others see this host, from VORL_EXTERNAL
  uint16_t externalPort = 0;       // 0 if none is given

  // What else VORL_SUBNETS and VORL_EXTERNAL say.
  std::vector<Subnet> subnets;
  std::optional<ExternalPorts> externalPorts;  // none unless the variable is set

  // The addresses that the host had when Learn() first succeeded. Calls Learn() if need be; as long
  // as that fails, the answer has no addresses.
  static const HostAddresses& Get();
  // Finds out the host's addresses, unless this has been done. 0, or an error code if memory or
  // descriptors are short; then it may be called again.
  static int Learn();

  bool IsLocalIP(uint32_t ip) const;

  // Writes all this to the log when a process starts that was asked to listen on `port`.
  void Trace(uint16_t port) const;
};

}  // namespace vorl::fs
