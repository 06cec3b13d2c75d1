#include "fs/rpc/host_addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "fs/common/errors.h"
#include "fs/common/host/shortage.h"
#include "fs/rpc/rpc_trace.h"

namespace vorl::fs {
namespace {

constexpr size_t MaxSubnets = 4;

bool Contains(const std::vector<uint32_t>& ips, uint32_t ip) {
  return std::find(ips.begin(), ips.end(), ip) != ips.end();
}

// An interface with this in its name is another address of the same host, and doesn't count.
constexpr char Alias[] = ":~m";

int FindLocal(HostAddresses* host) {
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) {
    const int err = errno;
    RPC_TRACE(-1, "%s: %s\n", "getifaddrs", STRERROR(err));
    return err;
  }
  for (ifaddrs* i = interfaces; i; i = i->ifa_next) {
    if (!i->ifa_addr || i->ifa_addr->sa_family != AF_INET || !(i->ifa_flags & IFF_UP)) continue;
    if (strstr(i->ifa_name, Alias)) continue;
    if (host->local.size() + host->loopback.size() == HostAddresses::MaxIps) break;
    const uint32_t ip = ntohl(reinterpret_cast<sockaddr_in*>(i->ifa_addr)->sin_addr.s_addr);
    if (ip >> 24 == IN_LOOPBACKNET) {
      host->loopback.push_back(ip);
    } else if (IpInGivenSubnets(ip, host->subnets)) {
      host->local.push_back(ip);
    }
  }
  freeifaddrs(interfaces);
  return 0;
}

void FindExternal(const char* text, HostAddresses* host) {
  std::vector<uint32_t> ips;
  ExternalPorts& ports = host->externalPorts.emplace();
  ExtractExternalIPs(text, &ips, &ports);
  for (uint32_t ip : ips) {
    if (!host->IsLocalIP(ip)) host->external.push_back(ip);
  }
  if (!ports.instances.empty()) host->externalPort = ports.instances[0][0];
}

std::atomic<const HostAddresses*> g_known{nullptr};

}  // namespace

int HostAddresses::Learn() {
  if (g_known) return 0;
  auto host = std::make_unique<HostAddresses>();
  if (const char* text = getenv("VORL_SUBNETS")) host->subnets = ExtractSubnets(text, MaxSubnets);
  if (const int err = FindLocal(host.get()); IsShortage(err)) return err;
  if (const char* external = getenv("VORL_EXTERNAL")) FindExternal(external, host.get());
  const HostAddresses* none = nullptr;
  if (g_known.compare_exchange_strong(none, host.get())) host.release();
  return 0;
}

const HostAddresses& HostAddresses::Get() {
  static const auto& nothing = *new HostAddresses;
  return Learn() == 0 ? *g_known : nothing;
}

bool HostAddresses::IsLocalIP(uint32_t ip) const {
  return Contains(local, ip) || Contains(loopback, ip);
}

void HostAddresses::Trace(uint16_t port) const {
  for (const Subnet& subnet : subnets) {
    RPC_TRACE(0, "SUBNET: prefix %x, shift %d\n", subnet.prefix, subnet.shift);
  }
  if (externalPorts) {
    for (uint32_t ip : external) RPC_TRACE(0, "External Ips: %x \n", ip);
    int instance = 0;
    for (const std::vector<uint16_t>& ports : externalPorts->instances) {
      for (uint16_t one : ports)
        RPC_TRACE(0, "External Ports: instance %d port %d \n", instance, one);
      ++instance;
    }
    RPC_TRACE(0, "External port for instance %d server %d : %u \n", 0, 0, externalPort);
  }
  for (const std::vector<uint32_t>* ips : {&loopback, &local}) {
    for (uint32_t ip : *ips) RPC_TRACE(0, "Using IP %d.%d.%d.%d:%d\n", IP_ARGS(ip), port);
  }
}

std::string IpsAsText(const std::vector<uint32_t>& ips) {
  std::string text;
  for (uint32_t ip : ips) {
    for (int shift = 24; shift >= 0; shift -= 8) {
      text += shift == 24 ? ' ' : '.';
      text += std::to_string(ip >> shift & 255);
    }
  }
  return text;
}

