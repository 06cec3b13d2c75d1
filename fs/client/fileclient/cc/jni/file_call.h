#pragma once

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/natives.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/errors.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/trace/trace.h"

// What the natives of the file system share.
namespace vorl::fs {

// The scope of such a native. Each check answers the outcome so far, so they make a chain:
//
//   FileCall call(env, clntPtr, errorValue);
//   if (call.Require(name, "no name", "an empty name") || call.Bind(userInfo)) return call.err();
//   PathCall path(call.client(), name.c_str());
//   return call.Run(&path, {.lookUp = [&] { return path.LookUp(false, &fid); },
//                           .act = [&] { return call.client()->ListXAttr(&fid, &reply); },
//                           .actFailed = ON_FAILURE(ERROR, "no list, error %d", err)});
class FileCall : public JniCall {
 public:
  using JniCall::JniCall;
  using Text = TraceFormat<>;

  // These fail with EINVAL, and log why.

  int Refuse(Text why, int err = EINVAL);
  int Require(const JavaString& text, Text missing, Text empty);
  int RequireNotEmpty(const JavaString& text, Text empty) { return Require(text, empty, empty); }
  // For a path that is split into parent and name. The second drops no slash at the end,
  // and takes neither "." nor ".." for a name.
  int RequireSlash(const JavaString& path);
  int RequireName(const JavaString& path);

  // As PathCall::Run, but a path that leaves the cluster is Java's to follow.
  int Run(PathCall* path, PathCall::Steps steps);
  // Null, or a file that is to be closed.
  Inode* Open(const JavaString& name, bool failIfNotRegular);
};

// For natives that store no error for it: logs `missing` and answers true.
bool IsMissing(const JavaString& text, FileCall::Text missing);

inline bool IsGone(int err) {
  return err == ENOENT || err == ESTALE;
}

// After a change whose path isn't known.
void PurgeAllPaths(ClusterClient* client);

// A slot of the class cache. A client of KvStoreClient hasn't filled it.
jclass CachedClass(JNIEnv* env, const std::atomic<jclass>& slot);

// The ids of a constructor; a missing one is told on standard error, too.
template <class Record>
const Record* ConstructorOf(JNIEnv* env, const std::atomic<jclass>& slot) {
  const Record* const ids = IdsOfClass<Record>(env, CachedClass(env, slot));
  if (!ids && !env->ExceptionCheck()) TellHost("%s", Record::Missing);
  return ids;
}

inline const uint64_t* AddressesOf(const JavaLongs& ips) {
  return reinterpret_cast<const uint64_t*>(ips.data());
}

template <class Work>
class AtExit {
 public:
  explicit AtExit(Work work) : work_(std::move(work)) {}
  ~AtExit() { work_(); }
  AtExit(const AtExit&) = delete;
  AtExit& operator=(const AtExit&) = delete;

 private:
  Work work_;
};

// For an exit line that JniCall::Announce can't write.
#define TRACE_AT_EXIT(...) const AtExit exitLine([&] { GTRACE(JniCommon, DEBUG, __VA_ARGS__); })

// A path that goes on in another cluster is no error worth a line in the log.
#define TRACE_UNLESS_ELSEWHERE(err, ...)     \
  do {                                       \
    if ((err) == PathLeavesCluster) {        \
      GTRACE(JniCommon, DEBUG, __VA_ARGS__); \
    } else {                                 \
      GTRACE(JniCommon, ERROR, __VA_ARGS__); \
    }                                        \
  } while (false)

// The log line of a step of PathCall. Its arguments may name `err`.
#define ON_FAILURE(LEVEL, ...) [&](int err) { GTRACE(JniCommon, LEVEL, __VA_ARGS__); }

}  // namespace vorl::fs
