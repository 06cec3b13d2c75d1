#include "fs/client/fileclient/cc/location/cidcache.h"

#include <errno.h>

#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationCidcache;

void SetAddress(Server* server, uint32_t ip, uint16_t port, const char* hostname) {
  IPAddress* const address = server->add_ips();
  address->set_host(ip);
  address->set_port(port);
  if (hostname && *hostname) address->set_hostname(hostname);
}

}  // namespace

int CidCache::Init(const char* rootVolName, int count, const uint64_t* radaIps,
                   uint32_t* rootVolCid, bool dontCache) {
  if (count < 1) {
    GTRACE(Cidcache, ERROR, "Cluster's RADA ip/port not provided, error EAGAIN");
    return EAGAIN;
  }
  gone_ = {};  // it may be the answer to an earlier cache that lay at this address
  dontCache_ = dontCache;
  rada_->Init(count, radaIps);
  const int err = GetCidForVolume(rootVolName, VolLinkAttrTypeMirror, rootVolCid, /*link=*/nullptr,
                                  /*needZkInfo=*/true, /*needRadaInfo=*/true);
  if (err) {
    GTRACE(Cidcache, DEBUG, "Lookup of volume %s failed, error %s(%lld): ", rootVolName,
           STRERROR(err), err);
    return err;
  }
  setHardMount(!disableHardMount);
  return 0;
}

void CidCache::Init(uint32_t rootCid, uint32_t ip, uint16_t port, const char* hostname) {
  dontCache_ = false;
  setHardMount(true);
  RpcBinding* const binding = AddEntryForCid(rootCid, ip, port, hostname, false);
  if (!binding) return;
  GTRACE(Cidcache, INFO, " kefs binding (%lld.%lld.%lld.%lld:%lld) ",
         PEER_ARGS(binding->GetPeer()));
}

RpcBinding* CidCache::AddContainerInfo(uint32_t cid, const rada::ContainerInfo& cinfo,
                                       const LocationOptions& options) {
  ContainerLocation location = PopulateEntry(cid, cinfo);
  if (location.numServers == 0) {
    GTRACE(Cidcache, ERROR, "AddContainerInfo failed, no servers found for cid %lld", cid);
    return nullptr;
  }
  location.isMirror &= options.isMirror;
  location.onMasterFailover = options.onMasterFailover;
  if (options.onMasterFailover) {
    GTRACE(Cidcache, DEBUG, "Setting OnMasterFailover for Cid: %llu", cid);
  }
  if (options.srcClusterName) {
    GTRACE(Cidcache, DEBUG, "Setting srcCluster %s, Cid %llu", options.srcClusterName, cid);
    location.srcCluster = servers_.Intern(options.srcClusterName);
  }
  cidTab_.Store(location);
  if (location.master) TellIfServed(cid, true);
  const int row = options.isUpdate ? location.master : location.server[0];
  return row ? servers_[row].bindings()[0] : nullptr;
}

RpcBinding* CidCache::AddEntryForCid(uint32_t cid, uint32_t ip, uint16_t port, const char* hostname,
                                     bool isUpdate) {
  rada::ContainerInfo cinfo;
  SetAddress(cinfo.add_aservers(), ip, port, hostname);
  SetAddress(cinfo.mutable_mserver(), ip, port, hostname);
  return AddContainerInfo(cid, cinfo, {.isUpdate = isUpdate});
}

RpcBinding* CidCache::AddEntriesForCid(uint32_t cid, int numServers, const uint32_t* ip,
                                       const uint16_t* port, bool isUpdate) {
  rada::ContainerInfo cinfo;
  for (int i = 0; i < numServers; ++i) SetAddress(cinfo.add_aservers(), ip[i], port[i], nullptr);
  if (numServers > 0) SetAddress(cinfo.mutable_mserver(), ip[0], port[0], nullptr);
  return AddContainerInfo(cid, cinfo, {.isUpdate = isUpdate});
}

void CidCache::setNoDelete(uint32_t cid, bool noDelete) {
  cidTab_.Change(cid, [&](ContainerLocation* location) {
    if (location->Expired()) return false;
    location->noDelete = noDelete || !rada_->HasRadas();
    return true;
  });
}

bool CidCache::LookupMirror(uint32_t cid, bool* isMirror, std::string* srcClusterName) {
  ContainerLocation location;
  if (!cidTab_.Lookup(cid, &location)) return false;
  *isMirror = location.isMirror;
  *srcClusterName = location.srcCluster ? location.srcCluster : "";
  return true;
}

std::string CidCache::myTopology() const {
  std::lock_guard<std::mutex> hold(topologyMtx_);
  return myTopology_;
}

void CidCache::setMyTopology(const std::string& topology) {
  GTRACE(Cidcache, DEBUG, "Setting myTopology to %s ", topology);
  std::lock_guard<std::mutex> hold(topologyMtx_);
  myTopology_ = topology;
  myTopologyLastRefreshed_ = Clock::Get().WallSeconds();
}

bool CidCache::myTopologyNeedsRefresh() const {
  std::lock_guard<std::mutex> hold(topologyMtx_);
  return myTopology_.empty() || HasExpired(myTopologyLastRefreshed_);
}

}  // namespace vorl::fs
