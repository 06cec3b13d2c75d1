#include "fs/client/fileclient/cc/location/volcache.h"

#include <errno.h>

#include <algorithm>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/topology.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationVolcache;

void LogAttempt(const std::string& volname, int vtype, bool wantMirror, bool isHardMount,
                const RadaAttempt& attempt) {
  const int result = attempt.err ? attempt.err : attempt.status;
  if (result == 0) return;
  GTRACE(Cidcache, DEBUG,
         "Lookup of volume %s has received error %s(%lld) from RADA: %lld.%lld.%lld.%lld:%lld",
         volname, STRERROR(result), result, PEER_ARGS(attempt.rada));
  if (attempt.status == ESRCH || IsOfTicket(result)) return;
  if (attempt.status != 0 && attempt.status != EROFS) {
    GTRACE(Cidcache, ERROR,
           "Lookup of volume %s failed, error %s(%lld) vtype %lld wantMirror %lld , RADA: "
           "%lld.%lld.%lld.%lld:%lld",
           volname, STRERROR(result), result, vtype, wantMirror, PEER_ARGS(attempt.rada));
  } else if (isHardMount) {
    GTRACE(Cidcache, ERROR,
           "Lookup of volume %s failed, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld backing off "
           "...",
           volname, STRERROR(result), result, PEER_ARGS(attempt.rada));
  } else {
    GTRACE(Cidcache, INFO,
           "Lookup of volume %s failed, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld trying "
           "another RADA",
           volname, STRERROR(result), result, PEER_ARGS(attempt.rada));
  }
}

}  // namespace

bool VolCache::VolnameCacheEntry::Expired() const {
  return HasExpired(addedTime);
}

int VolCache::GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                              const FidMsg* link, bool needZkInfo, bool needRadaInfo) {
  VolnameKey key{volname};
  if (link) key.link = {link->cinum(), link->uniq()};
  if (const int err = ChooseCopy(vtype, link, &key)) return err;
  if (const uint32_t known = LookupOrCreate(key)) {
    *volcid = known;
    return 0;
  }

  struct Guard {
    ~Guard() { cache->Finish(key, cid); }
    VolCache* const cache;
    const VolnameKey& key;
    uint32_t cid = 0;
  } guard{this, key};
  if (const int err = AskForVolume(key, vtype, needZkInfo, needRadaInfo, &guard.cid)) return err;
  *volcid = guard.cid;
  return 0;
}

void VolCache::RemoveVolume(const char* volname) {
  std::lock_guard<std::mutex> hold(volnameMtx_);
  std::erase_if(volnameTab_, [volname](const auto& place) {
    return place.second->state == VolnameCacheEntry::Known && place.first.volname == volname;
  });
}

void VolCache::RemoveVolumeEntryForCid(uint32_t cid) {
  std::lock_guard<std::mutex> hold(volnameMtx_);
  std::erase_if(volnameTab_, [cid](const auto& place) {
    return place.second->state == VolnameCacheEntry::Known && place.second->cid == cid;
  });
}

// Fills in whether the link leads to the volume itself or to a mirror. A default link within a
// mirror leads to a mirror. Answers 0 or an error code.
int VolCache::ChooseCopy(VolLinkAttributeType vtype, const FidMsg* link, VolnameKey* key) const {
  switch (vtype) {
    case VolLinkAttrTypeWritable:
      return 0;
    case VolLinkAttrTypeMirror:
    case VolLinkAttrTypeDefault:
      if (link) cidCache_->LookupMirror(link->cid(), &key->wantMirror, &key->srcClusterName);
      if (vtype == VolLinkAttrTypeMirror) key->wantMirror = true;
      return 0;
  }
  GTRACE(Cidcache, ERROR,
         "Volume Link to %s, failing with error %s(%lld), has unknown vollink type %lld",
         key->volname, STRERROR(ENOENT), ENOENT, vtype);
  return ENOENT;
}

// Answers the volume's root container, or 0 if it isn't known. After a 0 the caller must ask for
// it, and call Finish in the end, even if that failed.
uint32_t VolCache::LookupOrCreate(const VolnameKey& key) {
  std::unique_lock<std::mutex> lock(volnameMtx_);
  for (;;) {
    std::shared_ptr<VolnameCacheEntry>& place = volnameTab_[key];
    if (place && place->state == VolnameCacheEntry::Known) {
      if (!place->Expired()) return place->cid;
      GTRACE(Cidcache, DEBUG, "volcache entry for Volume %s srcCluster %s has expired, refreshing",
             key.volname, key.srcClusterName);
    }
    if (!place || place->state != VolnameCacheEntry::Asking) {
      const uint32_t former = place ? place->cid : 0;
      place = std::make_shared<VolnameCacheEntry>();
      place->cid = former;
      return 0;
    }
    const std::shared_ptr<VolnameCacheEntry> entry = place;
    entry->finished.wait(lock, [&entry] { return entry->state != VolnameCacheEntry::Asking; });
    // The entry may have left the table already, but what it says is new.
    if (entry->state == VolnameCacheEntry::Known) return entry->cid;
  }
}

