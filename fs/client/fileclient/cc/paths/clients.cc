#include "fs/client/fileclient/cc/paths/clients.h"

#include <strings.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/vorluri.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsClients;

constexpr uint64_t SoftAfterMillis = 30 * 60'000;
constexpr uint64_t GoneAfterMillis = 60 * 60'000;

using Hold = std::lock_guard<std::mutex>;

// What a client was made from.
struct Origin {
  FCClusterConfEntry* cce = nullptr;  // the client's cluster
  std::vector<uint64_t> radas;
  ProcessIdentity process;

  bool operator==(const Origin&) const = default;
};

struct Connections {
  uint64_t numConnected_ = 0;
  uint64_t disconnectedTime_ = 0;  // when a connection was last released, in steady ms
  Origin origin;
};
using ClientList = std::unordered_map<ClusterClient*, Connections>;

// Lock order: an entry's clusterClientCreateMutex before clientListMutex.
std::mutex clientListMutex;

// Guarded by clientListMutex, as are changes of FCClusterConfEntry::client_.
ClientList& Clients() {
  static ClientList& g_clientList = *new ClientList;
  return g_clientList;
}

ClientList::iterator UnlistLocked(ClientList::iterator listed) {
  FCClusterConfEntry* const cce = listed->second.origin.cce;
  if (cce && cce->client_ == listed->first) cce->client_ = nullptr;
  return Clients().erase(listed);
}

ClusterClient* CountCachedClient(FCClusterConfEntry* cce) {
  Hold hold(clientListMutex);
  ClusterClient* const client = cce->client_;
  if (!client) return nullptr;
  if (client->IsMarkedForDisconnect()) return cce->client_ = nullptr;
  // The cleaner may have taken the hard mount from a client without connections.
  if (Clients()[client].numConnected_++ == 0) client->cidCache_.setHardMount(!disableHardMount);
  return client;
}

// Writes out the log, then this text to standard error. A program whose first call fails mostly
// ends at once, and nobody would see the log otherwise.
[[gnu::format(printf, 1, 2)]] void TellWhyNotConnected(const char* format, ...) {
  if (GTrace* const gt = GT) gt->Flush();
  va_list arguments;
  va_start(arguments, format);
  VTellHost(format, arguments);
  va_end(arguments);
}

int TellUnresolved(const std::string& host, const std::string& cluster, const std::string& advice) {
  TellWhyNotConnected("Can't connect: can't resolve %s of cluster %s. %s\n", host.c_str(),
                      cluster.c_str(), advice.c_str());
  return EHOSTUNREACH;
}

constexpr char WhatToName[] = "Name a host of the location service, or \"default\"";

// Tells why there is no client for this cluster. The caller must hold no lock: if standard error is
// a full pipe, this waits, and other threads that connect to the cluster would wait with it.
void TellNoClient(FCClusterConfEntry* cce, int err) {
  const std::string& name = cce->name_;
  const std::vector<uint64_t> radas = ccp.load()->GetClusterHostPorts(cce);
  if (radas.empty()) {
    TellUnresolved(cce->vec_[0].host_, name,
                   cce->inClustersFile_ ? "Look at " + ClusterConfPath() : WhatToName);
  } else if (IsOfTicket(err)) {
    TellWhyNotConnected(
        "Can't log in to cluster %s: %s. Look at the ticket file (VORL_TICKETFILE_LOCATION)\n",
        name.c_str(), STRERROR(err));
  } else {
    // Servers close a connection that isn't as secure as their cluster.
    TellWhyNotConnected(
        "Can't connect to cluster %s: %s. Look whether its location service runs at "
        "%d.%d.%d.%d:%d, and at %s%s\n",
        name.c_str(), STRERROR(err), PEER_ARGS(radas[0]), ClusterConfPath().c_str(),
        err == ECONNRESET ? ": is secure= there as the cluster is?" : "");
  }
}

int TellNoDefault() {
  FCClusterConfParser* const table = ccp;
  const std::string host = table ? table->defaultHost() : "";
  if (!host.empty()) {
    return TellUnresolved(host, "default", "Look at fs.default.name in core-site.xml");
  }
  std::string text;
  if (const int err = ReadTextFile(ClusterConfPath(), &text); err && err != ENOENT) {
    TellWhyNotConnected("No cluster is known: can't read %s: %s\n", ClusterConfPath().c_str(),
                        STRERROR(err));
    return ENOENT;
  }
  TellWhyNotConnected("No cluster is configured: look at %s, and at VORL_HOME\n",
                      ClusterConfPath().c_str());
  return ENOENT;
}

