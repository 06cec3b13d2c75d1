#include <errno.h>

#include <algorithm>

#include "fs/client/fileclient/cc/location/backoff.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/topology.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

// Finds the servers of a container, and the one that a request goes to.
namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationCidcacheLookup;

// How many seconds a server stays marked as down although the location service reaches it. After
// that it counts as alive again.
constexpr uint32_t ReturnSeconds = 300;
// The least time between two questions for a container's new master, however many threads wait.
constexpr uint32_t ElectionMillis = 100;
// The same for a snapshot or a mirror. Updates fail meanwhile, so it is short.
constexpr uint32_t CopyMillis = 1000;
// How many times a request on a soft mount looks for a server. Then it fails.
constexpr int SoftMountTries = 3;

constexpr RadaPolicy LookupPolicy = {
    .procedure = rada::ContainerLookupProc,
    .function = "AllocateAndFillEntry",
    .what = "ContainerLookup RPC",
    .maxNoMaster = 3,
    .exhausted = EAGAIN,
};

void LogLookup(uint32_t cid, bool isHardMount, const RadaAttempt& last) {
  const int result = last.err ? last.err : last.status;
  GTRACE(Cidcache, DEBUG,
         "lookup cid %llu, at RADA %lld.%lld.%lld.%lld:%lld, hardmnt %lld, return %lld", cid,
         PEER_ARGS(last.rada), isHardMount, result);
  if (last.err) {
    GTRACE(
        Cidcache, ERROR,
        "ContainerLookup RPC error %s(%lld) to RADA %lld.%lld.%lld.%lld:%lld for cid %llu failed",
        STRERROR(last.err), last.err, PEER_ARGS(last.rada), cid);
  } else if (last.status == ENOENT) {
    GTRACE(Cidcache, ERROR,
           "ContainerLookup failed, %s(%lld), No servers found for cid %llu at RADA: "
           "%lld.%lld.%lld.%lld:%lld",
           STRERROR(ENOENT), ENOENT, cid, PEER_ARGS(last.rada));
  } else if (last.status != 0 && last.status != ESRCH && last.status != EROFS &&
             last.status != ServerAsksToRetry) {
    GTRACE(Cidcache, ERROR,
           "ContainerLookup failed, rada returned error %s(%lld) for cid %llu, RADA: "
           "%lld.%lld.%lld.%lld:%lld",
           STRERROR(last.status), last.status, cid, PEER_ARGS(last.rada));
  }
}

// Whether the container has servers, though none of them is up.
bool AreServersDown(const rada::ContainerLookupResponse& reply) {
  if (reply.containers().empty()) return false;
  const rada::ContainerInfo& info = reply.containers(0);
  return info.iservers_size() > 0 || info.uservers_size() > 0;
}

}  // namespace

constinit thread_local CidCache::Gone CidCache::gone_ = {};

RpcBinding* CidCache::GetBinding(uint32_t cid, bool isUpdate, int* serverId, int* err) {
  const int row = FindServer("GetBinding", &cid, isUpdate, err);
  if (row == 0) return nullptr;
  *serverId = row;
  return servers_[row].BindingFor(cid);
}

ServerBindings CidCache::GetAllBindings(uint32_t cid, bool isUpdate, int* err) {
  const int row = FindServer("GetAllBindings", &cid, isUpdate, err);
  return row ? servers_[row].bindings() : ServerBindings();
}

ServerBindings CidCache::GetKnownBindings(uint32_t cid, bool isUpdate) {
  ContainerLocation location;
  if (!cidTab_.LookupFast(LocatedBy(cid), &location)) return {};
  const int row = GetServerIndex(location, isUpdate);
  return row ? servers_[row].bindings() : ServerBindings();
}

// Updates wait for the master even if it is down, so it counts here too. If there is none, they
// wait for the location service to choose one, which mustn't hold up other work for a replica's
// server. The name of a known server is the address of its first binding, which all clients of the
// process share.
ServerName CidCache::ServerOf(uint32_t cid, bool isUpdate, uint32_t cinum) {
  if (const ServerName busy = busyPlaces_.NameOf(cid, cinum)) return busy;
  const uint32_t wanted = cid;
  cid = LocatedBy(wanted);
  ContainerLocation location;
  int row = 0;
  if (cidTab_.LookupFast(cid, &location)) {
    row = isUpdate ? location.master : GetServerIndex(location, false);
    if (!row && (!isUpdate || IsSnapOrMirror(wanted))) row = location.server[0];
  }
  if (row) return reinterpret_cast<uintptr_t>(servers_[row].bindings()[0]);
  return (reinterpret_cast<uintptr_t>(this) + (uint64_t{cid} << 20)) | ContainerBit;
}

