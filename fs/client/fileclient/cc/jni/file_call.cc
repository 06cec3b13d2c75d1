/*
 * Gives the natives their argument checks and their way to run work on a path. The checks, Run()
 * and Open() record a failure in the call's outcome, so natives chain them with || and return
 * call.err(). A check that passes answers the outcome so far, so an earlier error still stops the
 * chain.
 */
#include "fs/client/fileclient/cc/jni/file_call.h"

#include <cstring>
#include <string_view>

#include "fs/client/fileclient/cc/names/fidcache.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileCall;

}  // namespace

int FileCall::Refuse(Text why, int err) {
  GTRACE(JniCommon, ERROR, why);
  return Outcome(err);
}

int FileCall::Require(const JavaString& text, Text missing, Text empty) {
  if (!text) return Refuse(missing);
  return *text.c_str() ? err() : Refuse(empty);
}

int FileCall::RequireSlash(const JavaString& path) {
  if (strchr(path.c_str(), '/')) return err();
  GTRACE(JniCommon, ERROR, "Invalid path %s, it has no parent", path.c_str());
  return Outcome(EINVAL);
}

int FileCall::RequireName(const JavaString& path) {
  if (RequireSlash(path)) return err();
  // RequireSlash() has passed, so strrchr() finds a slash. For "/a/b" the name is "b"; for "/a/"
  // it is empty and refused.
  const std::string_view name = strrchr(path.c_str(), '/') + 1;
  if (!name.empty() && name != "." && name != "..") return err();
  GTRACE(JniCommon, ERROR, "Invalid path %s, it ends in no name", path.c_str());
  return Outcome(EINVAL);
}

int FileCall::Run(PathCall* path, PathCall::Steps steps) {
  steps.follows = steps.limitsLength = false;
  // The rest of the path is copied to the heap because `path` can end before the call does, as it
  // does in Open().
  if (Outcome(path->Run(steps)) == PathLeavesCluster) {
    *trailpath() = strdup(path->WholeTrail().c_str());
  }
  return err();
}

Inode* FileCall::Open(const JavaString& name, bool failIfNotRegular) {
  PathCall path(client(), name.c_str());
  Inode* inode = nullptr;
  Run(&path, {.lookUp = [&] {
    int err = 0;
    inode = client()->Open(path.path(), &err, failIfNotRegular, path.trail());
    return err;
  }});
  return inode;
}

bool IsMissing(const JavaString& text, FileCall::Text missing) {
  if (!text) GTRACE(JniCommon, ERROR, missing);
  return !text;
}

void PurgeAllPaths(ClusterClient* client) {
  const char* const any = "";
  client->fidCache_->PurgeFidCacheEntries(1, &any);
}

jclass CachedClass(JNIEnv* env, const std::atomic<jclass>& slot) {
  if (!slot) CacheAndRefClass(env);
  return env->ExceptionCheck() ? nullptr : slot.load();
}

}  // namespace vorl::fs
