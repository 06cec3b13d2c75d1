// Removing and renaming. If the reply to a request is lost, the request is sent again. The server
// then answers ENOENT or ESTALE, since the work is already done. So after such an error, the
// natives look at what has become of the file.

#include "fs/client/fileclient/cc/jni/file_remove.h"

#include <cstring>
#include <optional>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/names/server_attr.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileRemove;

class Renaming {
 public:
  Renaming(FileCall* call, const char* src, const char* dst)
      : call_(call),
        client_(call->client()),
        srcName_(src),
        dstName_(dst),
        src_(client_, src),
        dst_(client_, dst) {}

  int Run() {
    return call_->Run(&src_,
                      {.lookUp = [this] { return FindParents(); },
                       .act = [this] { return Move(); },
                       .actFailed = ON_FAILURE(DEBUG, "rename: file %s, errno %lld", srcName_, err),
                       .replyLost = &replyLost_});
  }

 private:
  int FindParents() {
    if (const int err = src_.HasPlainLeaf() ? src_.LookUpParent(&srcDir_) : EINVAL) {
      GTRACE(JniCommon, DEBUG, "rename: File %s, LookupFid rpc error = %lld", srcName_, err);
      return err;
    }
    const int err = FindDestination();
    if (err) {
      TRACE_UNLESS_ELSEWHERE(err, "rename: File %s, LookupFid rpc error = %lld", dstName_, err);
    }
    // Here Java gets the trail path of the destination's directory, without the last name.
    if (err == PathLeavesCluster) *src_.trail() = strdup(dst_.WalksTrail());
    return err;
  }

  int FindDestination() {
    ClientFileAttr attr;
    const int err = dst_.LookUpAnew(/*resolveLast=*/true, &dstDir_, &attr);
    if (err == 0 && attr.fileType == FTDirectory) {
      newName_ = src_.leaf();
      return 0;
    }
    if (!dst_.HasPlainLeaf()) return err == 0 || err == ENOENT || err == ENOTDIR ? EINVAL : err;
    newName_ = dst_.leaf();
    return dst_.LookUpParent(&dstDir_);
  }

  std::optional<Fid> FidOf(const FidMsg& dir, const char* name) const {
    FidMsg fid;
    if (LookUpEntry(client_, dir, name, &fid, nullptr)) return {};
    return fid;
  }

  int Move() {
    const std::optional<Fid> target = FidOf(srcDir_, src_.leaf());
    const FidMsg file = target.value_or(Fid()).ToMsg();
    GTRACE(JniCommon, DEBUG,
           "rename: src %s, dst %s, srcParnetFid %llu.%llu.%llu, dstParentFid %llu.%llu.%llu, "
           "targetFid %llu.%llu.%llu",
           srcName_, dstName_, FID_ARGS(srcDir_), FID_ARGS(dstDir_), FID_ARGS(file));
    const int err = client_->Rename(&srcDir_, &dstDir_, src_.leaf(), newName_, &file, &replyLost_);
    // Purge also after a failure: a server may have renamed the file though its reply was lost.
    PathCall::Purge(client_, {&src_, &dst_});
    if (!IsGone(err)) return err;

    dst_.Forget();  // before a retry, PathCall::Run forgets only the source's path
    if (!target || FidOf(dstDir_, newName_) != target) return err;
    GTRACE(JniCommon, DEBUG,
           "rename: The rename RPC returned error code %i but the target FID %llu.%llu.%llu "
           "resolves to the destination path, rename was successful",
           err, FID_ARGS(*target));
    client_->itab_->Invalidate(srcDir_, /*force=*/false);
    return 0;
  }

  FileCall* const call_;
  ClusterClient* const client_;
  const char* const srcName_;
  const char* const dstName_;
  PathCall src_, dst_;
  bool replyLost_ = false;

  // These three belong to the current attempt.
  FidMsg srcDir_, dstDir_;
  const char* newName_ = nullptr;
};

}  // namespace

int Removal::Find() {
  return call_->Run(
      &path_,
      {.lookUp = [this] { return path_.HasPlainLeaf() ? path_.LookUpParent(&parent_) : EINVAL; },
       .act =
           [this] {
             return LookUpEntry(call_->client(), parent_, path_.leaf(), &target_, &fattr_);
           },
       .lookUpFailed = ON_FAILURE(DEBUG, "remove: File %s, LookupFid rpc error = %lld", name_, err),
       .actFailed = ON_FAILURE(DEBUG, "remove: File %s, LookupFid rpc error = %s(%lld)", name_,
                               STRERROR(err), err)});
}

