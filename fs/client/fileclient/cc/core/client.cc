#include "fs/client/fileclient/cc/core/client.h"

#include <unistd.h>

#include <climits>

#include "fs/client/fileclient/cc/config/client_tracing.h"
#include "fs/client/fileclient/cc/core/impersonation.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/core/uidcache.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/security_helper.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreClient;
constexpr char RootVolumeName[] = "vorl.cluster.root";

bool IsSecure(const char* clusterName) {
  return clusterName &&
         Security::GetSecurityInstance()->vorlClusterOptions().IsSecurityEnabled(clusterName);
}

const char* NameOr(const std::string& name, const char* none) {
  return name.empty() ? none : name.c_str();
}

}  // namespace

ClusterClient* ClusterClient::GetClient(const char* clusterName, const ClientOptions& options,
                                        int* retErr) {
  int ignored;
  int& err = retErr ? *retErr : ignored;
  if ((err = StartClientProcess(options.env, options.clientInitParams, options.initRpcServer))) {
    return nullptr;
  }
  auto client = std::make_unique<ClusterClient>(clusterName);
  if ((err = client->Init(options))) {
    GTRACE(Client, ERROR, "Failed to initialize client for cluster %s, error %s(%lld)",
           NameOr(client->clusterName_, "(no-name)"), STRERROR(err), err);
    return nullptr;
  }
  return client.release();
}

void ClusterClient::PutClient(ClusterClient* client) {
  // In a forked child the client stays: its destructor would wait for threads that only the parent
  // has.
  if (!IsForkedChild()) delete client;
}

ClusterClient::ClusterClient(const char* clusterName)
    : clusterName_(clusterName ? clusterName : ""),
      clusterPath_(clusterName ? "/vorl/" + clusterName_ : ""),
      clusterPathSlash_(clusterName ? clusterPath_ + "/" : ""),
      clusterId_(clusterName ? MurmurHash64A(clusterName, clusterName_.size(), INT_MAX) : 0),
      securityEnabled_(IsSecure(clusterName)),
      dataSecurityOn_(securityEnabled_),
      uidCache_(std::make_unique<UidCache>()),
      impersonation_(std::make_unique<Impersonation>(securityEnabled_, getuid())),
      location_(std::make_unique<CidCache>(this, clusterName_)),
      cidCache_(*location_),
      userLookups_(std::make_unique<UserLookups>()) {
  SetIdentity(ProcessIdentity::Read());
  if (securityEnabled_) {
    GTRACE(Client, DEBUG, "Getting ticket and key");
    UpdateCredentials();
  } else {
    GTRACE(Client, DEBUG, "Security not enabled");
  }
}

int ClusterClient::Init(const ClientOptions& options) {
  const std::span<const uint64_t> ips = options.ips;
  setSeperateAuditPath_ =
      options.clientInitParams && options.clientInitParams->setSeperateAuditPath;
  authority_ = options.authority;
  dontCachePaths_ = options.dontCache;
  const uint64_t rada = ips.empty() ? 0 : ips[0];
  GTRACE(Client, DEBUG, "Init: cluster %s pid %lld, RADA %lld.%lld.%lld.%lld:%lld, numRADAs %lld",
         NameOr(clusterName_, "(no-name)"), getpid(), PEER_ARGS(rada), ips.size());

  if (dataSecurityOn_) {
    ticketMonitor_ = std::make_unique<TicketMonitor>(this);
    // Earlier clients may have left sessions that belong to another user.
    TicketMonitor::Look();
  }

  uint32_t rootCid = options.rootCid;
  if (options.fsIpAddr != 0 || rootCid != 0) {
    SetExpireCidCacheInSecs(0);
    cidCache_.Init(rootCid, options.fsIpAddr, options.fsPort, options.fsHostname);
  } else {
    rootVolumeName_ = RootVolumeName;
    dontCache_ = options.dontCache;
    if (const int err =
            cidCache_.Init(RootVolumeName, ips.size(), ips.data(), &rootCid, dontCache_)) {
      GTRACE(Client, DEBUG,
             "Init: Failed to initialize cidCache for cluster %s, RADA %lld.%lld.%lld.%lld:%lld, "
             "error %lld",
             NameOr(clusterName_, "(no-name)"), PEER_ARGS(rada), err);
      return err;
    }
    if (const int err = PopulateServerTicketAndKey(ips)) return err;
  }
  rootCid_ = rootCid;
  rootCidLastRefreshed_ = Clock::Get().WallSeconds();
  GTRACE(Client, DEBUG, "Init: cluster %s, RADA %lld.%lld.%lld.%lld:%lld",
         NameOr(clusterName_, "(noname)"), PEER_ARGS(rada));
  return 0;
}

