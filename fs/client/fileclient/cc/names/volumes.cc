// Mounts, volume links and snapshots.

#include <cerrno>
#include <cstring>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesVolumes;

constexpr size_t MountPathSize = 4096;  // with the terminator
constexpr int MaxMountLevels = 1024;
constexpr int MaxSnapshotRepeats = 10;

uint64_t NewSnapshotVerifier() {
  const timeval now = Clock::Get().WallTime();
  return (uint64_t{static_cast<uint32_t>(now.tv_sec)} << 31) + now.tv_usec / 100;
}

// Whether the snapshot that is in the way was made by this very request.
bool IsOwnSnapshot(const char* vName, const SnapVolumeV2Request& request,
                   const SnapVolumeResponse& reply, bool replyLost) {
  if (!reply.snapshotinfo().has_verifier()) {
    GTRACE(Client, DEBUG,
           "createSnapshot volume %s snapshot %s : failed with EEXIST, and verifier missing", vName,
           request.snapname());
    return false;
  }
  if (reply.snapshotinfo().verifier() != request.verifier()) {
    GTRACE(Client, DEBUG,
           "createSnapshot volume %s snapshot %s : failed with EEXIST, and verifier mismatches",
           vName, request.snapname());
    return false;
  }
  // The verifier alone doesn't prove it: two calls within 100 us have the same. But only a request
  // whose reply was lost can meet its own snapshot.
  return replyLost;
}

// Whether the volume link that is in the way was made by this very request, whose reply got lost.
bool IsOwnVolLink(ClusterClient* client, int err, bool replyLost, const FidMsg& parent,
                  const char* name, const char* volume, VolLinkAttributeType type) {
  FidMsg root;
  ClientFileAttr attr;
  return FindOwnWork(client, err, replyLost, parent, name, &root, &attr) && attr.volAttr &&
         attr.volAttr->volName == volume && attr.volAttr->volLinkAttrType == type;
}

// Sends a request that removes the volume link `name`. Looks the link up before: if a reply is lost
// and another link gets the name, that one isn't removed.
template <class Request, class Reply>
int SendLinkRemoval(ClusterClient* client, const RequestPolicy& policy, const char* words,
                    const FidMsg& dir, const char* name, Request* request, Reply* reply) {
  std::optional<Fid> link;
  const int err = AskMaster(client, request->creds(), dir, name, &link);
  if (err == EAGAIN) return err;  // a soft mount has tried enough
  if (!err && !link) return ENOENT;
  const FidMsg file = link.value_or(Fid()).ToMsg();
  return SendRemoval(client, policy, words, dir, name, &file, request, reply);
}

int SendSnapshot(ClusterClient* client, const char* vName, const SnapVolumeV2Request& request) {
  constexpr RequestPolicy Policy = FileUpdate(SnapVolumeV2Proc, "SnapVolumeV2Proc");
  const std::string& sName = request.snapname();
  bool replyLost = false;
  for (int repeats = 0;; ++repeats) {
    SnapVolumeResponse reply;
    bool lost = false;
    const int err = Send(client, Policy, Fid(request.rwrootcid(), 0, 0), request, &reply,
                         {.words = ProfileText("SnapVolumeV2 volume %s snapshot ", vName),
                          .of = sName.c_str(),
                          .replyLost = &lost});
    replyLost |= lost;
    if (err != EEXIST || !IsOwnSnapshot(vName, request, reply, replyLost)) return err;
    if (!reply.snapshotinfo().snapshotinprogress()) {
      GTRACE(Client, DEBUG,
             "createSnapshot volume %s snapshot %s : failed with EEXIST, and verifier matches. "
             "Treating this as successful",
             vName, sName);
      return 0;
    }
    if (repeats == MaxSnapshotRepeats) return EEXIST;
    GTRACE(Client, INFO,
           "createSnapshot volume %s snapshot %s : failed with EEXIST, and verifier matches, but "
           "snapshot create is incomplete. Deleting snapshot and retrying",
           vName, sName);
    const int deleted =
        client->cidCache_.DeleteSnapshot(reply.snapshotinfo().snapshotid(), request.creds());
    if (deleted != 0 && deleted != ENOENT) {
      GTRACE(Client, ERROR,
             "createSnapshot volume %s snapshot %s : failed with EEXIST, and deletion of "
             "incomplete snapshot failed %lld",
             vName, sName, EEXIST);
      return EEXIST;
    }
  }
}

}  // namespace