int Removal::Remove(bool recursive, bool batched) {
  ClusterClient* const client = call_->client();
  int err = Send(recursive, batched);
  if (IsGone(err) && TookPlace(err)) err = 0;
  if (err) {
    GTRACE(JniCommon, ERROR, "remove: File %s, rpc error, %s(%lld)", name_, STRERROR(err), err);
  }
  path_.Purge(client);  // after a failure, too: a part of the tree may be gone
  client->itab_->Invalidate(target_, /*force=*/false);
  client->itab_->Invalidate(parent_, /*force=*/false);
  return call_->Outcome(err);
}

int Removal::Send(bool recursive, bool batched) {
  ClusterClient* const client = call_->client();
  if (!IsEmptiedFirst(fattr_)) {
    GTRACE(JniCommon, DEBUG, "remove: File %s", name_);
    return client->Unlink(&parent_, path_.leaf(), &target_);
  }
  GTRACE(JniCommon, DEBUG, "remove: Dir %s, doing %s rmdir", name_,
         !recursive ? "non-recursive"
         : batched  ? "recursive batched"
                    : "recursive");
  if (!recursive) return client->Rmdir(&parent_, path_.leaf(), &target_);
  return batched ? client->RmdirsBatched(&parent_, path_.leaf())
                 : client->Rmdirs(&parent_, path_.leaf());
}

bool Removal::TookPlace(int err) {
  FidMsg fid = OwnFid(target_, fattr_).ToMsg();
  ClientFileAttr now;
  const int asked = call_->client()->DoGetAttr(&fid, &now);
  // A file that has other names (hard links) lives on, with one name less.
  const bool lostAName = asked == 0 && fattr_.fileType != FTDirectory && now.nlink < fattr_.nlink;
  if (asked != ESTALE && !lostAName) return false;
  GTRACE(JniCommon, DEBUG,
         "remove: The unlink/rmdir RPC returned %i but the target FID %llu.%llu.%llu does not "
         "exist, considering the unlink/rmdir as successful",
         err, FID_ARGS(fid));
  return true;
}

VORL_CLIENT(jint, remove)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jboolean recursive, jboolean batched,
 jobject errorValue, jobject userInfo) {
  const JavaString name(env, path);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI remove -- %s", " -- Exit JNI remove -- %s", name.c_str());
  if (call.Require(name, "remove failed, could not get path name ",
                   "remove failed, invalid path, path name length of 0") ||
      call.RequireSlash(name) || call.Bind(userInfo)) {
    return name ? call.err() : -1;
  }
  Removal removal(&call, name.c_str());
  return removal.Find() ? call.err() : removal.Remove(recursive, batched);
}

VORL_CLIENT(jint, removeFid)
(JNIEnv* env, jobject, jlong clntPtr, jstring pfidname, jstring dirname, jobject errorValue,
 jobject userInfo) {
  const JavaString parent(env, pfidname), name(env, dirname);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(parent, "removeFid failed, could not extract parent fid",
                   "removeFid failed, invalid parent fid, FID name length of 0") ||
      (dirname &&
       call.Require(name, "removeFid failed, could not extract dirname",
                    "removeFid failed, invalid directory, directory name length of 0"))) {
    return call.err();
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI removeFid -- parent fid = %s", parent.c_str());
  TRACE_AT_EXIT("-- Exit JNI removeFid -- parent fid %s, err %lld", parent.c_str(), call.err());
  FidMsg pfid;
  if (!call.Bind(userInfo) && !call.Outcome(createFidFromStr(parent.c_str(), &pfid))) {
    call.Outcome(call.client()->Rmdirs(&pfid, name.c_str()));
    PurgeAllPaths(call.client());
  }
  const int err = std::abs(call.err());
  if (err) TRACE_UNLESS_ELSEWHERE(err, "removeFid failed for %s, error %lld", parent.c_str(), err);
  return err;
}

VORL_CLIENT(jint, rename)
(JNIEnv* env, jobject, jlong clntPtr, jstring jsrc, jstring jdst, jobject errorValue,
 jobject userInfo) {
  const JavaString src(env, jsrc), dst(env, jdst);
  FileCall call(env, clntPtr, errorValue);
  if (!src || !dst) return call.Refuse("rename failed, could not get name", -1);
  GTRACE(JniCommon, DEBUG, " -- Enter JNI rename -- %s <-> %s", src.c_str(), dst.c_str());
  TRACE_AT_EXIT(" -- Exit JNI rename -- ");
  if (call.RequireNotEmpty(src, "rename failed, invalid source, NULL source path name") ||
      call.RequireNotEmpty(dst, "rename failed, invalid destination, NULL destination path name") ||
      call.RequireSlash(src) || call.RequireSlash(dst) || call.Bind(userInfo)) {
    return call.err();
  }
  return Renaming(&call, src.c_str(), dst.c_str()).Run();
}

}  // namespace vorl::fs