// Call this when the location service has been asked. `cid` is the answer, or 0 after a failure.
// After a failure the threads that wait ask for themselves: they may be for other users.
void VolCache::Finish(const VolnameKey& key, uint32_t cid) {
  std::lock_guard<std::mutex> hold(volnameMtx_);
  const auto place = volnameTab_.find(key);
  VolnameCacheEntry& entry = *place->second;
  entry.state = cid ? VolnameCacheEntry::Known : VolnameCacheEntry::Failed;
  if (cid) entry.cid = cid;
  entry.addedTime = Clock::Get().WallSeconds();
  entry.finished.notify_all();
  if (entry.cid == 0 || cidCache_->dontCache()) volnameTab_.erase(place);
}

int VolCache::AskForVolume(const VolnameKey& key, VolLinkAttributeType vtype, bool needZkInfo,
                           bool needRadaInfo, uint32_t* cid) {
  CidCacheOwner& client = *cidCache_->client();
  rada::ContainerRootLookupRequest request;
  request.set_rootpath(key.volname);
  request.set_wantmirror(key.wantMirror);
  if (!key.srcClusterName.empty()) request.set_srcclustername(key.srcClusterName);
  if (cidCache_->myTopologyNeedsRefresh()) request.set_wantclienttopo(true);
  if (needZkInfo) request.set_needzkinfo(true);
  if (needRadaInfo) request.set_wantradaips(true);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  GTRACE(Cidcache, DEBUG, "Requesting Volume %s srcCluster %s vtype %lld wantMirror %lld",
         key.volname, key.srcClusterName, vtype, key.wantMirror);
  if (needRadaInfo) GTRACE(Cidcache, DEBUG, "Requesting for rada information");

  const std::string what = "Lookup of volume " + key.volname;
  const RadaPolicy policy = {
      .procedure = rada::ContainerRootLookupProc,
      .function = "GetCidForVolume",
      .what = what.c_str(),
      .awaitsMaster = needZkInfo,  // when a client starts, the cluster may be starting, too
      .movesOnAtOnce = true,
  };
  rada::ContainerRootLookupResponse reply;
  uint64_t answered = 0;
  const int err =
      cidCache_->rada().MakeRADARpcCall(policy, request, &reply, [&](const RadaAttempt& attempt) {
        answered = attempt.rada;
        LogAttempt(key.volname, vtype, key.wantMirror, cidCache_->isHardMount(), attempt);
      });
  // ESRCH: there is no master yet. There will be one, so the volume is worth another try.
  if (err) return err == ESRCH ? EAGAIN : err;

  // Do this first of all: it decides which addresses of servers the client can use.
  if (needRadaInfo && reply.ipports_size() > 0) {
    const int clientClass = cidCache_->rada().TakeRadas(reply, answered);
    GTRACE(Cidcache, INFO, "Setting client class, flags are %d", clientClass);
  }
  if (reply.has_clienttopo()) cidCache_->setMyTopology(reply.clienttopo());
  if (reply.has_zkconnectstring()) client.SetZkConnectString(reply.zkconnectstring());
  *cid = AddRootContainer(key, &reply);
  if (*cid) return 0;
  // If the reply names a container, the volume exists, but none of its servers is up. Callers would
  // take an ENOENT for its removal.
  const bool exists = reply.mirrorcontainers_size() > 0 || reply.container().containerid() != 0;
  return exists ? EAGAIN : ENOENT;
}

// Answers the container, or 0 if there is none that can be used.
uint32_t VolCache::AddRootContainer(const VolnameKey& key,
                                    rada::ContainerRootLookupResponse* reply) {
  const std::string topology = cidCache_->myTopology();
  Topology::SortMirrorContainers(reply, topology.data(), topology.size());
  const auto& mirrors = reply->mirrorcontainers();
  const auto isUp = [](const rada::ContainerInfo& copy) {
    return copy.aservers_size() > copy.unreachableservers_size();
  };
  // The service may also call a container gone that only has no servers for the time being. A
  // client whose root lies there keeps it, though its walks fail meanwhile: what it writes must not
  // land in another copy.
  const auto lacksServers = [&](const rada::ContainerInfo& copy) {
    return !isUp(copy) && cidCache_->IsGone(copy.containerid());
  };
  const bool isRoot = key.link == VolnameKey().link;
  if (isRoot && (lacksServers(reply->container()) || std::ranges::any_of(mirrors, lacksServers))) {
    return 0;
  }
  // The nearest mirror may be down, or all of them. Then the volume itself takes their place,
  // unless they are copies of another cluster's volume with the same name.
  const auto mirror = std::ranges::find_if(mirrors, isUp);
  const bool isSource =
      !reply->has_srcclustername() || reply->srcclustername() == cidCache_->clusterName();
  const bool hasVolume = isSource && isUp(reply->container());
  const rada::ContainerInfo& root = mirror != mirrors.end()        ? *mirror
                                    : mirrors.empty() || hasVolume ? reply->container()
                                                                   : mirrors[0];
  const uint32_t cid = root.containerid();
  const LocationOptions options = {
      .isMirror = reply->ismirror(),
      .srcClusterName = reply->has_srcclustername() ? reply->srcclustername().c_str() : nullptr};
  if (cid != 0 && cidCache_->AddContainerInfo(cid, root, options)) return cid;
  // If only its servers are down, clients that have used the volume go on waiting for them.
  std::lock_guard<std::mutex> hold(volnameMtx_);
  const bool isDown = mirrors.empty() && root.iservers_size() + root.uservers_size() > 0;
  return isDown && volnameTab_[key]->cid == cid ? cid : 0;
}

}  // namespace vorl::fs
