// Volume links, mounts and snapshots. The result is all that Java learns: 0, a code, or
// -1 for a bad argument.

#include <cstring>

#include "fs/client/fileclient/cc/jni/file_call.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniVolumes;

constexpr jint BadArgument = -1;

int Bind(FileCall* call, jobject userInfo) {
  return call->CheckClient() ? call->Outcome(BadArgument) : call->Bind(userInfo);
}

}  // namespace

VORL_CLIENT(jint, createVolLink)
(JNIEnv* env, jobject, jlong clntPtr, jstring volName, jstring volLink, jboolean writeable,
 jboolean hidden, jobject userInfo) {
  const JavaString volume(env, volName), link(env, volLink);
  if (IsMissing(volume, "createVolLink failed, could not extract volume name")) return BadArgument;
  if (!link) {
    GTRACE(JniCommon, ERROR, "createVolLink failed for volume %s, could not extract volLink",
           volume.c_str());
    return BadArgument;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI createVolLink -- volume %s, volLink %s", volume.c_str(),
         link.c_str());
  TRACE_AT_EXIT(" -- Exit JNI createVolLink  -- volume %s ", volume.c_str());
  if (!strchr(link.c_str(), '/')) {
    GTRACE(JniCommon, ERROR, "createVolLink failed for volume %s, Invalid path", volume.c_str());
    return BadArgument;
  }
  FileCall call(env, clntPtr);
  if (Bind(&call, userInfo)) return call.err();

  PathCall path(call.client(), link.c_str());
  FidMsg parent;
  const auto add = [&] {
    return call.client()->createVolLink(volume.c_str(), &parent, path.leaf(), writeable, hidden);
  };
  return call.Run(
      &path, {.lookUp = [&] { return path.LookUpParent(&parent); },
              .act = add,
              .lookUpFailed = ON_FAILURE(
                  DEBUG, "createVolLink: LookupFid failed for %s, error = %lld", link.c_str(), err),
              .actFailed = ON_FAILURE(ERROR, "createVolLink failed for link %s, error %s(%lld)",
                                      link.c_str(), STRERROR(err), err)});
}

VORL_CLIENT(jint, deleteVolLink)
(JNIEnv* env, jobject, jlong clntPtr, jstring volLink, jobject userInfo) {
  const JavaString link(env, volLink);
  if (IsMissing(link, "deleteVolLink failed, could not extract volume name")) return BadArgument;
  FileCall call(env, clntPtr);
  call.Announce(ThisFile, " -- Enter JNI deleteVolLink -- volLink %s",
                " -- Exit JNI deleteVolLink  -- volLink %s", link.c_str());
  if (call.RequireSlash(link)) return BadArgument;
  if (Bind(&call, userInfo)) return call.err();

  PathCall path(call.client(), link.c_str());
  FidMsg parent;
  bool lacksParent = false;
  const auto noParent = [&](int err) {
    GTRACE(JniCommon, DEBUG, "deleteLink: LookupFid failed for %s, error = %lld", link.c_str(),
           err);
    lacksParent = true;
  };
  call.Run(&path,
           {.lookUp = [&] { return path.LookUpParent(&parent); },
            .act = [&] { return call.client()->deleteVolLink(&parent, path.leaf()); },
            .lookUpFailed = noParent,
            .actFailed = ON_FAILURE(ERROR, "deleteVolLink failed for volumeLink %s, error %lld",
                                    link.c_str(), err)});
  if (lacksParent) return BadArgument;
  path.Purge(call.client());
  return call.err();
}

