#include "fs/client/fileclient/cc/config/fcclusterconf.h"

#include <arpa/inet.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/config/client_tracing.h"
#include "fs/client/fileclient/cc/config/vorluri.h"
#include "fs/common/errors.h"
#include "fs/common/host/host_lookup.h"
#include "fs/common/host/shortage.h"
#include "fs/common/take_token.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ConfigFcclusterconf;

constexpr size_t MaxHosts = 12;
constexpr size_t HostsLength = 1024;

int ReadClustersFile(std::vector<std::string>* lines) {
  const std::string path = ClusterConfPath();
  const int err = ReadClusterLines(path, lines);
  if (err == ENOENT) {
    GTRACE(LibHdfsFCClusterConf, WARN, "File %s not found", path);
  } else if (err) {
    GTRACE(LibHdfsFCClusterConf, ERROR, "error opening %s, err: %s", path, STRERROR(err));
  }
  return err;
}

bool IsTooLong(const char* hosts) {
  if (strlen(hosts) < HostsLength) return false;
  GTRACE(LibHdfsFCClusterConf, ERROR, "Length of hosts string too large");
  return true;
}

bool HasIP(const RADAHost& host, uint32_t ip) {
  return ip != 0 && std::any_of(host.addresses_.begin(), host.addresses_.end(),
                                [=](const RADAHost::Address& address) { return address.ip == ip; });
}

bool HasName(const FCClusterConfEntry& entry, const char* name) {
  return strcasecmp(entry.name_.c_str(), name) == 0;
}

// False for an entry that somebody has made for a host, but that nobody could connect to. If the
// host has been added to the clusters file since, the options there are needed.
bool IsUsable(const FCClusterConfEntry* entry) {
  return entry && (entry->inClustersFile_ || entry->client_);
}

std::vector<uint32_t> AddressesOf(const char* name) {
  uint32_t addresses[RADAHost::MaxIps];
  int count = 0;
  GetIpv4AddrByName(name, addresses, sizeof addresses, &count);
  for (uint32_t& address : addresses) address = ntohl(address);
  return {addresses, addresses + count};
}

std::string HostPort(const char* host, int port) {
  return std::string(host) + ':' + std::to_string(port);
}

}  // namespace

constinit std::atomic<FCClusterConfParser*> ccp{nullptr};

std::filesystem::file_time_type getRadaConfFileMtime() {
  std::error_code error;
  return std::filesystem::last_write_time(ClusterConfPath(), error);
}

FCClusterConfParser::~FCClusterConfParser() {
  if (!putClient_) return;
  for (FCClusterConfEntry& entry : clusterTable) putClient_(entry.client_);
}

FCClusterConfParser::FCClusterConfParser(void (*putClient)(ClusterClient*))
    : putClient_(putClient) {
  InitGT(nullptr, nullptr, 64);
  int siteErr;
  const std::vector<ConfProperty> properties = ReadCoreSite(&siteErr);
  if (IsShortage(siteErr)) shortage_ = siteErr;
  ApplyClientProperties(properties, &clientInitParams);
  SetClientTracing(clientInitParams.allTrace.c_str());
  ApplySiteProperties(properties, this);
  for (const std::string& setting : TakeUnusable()) {
    GTRACE(LibHdfsFCClusterConf, ERROR, "A setting doesn't count, for it can't have this value: %s",
           setting);
    complained_ = true;
  }
  if (siteErr && siteErr != ENOENT) {
    GTRACE(LibHdfsFCClusterConf, ERROR, "Nothing in core-site.xml counts: %s",
           siteErr == EBADMSG ? "it isn't XML" : STRERROR(siteErr));
    complained_ = true;
  }

  std::vector<std::string> lines;
  const int err = ReadClustersFile(&lines);
  if (IsShortage(err)) shortage_ = err;
  for (const std::string& line : lines) ParseAndAddCluster(line);
  for (const ConfProperty& property : properties) {
    if (defaultHost_.empty() && strcasecmp(property.name.c_str(), "fs.default.name") == 0) {
      SetDefaultCluster(property.value.c_str());
    }
  }
  if (!err) AddCluster("127.0.0.1", RADAHost::DefaultPort);
}

