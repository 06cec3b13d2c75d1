// Attributes, extended attributes and rights.

#include "fs/client/fileclient/cc/jni/file_attributes.h"

#include <cstring>

#include "fs/common/compress/compression_type.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileAttributes;

// A bit of the mask that Java passes: the path is a fid. In the file client's own mask, the same
// bit is ServerMtimeBit.
constexpr jint PathIsFidBit = 1024;

// Uses `*type` itself as the loop counter, so a match leaves the ID in place. Names are compared
// exactly, case included. After a failed search `*type` is one past MaxVal, and after a missing
// name it is untouched, so a caller may use it only if the answer is 0.
int GetCompressionId(JNIEnv* env, jstring jname, uint8_t* type) {
  const JavaString name(env, jname);
  if (IsMissing(name, "GetCompressionId failed, could not get name from java string ")) return -1;
  for (*type = 0; *type <= CompressionType::MaxVal; ++*type) {
    if (strcmp(name.c_str(), CompressionName(*type)) == 0) return 0;
  }
  GTRACE(JniCommon, ERROR, "get compressorType failed, invalid compression type");
  return -1;
}

// Turns names into IDs. A user or group that isn't named becomes -1, which the file client refuses
// to set.
int TakeNames(JNIEnv* env, jstring user, jstring group, jstring compressionName,
              ClientFileAttr* fattr) {
  // Both IDs are collected in locals and copied into `fattr` together, so if the group is unknown,
  // the user found before it isn't stored either. A null compression name leaves `compressorType`
  // as it was.
  uid_t uid = -1;
  gid_t gid = -1;
  if (const int err = user ? GetUid(env, user, &uid) : 0) return err;
  if (const int err = group ? GetGid(env, group, &gid) : 0) return err;
  fattr->uid = uid;
  fattr->gid = gid;
  return compressionName ? GetCompressionId(env, compressionName, &fattr->compressorType) : 0;
}

// Callers check for a missing name first, as strcmp() needs a text. setxattr and removexattr
// refuse this name; getxattr doesn't, so the entries can still be read there.
bool IsAce(const JavaString& xname) {
  return strcmp(xname.c_str(), AceName) == 0;
}

}  // namespace

// Keeps the pointer `native`, not a copy, so the text must outlive the call; the natives pass
// literals. Without a path nothing is logged here or in the destructor, since name() is then null.
AttributeCall::AttributeCall(const char* native, JNIEnv* env, jlong clntPtr, jstring path,
                             jobject errorValue)
    : FileCall(env, clntPtr, errorValue), native_(native), name_(env, path) {
  if (name_) GTRACE(JniCommon, DEBUG, " -- Enter JNI %s -- %s", native_, name());
}

AttributeCall::~AttributeCall() {
  if (name_) GTRACE(JniCommon, DEBUG, " -- Exit JNI %s -- %s", native_, name());
}

int AttributeCall::Begin(jobject userInfo) {
  if (!name_) {
    GTRACE(JniCommon, ERROR, "%s failed, could not get %s", native_,
           strcmp(native_, "setattr") == 0 ? "name" : "path");
    return -1;
  }
  if (*name()) return Bind(userInfo);
  GTRACE(JniCommon, ERROR, "%s failed, invalid path, path name length of 0", native_);
  return Outcome(EINVAL);
}

// Looks the path up, passes the fid to `act` and leaves the result in the call's outcome, which is
// also the answer. The fid lives on this stack, so `act` must not keep the pointer.
int AttributeCall::Act(const Manner& manner, const std::function<int(const FidMsg*)>& act) {
  PathCall path(client(), name());
  FidMsg fid;
  const auto failed = [&](int err) {
    if (manner.failure) {
      GTRACE(JniCommon, DEBUG, "%s failed for file %s, %s(%s)", manner.failure, name(),
             STRERROR(err), std::to_string(err));
    } else {
      GTRACE(JniCommon, ERROR, "%s failed for file %s, %s(%s)", native_, name(), STRERROR(err),
             std::to_string(err));
    }
  };
  return Run(&path,
             {.lookUp = [&] { return path.LookUpAnew(manner.followsLink, &fid); },
              .act = [&] { return act(&fid); },
              .lookUpFailed = ON_FAILURE(DEBUG, "%s: File %s, LookupFid rpc error = %lld",
                                         manner.lookUp ? manner.lookUp : native_, name(), err),
              .actFailed = failed});
}

// Serves getxattr, getace and the merge in setace. The length passed on leaves out the terminating
// zero, so "ace" goes out as 3 bytes, the same as AceNameLen in file_aces.cc.
int AttributeCall::GetXAttrJNI(const char* xname, GetXAttrResponse* response, const char* failure) {
  return Act({.failure = failure, .lookUp = "GetXAttr"}, [&](const FidMsg* fid) {
    return client()->GetXAttr(fid, xname, strlen(xname), response);
  });
}

