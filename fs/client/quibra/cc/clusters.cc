#include "fs/client/quibra/cc/clusters.h"

#include <atomic>
#include <cerrno>
#include <memory>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/client/quibra/cc/quibraconfig.h"
#include "fs/client/quibra/cc/types.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CcClusters;
constexpr int WriterThreads = 64;

struct DefaultCluster {
  ClusterClient* client;
  std::string prefix;
};
constinit std::atomic<const DefaultCluster*> quibraDefaultCluster{nullptr};

// Guards the table of clients and the first setting of quibraDefaultCluster. Innermost, and never
// held while a cluster is being connected.
constinit std::mutex quibraInitMutex;
NameMap<ClusterClient*>& OpenClusterClientsLocked() {
  static auto& clients = *new NameMap<ClusterClient*>;
  return clients;
}

// Enters a cluster's client in the table, where it keeps its connection for good. False if the
// table has another client for this cluster.
bool Enter(const char* name, ClusterClient* client) {
  const char* const defaultName = getDefaultClusterName();
  std::unique_ptr<const DefaultCluster> known(
      new DefaultCluster{client, std::string(clusterfullpathprefix) + name});
  std::lock_guard<std::mutex> hold(quibraInitMutex);
  const auto [entry, isNew] = OpenClusterClientsLocked().emplace(name, client);
  if (!isNew) return false;
  if (defaultName && entry->first == defaultName && !quibraDefaultCluster) {
    GTRACE(StreamsClient, INFO, "Opening default cluster (%s) prefix (%s) clusterclient (%p)", name,
           known->prefix, client);
    quibraDefaultCluster = known.release();
  } else {
    GTRACE(StreamsClient, INFO, "Open cluster (%s) clusterclient (%p)", name, client);
  }
  return true;
}

ClusterClient* Find(std::string_view name) {
  std::lock_guard<std::mutex> hold(quibraInitMutex);
  const auto found = OpenClusterClientsLocked().find(name);
  return found == OpenClusterClientsLocked().end() ? nullptr : found->second;
}

ClusterClient* FindOrConnect(const char* name, int* err) {
  if (ClusterClient* const known = Find(name)) return known;
  // All users will share this client, so it is made as the process's user.
  ThreadIdentity process(nullptr);
  ClusterClient* const client = GetClusterClient(name, err);
  if (!client) {
    GTRACE(StreamsClient, ERROR, "Cannot open cluster, %s", name);
    return nullptr;
  }
  if (!Enter(name, client)) ReleaseConnection(client);
  return Find(name);
}

}  // namespace

void SetClientOptions(JNIEnv* env, const QuibraConfig& config) {
  setJNIEnv(env);
  // The process may have a new ticket, perhaps of another user. A new stream client is to use it.
  if (quibraDefaultCluster) return TicketMonitor::Look();
  const bool skipCoreSiteXml = false;
  SetDBClientOptions(env, nullptr, WriterThreads, 0,
                     config.rpcTimeoutIsSet_ ? config.rpcTimeout_ : 0,
                     config.hardMountIsSet_ ? &config.hardMount_ : nullptr, &skipCoreSiteXml);
  int err;
  LookupOrAddCluster("/", &err);
}

ClusterClient* GetDefaultClusterClient() {
  const DefaultCluster* const known = quibraDefaultCluster;
  return known ? known->client : nullptr;
}

std::string_view GetDefaultClusterPrefixInfo() {
  const DefaultCluster* const known = quibraDefaultCluster;
  return known ? std::string_view(known->prefix) : "";
}

ClusterClient* LookupOrAddCluster(std::string_view path, int* err) {
  if ((*err = StartToConnect())) return nullptr;
  const MallocedText name(parseClusterName(std::string(path).c_str()));
  ClusterClient* const client = name ? FindOrConnect(name.get(), err) : nullptr;
  if (!name && !getDefaultClusterName()) TellUnknownCluster(nullptr);
  // ENOENT would say that the cluster has no such stream. But this cluster may become known later.
  if (!name || *err == ENOENT) *err = EINVAL;
  return client;
}

std::string_view GetNormalizedStreamName(std::string_view name) {
  const std::string_view prefix = GetDefaultClusterPrefixInfo();
  const bool hasPrefix =
      name.size() > prefix.size() + 1 && name.starts_with(prefix) && name[prefix.size()] == '/';
  return hasPrefix ? name.substr(prefix.size()) : name;
}

size_t GetIndexOfStreamPath(std::string_view streamName) {
  if (!streamName.starts_with(clusterfullpathprefix)) return 0;
  // As in parseClusterName(), more slashes before the cluster's name are skipped.
  const size_t cluster = streamName.find_first_not_of('/', clusterfullpathprefix.size());
  const size_t slash = streamName.find('/', cluster);
  return slash == std::string_view::npos ? 0 : slash;
}

}  // namespace vorl::fs