std::vector<Subnet> ExtractSubnets(const char* text, size_t max) {
  std::vector<Subnet> subnets;
  for (const char* item = text; *item && subnets.size() < max;) {
    if (*item == ',') {
      ++item;
      continue;
    }
    uint32_t ip = 0;
    char* end = const_cast<char*>(item);
    for (int shift = 24; shift >= 0; shift -= 8) {
      if (isdigit(*end)) ip |= strtoul(end, &end, 10) << shift;
      if (*end == '.') ++end;
    }
    if (*end != '/') break;
    const unsigned long bits = strtoul(end + 1, &end, 10);
    if (bits > 32) break;
    const uint8_t shift = 32 - bits;
    subnets.push_back({static_cast<uint32_t>(uint64_t{ip} >> shift), shift});
    item = end + strcspn(end, ",");
  }
  return subnets;
}

bool IpInGivenSubnets(uint32_t ip, const std::vector<Subnet>& subnets) {
  return subnets.empty() || std::any_of(subnets.begin(), subnets.end(), [ip](const Subnet& s) {
           // "/0" shifts by 32, which only 64 bits can.
           return uint64_t{ip} >> s.shift == s.prefix;
         });
}

namespace {

// The words of VORL_EXTERNAL, each with the separator that ends it.
class ExternalText {
 public:
  explicit ExternalText(const char* text) : text_(text, strnlen(text, MaxLength)) {}

  // Reads a word of the allowed characters and skips blanks. False if the word is empty or has
  // another character.
  bool Next(const char* allowed, const char* separators) {
    word_.clear();
    for (separator_ = 0; !text_.empty() && !separator_; text_.remove_prefix(1)) {
      const char c = text_.front();
      if (strchr(separators, c)) {
        separator_ = c;
      } else if (strchr(allowed, c)) {
        word_ += c;
      } else if (c != ' ') {
        RPC_TRACE(-1, "VORL_EXTERNAL: Invalid character %c found \n", c);
        return false;
      }
    }
    if (word_.empty()) RPC_TRACE(-1, "VORL_EXTERNAL: Empty string found \n");
    return !word_.empty();
  }

  const std::string& word() const { return word_; }
  char separator() const { return separator_; }  // 0: the text ends here
  std::string_view rest() const { return text_; }

 private:
  static constexpr size_t MaxLength = 1024;
  std::string_view text_;
  std::string word_;
  char separator_ = 0;
};

bool AddPort(const std::string& word, bool nextInstance, ExternalPorts* ports) {
  const unsigned long port = strtoul(word.c_str(), nullptr, 10);
  if (port > UINT16_MAX) {
    RPC_TRACE(-1, "VORL_EXTERNAL: Port %s out of range \n", word.c_str());
    return false;
  }
  if (nextInstance) {
    if (ports->instances.size() == ExternalPorts::MaxInstances) return false;
    ports->instances.emplace_back();
  }
  if (ports->instances.back().size() == ExternalPorts::MaxPorts) return false;
  ports->instances.back().push_back(port);
  return true;
}

}  // namespace

bool ExtractExternalIPs(const char* text, std::vector<uint32_t>* ips, ExternalPorts* ports) {
  constexpr char Digits[] = "0123456789";
  constexpr char Address[] = "0123456789.";
  ExternalText in(text);
  do {
    if (!in.Next(Address, ",;")) return false;
    in_addr ip;
    if (!inet_aton(in.word().c_str(), &ip)) {
      RPC_TRACE(-1, "VORL_EXTERNAL: Cannot convert %s to ip \n", in.word().c_str());
      return false;
    }
    if (ips->size() < HostAddresses::MaxIps) ips->push_back(ntohl(ip.s_addr));
  } while (in.separator() == ',');

  if (in.rest().find_first_not_of(' ') == std::string_view::npos) return true;
  bool nextInstance = true;
  do {
    if (!in.Next(Digits, ",:;") || !AddPort(in.word(), nextInstance, ports)) return false;
    nextInstance = in.separator() == ':';
  } while (in.separator() == ',' || nextInstance);
  if (in.rest().empty() || in.rest().front() == ' ') return true;
  RPC_TRACE(-1, "VORL_EXTERNAL: Invalid character %c found at the end\n", in.rest().front());
  return false;
}

}  // namespace vorl::fs