int ClusterClient::MountVolume(const FidMsg* parentFid, const char* dirEntryName,
                               const char* mountPath, const char* volName, const char* username,
                               int mode) {
  VolMountRequest request;
  *request.mutable_parent() = *parentFid;
  request.set_name(dirEntryName);
  request.set_volname(volName);
  request.set_pathname(mountPath);
  request.set_needrespattrs(true);
  request.mutable_sattr()->set_mode(mode);
  if (const int err = AddCredentials(request.mutable_creds(), username, request.mutable_sattr()))
    return err;

  VolMountResponse reply;
  bool replyLost = false;
  const int err = Send(this, FileUpdate(VolMountProc, "VolMountProc"), *parentFid, request, &reply,
                       {.words = ProfileText("VolMount volume %s Path ", volName),
                        .of = mountPath,
                        .replyLost = &replyLost});
  if (IsOwnVolLink(this, err, replyLost, *parentFid, dirEntryName, volName,
                   VolLinkAttrTypeDefault)) {
    return 0;
  }
  if (err) {
    GTRACE(Client, ERROR,
           "Volume mount failed for volume %s, Path %s, error %lld, for parent fid %llu.%llu.%llu",
           volName, mountPath, err, FID_ARGS(*parentFid));
  }
  return err;
}

int ClusterClient::UnmountVolume(const FidMsg* parentFid, const char* dirEntryName,
                                 const char* volName, const char* username) {
  VolUnmountRequest request;
  if (const int err = AddCredentials(request.mutable_creds(), username)) return err;

  VolUnmountResponse reply;
  const int err =
      SendLinkRemoval(this, FileUpdate(VolUnmountProc, "VolUnmountProc"),
                      "VolUnmount volume DirEntry ", *parentFid, dirEntryName, &request, &reply);
  // Do this after a failure, too: a server may have acted although its reply was lost.
  cidCache_.RemoveVolume(volName);
  if (err) {
    GTRACE(Client, ERROR,
           "Unmount volume failed, could not unmount volume DirEntry %s, error %s(%lld), for "
           "parent fid %llu.%llu.%llu",
           dirEntryName, STRERROR(err), err, FID_ARGS(*parentFid));
  }
  return err;
}

char* ClusterClient::GetMountPath(const FidMsg* parentFid, const char* username) {
  constexpr RequestPolicy Policy = {.procedure = GetPathForFidProc, .name = "GetPathForFidProc"};
  GetPathForFidRequest request;
  if (AddCredentials(request.mutable_creds(), username) != 0) return nullptr;
  FidMsg* const current = request.mutable_node();
  *current = *parentFid;

  std::string path;
  for (int mounts = 0; mounts <= MaxMountLevels; ++mounts) {
    GTRACE(Client, DEBUG, "GetMountPath cid %llu cnum %lld uniq %lld fid = %llu.%llu.%llu",
           FID_ARGS(*parentFid), FID_ARGS(*current));
    GetPathForFidResponse reply;
    int err = Send(this, Policy, *current, request, &reply, {.words = "GetPathForFid"});
    GTRACE(Client, DEBUG, "MakeRpcCall returns: %lld", err);
    // If the path had a NUL in it, the caller would take its first part for the whole.
    if (err || reply.pathname().find('\0') != std::string::npos) return nullptr;
    if (path.size() + reply.pathname().size() >= MountPathSize) {
      GTRACE(Client, ERROR, "mount path longer than %lld characters", MountPathSize);
      return nullptr;
    }
    path.insert(0, reply.pathname());

    GTRACE(Client, DEBUG, "Calling GetVolumeMountPoint: mntPath=%s, volid=%llu", path,
           reply.volid());
    FidMsg mountDir;
    bool isClusterRoot = false;
    err = cidCache_.GetVolumeMountPoint(reply.volid(), &mountDir, &isClusterRoot);
    GTRACE(Client, DEBUG, "GetVolumeMountPoint returns: %lld", err);
    if (err) {
      GTRACE(Client, ERROR,
             "could not get mount-point of volid %llu, status %lld fid %llu.%llu.%llu",
             reply.volid(), err, FID_ARGS(*current));
      return nullptr;
    }
    if (isClusterRoot) return strdup(path.c_str());
    *current = mountDir;
  }
  return nullptr;
}