void FCClusterConfParser::SetDefaultCluster(const char* uri) {
  if (ParseVorlUri(uri, &defaultHost_, &defaultPort_) == 0) return;
  // The URI of another file system names no cluster of this table, so it is ignored.
  if (strncasecmp(uri, "vorlfs:", 7) != 0) return;
  defaultHost_ = uri;
  defaultPort_ = -1;
}

// Adds the cluster that a line of the clusters file describes. Null if the line doesn't count.
FCClusterConfEntry* FCClusterConfParser::ParseAndAddCluster(const std::string& line) {
  std::optional<ClusterConfEntry> entry = ParseClusterLine(line, MaxHosts, OptionTokens::Apply);
  if (!entry) {
    const bool hasHost = ParseClusterLine(line, 1, OptionTokens::Skip).has_value();
    const bool hasTab = line.find('\t') != line.npos;
    GTRACE(LibHdfsFCClusterConf, ERROR, "A line of %s doesn't count, for it has %s: %s",
           ClusterConfPath(),
           hasHost  ? "a wrong option"
           : hasTab ? "a tab, where only spaces separate"
                    : "no host",
           line);
    complained_ = true;
    return nullptr;
  }
  if (entry->name_.find('\t') != entry->name_.npos) {
    GTRACE(LibHdfsFCClusterConf, ERROR,
           "The name of a cluster in %s has a tab, where only spaces separate: %s",
           ClusterConfPath(), line);
    complained_ = true;
  }
  std::lock_guard<std::mutex> hold(clusterTableMutex);
  FCClusterConfEntry& added = clusterTable.emplace_back(std::move(*entry));
  added.inClustersFile_ = true;
  return &added;
}

// Adds a cluster that isn't in the clusters file. `line` has the form of a line there, but options
// in it are ignored.
FCClusterConfEntry* FCClusterConfParser::AddByHosts(const std::string& line) {
  std::optional<ClusterConfEntry> entry = ParseClusterLine(line, MaxHosts, OptionTokens::Skip);
  if (!entry) return nullptr;
  bool hasAddress = false;
  for (RADAHost& host : entry->vec_) {
    host.Update(host.Resolve());
    hasAddress |= !host.GetIPs().empty();
  }
  if (!hasAddress) return nullptr;
  std::lock_guard<std::mutex> hold(clusterTableMutex);
  for (FCClusterConfEntry& known : clusterTable) {
    if (!known.inClustersFile_ && HasName(known, entry->name_.c_str())) return &known;
  }
  return &clusterTable.emplace_back(std::move(*entry));
}

FCClusterConfEntry* FCClusterConfParser::AddCluster(const char* host, int port) {
  if (!host || !*host) return nullptr;
  const std::string place = HostPort(host, port);
  return AddByHosts(place + ' ' + place);
}

FCClusterConfEntry* FCClusterConfParser::AddVoduZOCluster(const char* hosts) {
  if (!hosts || !*hosts) return nullptr;
  GTRACE(LibHdfsFCClusterConf, DEBUG, "Add %s", hosts);
  if (IsTooLong(hosts)) return nullptr;
  std::string line;
  for (std::string_view rest = hosts; !rest.empty();) {
    const std::string_view host = TakeToken(&rest, ',');
    if (host.empty()) continue;
    GTRACE(LibHdfsFCClusterConf, DEBUG, "token %s", host);
    if (line.empty()) line = host;
    line.append(" ").append(host);
    if (host.find(':') == host.npos) line += ":7222";
  }
  GTRACE(LibHdfsFCClusterConf, DEBUG, "Line complete %s", line);
  return AddByHosts(line);
}

int FCClusterConfParser::ParseURI(const char* uri) {
  std::string host;
  int port;
  const int err = ParseVorlUri(uri, &host, &port);
  if (err == 0) AddCluster(host.c_str(), port);
  return err;
}

template <class Condition>
FCClusterConfEntry* FCClusterConfParser::Find(Condition condition) {
  std::lock_guard<std::mutex> hold(clusterTableMutex);
  for (const bool inClustersFile : {true, false}) {
    for (FCClusterConfEntry& entry : clusterTable) {
      if (entry.inClustersFile_ == inClustersFile && condition(entry)) return &entry;
    }
  }
  return nullptr;
}

FCClusterConfEntry* FCClusterConfParser::FindByName(const char* cluster) {
  return Find([&](const FCClusterConfEntry& entry) { return HasName(entry, cluster); });
}

