/*
 * Puts questions to the location service and turns the replies into sizes, mount points, users and
 * bindings. A method typically fills a request, adds the client's credentials, and passes it with
 * a policy to MakeRADARpcCall, together with a function that sees the attempts and logs them. In
 * an attempt, `err` tells how the call itself went and `status` what the server answered. Some
 * methods build on others: the text for the coordination service and the size of a volume can both
 * fall back on getClusterInfo. Results are 0 or an error number, apart from the methods that
 * answer a binding or a text.
 */
#include <errno.h>

#include <algorithm>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

// Questions to the location service, whose answers aren't kept.
namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationRadaqueries;

// These statuses mean that another try may help, so the log functions below don't treat them as
// errors of the request.
bool IsRetried(int status) {
  return status == ESRCH || status == EROFS || status == ServerAsksToRetry;
}

// Whether an error is worth a log line here. Errors about tickets aren't: the request loop logs
// them itself.
bool GotNoAnswer(const RadaAttempt& attempt) {
  return attempt.err != 0 && !IsOfTicket(attempt.err);
}

void LogError(const char* request, const RadaAttempt& attempt) {
  if (!GotNoAnswer(attempt)) return;
  GTRACE(Cidcache, ERROR, "%s RPC error %s(%lld) for RADA %lld.%lld.%lld.%lld:%lld", request,
         STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
}

// Writes a debug line for any attempt, and an error line only for a final status. An attempt
// without an answer is left to LogError, so callers use both.
void LogAnswer(const char* request, const RadaAttempt& attempt) {
  GTRACE(Cidcache, DEBUG, "%s to RADA %lld.%lld.%lld.%lld:%lld, return %lld resp status %lld",
         request, PEER_ARGS(attempt.rada), attempt.err, attempt.status);
  if (attempt.status == 0 || IsRetried(attempt.status)) return;
  GTRACE(Cidcache, ERROR, "%s failed, rada returned error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
         request, STRERROR(attempt.status), attempt.status, PEER_ARGS(attempt.rada));
}

// Converts sizes from MB to bytes. The pointers may be null.
void SetSizes(uint64_t capacityMB, uint64_t usedMB, uint64_t* capacity, uint64_t* used) {
  if (capacity) *capacity = capacityMB << 20;
  // A volume or cluster may report more use than it has room for. The cap keeps `used` from
  // exceeding `capacity`: 150 MB used of 100 MB gives 100 MB, so a caller can subtract the two
  // without going below zero.
  if (used) *used = std::min(usedMB, capacityMB) << 20;
}

// Takes the sizes of the whole cluster, which two kinds of replies have. Answers 0, or ENOENT if
// they are missing.
template <class Reply>
int TakeClusterSizes(const Reply& reply, uint64_t* capacity, uint64_t* used) {
  // Only the capacity must be there. A missing occupied size reads as 0, so a reply with a
  // capacity of 100 alone gives 100 MB and 0. On ENOENT the outputs aren't touched, which is why
  // callers set them to 0 first.
  if (!reply.has_clustercapacitysizemb()) return ENOENT;
  SetSizes(reply.clustercapacitysizemb(), reply.clusteroccupiedsizemb(), capacity, used);
  return 0;
}

// Takes the volume's own sizes if it has a quota, else those of the whole cluster. Answers 0, or
// ENOENT if they are missing.
int TakeVolumeSizes(const rada::VolumeLookupResponse& reply, uint64_t* capacity, uint64_t* used) {
  const rada::VolumeInfo& volume = reply.volinfo();
  // A quota of 0 stands for none. A reply without any volume record reads as 0 too and so also
  // gives the sizes of the cluster.
  if (volume.volproperties().volumequotasizemb() == 0) {
    return TakeClusterSizes(reply, capacity, used);
  }
  // The properties tell that there is a quota, but the figures are in a record of their own.
  // Without it the use is unknown, and the sizes of the cluster would be wrong for a limited
  // volume.
  if (!volume.has_volquota()) return ENOENT;
  SetSizes(volume.volquota().volumequotasizemb(), volume.volquota().volumeusedsizemb(), capacity,
           used);
  return 0;
}

}  // namespace

