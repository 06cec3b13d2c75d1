// A daemon's start, its registration with the location service, and the user for whom it acts.

#include <cstdlib>
#include <map>
#include <mutex>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"

using namespace vorl::fs;

constinit key_t vorl::fs::fuseStatsKey = 5660;
constinit std::atomic<uint32_t> vorl::fs::libIndex{0};

namespace {

constexpr auto ThisFile = TraceFile::FuseSession;

constexpr int TraceStringBytes = 128;
constexpr uint32_t LocationSeconds = 3600;
constexpr size_t StatsSegmentBytes = 109'448;

using Hold = std::lock_guard<std::mutex>;

// The lock is held during a registration or a heartbeat: only one thread at a time may do these for
// a client.
std::mutex& RegistrationLockOf(const ClusterClient* client) {
  static std::mutex mtx;
  static auto& locks = *new std::map<const ClusterClient*, std::mutex>;
  Hold hold(mtx);
  return locks[client];
}

// Lets the process count in a shared memory segment. Every local user can write there, so nothing
// in it is believed. If there is no segment, the process goes on counting in its own block.
void AttachStats() {
  if (Stats* const segment =
          Stats::CreateShm(fuseStatsKey, StatsSegmentBytes, StatsProcessIdFuse, 0666)) {
    serverStats = segment;
  } else {
    GTRACE(FuseAPI, ERROR, "Create/Attach to stats shared memory failed.");
  }
}

int Start(const char* logFile, init_params_t* params) {
  if (init(nullptr, logFile, TraceStringBytes) != 0) return EIO;
  SetMaxReadAheadSessions(params->ra_sessions);
  params->chunksize = ccp.load()->fuseChunkSize;
  if (params->flushInline) confFlushInline = true;
  confFastLocalDirectIO = params->fastLocalDirectIO;
  GTRACE(FuseAPI, ERROR, "Shmid to be used by the FUSE daemon %d", GT.load()->shmid());
  libIndex = params->lib_index;
  return 0;
}

int Connect(const char* cluster, hdfsFS* fs, uint64_t* clusterId) {
  int err = 0;
  ClusterClient* const client = connectCluster(cluster, &err);
  if (!client) return err;
  if (!(*fs = GetFSFromClient(client, nullptr))) {
    ReleaseConnection(client);
    return EINVAL;
  }
  if (clusterId) *clusterId = client->clusterId_;
  client->isFuseClient_ = true;
  if (!getenv("VORL_CIDCACHE_EXPIRE_SECS")) SetExpireCidCacheInSecs(LocationSeconds);
  SetFSHandleType(*fs, FUSE);
  return 0;
}

}  // namespace

int fuseInit(const char* logFile, init_params_t* params) {
  return MinusOne(params ? Guarded([&] { return Start(logFile, params); }) : EINVAL);
}

int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterId) {
  if (fs) *fs = nullptr;
  return MinusOne(cluster && fs ? Guarded([&] { return Connect(cluster, fs, clusterId); })
                                : EINVAL);
}

int fuseGetClusters(char** list, int capacity, int* count) {
  if (count) *count = -1;
  if (!list || !count || capacity < 0) return Code(EINVAL);
  FCClusterConfParser* const table = ccp;
  if (!table) return MinusOne(EIO);
  return Code(Guarded([&] { return table->GetClusters(list, capacity, count) ? errno : 0; }));
}

int fuseRegister(hdfsFS fs, const char* mountPath, int posixClientType, uint64_t* fsId,
                 int* shutdown, bool registerAsNfs, uint32_t heartbeatInterval) {
  return Mixed(OnClient(Half::ByPath, fs, {mountPath && fsId && shutdown}, [&](auto* client) {
    static std::once_flag attached;
    std::call_once(attached, AttachStats);
    Hold hold(RegistrationLockOf(client));
    bool ends = false;
    const int err =
        client->RegisterPosixClient(mountPath, posixClientType, fsId, &ends, registerAsNfs,
                                    std::min<uint32_t>(heartbeatInterval, INT_MAX / 1000));
    *shutdown = ends;
    return err;
  }));
}

int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs) {
  return Mixed(OnClient(Half::ByPath, fs, {{reRegister}}, [&](ClusterClient* client) {
    Hold hold(RegistrationLockOf(client));
    bool again = false;
    const int err = client->FuseHeartbeat(fsId, &again, heartbeatAsNfs);
    *reRegister = again;
    return err;
  }));
}

int fuseMarkClient(hdfsFS fs, uint32_t) {
  return GetClientFromFS(fs) ? 0 : -1;
}

uint64_t get_time_of_day(timeval*) {
  return Clock::Get().WallMillis();
}

int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp) {
  // This doesn't use OnClient: for the handle of a C client, that would give the thread its former
  // user back at the end.
  if (const int code = Check(Half::ByPath, {{fs && fs->clnt, "Null fs"}})) return MinusOne(code);
  return MinusOne(Guarded([&] {
    ClusterClient::SetThreadLocalUserInfo(uid, nullptr, 0, gid, nullptr, 0, clientIp);
    return 0;
  }));
}

int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid) {
  if (!fs) return 0;
  return WithHandle(fs, [&](ClusterClient* client) { return client->IsPartOfGroup(uid, gid); });
}

bool canReadAhead() {
  return TakeReadAheadSession();
}

void closeRASession() {
  ReturnReadAheadSession();
}