FCClusterConfEntry* FCClusterConfParser::LookupCluster(const char* cluster) {
  if (!cluster) return nullptr;
  FCClusterConfEntry* const known = FindByName(cluster);
  if (IsUsable(known)) return known;
  RefreshClusters();
  return FindByName(cluster);
}

FCClusterConfEntry* FCClusterConfParser::LookupCluster(const char* host, int tport,
                                                       bool inClustersFile) {
  if (!host || !*host) return nullptr;
  if (const char* const colon = strchr(host, ':')) {
    return LookupCluster(std::string(host, colon).c_str(), atoi(colon + 1), inClustersFile);
  }
  uint32_t ip;  // 0 if `host` is a name; no host has this address
  const bool isAddress = ConvertIP(host, &ip);
  const auto matches = [&](const RADAHost& rada) {
    return (tport == 0 || tport == rada.GetPort()) &&
           (strcasecmp(rada.host_.c_str(), host) == 0 || HasIP(rada, ip));
  };
  const std::string alias = HostPort(host, tport);
  const auto find = [&](bool inFile) {
    return Find([&](const FCClusterConfEntry& entry) {
      return (entry.inClustersFile_ || !inFile) &&
             (std::any_of(entry.vec_.begin(), entry.vec_.end(), matches) ||
              std::find(entry.aliases_.begin(), entry.aliases_.end(), alias) !=
                  entry.aliases_.end());
    });
  };
  FCClusterConfEntry* const known = find(inClustersFile);
  if (IsUsable(known)) return known;
  RefreshClusters();
  FCClusterConfEntry* listed = find(/*inFile=*/true);
  if (listed) return listed;

  // This may be another name for a host of the clusters file. An entry of its own would lack that
  // cluster's options, and clients would send their data unencrypted.
  ResolveMissingNames();
  for (const uint32_t address : isAddress ? std::vector{ip} : AddressesOf(host)) {
    ip = address;
    if ((listed = find(/*inFile=*/true))) break;
  }
  if (!listed) return known;
  if (!isAddress) {
    std::lock_guard<std::mutex> hold(clusterTableMutex);
    listed->aliases_.push_back(alias);
  }
  return listed;
}

void FCClusterConfParser::ResolveMissingNames() {
  std::vector<FCClusterConfEntry*> listed;
  Find([&](FCClusterConfEntry& entry) {
    if (entry.inClustersFile_) listed.push_back(&entry);
    return false;
  });
  for (FCClusterConfEntry* entry : listed) ResolveHosts(entry, /*missingOnly=*/true);
}

void FCClusterConfParser::ResolveHosts(FCClusterConfEntry* cce, bool missingOnly) {
  std::unique_lock<std::mutex> lock(clusterTableMutex);
  const std::vector<RADAHost> hosts = cce->vec_;
  lock.unlock();
  std::vector<std::vector<uint32_t>> resolved;
  for (const RADAHost& host : hosts) resolved.push_back(host.Resolve(missingOnly));
  lock.lock();
  for (size_t i = 0; i < resolved.size(); ++i) cce->vec_[i].Update(resolved[i]);
  cce->resolved_ = true;
}

FCClusterConfEntry* FCClusterConfParser::LookupVoduZOCluster(const char* hosts) {
  if (!hosts || IsTooLong(hosts)) return nullptr;
  FCClusterConfEntry* entry = nullptr;
  for (std::string_view rest = hosts; !rest.empty() && !entry;) {
    std::string_view token = TakeToken(&rest, ',');
    GTRACE(LibHdfsFCClusterConf, DEBUG, "Token %s", token);
    const bool hasPort = token.find(':') != token.npos;
    const std::string host(TakeToken(&token, ':'));
    const uint16_t port = hasPort ? atoi(std::string(token).c_str()) : RADAHost::DefaultPort;
    GTRACE(LibHdfsFCClusterConf, DEBUG, "host: %s, port: %d", host, port);
    entry = LookupCluster(host.c_str(), port);
  }
  return entry;
}

FCClusterConfEntry* FCClusterConfParser::GetDefaultClusterEntry() {
  if (defaultHost_.empty()) return Find([](const FCClusterConfEntry&) { return true; });
  if (defaultPort_ < 0) return nullptr;
  FCClusterConfEntry* const known = LookupCluster(defaultHost_.c_str(), defaultPort_);
  return known ? known : AddCluster(defaultHost_.c_str(), defaultPort_);
}