VORL_CLIENT(jint, setattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jint mask, jstring user, jstring group,
 jlong mtime, jlong atime, jint mode, jshort replication, jboolean canCompress,
 jstring compressionName, jlong chunkSize, jboolean wireSecurityEnabled, jboolean audit,
 jobject errorValue, jobject userInfo) {
  AttributeCall call("setattr", env, clntPtr, path, errorValue);
  if (const int err = call.Begin(userInfo)) return err;
  const bool byFid = mask & PathIsFidBit;
  FidMsg given;
  ClientFileAttr fattr;
  if ((byFid && call.Outcome(createFidFromStr(call.name(), &given))) ||
      call.Outcome(TakeNames(env, user, group, compressionName, &fattr))) {
    return call.err();
  }
  // With the bit left in, the file client would read it as ServerMtimeBit. A mask of 1025, for
  // instance, says that the path is a fid, and 1 is passed on.
  fattr.mask = mask & ~PathIsFidBit;
  fattr.mtime = mtime;
  fattr.atime = atime;
  fattr.mode = mode;
  fattr.replication = replication;
  fattr.canCompress = canCompress;
  fattr.chunkSize = chunkSize;
  fattr.wireSecurityEnabled = wireSecurityEnabled;
  fattr.audit = audit && (mask & AuditBit);
  GTRACE(JniCommon, DEBUG, "setattr: File %s, mode %o", call.name(), mode);

  const auto change = [&](const FidMsg* fid) { return call.client()->SetAttr(fid, &fattr, true); };
  // With a mode of -1, a link at the end of the path is changed itself; with any other mode, the
  // look-up goes on to its target.
  if (!byFid) return call.Act({.followsLink = mode != -1}, change);
  // A fid needs no look-up, so this way goes past Act() and has to store the outcome and log the
  // failure itself.
  if (const int err = call.Outcome(change(&given))) {
    GTRACE(JniCommon, ERROR, "setattr failed for file %s, %s(%lld)", call.name(), STRERROR(err),
           err);
  }
  return call.err();
}

VORL_CLIENT(jint, setxattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jstring jxname, jbyteArray jvalue,
 jobject errorValue, jobject userInfo) {
  const JavaBytes value(env, jvalue);
  // This comes before the call's scope exists, so EINVAL is only returned: Java's error value
  // stays as it was, and no enter or exit line is logged.
  if (!value) {
    GTRACE(JniCommon, DEBUG, "setxattr failed, value not provided");
    return EINVAL;
  }
  AttributeCall call("setxattr", env, clntPtr, path, errorValue);
  if (const int err = call.Begin(userInfo)) return err;
  const JavaString xname(env, jxname);
  if (IsMissing(xname, "setxattr failed, could not get name")) return -1;
  GTRACE(JniCommon, DEBUG, "setxattr %s xvalLen %d", xname.c_str(), value.size());
  // The value of this attribute has to parse as FileACEs, or a later merge in setace fails with
  // EIO. setace writes it from entries that it has parsed.
  if (IsAce(xname)) return call.Refuse("Invalid xattr: ace, use setace command to set fileace");
  return call.Act({.failure = "setxattr: setxattr"}, [&](const FidMsg* fid) {
    return call.client()->SetXAttr(fid, xname.c_str(), strlen(xname.c_str()), value.bytes().data_,
                                   value.size());
  });
}

VORL_CLIENT(jbyteArray, getxattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jstring jxname, jobject errorValue,
 jobject userInfo) {
  AttributeCall call("getxattr", env, clntPtr, path, errorValue);
  const JavaString xname(env, jxname);
  GetXAttrResponse response;
  // A missing path or attribute name gives null with no error stored; an empty path or a failed
  // request gives null with a code in Java's error value.
  if (call.Begin(userInfo) || IsMissing(xname, "getxattr failed, could not get name") ||
      call.GetXAttrJNI(xname.c_str(), &response, "getxattr: getxattr")) {
    return nullptr;
  }
  return NewJavaBytes(env, response);
}

VORL_CLIENT(jint, removexattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jstring jxname, jobject errorValue,
 jobject userInfo) {
  AttributeCall call("removexattr", env, clntPtr, path, errorValue);
  if (const int err = call.Begin(userInfo)) return err;
  const JavaString xname(env, jxname);
  if (IsMissing(xname, "removexattr failed, could not get name")) return -1;
  if (IsAce(xname)) return call.Refuse("Invalid xattr: ace, use delace command to remove fileace");
  return call.Act({.failure = "removexattr"}, [&](const FidMsg* fid) {
    return call.client()->RemoveXAttr(fid, xname.c_str(), strlen(xname.c_str()));
  });
}

VORL_CLIENT(jbyteArray, listxattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jobject errorValue, jobject userInfo) {
  AttributeCall call("listxattr", env, clntPtr, path, errorValue);
  ListXAttrResponse response;
  const auto list = [&](const FidMsg* fid) { return call.client()->ListXAttr(fid, &response); };
  if (call.Begin(userInfo) || call.Act({.failure = "listxattr"}, list)) return nullptr;
  return NewJavaBytes(env, response);
}

VORL_CLIENT(jint, getuserpermission)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jint accessBitsIn, jobject errorValue,
 jobject userInfo) {
  AttributeCall call("getuserpermission", env, clntPtr, path, errorValue);
  if (call.Begin(userInfo)) {
    // Begin() answers -1 if there is no path, and other natives return that. Here it would read as
    // every right.
    if (!call.name()) call.Outcome(EINVAL);
    return 0;
  }
  // Stays 0, which means no rights, if the look-up fails. Act()'s answer can be dropped because
  // the code is already in the call's outcome.
  int granted = 0;
  call.Act({}, [&](const FidMsg* fid) {
    return call.client()->GetUserPermission(fid, accessBitsIn, &granted);
  });
  return granted;
}

}  // namespace vorl::fs