VORL_CLIENT(jint, mountVolume)
(JNIEnv* env, jobject, jlong clntPtr, jstring vName, jstring mName, jstring juser, jobject userInfo,
 jint mode) {
  const JavaString volume(env, vName), mount(env, mName);
  const JavaString user(env, juser);
  if (IsMissing(volume, "volume mount failed, could not get volume name")) return BadArgument;
  if (!mount) {
    GTRACE(JniCommon, ERROR, "mount failed for volume %s, could not get mount point name",
           volume.c_str());
    return BadArgument;
  }
  FileCall call(env, clntPtr);
  call.Announce(ThisFile, " -- Enter JNI mountVolume -- %s", " -- Exit JNI mountVolume -- %s",
                volume.c_str());
  if ((juser && !user) || call.RequireSlash(mount)) return BadArgument;
  if (Bind(&call, userInfo)) return call.err();

  PathCall path(call.client(), mount.c_str());
  FidMsg parent;
  const auto lookUp = [&] {
    return call.client()->LookupFid(path.parent().c_str(), &parent, /*resolve_last=*/true,
                                    {.username = user.c_str()});
  };
  const auto add = [&] {
    return call.client()->MountVolume(&parent, path.leaf(), mount.c_str(), volume.c_str(),
                                      user.c_str(), mode);
  };
  return call.Run(
      &path, {.lookUp = lookUp,
              .act = add,
              .lookUpFailed = ON_FAILURE(
                  DEBUG, "mountVolume: LookupFid failed for %s, error = %lld", mount.c_str(), err),
              .actFailed = ON_FAILURE(ERROR, ": Could not mount volume %s at %s, error = %lld",
                                      volume.c_str(), mount.c_str(), err)});
}

VORL_CLIENT(jint, unmountVolume)
(JNIEnv* env, jobject, jlong clntPtr, jstring vName, jstring mName, jstring juser, jint pCid,
 jint pCinum, jint pUniq, jobject userInfo) {
  const JavaString volume(env, vName), mount(env, mName);
  const JavaString user(env, juser);
  FileCall call(env, clntPtr);
  if (IsMissing(volume, "unmount volume failed, could not get volume name") ||
      IsMissing(mount, "unmount volume failed, could not get mount point name") ||
      (juser && !user) || call.RequireSlash(mount)) {
    return BadArgument;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI unmountVolume -- %s (path %s)", volume.c_str(),
         mount.c_str());
  TRACE_AT_EXIT(" -- Exit JNI unmountVolume -- %s", volume.c_str());
  if (Bind(&call, userInfo)) return call.err();

  const FidMsg parent = Fid(pCid, pCinum, pUniq).ToMsg();
  const int err = call.client()->UnmountVolume(&parent, strrchr(mount.c_str(), '/') + 1,
                                               volume.c_str(), user.c_str());
  PurgeAllPaths(call.client());
  if (err) {
    GTRACE(JniCommon, ERROR, "unmount volume failed, could not unmount volume at %serror %s(%lld)",
           mount.c_str(), STRERROR(err), err);
  }
  return err;
}

VORL_CLIENT(jint, createSnapshot)
(JNIEnv* env, jobject, jlong clntPtr, jstring volName, jint volId, jint rootCid, jstring jsnapshot,
 jboolean mirrorSnapshot, jlong expirationTime, jstring juser, jobject userInfo) {
  const JavaString snapshot(env, jsnapshot), volume(env, volName);
  const JavaString user(env, juser);
  if (IsMissing(snapshot, "create snapshot failed, could not get snapshot name") ||
      IsMissing(volume, "create snapshot failed, could not get volume name") || (juser && !user)) {
    return BadArgument;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI createSnapshot -- volume %s, snapshot %s", volume.c_str(),
         snapshot.c_str());
  TRACE_AT_EXIT(" -- Exit JNI createSnapshot -- ");
  FileCall call(env, clntPtr);
  if (Bind(&call, userInfo)) return call.err();

  const int err = call.client()->createSnapshot(volume.c_str(), volId, rootCid, snapshot.c_str(),
                                                mirrorSnapshot, expirationTime, user.c_str());
  if (err) {
    GTRACE(JniCommon, ERROR, "create snapshot failed for snapshot %s error %s(%lld)",
           snapshot.c_str(), STRERROR(err), err);
  }
  return err;
}

}  // namespace vorl::fs