int ClusterClient::createVolLink(const char* vName, const FidMsg* parentFid, const char* vLink,
                                 bool writeable, bool hidden) {
  VolLinkAddRequest request;
  *request.mutable_parent() = *parentFid;
  request.set_volname(vName);
  request.set_name(vLink);
  request.set_needrespattrs(true);
  SetattrMsg* const sattr = request.mutable_sattr();
  sattr->set_mode(0666);
  const VolLinkAttributeType type = writeable ? VolLinkAttrTypeWritable : VolLinkAttrTypeMirror;
  sattr->mutable_vollinkattr()->set_type(type);
  sattr->mutable_vollinkattr()->set_hidden(hidden);
  if (const int err = AddCredentials(request.mutable_creds(), nullptr, sattr)) return err;

  VolLinkAddResponse reply;
  bool replyLost = false;
  const int err =
      Send(this, FileUpdate(VolLinkAddProc, "VolLinkAddProc"), *parentFid, request, &reply,
           {.words = ProfileText("VolLinkAdd vlink %s vname ", vLink),
            .of = vName,
            .replyLost = &replyLost});
  if (IsOwnVolLink(this, err, replyLost, *parentFid, vLink, vName, type)) return 0;
  if (err) {
    GTRACE(Client, ERROR,
           "createVolLink failed for VolLink %s, error %s(%lld) for fid %llu.%llu.%llu", vLink,
           STRERROR(err), err, FID_ARGS(*parentFid));
  }
  return err;
}

int ClusterClient::deleteVolLink(const FidMsg* parentFid, const char* vLink) {
  VolLinkRemoveRequest request;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  VolLinkRemoveResponse reply;
  const int err = SendLinkRemoval(this, FileUpdate(VolLinkRemoveProc, "VolLinkRemoveProc"),
                                  "VolLinkRemove vLink ", *parentFid, vLink, &request, &reply);
  if (err) {
    GTRACE(Client, ERROR,
           "deleteVolLink failed for VolLink %s, error %s(%lld) for fid %llu.%llu.%llu", vLink,
           STRERROR(err), err, FID_ARGS(*parentFid));
  }
  return err;
}

int ClusterClient::createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                                  bool mirrorSnapshot, int64_t expirationTime,
                                  const CredentialsMsg* userCreds) {
  if (!NamesAUser(userCreds)) return EINVAL;
  SnapVolumeV2Request request;
  request.set_snapname(sName);
  request.set_volid(volId);
  request.set_rwrootcid(rootCid);
  request.set_ismirrorsnapshot(mirrorSnapshot);
  if (expirationTime != 0) request.set_expirationtime(expirationTime);
  if (mirrorSnapshot) request.set_matchfeaturelist(false);
  request.set_verifier(NewSnapshotVerifier());
  *request.mutable_creds() = *userCreds;

  const int err = SendSnapshot(this, vName, request);
  if (err) {
    GTRACE(Client, ERROR, "Snapshot create failed for Volume %s, snapshot %s, error %lld", vName,
           sName, err);
  }
  return err;
}

int ClusterClient::createSnapshot(const char* vName, int volId, int rootCid, const char* sName,
                                  bool mirrorSnapshot, int64_t expirationTime,
                                  const char* username) {
  CredentialsMsg creds;
  if (const int err = AddCredentials(&creds, username)) return err;
  return createSnapshot(vName, volId, rootCid, sName, mirrorSnapshot, expirationTime, &creds);
}

int ClusterClient::GetNameContainerSize(const FidMsg* f, uint64_t* size) {
  constexpr RequestPolicy Policy = {.procedure = ContainerStatProc, .name = "ContainerStatProc"};
  GTRACE(Client, DEBUG, ">GetNameContainerSize: fid %llu.%llu.%llu", FID_ARGS(*f));
  ContainerStatRequest request;
  request.set_cid(f->cid());
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  ContainerStatResponse reply;
  const int err = Send(this, Policy, *f, request, &reply, {.words = "ContainerStat"});
  *size = err ? 0 : ContainerBytes(reply.nblocks());
  return err;
}

}  // namespace vorl::fs
