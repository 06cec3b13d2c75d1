#include "fs/common/security/clusterconf.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "fs/common/errors.h"
#include "fs/common/host/host_lookup.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/take_token.h"

namespace vorl::fs {
namespace {

constexpr std::string_view Blanks = " \t\r";

size_t FindComment(const std::string& line) {
  size_t at = line.find('#');
  while (at != line.npos && at > 0 && Blanks.find(line[at - 1]) == Blanks.npos) {
    at = line.find('#', at + 1);
  }
  return at;
}

void TakeLines(std::string_view text, std::vector<std::string>* lines) {
  while (!text.empty()) {
    std::string line(TakeToken(&text, '\n'));
    line.resize(std::min(line.size(), FindComment(line)));
    line.erase(line.find_last_not_of(Blanks) + 1);
    line.erase(0, line.find_first_not_of(Blanks));
    if (!line.empty()) lines->push_back(line);
  }
}

}  // namespace

bool ConvertIP(const char* text, uint32_t* address) {
  int a, b, c, d;
  const bool isQuad = sscanf(text, "%d.%d.%d.%d", &a, &b, &c, &d) == 4;
  *address = isQuad ? uint32_t(a) << 24 | uint32_t(b) << 16 | uint32_t(c) << 8 | uint32_t(d) : 0;
  return isQuad;
}

uint32_t ResolveName(const std::string& hostname) {
  uint32_t address = 0;
  int count = 0;
  GetIpv4AddrByName(hostname.c_str(), &address, sizeof(address), &count);
  return ntohl(address);
}

RADAHost::RADAHost(std::string_view token) {
  while (!token.empty() && addresses_.size() < MaxIps) ParseRadaInfo(TakeToken(&token, ';'));
}

void RADAHost::ParseRadaInfo(std::string_view address) {
  std::string name;
  if (address.find(',') != address.npos) name = TakeToken(&address, ',');
  const std::string place(TakeToken(&address, ':'));
  const int port = atoi(std::string(address).c_str());
  if (port > 0 && port <= UINT16_MAX) port_ = port;

  uint32_t ip;
  const bool isGiven = ConvertIP(place.c_str(), &ip);
  if (!isGiven) name = place;
  if (!name.empty()) host_ = name;
  if (isGiven) name.clear();
  if (ip != 0 || !name.empty()) addresses_.push_back({std::move(name), ip});
}

std::vector<uint32_t> RADAHost::GetIPs() const {
  std::vector<uint32_t> ips;
  for (const Address& address : addresses_) {
    if (address.ip != 0) ips.push_back(address.ip);
  }
  return ips;
}

std::vector<uint32_t> RADAHost::Resolve(bool missingOnly) const {
  std::vector<uint32_t> resolved;
  for (const Address& address : addresses_) {
    const bool asks = !address.name.empty() && !(missingOnly && address.ip != 0);
    resolved.push_back(asks ? ResolveName(address.name) : 0);
  }
  return resolved;
}

void RADAHost::Update(const std::vector<uint32_t>& resolved) {
  for (size_t i = 0; i < resolved.size(); ++i) {
    if (resolved[i] != 0) addresses_[i].ip = resolved[i];
  }
}

std::string ClusterConfPath() {
  return InstallRoot() + "/conf/vorl-clusters.conf";
}

int ReadClusterLines(const std::string& path, std::vector<std::string>* lines) {
  SetClusterConfSought();
  std::string text;
  const int err = ReadTextFile(path, &text);
  if (!err) TakeLines(text, lines);
  return err;
}

std::optional<ClusterConfEntry> ParseClusterLine(std::string_view line, size_t maxHosts,
                                                 OptionTokens options) {
  ClusterConfEntry entry;
  while (!line.empty()) {
    const std::string_view token = TakeToken(&line, ' ');
    if (token.empty()) continue;
    if (entry.name_.empty()) {
      entry.name_ = token;
    } else if (token.find('=') != token.npos) {
      if (options == OptionTokens::Skip) continue;
      const std::string option(token);
      if (ParseClusterOptions(entry.name_.c_str(), option.c_str()) != 0) return std::nullopt;
    } else if (entry.vec_.size() < maxHosts) {
      RADAHost host(token);
      if (!host.addresses_.empty()) entry.vec_.push_back(std::move(host));
    }
  }
  if (entry.vec_.empty()) return std::nullopt;
  SetClusterConfParsingDone();
  return entry;
}

ClusterConfParser::ClusterConfParser(const char* confFile, OptionTokens options)
    : options_(options) {
  const std::string path = confFile ? confFile : ClusterConfPath();
  const int err = ReadClusterLines(path, &lines_);
  if (err) TellHost("error opening %s, err=%s\n", path.c_str(), STRERROR(err));
}

ClusterConfParser::ClusterConfParser(const char* confStr, size_t confStrSize)
    : options_(OptionTokens::Apply) {
  if (!confStr || confStrSize == 0) {
    TellHost("Zero size string passed for configuration");
    return;
  }
  TakeLines({confStr, confStrSize}, &lines_);
}

const ClusterConfEntry* ClusterConfParser::GetNextEntry() {
  entry_.reset();
  while (!entry_ && next_ < lines_.size()) {
    entry_ = ParseClusterLine(lines_[next_++], MaxRADAHosts, options_);
  }
  return entry_ ? &*entry_ : nullptr;
}

const char* ClusterConfParser::GetDefaultClusterName() {
  next_ = 0;
  const ClusterConfEntry* entry = GetNextEntry();
  return entry ? entry->name_.c_str() : nullptr;
}

const ClusterConfEntry* ClusterConfParser::FindEntry(const char* clustername) {
  next_ = 0;
  const ClusterConfEntry* entry = GetNextEntry();
  while (entry && strcasecmp(entry->name_.c_str(), clustername) != 0) entry = GetNextEntry();
  return entry;
}

}  // namespace vorl::fs