uint32_t CidCache::LocatedBy(uint32_t cid) {
  if (!SnapMap::isSnapShot(cid)) return cid;
  const uint32_t rwCid = snapMap_.GetRWCid(cid);
  return rwCid ? rwCid : cid;
}

// Answers the server's row. If there is none, answers 0 and sets `err`. `locatedBy` comes in as the
// wanted container, and leaves as the one whose location counts.
int CidCache::FindServer(const char* function, uint32_t* locatedBy, bool isUpdate, int* err) {
  GTRACE(Cidcache, DEBUG, "%s: for cid %lld isUpd %lld", function, *locatedBy, isUpdate);
  if (*locatedBy == 0) {
    GTRACE(Cidcache, ERROR, "%s failed, req for invalid cid 0", function);
    *err = EINVAL;
    return 0;
  }
  const uint32_t wanted = *locatedBy;
  *locatedBy = LocatedBy(wanted);
  ContainerLocation location;
  const int row =
      cidTab_.LookupFast(*locatedBy, &location) ? GetServerIndex(location, isUpdate) : 0;
  return row ? row : FindServerSlowly(function, wanted, isUpdate, err);
}

// A function of its own, so that FindServer stays fast: nearly all calls find their server in the
// cache, and don't need these variables.
int CidCache::FindServerSlowly(const char* function, uint32_t wanted, bool isUpdate, int* err) {
  const uint32_t cid = LocatedBy(wanted);
  for (int tries = 1;; ++tries) {
    ContainerLocation location;
    *err = Locate(cid, isUpdate, &location);
    if (*err == ServerAsksToRetry) {
      location = {};
    } else if (*err) {
      GTRACE(Cidcache, ERROR, "%s failed, could not allocate entry for cid %llu, in cidcache",
             function, cid);
      return 0;
    }
    if (const int row = GetServerIndex(location, isUpdate)) return row;

    if (!isUpdate) {
      if (const int row = ReviveServer(location)) return row;
    } else if (location.master) {
      RpcBinding* const master = servers_[location.master].BindingFor(cid);
      // If this fails, ReportNodeFailure has tried everything itself.
      if ((*err = ReportNodeFailure(cid, master, location.master))) return 0;
      // The master is alive after all. Don't look it up again: reads that it doesn't answer may
      // mark it as down each time, and this would go on for ever.
      if (IsServerAlive(location.master)) return location.master;
    } else if (SnapMap::isSnapShot(wanted) || location.IsCopy()) {
      *err = ENOENT;
      return 0;
    }
    // No server is up, or the location service is choosing a master.
    if (Impatience::IsOn() || (tries >= SoftMountTries && !isHardMount())) {
      *err = EAGAIN;
      return 0;
    }
    GTRACE(Cidcache, INFO, "RandomMilliBackoff in function %s at %d min %llu max %llu", function,
           __LINE__, 100, 500);
    RadaRandomMilliBackoff(100, 500, TraceModule::Cidcache);
  }
}

// Takes the location from the cache. But if that has no server for a read or no master for an
// update, asks the location service, which may know better by now. Answers like AskForContainer.
int CidCache::Locate(uint32_t cid, bool isUpdate, ContainerLocation* location) {
  if (!isUpdate && cidTab_.LookupFast(cid, location) && !GetServerIndex(*location, isUpdate)) {
    cidTab_.Remove(cid);  // even if it is pinned
  }
  const int err = AllocateAndFillEntry(cid, isUpdate, location);
  if (err || !isUpdate || location->master || !IsTimeToAskAgain(cid)) return err;
  // The location stays in the cache while this asks again, for reads go to a replica meanwhile. A
  // copy's stays in any case: table requests become reads only if it is known as a copy.
  ContainerLocation latest;
  const int failure = AskForContainer(cid, isUpdate, &latest);
  if (failure == ServerAsksToRetry) return 0;
  if (failure == ENOENT && !location->IsCopy()) cidTab_.Remove(cid);
  *location = latest;
  return failure;
}

// Whether to ask where the container's new master is. If not, a thread has just asked. For a mirror
// that thread must have its answer, too: this call would fail, though the mirror may have got a
// master long ago.
bool CidCache::IsTimeToAskAgain(uint32_t cid) {
  const uint32_t now = Clock::Get().SteadyMillis();
  bool isTime = false;
  cidTab_.Change(cid, [&](ContainerLocation* location) {
    isTime = now - location->askedMillis >= (location->IsCopy() ? CopyMillis : ElectionMillis);
    if (isTime && !location->isMirror) location->askedMillis = now;
    return true;
  });
  return isTime;
}