const char* FCClusterConfParser::GetDefaultClusterName() {
  const FCClusterConfEntry* entry = GetDefaultClusterEntry();
  return entry ? entry->name_.c_str() : nullptr;
}

void FCClusterConfParser::SetClient(FCClusterConfEntry* cce, ClusterClient* clnt) {
  if (cce && clnt) cce->client_ = clnt;
}

bool FCClusterConfParser::ClusterContainsIP(const char* clustername, uint32_t ip, int port) {
  // Java passes the hosts to its clients itself, so their addresses may not be in this table yet.
  while (FCClusterConfEntry* const unresolved = Find([&](const FCClusterConfEntry& entry) {
           return entry.name_ == clustername && !entry.resolved_;
         })) {
    ResolveHosts(unresolved, /*missingOnly=*/true);
  }
  const auto matches = [&](const RADAHost& rada) {
    return port == rada.GetPort() && HasIP(rada, ip);
  };
  return Find([&](const FCClusterConfEntry& entry) {
    return entry.name_ == clustername && std::any_of(entry.vec_.begin(), entry.vec_.end(), matches);
  });
}

std::vector<RADAHost> FCClusterConfParser::GetClusterHosts(const std::string& clustername) {
  std::vector<RADAHost> hosts;
  Find([&](const FCClusterConfEntry& entry) {
    const bool isIt = entry.name_ == clustername;
    if (isIt) hosts = entry.vec_;
    return isIt;
  });
  return hosts;
}

std::vector<uint64_t> FCClusterConfParser::GetClusterHostPorts(const FCClusterConfEntry* cce) {
  std::vector<uint64_t> hostPorts;
  if (!cce) return hostPorts;
  std::lock_guard<std::mutex> hold(clusterTableMutex);
  for (const RADAHost& host : cce->vec_) {
    for (const uint64_t ip : host.GetIPs()) hostPorts.push_back((ip << 32) + host.GetPort());
  }
  return hostPorts;
}

// Reads the clusters file if it isn't the version `last` any more. Answers 1 if it has read the
// file, 0 if that hasn't changed, or -1 if it can't be read.
int FCClusterConfParser::ReadIfModified(Version* last, std::vector<std::string>* lines) {
  const std::string path = ClusterConfPath();
  struct stat file;
  // Note the version before reading. If the file is written meanwhile, the next call reads it
  // again.
  Version version;
  if (stat(path.c_str(), &file) == 0) {
    version = {file.st_mtim.tv_sec * int64_t{1'000'000'000} + file.st_mtim.tv_nsec, file.st_size};
  }
  if (version.time != 0 && version == *last) return 0;
  if (ReadClustersFile(lines) != 0) return -1;
  GTRACE(LibHdfsFCClusterConf, DEBUG, "File at %s has been modified ", path);
  *last = version;
  return 1;
}

FCClusterConfEntry* FCClusterConfParser::FindOrAdd(const std::string& line) {
  const std::string name = line.substr(0, line.find(' '));
  FCClusterConfEntry* const known = FindByName(name.c_str());
  return known && known->inClustersFile_ ? known : ParseAndAddCluster(line);
}

int FCClusterConfParser::RefreshClusters() {
  std::lock_guard<std::mutex> hold(refreshMutex_);
  std::vector<std::string> lines;
  const int result = ReadIfModified(&refreshed_, &lines);
  for (const std::string& line : lines) FindOrAdd(line);
  if (result == 1) AddCluster("127.0.0.1", RADAHost::DefaultPort);
  return std::min(result, 0);
}

void FCClusterConfParser::RefreshUntilKnown() {
  if (!Find([](const FCClusterConfEntry& entry) { return entry.inClustersFile_; })) {
    RefreshClusters();
  }
}

int FCClusterConfParser::GetClusters(char** list, int num, int* count) {
  if (!list) {
    errno = EINVAL;
    return -1;
  }
  std::lock_guard<std::mutex> hold(refreshMutex_);
  std::vector<std::string> lines;
  const int result = ReadIfModified(&listed_, &lines);
  if (result < 1) return result;
  *count = 0;
  for (const std::string& line : lines) {
    if (*count == num) break;
    if (const FCClusterConfEntry* entry = FindOrAdd(line)) {
      list[(*count)++] = strdup(entry->name_.c_str());
    }
  }
  return 0;
}

}  // namespace vorl::fs
