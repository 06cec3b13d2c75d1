// Questions about the tree as a whole: where a fid lies in it, and what lies below a path.

#include <optional>
#include <queue>
#include <vector>

#include "fs/client/fileclient/cc/jni/file_call.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileTree;

constexpr int EntriesInAPage = 4096;

struct FileCounts {
  jlong totalCount = 0;
  jlong directoryCount = 0;
  jlong regularFileCount = 0;
  jlong symlinkCount = 0;
  jlong vollinkCount = 0;
  jlong deviceCount = 0;
  jlong kvstoreCount = 0;
  jlong size = 0;  // always 0; Java's class has a field for it
};

struct FileCountConstructor : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID ctor = Method("<init>", "(JJJJJJJJ)V",
                                "VorlFileCount: Unable to obtain constructor for VorlFileCount");
};

void UpdateFileTypeCounter(const ClientFileAttr& fattr, FileCounts* counts) {
  ++counts->totalCount;
  switch (fattr.fileType) {
    case FTRegular:
      ++counts->regularFileCount;
      break;
    case FTDirectory:
      ++counts->directoryCount;
      break;
    case FTSymlink:
      ++counts->symlinkCount;
      break;
    case FTVolLink:
      ++counts->vollinkCount;
      break;
    case FTKvstore:
      ++counts->kvstoreCount;
      break;
    case FTDevice:
      ++counts->deviceCount;
      break;
    default:
      GTRACE(JniCommon, ERROR, "getfilecount: Unknown file type, fid %llu.%llu.%llu. Ignoring.",
             FID_ARGS(fattr.fid));
  }
}

// Counts a directory tree by types of files. Goes through it breadth first, with one page of a
// listing in memory at a time.
class Census {
 public:
  explicit Census(ClusterClient* client) : client_(client) {}

  int Take(const ClientFileAttr& start) {
    for (Count(start); !waiting_.empty(); waiting_.pop()) {
      const FidMsg dir = waiting_.front().ToMsg();
      // A directory that has gone meanwhile has nothing to count.
      if (const int err = CountEntries(dir); err && !IsGone(err)) {
        GTRACE(JniCommon, ERROR,
               "getfilecount: readdirlite failed with error = %s(%lld) for fid %llu.%llu.%llu",
               STRERROR(err), err, FID_ARGS(dir));
        return err;
      }
    }
    return 0;
  }

  const FileCounts& counts() const { return counts_; }

 private:
  void Count(const ClientFileAttr& entry) {
    UpdateFileTypeCounter(entry, &counts_);
    if (entry.fileType == FTDirectory) waiting_.push(entry.fid);
  }

  int CountEntries(const FidMsg& dir) {
    for (uint64_t cookie = 0;; cookie = page_.back().offset) {
      page_.clear();
      if (const int err = client_->ReaddirLite(&dir, nullptr, &page_, /*showHidden=*/true,
                                               EntriesInAPage, cookie, /*allAttrs=*/true)) {
        return err;
      }
      GTRACE(JniCommon, DEBUG,
             "getfilecount: readdirlite returned %d entries for fid %llu.%llu.%llu", page_.size(),
             FID_ARGS(dir));
      for (const ClientFileAttr& entry : page_) Count(entry);
      if (page_.size() < EntriesInAPage) return 0;
      if (page_.back().offset == cookie) return EIO;
    }
  }

  ClusterClient* const client_;
  FileCounts counts_;
  std::queue<Fid> waiting_;
  std::vector<ClientFileAttr> page_;
};

// Answers the fid of the file whose path is asked for: `fid`, or the file that it is an inner part
// of. Answers nothing if neither has a path.
std::optional<Fid> FidWithPath(const Fid& fid, const ClientFileAttr& fattr) {
  const int subType = fattr.filesubType;
  bool isPart = false;
  switch (fattr.fileType) {
    case FTDirectory:
    case FTFidmap:
    case FTDevice:
    case FTOverflow:
      return fid;
    case FTFilelet:
      isPart = true;
      break;
    case FTRegular:
      if (subType == FSTInval) return fid;
      isPart = subType == FSTRegBucket || subType == FSTRegSpill || subType == FSTRegSortedBucket;
      break;
    case FTKvstore:
      if (subType == FSTKvTable) return fid;
      isPart =
          (subType >= FSTKvTabletMap && subType <= FSTKvSpillMap) || subType == FSTKvIndexTable;
      break;
  }
  if (!isPart) return {};
  constexpr uint32_t SameContainer = UINT32_MAX;
  const Fid& parent = fattr.parentFid;
  return Fid(parent.cid() == SameContainer ? fid.cid() : parent.cid(), parent.cinum(),
             parent.uniq());
}

}  // namespace

VORL_CLIENT(jstring, getPathFromFid)
(JNIEnv* env, jobject, jlong clntPtr, jstring juser, jint pCid, jint pCinum, jint pUniq,
 jobject userInfo) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI getPathFromFid -- %lld.%lld.%lld", pCid, pCinum, pUniq);
  TRACE_AT_EXIT(" -- Exit JNI getPathFromFid -- %lld.%lld.%lld", pCid, pCinum, pUniq);
  JniCall call(env, clntPtr);
  const JavaString user(env, juser);
  if ((juser && !user) || call.Bind(userInfo)) return nullptr;

  FidMsg fid = Fid(pCid, pCinum, pUniq).ToMsg();
  ClientFileAttr fattr;
  if (const int err = call.client()->GetAttr(&fid, &fattr)) {
    GTRACE(JniCommon, ERROR, "getAttr failed for fid:%llu.%llu.%llu, rpc error:%s", FID_ARGS(fid),
           STRERROR(err));
    return nullptr;
  }
  const std::optional<Fid> named = FidWithPath(fid, fattr);
  if (!named) {
    GTRACE(JniCommon, ERROR,
           "getPathFromFid failed for fid: %llu.%llu.%llu, Unsupported fileType %lld ,filesubType "
           "%lld",
           FID_ARGS(fid), fattr.fileType, fattr.filesubType);
    return nullptr;
  }
  named->CopyTo(&fid);
  return NewJavaString(env, MallocedText(call.client()->GetMountPath(&fid, user.c_str())).get());
}

VORL_CLIENT(jobject, fileCount)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jobject errorValue, jobject userInfo) {
  const JavaString name(env, jpath);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, "getfilecount : path %s", "getfilecount: done for path %s", name.c_str());
  if (call.RequireNotEmpty(name, "getfilecount failed: Name is empty") || call.Bind(userInfo)) {
    return nullptr;
  }
  PathCall path(call.client(), name.c_str());
  FidMsg fid;
  ClientFileAttr start;
  if (call.Run(&path, {.lookUp = [&] { return path.LookUp(/*resolveLast=*/false, &fid, &start); },
                       .lookUpFailed = ON_FAILURE(ERROR, "getfilecount: Error %d in lookup of %s",
                                                  err, name.c_str())})) {
    return nullptr;
  }
  start.fid = fid;
  Census census(call.client());
  if (call.Outcome(census.Take(start))) return nullptr;

  const auto* ids = IdsOfName<FileCountConstructor>(
      env, "com/vorl/fs/jni/VorlFileCount", "VorlFileCount: Unable to obtain class VorlFileCount");
  if (!ids) return nullptr;
  const FileCounts& counts = census.counts();
  return env->NewObject(ids->type, ids->ctor, counts.totalCount, counts.directoryCount,
                        counts.regularFileCount, counts.symlinkCount, counts.vollinkCount,
                        counts.deviceCount, counts.kvstoreCount, counts.size);
}

}  // namespace vorl::fs