// Answers a client without connections that isn't its cluster's shared one, so that nobody can
// reach it any more. Such a client is as good as a new one if it was made for the same cluster and
// the same user. Null if there is none.
ClusterClient* TakeForgottenClient(const Origin& origin) {
  Hold hold(clientListMutex);
  for (auto& [client, connections] : Clients()) {
    const bool isForgotten = connections.numConnected_ == 0 && origin.cce->client_ != client;
    // The client of a mount asks the servers for fewer permission checks.
    if (!isForgotten || client->isFuseClient_ || connections.origin != origin) continue;
    connections.numConnected_ = 1;
    client->disconnected_ = false;
    client->cidCache_.setHardMount(!disableHardMount);
    return client;
  }
  return nullptr;
}

// Takes a client from TakeForgottenClient, and brings it up to date. Its ticket is the newest one
// already, for FindOrMakeClient has looked for that. Null if there is no such client.
ClusterClient* RenewClient(const Origin& origin) {
  ClusterClient* const client = TakeForgottenClient(origin);
  if (!client) return nullptr;
  // The process's right to act for others may have changed. A new client would check it, too.
  if (!client->securityEnabled_) client->CheckImpersonation();
  const char* const all = "";
  client->fidCache_->PurgeFidCacheEntries(1, &all);
  return client;
}

ClusterClient* NewClient(const Origin& origin, int* err) {
  ClusterClient* const client =
      ClusterClient::GetClient(origin.cce->name_.c_str(),
                               {.ips = origin.radas,
                                .dontCache = Startup().site.disableNameCache,
                                .clientInitParams = &Startup().clientInitParams},
                               err);
  if (client) {
    Hold hold(clientListMutex);
    Clients()[client] = {.numConnected_ = 1, .origin = origin};
    return client;
  }
  *err = *err ? std::abs(*err) : EINVAL;
  return nullptr;
}

int MakeClient(FCClusterConfEntry* cce, bool newInstance, ClusterClient** client) {
  FCClusterConfParser& table = *ccp.load();
  table.ResolveHosts(cce);
  const Origin origin{cce, table.GetClusterHostPorts(cce), ProcessIdentity::Read()};
  if (origin.radas.empty()) return EHOSTUNREACH;
  // Other threads will share this client. So it is made as the process's own user, not as the one
  // whom this thread acts for.
  const ThreadIdentity asProcess(nullptr);
  int err = 0;
  *client = RenewClient(origin);
  if (!*client && !(*client = NewClient(origin, &err))) return err;
  if (newInstance) return 0;
  Hold hold(clientListMutex);
  table.SetClient(cce, *client);
  return 0;
}

int FindOrMakeClient(FCClusterConfEntry* cce, bool newInstance, ClusterClient** client) {
  if (!cce) return EINVAL;
  // Look for a new ticket first, for a program connects as the user who has logged in last.
  TicketMonitor::Look();
  if (newInstance) return MakeClient(cce, newInstance, client);
  if ((*client = CountCachedClient(cce))) return 0;
  Hold creating(cce->clusterClientCreateMutex);
  if ((*client = CountCachedClient(cce))) return 0;
  return MakeClient(cce, newInstance, client);
}

ClusterClient* Fail(int err, int* retErr = nullptr) {
  if (retErr) *retErr = err;
  errno = err;
  return nullptr;
}

ClusterClient* FailAsUnknown(const char* cluster, int* retErr = nullptr) {
  TellUnknownCluster(cluster);
  return Fail(ENOENT, retErr);
}

// For `hosts` other than "default", `find` answers the cluster, and adds it if it isn't known yet.
template <class Find>
ClusterClient* ConnectToHosts(const char* hosts, bool newInstance, Find find) {
  if (const int err = StartToConnect()) return Fail(err);
  if (!hosts || !*hosts) return Fail(EINVAL);
  const bool isDefault = strcasecmp(hosts, "default") == 0;
  FCClusterConfEntry* const cce =
      isDefault ? ccp.load()->GetDefaultClusterEntry() : find(ccp.load());
  if (cce) return GetClient(cce, newInstance, nullptr);
  return Fail(isDefault ? TellNoDefault() : TellUnresolved(hosts, hosts, WhatToName));
}