// Looks up `cidLen` containers with one request. If the credentials can't be added, that error is
// returned and no server is asked. A container that the service doesn't know gives ENOENT.
int CidCache::getContainerInfo(const uint32_t* cidList, int cidLen,
                               rada::ContainerLookupResponse* resp) {
  constexpr RadaPolicy Policy = {.procedure = rada::ContainerLookupProc,
                                 .function = "getContainerInfo",
                                 .what = "GetContainerInfo",
                                 .retriesWhenAsked = true};
  rada::ContainerLookupRequest request;
  request.mutable_containerid()->Add(cidList, cidList + cidLen);
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  return rada_->MakeRADARpcCall(Policy, request, resp, [](const RadaAttempt& attempt) {
    // Being told to try again is expected while the service is busy or changing, so it gets a
    // debug line only. Other statuses aren't logged here; the caller learns of them from the
    // result.
    if (attempt.status == ESRCH || attempt.status == ServerAsksToRetry) {
      GTRACE(Cidcache, DEBUG,
             "GetContainerInfo, rada %lld.%lld.%lld.%lld:%lld says try-again with errno %lld",
             PEER_ARGS(attempt.rada), attempt.status);
    } else if (GotNoAnswer(attempt)) {
      GTRACE(Cidcache, ERROR,
             "ContainerLookupProc failed, error %s(%lld)  RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
    }
  });
}

// Asks the service anew for the one container that LocatedBy answers for `cid`, and enters its
// master in the server table. Answers null if the question fails, if the reply names no container,
// or if AddServer gives row 0, which here means that there is no usable server.
RpcBinding* CidCache::AskForMaster(uint32_t cid) {
  cid = LocatedBy(cid);
  rada::ContainerLookupResponse reply;
  if (getContainerInfo(&cid, 1, &reply) || reply.containers().empty()) return nullptr;
  const int row = servers_.AddServer(reply.containers(0).mserver(), rada_->getIPType());
  return row ? servers_[row].BindingFor(cid) : nullptr;
}

// With `diskUsageOnly` the request asks for a shorter reply, which is enough for getDiskStatus.
// Other fields may then be missing, so a caller must check that a field is there before using it.
int CidCache::getClusterInfo(rada::ClusterInfoResponse* resp, bool diskUsageOnly) {
  constexpr RadaPolicy Policy = {.procedure = rada::ClusterInfoProc,
                                 .function = "getClusterInfo",
                                 .what = "ClusterInfoRequest RPC",
                                 .masterFirst = true};
  rada::ClusterInfoRequest request;
  request.set_diskusageonly(diskUsageOnly);
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  return rada_->MakeRADARpcCall(Policy, request, resp, [](const RadaAttempt& attempt) {
    LogError("ClusterInfoRequest", attempt);
    LogAnswer("ClusterInfoRequest", attempt);
  });
}

int CidCache::getZkConnectInfo(rada::GetZkConnectStringResponse* resp) {
  constexpr RadaPolicy Policy = {.procedure = rada::GetZkConnectStringProc,
                                 .function = "getZkConnectInfo",
                                 .what = "GetZkConnectStringRequest RPC",
                                 .mayBeUnknown = true};
  rada::GetZkConnectStringRequest request;
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  return rada_->MakeRADARpcCall(Policy, request, resp, [](const RadaAttempt& attempt) {
    // A server that doesn't know this procedure is no error, as getZkConnectString has another way
    // to ask. It gets a debug line, other errors the usual one.
    if (attempt.err == ENOSYS) {
      GTRACE(Cidcache, DEBUG,
             "GetZkConnectStringRequest RPC not supported for RADA %lld.%lld.%lld.%lld:%lld",
             PEER_ARGS(attempt.rada));
    } else {
      LogError("GetZkConnectStringRequest", attempt);
    }
    LogAnswer("GetZkConnectStringRequest", attempt);
  });
}

// Older servers can't be asked for this text alone. They tell it with other figures of the cluster.
std::string CidCache::getZkConnectString() {
  rada::GetZkConnectStringResponse reply;
  // An error and a reply without the text are treated alike: both lead on to the next way of
  // asking.
  if (getZkConnectInfo(&reply) == 0 && reply.has_zkconnectstring()) return reply.zkconnectstring();
  // The disk usage request comes first and the full one only if the text is missing there. A
  // failure of the first doesn't end the search. If neither helps, the answer is an empty string,
  // so a caller can't tell an error from a text that isn't set.
  for (const bool diskUsageOnly : {true, false}) {
    rada::ClusterInfoResponse info;
    if (getClusterInfo(&info, diskUsageOnly) == 0 && info.has_zkconnectstring()) {
      return info.zkconnectstring();
    }
  }
  return "";
}

int CidCache::getDiskStatus(uint64_t* capacity, uint64_t* used) {
  // Set before anything can fail, so that a caller who ignores the error sees 0 and not whatever
  // was in the variables.
  SetSizes(0, 0, capacity, used);
  rada::ClusterInfoResponse reply;
  if (const int err = getClusterInfo(&reply, true)) return err;
  const int err = TakeClusterSizes(reply, capacity, used);
  GTRACE(Cidcache, DEBUG, "ClusterInfoRequest successful: capacity %lu, used %lu",
         capacity ? *capacity : 0, used ? *used : 0);
  return err;
}

// Finds the sizes that apply to a file: those of its volume if it has a quota, else those of the
// whole cluster. The volume is looked up by the container of `fid`. Either output may be null, and
// both are 0 after an error.
int CidCache::GetDiskStatusForFid(const FidMsg* fid, uint64_t* capacity, uint64_t* used) {
  constexpr RadaPolicy Policy = {.procedure = rada::VolumeLookupProc,
                                 .function = "GetDiskStatusForFid",
                                 .what = "VolumeLookupRequest RPC",
                                 .masterFirst = true};
  SetSizes(0, 0, capacity, used);
  if (!fid) {
    GTRACE(Cidcache, ERROR, "fid is NULL");
    return EINVAL;
  }
  rada::VolumeLookupRequest request;
  request.set_rootcid(fid->cid());
  // Has the cluster's sizes sent along, so that a volume without a quota needs no second request.
  request.set_needclusterinfo(true);
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  rada::VolumeLookupResponse reply;
  // Kept beyond the call, because the result alone doesn't tell a server's ENOENT from an error of
  // the call. It starts with zeros, so without an attempt the status is 0 and nothing falls back.
  RadaAttempt last = {};
  const int result =
      rada_->MakeRADARpcCall(Policy, request, &reply, [&last](const RadaAttempt& attempt) {
        last = attempt;
        GTRACE(Cidcache, DEBUG, "VolumeLookupRequest to RADA %lld.%lld.%lld.%lld:%lld, return %lld",
               PEER_ARGS(attempt.rada), attempt.err);
        LogError("VolumeLookupRequest", attempt);
      });
  // The service knows no volume for this container, so the file gets the sizes of the whole
  // cluster. This must come before the check of `result`, which would otherwise end the method
  // with an error.
  if (last.status == ENOENT) {
    GTRACE(Cidcache, DEBUG,
           "VolumeLookupRequest returned ENOENT. Falling back toClusterInfoRequest");
    return getDiskStatus(capacity, used);
  }
  if (result) return result;
  const int err = TakeVolumeSizes(reply, capacity, used);
  GTRACE(Cidcache, DEBUG, "VolumeLookupRequest successful: fid %u.%u.%u capacity %lu, used %lu",
         fid->cid(), fid->cinum(), fid->uniq(), capacity ? *capacity : 0, used ? *used : 0);
  return err;
}

// Tells where a volume is mounted and whether it is the root volume of the cluster, which is known
// by its name. The two outputs are written only on success. Errors come in two forms: a positive
// number if the question failed, and -ENOENT if the volume exists but isn't mounted.
int CidCache::GetVolumeMountPoint(int volId, FidMsg* mntPnt, bool* isClusterRoot) {
  constexpr RadaPolicy Policy = {.procedure = rada::VolumePropertiesLookupProc,
                                 .function = "GetVolumeMountPoint",
                                 .what = "VolumePropertiesLookupRequest"};
  rada::VolumePropertiesLookupRequest request;
  request.set_volumeid(volId);
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  rada::VolumePropertiesLookupResponse reply;
  RadaAttempt last = {};
  const int err = rada_->MakeRADARpcCall(Policy, request, &reply, [&](const RadaAttempt& attempt) {
    last = attempt;
    GTRACE(Cidcache, DEBUG, "GetVolMntPnt returns: %lld, numTries:%lld", attempt.err,
           attempt.numTries);
    // An error of the call goes before the status, which means nothing if no answer came.
    const int result = attempt.err ? attempt.err : attempt.status;
    if (GotNoAnswer(attempt) || attempt.status == EROFS) {
      GTRACE(Cidcache, ERROR,
             "VolumePropertiesLookupRequest failed err=%s, %lld, volId=%llu, RADA: "
             "%lld.%lld.%lld.%lld:%lld backing off ...",
             STRERROR(result), result, volId, PEER_ARGS(attempt.rada));
    } else if (attempt.status != 0 && attempt.status != ESRCH) {
      GTRACE(Cidcache, ERROR,
             "VolumePropertiesLookupRequest failed, rada returned err %s(%lld), RADA: "
             "%lld.%lld.%lld.%lld:%lld",
             STRERROR(result), result, PEER_ARGS(attempt.rada));
    }
  });
  // The function above logged single attempts. This line tells that the request was given up after
  // them, and is left out for statuses that were logged as final there.
  if (err && (GotNoAnswer(last) || last.status == EROFS)) {
    GTRACE(Cidcache, ERROR,
           "VolumePropertiesLookupRequest failed, RPC returned err %s(%lld), RADA: "
           "%lld.%lld.%lld.%lld:%lld",
           STRERROR(err), err, PEER_ARGS(last.rada));
  }
  if (err) return err;
  const rada::VolumeProperties& volume = reply.volproperties();
  if (!volume.mounted()) {
    GTRACE(Cidcache, ERROR, "VolumePropertiesLookupRequest: volume %llu is not mounted", volId);
    // Negative on purpose of telling the cases apart: an unknown volume gives ENOENT from the
    // server, a volume that isn't mounted gives -ENOENT.
    return -ENOENT;
  }
  *mntPnt = volume.mountdirfid();
  *isClusterRoot = volume.volumename() == VorlClusterDefaults::default_instance().clusterrootname();
  return 0;
}

// Resolves a user name to a user id, group ids and the impersonation message. Unlike most requests
// here, this one carries no credentials of the client. The outputs are written only on success, so
// after an error they still hold what the caller put there, and former group ids are replaced, not
// added to.
int CidCache::GetUserInfoFromRADA(const char* username, uid_t* uid, std::vector<gid_t>* gids,
                                  std::string* encryptedImpersonationMsg) {
  constexpr RadaPolicy Policy = {.procedure = rada::ResolveUserProc,
                                 .function = "GetUserInfoFromRADA",
                                 .what = "ResolveUser",
                                 .retriesWhenAsked = true};
  GTRACE(Cidcache, DEBUG, "Enter GetUserInfoFromRADA, username: %s", username);
  rada::ResolveUserRequest request;
  request.set_username(username);
  rada::ResolveUserResponse reply;
  int err = rada_->MakeRADARpcCall(Policy, request, &reply, [&](const RadaAttempt& attempt) {
    // The order matters for the log: statuses to be retried are sorted out first, then the one
    // that tells of a disabled setting, so that neither is reported as a user who couldn't be
    // found.
    if (IsRetried(attempt.status)) {
      GTRACE(Cidcache, DEBUG,
             "ResolveUser: username %s, rada %lld.%lld.%lld.%lld:%lld says try-again with errno "
             "%lld",
             username, PEER_ARGS(attempt.rada), attempt.status);
    } else if (attempt.status == EOPNOTSUPP) {
      GTRACE(Cidcache, ERROR, "Client asked to resolve users at RADA, but config is disabled");
    } else if (attempt.status != 0) {
      GTRACE(Cidcache, DEBUG,
             "GetUserInfoFromRADA failed, could not get userinfo for user %s, error %lld", username,
             attempt.status);
    } else if (GotNoAnswer(attempt)) {
      GTRACE(Cidcache, ERROR,
             "ResolveUser failed, username %s, error %s(%lld), RADA: %lld.%lld.%lld.%lld:%lld",
             username, STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
    }
  });
  const CredentialsMsg& creds = reply.creds();
  // A user without an id or without any group is of no use to the caller. Without this check a
  // missing id would read as 0, which is the superuser's.
  if (err == 0 && (!creds.has_uid() || creds.gids().empty())) err = ENOENT;
  if (err == 0) {
    *uid = creds.uid();
    gids->assign(creds.gids().begin(), creds.gids().end());
    *encryptedImpersonationMsg = creds.encryptedimpersonationmsg();
  }
  GTRACE(Cidcache, DEBUG, "Exit GetUserInfoFromRADA, username: %s, err %d", username, err);
  return err;
}

// Deletes a snapshot in the name of the user in `userCreds`, not of the client. A second deletion
// gives ENOENT, so a request that is sent again after it was carried out would report an error for
// a snapshot that is gone. The policy therefore marks the request as one that takes time.
int CidCache::DeleteSnapshot(int snapshotId, const CredentialsMsg& userCreds) {
  constexpr RadaPolicy Policy = {.procedure = rada::SnapshotRemoveProc,
                                 .function = "DeleteSnapshot",
                                 .what = "SnapshotRemove",
                                 .masterFirst = true,
                                 .retriesWhenAsked = true,
                                 .takesTime = true};
  rada::SnapshotRemoveRequest request;
  request.set_snapshotid(snapshotId);
  *request.mutable_creds() = userCreds;
  rada::SnapshotRemoveResponse reply;
  return rada_->MakeRADARpcCall(Policy, request, &reply, [&](const RadaAttempt& attempt) {
    // Other statuses, such as ENOENT for an unknown snapshot, go to the caller without a log line.
    if (IsRetried(attempt.status)) {
      GTRACE(Cidcache, DEBUG,
             "SnapshotRemove: snapshotId %llu, rada %lld.%lld.%lld.%lld:%lld says try-again with "
             "errno %lld",
             snapshotId, PEER_ARGS(attempt.rada), attempt.status);
    } else if (GotNoAnswer(attempt)) {
      GTRACE(Cidcache, ERROR,
             "SnapshotRemove failed, error %s(%lld) for snapshotId %llu, RADA: "
             "%lld.%lld.%lld.%lld:%lld",
             STRERROR(attempt.err), attempt.err, snapshotId, PEER_ARGS(attempt.rada));
    }
  });
}

// Lists containers of the volume whose name container is `nameCid`, beginning at `startCid`: with
// 1 and 2, container 1 is left out. The policy sets limits of its own for tries without a master
// and without an answer, so that a caller with an alternative gets the error early.
int CidCache::ListVolumeContainers(uint32_t nameCid, uint32_t startCid,
                                   rada::VolumeContainersMapResponse* resp) {
  constexpr RadaPolicy Policy = {.procedure = rada::VolumeContainersMapProc,
                                 .function = "ListVolumeContainers",
                                 .what = "VolumeContainersMap",
                                 .maxNoMaster = 3,
                                 .maxSilent = 1};
  rada::VolumeContainersMapRequest request;
  request.set_namecontainer(nameCid);
  request.set_startcontainerid(startCid);
  request.set_iptype(rada_->getIPType());
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  return rada_->MakeRADARpcCall(Policy, request, resp, [](const RadaAttempt& attempt) {
    if (attempt.status == ESRCH) {
      GTRACE(Cidcache, DEBUG, "ListVolumeContainers: rada %lld.%lld.%lld.%lld:%lld, error: ESRCH",
             PEER_ARGS(attempt.rada));
    } else if (attempt.status != 0 && attempt.status != EROFS) {
      // ESRCH was dealt with above, and EROFS gets no line at all: it fails this condition, and
      // the next one too as long as the call itself had no error.
      GTRACE(Cidcache, ERROR,
             "ListVolumeContainers failed, rada returned error %s(%lld) RADA: "
             "%lld.%lld.%lld.%lld:%lld",
             STRERROR(attempt.status), attempt.status, PEER_ARGS(attempt.rada));
    } else if (GotNoAnswer(attempt)) {
      GTRACE(Cidcache, ERROR,
             "VolumeContainersMapProc failed, error %s(%lld)  RADA: %lld.%lld.%lld.%lld:%lld",
             STRERROR(attempt.err), attempt.err, PEER_ARGS(attempt.rada));
    }
  });
}

}  // namespace vorl::fs