int ClusterClient::PopulateServerTicketAndKey(std::span<const uint64_t> ips) {
  GTRACE(Client, INFO, "Populating Server Ticket And Key");
  std::vector<RpcBinding*> radas;
  for (const uint64_t ip : ips) {
    radas.push_back(cidCache_.rada().GetBindingTo({static_cast<uint32_t>(ip >> 32)}, ip));
  }
  if (const int err = SecurityHelper::PopulateVorlServerKeyAwait(radas.data(), radas.size(),
                                                                 clusterName_.c_str())) {
    GTRACE(Client, ERROR, "Error %d returned during population of server ticket and key.", err);
    return err;
  }
  GTRACE(Client, INFO, "Populated the server key and ticket successfully");
  return 0;
}

ClusterClient::~ClusterClient() {
  GTRACE(Client, DEBUG, "ClusterClient object destructor");
  FinishPuts();
  FinishIndexSync();
  FinishWrites();
  ticketMonitor_.reset();
  cidCache_.setHardMount(false);  // so that a running look-up gives up
  GTRACE(Client, DEBUG, "ClusterClient object destroyed");
}

void ClusterClient::SetTracing(const char* level) {
  if (level) SetClientTracing(level);
}

bool ClusterClient::IsMarkedForDisconnect() const {
  return g_honorDisconnect && disconnected_;
}

RpcBinding* ClusterClient::AddIpsToCache(uint32_t cid, const uint64_t* ipPorts, int numIps) {
  if (!ipPorts || numIps < 1) return nullptr;
  std::vector<uint32_t> ips;
  std::vector<uint16_t> ports;
  for (int i = 0; i < numIps; ++i) {
    ips.push_back(ipPorts[i] >> 32);
    ports.push_back(ipPorts[i]);
  }
  return cidCache_.AddEntriesForCid(cid, numIps, ips.data(), ports.data(), false);
}

int ClusterClient::getContainerInfo(const uint32_t* cids, int count,
                                    rada::ContainerLookupResponse* resp) {
  return cidCache_.getContainerInfo(cids, count, resp);
}

int ClusterClient::RegisterPosixClient(const char* fuseMount, int posixClientType, uint64_t* fsId,
                                       bool* shutdown, bool registerAsNfs, int hb_interval) {
  return cidCache_.RegisterPosixClient(fuseMount, posixClientType, fsId, shutdown, registerAsNfs,
                                       hb_interval);
}

int ClusterClient::FuseHeartbeat(uint64_t fsId, bool* reRegister, bool heartbeatAsNfs) {
  return cidCache_.PosixClientHeartbeat(fsId, reRegister, heartbeatAsNfs);
}

IPType ClusterClient::getIPType() const {
  return cidCache_.rada().getIPType();
}

void ClusterClient::SetZkConnectString(const std::string& text) {
  std::lock_guard<std::mutex> hold(zkMtx_);
  zkConnectString_ = text;
}

std::string ClusterClient::FetchZkConnectString(bool cached) {
  constexpr uint64_t KeepSeconds = 1800;
  const uint64_t now = Clock::Get().WallSeconds();
  std::unique_lock<std::mutex> lock(zkMtx_);
  if (cached && zkStringInit_ && now <= zkFetchTime_ + KeepSeconds) return zkConnectString_;
  lock.unlock();
  std::string text = cidCache_.getZkConnectString();
  lock.lock();
  if (!text.empty()) {
    zkConnectString_ = std::move(text);
    zkFetchTime_ = now;
    zkStringInit_ = true;
  }
  return zkConnectString_;
}

}  // namespace vorl::fs
