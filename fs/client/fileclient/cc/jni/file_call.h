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

// The scope of one such native call, on its stack. Each check answers the outcome so far, 0 or a
// code, so checks can be joined with ||:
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

  // Refuse() sets the outcome to `err` and logs `why`. Require() refuses a text that Java left out,
  // or that is empty, with EINVAL and the log line for that case.

  int Refuse(Text why, int err = EINVAL);
  int Require(const JavaString& text, Text missing, Text empty);
  int RequireNotEmpty(const JavaString& text, Text empty) { return Require(text, empty, empty); }
  // Call these before you split `path` into parent and name. RequireSlash() refuses a path without
  // a slash. RequireName() also refuses a path that ends in a slash, in "." or in "..".
  int RequireSlash(const JavaString& path);
  int RequireName(const JavaString& path);

  // Like PathCall::Run, but doesn't go on in another cluster if the path leads there: Java gets
  // PathLeavesCluster and the rest of the path, and follows it itself.
  int Run(PathCall* path, PathCall::Steps steps);
  // Opens a file, which the caller has to close. Answers null, and sets the outcome, if that fails.
  Inode* Open(const JavaString& name, bool failIfNotRegular);
};

// Answers whether Java left `text` out, and if so, logs `missing`. Stores no error for Java, unlike
// FileCall::Require().
bool IsMissing(const JavaString& text, FileCall::Text missing);

inline bool IsGone(int err) {
  return err == ENOENT || err == ESTALE;
}

// Empties the path cache. Call this after a change to a file whose path isn't known.
void PurgeAllPaths(ClusterClient* client);

// Answers the class in one slot of the class cache (jni_common.h), and fills the cache if it is
// still empty: only VorlClient's natives fill it when they open a client, KvStoreClient's don't.
jclass CachedClass(JNIEnv* env, const std::atomic<jclass>& slot);

// Answers the IDs of a class's constructor. If the class has no such constructor, answers null and
// says so on standard error, too.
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

// Logs a line when the scope ends. JniCall::Announce does that for lines with one text as argument.
#define TRACE_AT_EXIT(...) const AtExit exitLine([&] { GTRACE(JniCommon, DEBUG, __VA_ARGS__); })

// Logs a failed step as an ERROR. If the path only goes on in another cluster, it logs the line as
// DEBUG, for Java then follows the path there.
#define TRACE_UNLESS_ELSEWHERE(err, ...)     \
  do {                                       \
    if ((err) == PathLeavesCluster) {        \
      GTRACE(JniCommon, DEBUG, __VA_ARGS__); \
    } else {                                 \
      GTRACE(JniCommon, ERROR, __VA_ARGS__); \
    }                                        \
  } while (false)

// Makes a function that logs a failed step, for PathCall::Steps. The arguments may use `err`, the
// step's error code.
#define ON_FAILURE(LEVEL, ...) [&](int err) { GTRACE(JniCommon, LEVEL, __VA_ARGS__); }

}  // namespace vorl::fs