int CidCache::GetServerIndex(const ContainerLocation& location, bool isUpdate) const {
  // While no master is known, the replicas are all there is to read from.
  if (location.master && location.SticksToMaster()) {
    GTRACE(Cidcache, DEBUG,
           "OnMasterFailover set for cid: %llu stick to master: %lld.%lld.%lld.%lld:%lld",
           location.cid, PEER_ARGS(PeerOf(location.master)));
  } else if (!isUpdate) {
    // Reads in a hurry take turns among slow servers: one may hang, and another one have been late
    // only once.
    int slow = 0;
    for (int i = 0; i < location.numServers; ++i) {
      const int row = location.server[i];
      if (servers_[row].isDown() || location.IsRefusedBy(i)) continue;
      if (slow && i >= location.numReachable) break;
      if (!servers_[row].isSlow()) return row;
      if (!slow || (Impatience::IsOn() && servers_[row].slowUntil() < servers_[slow].slowUntil())) {
        slow = row;
      }
    }
    if (slow) return slow;
  }
  return location.master && servers_[location.master].isDown() ? 0 : location.master;
}

// A read must go somewhere, even if none of the container's servers answered lately. Takes the
// server that has been down for longest. So they take turns: else a dead server would hide those
// that have come back.
int CidCache::ReviveServer(const ContainerLocation& location) {
  const uint16_t* const end = location.server + location.numReachable;
  const uint16_t* const first = std::min_element(location.server, end, [this](int a, int b) {
    return servers_[a].markedDownAt() < servers_[b].markedDownAt();
  });
  if (first == end) return 0;
  servers_[*first].markAlive();
  return *first;
}

// Takes the location from the cache, or asks the location service for it. Answers like
// AskForContainer.
int CidCache::AllocateAndFillEntry(uint32_t cid, bool isUpdate, ContainerLocation* location) {
  if (cidTab_.LookupFast(cid, location)) return 0;
  GTRACE(Cidcache, DEBUG, ">allocate and fill for cid %llu, isUpd %lld", cid, isUpdate);
  // Another thread may be waiting for the servers already.
  if (Impatience::IsOn()) return AskForContainer(cid, isUpdate, location);
  if (cidTab_.LookupOrCreate(cid, location)) return 0;

  struct Guard {
    ~Guard() { table.Release(cid); }
    CidTable& table;
    const uint32_t cid;
  } guard{cidTab_, cid};
  // The threads that need this container wait for this one, so together they ask only now and then.
  int err;
  while ((err = AskForContainer(cid, isUpdate, location)) == ServerAsksToRetry && isHardMount()) {
    RadaRandomMilliBackoff(100, 500, TraceModule::Cidcache);
  }
  return err;
}

// Answers 0 or an error code: ServerAsksToRetry if all servers of the container are down, or if the
// location service says so.
int CidCache::AskForContainer(uint32_t cid, bool isUpdate, ContainerLocation* location) {
  rada::ContainerLookupRequest request;
  request.add_containerid(cid);
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;

  rada::ContainerLookupResponse reply;
  RadaAttempt last = {};
  const int err =
      rada_->MakeRADARpcCall(LookupPolicy, request, &reply, [&](const RadaAttempt& now) {
        last = now;
        LogLookup(cid, isHardMount(), last);
      });
  gone_ = {this, last.status == ENOENT ? cid : 0};
  if (last.status == ENOENT) volCache_.RemoveVolumeEntryForCid(cid);
  if (err) {
    err == ServerAsksToRetry ? TellIfServed(cid, false) : ForgetUnserved(cid);
    return err;
  }

  *location =
      reply.containers().empty() ? ContainerLocation{} : PopulateEntry(cid, reply.containers(0));
  if (location->numServers == 0 && AreServersDown(reply)) {
    TellIfServed(cid, false);
    return ServerAsksToRetry;
  }
  if (location->numServers == 0) {
    GTRACE(Cidcache, ERROR,
           "ContainerLookup failed, rada returned empty list, no servers found for cid %llu, RADA: "
           "%lld.%lld.%lld.%lld:%lld",
           cid, PEER_ARGS(last.rada));
    ForgetUnserved(cid);
    return ENOENT;
  }
  // Only updates need a master. Snapshots and mirrors have none.
  const bool isServed = location->master || location->IsCopy();
  if (isUpdate || isServed) TellIfServed(cid, isServed);
  GTRACE(Cidcache, DEBUG, "ContainerLookup: RADA returned %llu servers for cid %llu",
         reply.containers(0).aservers_size(), cid);
  cidTab_.Store(*location);
  return 0;
}

