// Renaming by path. Nothing is removed before the server has said that only the
// destination stands in the way.

#include <cerrno>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsRename;

class Renaming {
 public:
  Renaming(ClusterClient* client, const char* srcp, const char* dstp)
      : caller_(client), srcp_(srcp), dstp_(dstp), src_(client, srcp) {}

  int Run() {
    const int err = src_.Run({
        .lookUp = [this] { return src_.HasPlainLeaf() ? src_.LookUpParent(&srcDir_) : EINVAL; },
        .act = [this] { return Attempt(); },
        .lookUpFailed = [this](int code) { TraceLookUp(srcp_, code); },
        .actFailed =
            [this](int code) {
              GTRACE(LibHdfsApiSupport, ERROR, "rename: file %s, errno %lld", srcp_, code);
            },
        .replyLost = &replyLost_,
    });
    if (err) src_.Forget();
    return err;
  }

 private:
  static void TraceLookUp(const char* path, int err) {
    GTRACE(LibHdfsApiSupport, DEBUG, "rename: File %s, LookupFid rpc error = %lld", path, err);
  }

  int Attempt() {
    if (src_.client()->itab_->IsMarkedForDelete(srcDir_)) {
      GTRACE(LibHdfsApiSupport, DEBUG, "Source parent fid %llu.%llu.%llu is marked for delete",
             FID_ARGS(srcDir_));
      return ENOENT;
    }
    dst_.emplace(caller_, dstp_);
    target_.reset();
    int err = LookUpEntry(src_.client(), srcDir_, src_.leaf(), &srcFid_, &srcAttr_);
    if (err == 0 && (err = FindDestination())) TraceLookUp(dstp_, err);
    if (err == 0 && !same_) err = Move();
    // Before src_.Run() tries again, it drops the source's paths from the path cache. Drop those of
    // the destination here, for an outdated one would make the next attempt fail, too.
    if (err) dst_->Forget();
    if (err && target_) target_->Forget();
    return err;
  }

  // Fids may only be compared within one cluster.
  bool InSourceCluster(const PathCall& call) const {
    return call.client()->clusterName_ == src_.client()->clusterName_;
  }

  int FindDestination() {
    same_ = replacesFile_ = false;
    PathCall& dst = *dst_;
    if (!dst.HasPlainLeaf()) {
      const int err = LookUpTarget();
      if (err == 0 && targetType_ == FTDirectory) return IntoTarget();
      return err == 0 || err == ENOENT || err == ENOTDIR ? EINVAL : err;
    }

    FidMsg fid;
    ClientFileAttr attr;
    if (const int err = dst.Run(
            {.lookUp = [&] { return dst.LookUpParent(&dstDir_); }, .follows = src_.followed()})) {
      return err;
    }
    dstName_ = dst.leaf();
    const int found = dst.LookUpLeaf(dstDir_, &fid, &attr);
    if (found && found != ENOENT) return found;
    dstFid_ = found ? FidMsg() : OwnFid(fid, attr).ToMsg();
    if (!found && InSourceCluster(dst) && Fid(dstFid_) == Fid(srcFid_)) {
      same_ = true;
      return 0;
    }

    int type = found ? 0 : attr.fileType;
    if (type == FTSymlink) {
      // If the link leads nowhere, go on with the link itself.
      const int err = LookUpTarget();
      if (err == PathLeavesCluster) return err;
      if (err == 0 && targetType_ == FTDirectory) return IntoTarget();
      if (err == 0) type = targetType_;
    }
    if (!InSourceCluster(dst)) return EXDEV;
    replacesFile_ = type == FTRegular;
    if (type == FTDirectory) Into(fid);
    return 0;
  }

  // Looks up where the destination's path leads. Follows a symbolic link at its end, too.
  int LookUpTarget() {
    PathCall& target = target_.emplace(caller_, dstp_);
    ClientFileAttr attr;
    const int err = target.Run({.lookUp = [&] { return target.LookUp(true, &targetFid_, &attr); },
                                .follows = src_.followed()});
    targetType_ = attr.fileType;
    return err;
  }

  int IntoTarget() {
    if (!InSourceCluster(*target_)) return EXDEV;
    Into(targetFid_);
    return 0;
  }

  void Into(const FidMsg& dir) {
    dstDir_ = dir;
    dstName_ = src_.leaf();
    same_ = Fid(dir) == Fid(srcDir_);
  }

  int Move() {
    ClusterClient* const client = src_.client();
    if (client->itab_->IsMarkedForDelete(dstDir_)) {
      GTRACE(LibHdfsApiSupport, DEBUG, "Destination parent fid %llu.%llu.%llu is marked for delete",
             FID_ARGS(dstDir_));
      return ENOENT;
    }
    GTRACE(LibHdfsApiSupport, DEBUG,
           "rename: src %s, dst %s, srcFid %llu.%llu.%llu, dstFid %llu.%llu.%llu", src_.leaf(),
           dstName_, FID_ARGS(srcDir_), FID_ARGS(dstDir_));
    const int err = SendRename();
    const bool inTheWay = err == EEXIST || (err == ENOTDIR && srcAttr_.fileType == FTDirectory);
    if (!replacesFile_ || !inTheWay) return err;

    if (const int kept = client->Unlink(&dstDir_, dstName_, &dstFid_);
        kept && kept != ENOENT && kept != ESTALE) {
      GTRACE(LibHdfsApiSupport, DEBUG, "rename: File %s, Unlink rpc error = %lld", dstp_, kept);
      return kept;
    }
    return SendRename();
  }

  int SendRename() {
    const int err =
        src_.client()->Rename(&srcDir_, &dstDir_, src_.leaf(), dstName_, &srcFid_, &replyLost_);
    Purge();  // also after a failure: the server may have renamed though its reply was lost
    return err;
  }

  // Drops the changed paths from the path caches of both clients, for one cluster may have several
  // clients.
  void Purge() {
    std::vector<PathCall*> calls = {&src_, &*dst_};
    if (target_) calls.push_back(&*target_);
    for (ClusterClient* client : {src_.client(), dst_->client()}) {
      PathCall::Purge(client, calls);
      if (dst_->client() == src_.client()) break;
    }
  }

  ClusterClient* const caller_;
  const char* const srcp_;
  const char* const dstp_;

  PathCall src_;
  FidMsg srcDir_, srcFid_;  // srcFid_ is the fid of the source's name itself, volume links included
  ClientFileAttr srcAttr_;
  bool replyLost_ = false;  // in any attempt, a rename may have been done though its reply was lost

  // These members belong to the attempt under way.
  std::optional<PathCall> dst_, target_;
  FidMsg targetFid_, dstDir_;
  FidMsg dstFid_;  // of the destination's name itself; empty if there is no such name
  int targetType_ = 0;
  const char* dstName_ = nullptr;
  bool same_ = false;  // source and destination are the same file already, so nothing is to be done
  bool replacesFile_ = false;
};

}  // namespace

int rename(ClusterClient* clusterClient, const char* srcp, const char* dstp) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs rename -- %s <-> %s", srcp, dstp);
  const int err = Renaming(clusterClient, srcp, dstp).Run();
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs rename -- ");
  return err;
}

}  // namespace vorl::fs
