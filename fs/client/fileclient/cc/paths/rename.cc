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
    // The loop forgets the source's paths; a stale one of these would fail the retry too.
    if (err) dst_->Forget();
    if (err && target_) target_->Forget();
    return err;
  }

  // Equal fids mean nothing in two clusters.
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
      // A link that leads nowhere is a name like any other.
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

  // What the whole destination leads to.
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
    Purge();  // also after a failure: a server may have acted without being heard
    return err;
  }

  // One cluster may have several clients.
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
  FidMsg srcDir_, srcFid_;  // the second is the name's own
  ClientFileAttr srcAttr_;
  bool replyLost_ = false;  // of a rename, in whichever attempt

  // Of the attempt under way.
  std::optional<PathCall> dst_, target_;
  FidMsg targetFid_, dstDir_;
  FidMsg dstFid_;  // what the destination itself is, if it is there
  int targetType_ = 0;
  const char* dstName_ = nullptr;
  bool same_ = false;  // both names are one file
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
