#include <errno.h>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

// What the cache learns from requests that failed.
namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationCidcacheFailure;

constexpr RadaPolicy ReportPolicy = {
    .procedure = rada::ContainerOnFileServerFailProc,
    .function = "ReportNodeFailure",
    .what = "ReportNodeFailure RPC",
    .masterFirst = true,
    .maxNoMaster = 3,
    .takesTime = true,
    .exhausted = EAGAIN,
};

void LogReport(uint32_t cid, uint64_t server, const RadaAttempt& last) {
  if (last.err || last.status == EROFS) {
    const int err = last.err ? last.err : EROFS;
    GTRACE(Cidcache, ERROR,
           "ReportNodeFailure failed, error %s(%lld) for cid %llu, server: "
           "%lld.%lld.%lld.%lld:%lld RADA: %lld.%lld.%lld.%lld:%lld",
           STRERROR(err), err, cid, PEER_ARGS(server), PEER_ARGS(last.rada));
  } else {
    GTRACE(Cidcache, DEBUG,
           "ReportNodeFailure: cid: %llu, server: %lld.%lld.%lld.%lld:%lld, RADA: "
           "%lld.%lld.%lld.%lld:%lld, error: %lld",
           cid, PEER_ARGS(server), PEER_ARGS(last.rada), last.status);
  }
}

}  // namespace

bool CidCache::IsServerAlive(int serverIdx) const {
  const FServer* const server = servers_.Get(serverIdx);
  return server && !server->isDown();
}

int CidCache::ValidNumFileServers(uint32_t cid) {
  const uint32_t locatedBy = LocatedBy(cid);
  ContainerLocation location;
  if (!cidTab_.Lookup(locatedBy, &location)) {
    // A snapshot's container lies where its original does. If the original isn't known, the next
    // request asks the location service for the snapshot's container itself.
    return SnapMap::isSnapShot(locatedBy) ? 1 : 0;
  }
  int usable = 0;
  for (int i = 0; i < location.numServers; ++i) {
    usable += !servers_[location.server[i]].isDown() && !location.IsRefusedBy(i);
  }
  return usable;
}

bool CidCache::HasQuickServer(uint32_t cid) {
  ContainerLocation location;
  if (!cidTab_.Lookup(LocatedBy(cid), &location)) return true;
  return !servers_[GetServerIndex(location, /*isUpdate=*/false)].isSlow();
}

bool CidCache::IsSnapOrMirror(uint32_t cid) {
  ContainerLocation location;
  return SnapMap::isSnapShot(cid) || (cidTab_.Lookup(cid, &location) && location.IsCopy());
}

void CidCache::RemoveServer(uint32_t cid, bool isUpdate, int serverId) {
  GTRACE(Cidcache, DEBUG, "RemoveServer: cid %u isUpd %d serverId %d", cid, isUpdate, serverId);
  FServer* const server = servers_.Get(serverId);
  if (!server) return;
  cidTab_.Change(LocatedBy(cid), [&](ContainerLocation* location) {
    if (location->noDelete || !location->Involves(serverId)) return true;
    location->RemoveServer(serverId);
    server->markDown();
    return !location->ShouldRemoveEntry(isUpdate, serverId, servers_);
  });
}

void CidCache::HandleEnodevForCid(uint32_t cid, RpcBinding* binding, bool isUpdate, int serverId) {
  GTRACE(Cidcache, DEBUG,
         "HandleEnodevForCid: cid %u isUpd %d serverId %d for server %lld.%lld.%lld.%lld:%lld", cid,
         isUpdate, serverId, PEER_ARGS(binding->GetPeer()));
  snapMap_.RemoveSnapMapEntry(cid);
  cidTab_.Change(cid, [&](ContainerLocation* location) {
    if (location->noDelete) return true;
    location->SetRefusedBy(serverId);
    // A location that sticks to the master never sends a request to another replica. If the master
    // doesn't have the container, such a location is of no use.
    if (location->SticksToMaster() && location->master == serverId) return false;
    if (location->ShouldRemoveEntry(isUpdate, serverId, servers_)) return false;
    location->receivedEnodev = true;
    return true;
  });
}

void CidCache::RemoveEntryForCid(uint32_t cid) {
  cid = LocatedBy(cid);
  bool stays = false;
  cidTab_.Change(cid, [&stays](ContainerLocation* location) { return stays = location->noDelete; });
  if (!stays) volCache_.RemoveVolumeEntryForCid(cid);
}

bool CidCache::ForgetOldLocation(uint32_t cid) {
  bool isOld = false;
  cidTab_.Change(LocatedBy(cid), [&isOld](ContainerLocation* location) {
    isOld = !location->noDelete && Clock::Get().WallSeconds() - location->addedTime >= 3;
    return !isOld;
  });
  return isOld;
}

int CidCache::ReportNodeFailure(uint32_t cid, RpcBinding* binding, int serverId, bool refused) {
  cid = LocatedBy(cid);
  const uint64_t peer = binding->GetPeer();
  GTRACE(Cidcache, DEBUG, "ReportNodeFailure: for cid: %llu, server: %lld.%lld.%lld.%lld:%lld", cid,
         PEER_ARGS(peer));
  rada::ContainerOnFileServerFailRequest request;
  request.set_containerid(cid);
  request.mutable_fileserver()->set_host(peer >> 32);
  request.mutable_fileserver()->set_port(binding->port_);
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;

  rada::ContainerOnFileServerFailResponse reply;
  RadaAttempt last = {};
  const int err =
      rada_->MakeRADARpcCall(ReportPolicy, request, &reply, [&](const RadaAttempt& now) {
        last = now;
        LogReport(cid, peer, last);
      });
  const bool isStillMaster =
      err == 0 && reply.container().has_mserver() &&
      servers_.AddServer(reply.container().mserver(), rada_->getIPType()) == serverId;
  if (err == 0 && !isStillMaster) {
    RemoveServer(cid, true, serverId);
    RpcBinding* const master =
        AddContainerInfo(cid, reply.container(), {.isUpdate = true, .onMasterFailover = true});
    GTRACE(Cidcache, DEBUG,
           "ReportNodeFailure: cid: %llu, server: %lld.%lld.%lld.%lld:%lld, RADA: "
           "%lld.%lld.%lld.%lld:%lld, allocated new master: %lld.%lld.%lld.%lld:%lld",
           cid, PEER_ARGS(peer), PEER_ARGS(last.rada), PEER_ARGS(master ? master->GetPeer() : 0));
    return 0;
  }
  if (isStillMaster || (last.err == 0 && last.status == EAGAIN)) {
    GTRACE(Cidcache, DEBUG,
           "ReportNodeFailure: received EAGAIN marking %lld.%lld.%lld.%lld:%lld alive",
           PEER_ARGS(peer));
    if (FServer* const server = servers_.Get(serverId)) server->markAlive();
    if (refused) {
      cidTab_.Change(cid, [serverId](ContainerLocation* location) {
        return location->noDelete || location->master != serverId;
      });
    }
    return 0;
  }
  // The callers try again after a pause, and report the server again if need be.
  if (err == ServerAsksToRetry) return 0;
  GTRACE(Cidcache, ERROR,
         "ReportNodeFailure failed, error %s(%lld),Could not allocate new master for cid %llu, "
         "RADA: %lld.%lld.%lld.%lld:%lld",
         STRERROR(err), err, cid, PEER_ARGS(last.rada));
  // The container has gone, for its volume was removed or made anew.
  if (err == ENOENT) RemoveEntryForCid(cid);
  return err;
}

}  // namespace vorl::fs