// Where a URI or a path leads. The cluster is given by a host, or else by its name.
struct Address {
  int Parse(const char* uri) {
    path = uri;
    if (*uri != '/') {
      // Only the part before the path is parsed as a URI, for a path may have characters that a URI
      // may not have, such as blanks.
      const char* const colon = strchr(uri, ':');
      if (!colon) return EINVAL;
      const char* const authority = colon + (strncmp(colon, "://", 3) == 0 ? 3 : 1);
      const char* const rest = authority + strcspn(authority, "/");
      if (const int err = ParseVorlUri(std::string(uri, rest).c_str(), &host, &port)) return err;
      port = static_cast<uint16_t>(port);
      path = *rest ? rest : "/";
      if (!host.empty()) return 0;
    }
    const MallocedText name(parseClusterName(path.c_str()));
    if (!name) return EINVAL;
    cluster = name.get();
    // Remove "/vorl/NAME" here, for the client knows its name in one spelling only.
    if (path.starts_with("/vorl/")) path.erase(0, path.find(cluster, 6) + cluster.size());
    if (path.empty()) path += '/';
    return 0;
  }

  ClusterClient* Connect() const {
    return host.empty() ? connectCluster(cluster.c_str())
                        : connectCluster(host.c_str(), port, false);
  }

  FCClusterConfEntry* EntryOfClustersFile() const {
    FCClusterConfEntry* const cce = host.empty()
                                        ? ccp.load()->LookupCluster(cluster.c_str())
                                        : ccp.load()->LookupCluster(host.c_str(), port, true);
    return cce && cce->inClustersFile_ ? cce : nullptr;
  }

  std::string host;
  int port = 0;
  std::string cluster;
  std::string path;  // within that cluster
};

void CleanupStaleClients() {
  std::vector<ClusterClient*> stale;
  {
    Hold hold(clientListMutex);
    const uint64_t now = Clock::Get().SteadyMillis();
    for (auto listed = Clients().begin(); listed != Clients().end();) {
      ClusterClient* const client = listed->first;
      const Connections& connections = listed->second;
      const uint64_t idle = connections.numConnected_ ? 0 : now - connections.disconnectedTime_;
      if (idle > SoftAfterMillis && client->cidCache_.isHardMount()) {
        // If the client still sends requests, these must be able to fail, not wait for ever.
        client->cidCache_.setHardMount(false);
      } else if (idle > GoneAfterMillis) {
        stale.push_back(client);
        listed = UnlistLocked(listed);
        continue;
      }
      ++listed;
    }
  }
  // Another thread destroys them, for a client may still have bytes to send to a server that hangs.
  for (ClusterClient* client : stale) {
    StartOnPool({.user = nullptr}, [client] { ClusterClient::PutClient(client); });
  }
}

}  // namespace

int StartToConnect() {
  const int err = RefusesForkedChild() ? ENOTCONN : init(nullptr, nullptr, 64);
  if (err) return err;
  ccp.load()->RefreshUntilKnown();
  // If something in the files doesn't count, the program may use another cluster than its user
  // thinks. It may end before the log is written out, so do that now.
  if (GTrace* const gt = GT; gt && ccp.load()->HasComplained()) gt->Flush();
  return 0;
}

void TellUnknownCluster(const char* cluster) {
  if (!cluster) {
    TellNoDefault();
    return;
  }
  TellWhyNotConnected("Cluster %s is not in %s\n", cluster, ClusterConfPath().c_str());
}

ClusterClient* GetClient(FCClusterConfEntry* cce, bool newInstance, int* retErr) {
  ClusterClient* client = nullptr;
  if (const int err = FindOrMakeClient(cce, newInstance, &client)) {
    if (cce) TellNoClient(cce, err);
    return Fail(err, retErr);
  }
  if (retErr) *retErr = 0;
  return client;
}

ClusterClient* connectCluster(const char* host, int port, bool newInstance) {
  return ConnectToHosts(host, newInstance, [&](FCClusterConfParser* table) {
    FCClusterConfEntry* const known = table->LookupCluster(host, port);
    return known ? known : table->AddCluster(host, port);
  });
}

ClusterClient* GetClusterClient(const char* cluster, int* retErr) {
  if (!cluster || !*cluster) return Fail(EINVAL, retErr);
  if (const int err = StartToConnect()) return Fail(err, retErr);
  FCClusterConfEntry* const cce = ccp.load()->LookupCluster(cluster);
  return cce ? GetClient(cce, false, retErr) : FailAsUnknown(cluster, retErr);
}