void CidCache::TellIfServed(uint32_t cid, bool isServed) {
  if (!isServed && Impatience::IsOn()) return;  // this call can do without
  std::unique_lock<std::mutex> lock(unservedMtx_);
  const bool isNews = isServed ? unserved_.erase(cid) > 0 : unserved_.insert(cid).second;
  lock.unlock();
  if (!isNews) return;
  if (isServed) {
    GTRACE(Cidcache, ERROR, "Container %llu is served again", cid);
  } else {
    GTRACE(Cidcache, ERROR, "Container %llu has no master now. Calls that need one %s", cid,
           isHardMount() ? "wait" : "fail");
  }
}

void CidCache::ForgetUnserved(uint32_t cid) {
  std::lock_guard<std::mutex> hold(unservedMtx_);
  unserved_.erase(cid);
}

// Call this without the lock of cidTab_: it looks for bindings, and may add servers.
ContainerLocation CidCache::PopulateEntry(uint32_t cid, rada::ContainerInfo cinfo) {
  const std::string topology = myTopology();
  Topology::SortActiveServers(&cinfo, topology.data(), topology.size());
  const int reachable = cinfo.aservers_size() - cinfo.unreachableservers_size();
  const uint32_t now = Clock::Get().WallSeconds();

  std::vector<int> local, remote, unreachable;
  for (int i = 0; i < std::min(cinfo.aservers_size(), ContainerLocation::MaxReplicas); ++i) {
    const int row = servers_.AddServer(cinfo.aservers(i), rada_->getIPType());
    if (row == 0) {
      GTRACE(Cidcache, ERROR, "ContainerInfo reported with a server with no ips for cid: %llu",
             cid);
      continue;
    }
    if (i >= reachable) {
      unreachable.push_back(row);
      continue;
    }
    FServer& server = servers_[row];
    if (const uint32_t since = server.markedDownAt(); since && now >= since + ReturnSeconds) {
      GTRACE(Cidcache, DEBUG, "PopulateEntry: marking %lld.%lld.%lld.%lld:%lld alive",
             PEER_ARGS(PeerOf(row)));
      server.markAlive();
    }
    const RpcBinding& binding = *server.bindings()[0];
    const bool near = binding.peerLocal_ && !(binding.flags_ & RpcBinding::AdvertiseExternalIps);
    (near ? local : remote).push_back(row);
  }

  ContainerLocation location{.cid = cid};
  for (const auto* rows : {&local, &remote, &unreachable}) {
    for (int row : *rows) location.server[location.numServers++] = row;
  }
  location.numReachable = local.size() + remote.size();
  location.isSnap = cinfo.has_snapshotid();
  location.isMirror = cinfo.has_mirrorcontainer();
  // Without a location service nobody could find the container again, so its location stays.
  location.noDelete = !rada_->HasRadas();
  if (cinfo.has_mserver())
    location.master = servers_.AddServer(cinfo.mserver(), rada_->getIPType());
  GTRACE(Cidcache, DEBUG, "PopulateEntry: for CID:%llu local:%lld remote:%lld unreachable:%lld ",
         cid, local.size(), remote.size(), unreachable.size());
  for (int i = 0; i < location.numServers; ++i) {
    GTRACE(Cidcache, DEBUG,
           "PopulateEntry: for CID:%llu server order:%lld actual serverIdx:%llu server "
           "Ip[:%llu]:%lld.%lld.%lld.%lld:%lld",
           cid, i, location.server[i], 0, PEER_ARGS(PeerOf(location.server[i])));
  }
  return location;
}

uint64_t CidCache::PeerOf(int row) const {
  return row ? servers_[row].bindings()[0]->GetPeer() : 0;
}

int CidCache::GetHostsPortsForCid(uint32_t cid, std::vector<std::string>* hostnames,
                                  std::vector<uint16_t>* ports, const char** master,
                                  uint16_t* masterPort) {
  ContainerLocation location;
  if (const int err = AllocateAndFillEntry(LocatedBy(cid), false, &location)) return -err;
  for (int i = 0; i < location.numServers; ++i) {
    const FServer& server = servers_[location.server[i]];
    if (!server.hostname()) continue;
    if (hostnames) hostnames->push_back(server.hostname());
    if (ports) ports->push_back(server.port());
  }
  const FServer* const server = servers_.Get(location.master);
  if (master) *master = server ? server->hostname() : nullptr;
  if (masterPort) *masterPort = server ? server->port() : 0;
  return 0;
}

int CidCache::GetIpPortsForCid(uint32_t cid, std::vector<uint64_t>* ipPorts) {
  ContainerLocation location;
  if (const int err = AllocateAndFillEntry(cid, false, &location)) return -err;
  for (int i = 0; i < location.numServers; ++i) {
    ipPorts->push_back(PeerOf(location.server[i]));
  }
  return 0;
}

}  // namespace vorl::fs
