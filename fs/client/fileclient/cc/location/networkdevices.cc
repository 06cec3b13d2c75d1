#include "fs/client/fileclient/cc/location/networkdevices.h"

#include <errno.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <stdlib.h>

#include <algorithm>
#include <string_view>

#include "fs/common/errors.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/host_addresses.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationNetworkdevices;

uint32_t Ipv4(const sockaddr* address) {
  return address ? ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr) : 0;
}

std::string FirstLine(const std::string& link, const char* file) {
  std::string text;
  ReadTextFile("/sys/class/net/" + link + '/' + file, &text);
  return text.substr(0, text.find('\n'));
}

// Answers an empty list if all subnets are wanted.
std::vector<Subnet> WantedSubnets() {
  constexpr size_t MaxSubnets = 4;
  const char* const subnets = getenv("VORL_SUBNETS");
  const char* const honour = getenv("NFS_LOOPBACK_HONOUR_SUBNETS");
  if (!subnets || !honour || std::string_view(honour) == "false") return {};
  if (std::string_view(honour) == "true") return ExtractSubnets(subnets, MaxSubnets);
  GTRACE(Cidcache, ERROR, "Invalid value specified for NFS_LOOPBACK_HONOUR_SUBNETS: %s", honour);
  return {};
}

}  // namespace

std::vector<NetworkLink> ReadNetworkLinks() {
  std::vector<NetworkLink> links;
  ifaddrs* entries = nullptr;
  if (getifaddrs(&entries) != 0) {
    GTRACE(Cidcache, ERROR, "getifaddrs failed: %s", STRERROR(errno));
    return links;
  }
  // An interface has an entry of its own, and one for each of its addresses.
  for (const ifaddrs* entry = entries; entry; entry = entry->ifa_next) {
    const std::string_view name = entry->ifa_name;
    if (name.find(':') != name.npos) continue;  // an alias of another interface
    auto link = std::find_if(links.begin(), links.end(),
                             [name](const NetworkLink& known) { return known.name == name; });
    if (link == links.end()) {
      link = links.emplace(link);
      link->name = name;
      link->flags = entry->ifa_flags;
    }
    if (link->ip == 0 && entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET) {
      link->ip = Ipv4(entry->ifa_addr);
      link->netmask = Ipv4(entry->ifa_netmask);
    }
  }
  freeifaddrs(entries);

  for (NetworkLink& link : links) {
    // The file can't be read while the link is down.
    const std::string carrier = FirstLine(link.name, "carrier");
    link.hasCarrier = !carrier.empty() && carrier[0] != '0';
    link.macAddress = FirstLine(link.name, "address");
  }
  return links;
}

std::vector<NetworkDevice> SelectDevices(const std::vector<NetworkLink>& links) {
  const std::vector<Subnet> subnets = WantedSubnets();
  std::vector<NetworkDevice> devices;
  for (const NetworkLink& link : links) {
    if (!link.hasCarrier) {
      GTRACE(Cidcache, DEBUG, "No carrier-sense on %s, skipped", link.name);
    } else if (link.flags & (IFF_LOOPBACK | IFF_SLAVE)) {
      continue;
    } else if (link.macAddress.empty()) {
      GTRACE(Cidcache, ERROR, "Couldn't get HW Addr of: %s error: %d", link.name, ENOENT);
    } else if (IpInGivenSubnets(link.ip, subnets)) {
      devices.push_back(link);
    }
  }
  return devices;
}

}  // namespace vorl::fs