ClusterClient* connectCluster(const char* cluster) {
  return GetClusterClient(cluster, nullptr);
}

ClusterClient* connectCluster(const char* cluster, int* retErr) {
  int err = 0;
  ClusterClient* const client = GetClusterClient(cluster, &err);
  if (retErr) *retErr = err;
  if (client) return client;
  if (GTrace* const gt = GT) gt->Flush();
  fflush(stdout);
  fflush(stderr);
  return Fail(err);
}

ClusterClient* connectVoduZOCluster(const char* hosts) {
  if (RefusesForkedChild()) return Fail(ENOTCONN);
  if (getDbClientConf() != 0) return nullptr;
  return ConnectToHosts(hosts, false, [&](FCClusterConfParser* table) {
    FCClusterConfEntry* const known = table->LookupVoduZOCluster(hosts);
    return known ? known : table->AddVoduZOCluster(hosts);
  });
}

ClusterClient* connectVoduZOClusterDefault(const char* hosts) {
  if (const int err = StartToConnect()) return Fail(err);
  return hosts ? connectVoduZOCluster(hosts) : connectCluster("default", 0, false);
}

ClusterClient* connectPath(const char* uri) {
  if (!uri || !*uri) {
    GTRACE(LibHdfsApiSupport, ERROR, "NULL uri");
    return Fail(EINVAL);
  }
  if (const int err = StartToConnect()) return Fail(err);
  Address address;
  if (const int err = address.Parse(uri)) return Fail(err);
  return address.Connect();
}

int FollowTrail(const char* trail, ClusterClient** client, std::string* path) {
  Address address;
  if (!trail || StartToConnect() != 0 || address.Parse(trail) != 0) return PathLeavesCluster;
  ClusterClient* next = nullptr;
  if (!(*client)->securityEnabled_) {
    next = address.Connect();
  } else if (FCClusterConfEntry* const cce = address.EntryOfClustersFile()) {
    next = GetClient(cce, false, nullptr);
  } else {
    // Any user may have made this link, so that others send their bytes unencrypted to his server.
    GTRACE(LibHdfsApiSupport, ERROR,
           "Not following the link to %s out of the secure cluster %s: it leads to no cluster of "
           "the clusters file",
           trail, (*client)->clusterName_);
  }
  if (!next) return PathLeavesCluster;
  *client = next;
  *path = std::move(address.path);
  return 0;
}

int AddClient(ClusterClient* client) {
  if (!client) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Cannot add null client to the global list");
    return -1;
  }
  Hold hold(clientListMutex);
  ++Clients()[client].numConnected_;
  return 0;
}

int RemoveAndPurgeClient(ClusterClient* client) {
  if (!client) {
    GTRACE(LibHdfsApiSupport, DEBUG, "null client");
    return -1;
  }
  {
    Hold hold(clientListMutex);
    const auto listed = Clients().find(client);
    if (listed == Clients().end()) {
      GTRACE(LibHdfsApiSupport, DEBUG, "client not found");
      return 0;
    }
    UnlistLocked(listed);
  }
  ClusterClient::PutClient(client);
  return 0;
}

void HoldConnection(ClusterClient* client) {
  Hold hold(clientListMutex);
  const auto listed = Clients().find(client);
  if (listed != Clients().end()) ++listed->second.numConnected_;
}

void ReleaseConnection(ClusterClient* client) {
  Hold hold(clientListMutex);
  const auto listed = Clients().find(client);
  if (listed == Clients().end() || listed->second.numConnected_ == 0) return;
  --listed->second.numConnected_;
  listed->second.disconnectedTime_ = Clock::Get().SteadyMillis();
}

bool IsListed(ClusterClient* client) {
  Hold hold(clientListMutex);
  return Clients().contains(client);
}

int StartStaleClientCleaner(int intervalSeconds) {
  static ClientThread& g_staleClientCleaner = *new ClientThread;
  g_honorDisconnect = true;
  return g_staleClientCleaner.Start([intervalSeconds] {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "Started stale clients cleaner with clean up interval %d seconds", intervalSeconds);
    while (g_staleClientCleaner.Pause(intervalSeconds * uint64_t{1000})) CleanupStaleClients();
  });
}

}  // namespace vorl::fs
