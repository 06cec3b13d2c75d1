/*
 * Keeps process-wide references to the Java classes that natives use, and translates users, names,
 * file IDs and errors between Java and the client. CacheAndRefClass() fills the class slots, while
 * field and method IDs come from JavaIds records that are built on first use. A JniCall gathers an
 * error code, a trail path and a file ID while a native runs; its destructor passes them to
 * FillErrorAndTrailPath(), which writes them to the Java object as far as its class has the
 * fields.
 */
#include "fs/client/fileclient/cc/jni/jni_common.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "baseutils/src/cc/jni_security.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/jni/vorl_jni_ui.h"
#include "fs/client/fileclient/cc/tableops/api_user.h"
#include "fs/client/fileclient/cc/tableops/id_names.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {

std::atomic<jclass> JNIFileStatusClass;
std::atomic<jclass> vorlblockLocationClass;
std::atomic<jclass> inodeAttrClass;
std::atomic<jclass> stringClass;
std::atomic<jclass> fsStatusClass;
std::atomic<jclass> bytebufferClass;
std::atomic<jclass> bufferClass;

namespace {

constexpr auto ThisFile = TraceFile::JniJniCommon;

struct ClassSlot {
  std::atomic<jclass>* slot;
  const char* name;
  // Throws leaves the exception of FindClass() pending for Java. Fails clears it, but
  // CacheAndRefClass() still answers 1. MayLack clears it and lets the remaining slots be filled.
  enum { Throws, Fails, MayLack } ifMissing;
};

constexpr ClassSlot ClassSlots[] = {
    {&JNIFileStatusClass, "com/vorl/fs/jni/JNIFileStatus", ClassSlot::Throws},
    {&vorlblockLocationClass, "com/vorl/fs/jni/JNIBlockLocation", ClassSlot::Throws},
    {&inodeAttrClass, "com/vorl/fs/jni/InodeAttributes", ClassSlot::Throws},
    {&stringClass, "java/lang/String", ClassSlot::Throws},
    {&fsStatusClass, "com/vorl/fs/jni/JNIFsStatus", ClassSlot::MayLack},
    {&bytebufferClass, "java/nio/ByteBuffer", ClassSlot::Fails},
    {&bufferClass, "java/nio/Buffer", ClassSlot::Fails},
};

bool Fill(JNIEnv* env, const ClassSlot& wanted) {
  // This relies on a slash in each name of the table, since strrchr() would otherwise answer null.
  // "com/vorl/fs/jni/JNIFsStatus" gives "JNIFsStatus".
  const char* const shortName = strrchr(wanted.name, '/') + 1;
  const JavaLocal<jclass> found(env, env->FindClass(wanted.name));
  if (!found) {
    if (wanted.ifMissing != ClassSlot::Throws) ClearJavaException(env);
    GTRACE(JniCommon, ERROR, "Could not find %s class", shortName);
    return false;
  }
  const auto kept = static_cast<jclass>(env->NewGlobalRef(found));
  if (!kept) {
    GTRACE(JniCommon, ERROR, "Could not create global ref for %s Class", shortName);
    return false;
  }
  jclass none = nullptr;
  // Two threads may get here for the same slot. The one whose exchange fails finds a reference
  // already there and drops its own, and both answer true because the slot is filled.
  if (!wanted.slot->compare_exchange_strong(none, kept)) env->DeleteGlobalRef(kept);
  return true;
}

struct RuntimeMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID getRuntime = StaticMethod("getRuntime", "()Ljava/lang/Runtime;");
  const jmethodID maxMemory = Method("maxMemory", "()J");
};

// All fields are optional, so a class that lacks some of them still gets a record, with null for
// the missing IDs. Whoever writes a field has to test its ID first.
struct ErrorValueFields : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID FID_errorVal = OptionalField("error", "I");
  const jfieldID FID_errorValFilePtr = OptionalField("fileptr", "J");
  const jfieldID FID_errorValFidStr = OptionalField("fid", "Ljava/lang/String;");
  const jfieldID FID_errorValTrailPath = OptionalField("trailpath", "Ljava/lang/String;");
};

void SetText(JNIEnv* env, jobject object, jfieldID field, std::string_view text) {
  if (!field) return;
  const JavaLocal<jstring> string(env, NewJavaString(env, text));
  if (string) env->SetObjectField(object, field, string);
}

// sscanf() counts the numbers it has stored: "2049.16.131" gives 3 and is taken, "2049.16" gives 2
// and is refused. `fid` is written only on success.
bool ParseFid(const char* text, FidMsg* fid) {
  uint32_t cid, cinum, uniq;
  if (!text || sscanf(text, "%u.%u.%u", &cid, &cinum, &uniq) != 3) return false;
  Fid(cid, cinum, uniq).CopyTo(fid);
  return true;
}

}  // namespace

// May be called again: filled slots are skipped, so after a failure the next call goes on with
// those still null. A MayLack class that wasn't found is looked for anew each time.
int CacheAndRefClass(JNIEnv* env) {
  // FindClass() must not be called while an exception is pending.
  if (env->ExceptionCheck()) return 1;
  for (const ClassSlot& wanted : ClassSlots) {
    if (!*wanted.slot && !Fill(env, wanted) && wanted.ifMissing != ClassSlot::MayLack) return 1;
  }
  return ByteBufferMethods::GetInfo(env) ? SecurityCacheAndRefClasses(env) : 1;
}

uint64_t MostHeapOf(JNIEnv* env) {
  const auto* const ids = IdsOfName<RuntimeMethods>(env, "java/lang/Runtime");
  if (!ids) return 0;
  const jobject runtime = env->CallStaticObjectMethod(ids->type, ids->getRuntime);
  // A pending exception has to be cleared before the next call into Java, and `runtime` is of no
  // use after one.
  if (ClearJavaException(env)) return 0;
  const jlong bytes = env->CallLongMethod(runtime, ids->maxMemory);
  return ClearJavaException(env) ? 0 : bytes;
}

const ByteBufferMethods* ByteBufferMethods::GetInfo(JNIEnv* env) {
  return IdsOfName<ByteBufferMethods>(env, "java/nio/ByteBuffer",
                                      "Could not find ByteBuffer class");
}

JavaGlobal::JavaGlobal(JNIEnv* env, jobject object) {
  if (!object || env->ExceptionCheck()) return;
  RecordJavaVm(env);
  ref_ = env->NewGlobalRef(object);
}

// Without an environment for this thread the reference can't be deleted and is merely forgotten.
// Clearing ref_ makes a second call, such as the destructor's, do nothing.
void JavaGlobal::Reset(JNIEnv* env) {
  if (!ref_) return;
  if (!env) env = GetJniEnv();
  if (env) env->DeleteGlobalRef(ref_);
  ref_ = nullptr;
}

void FillErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue, const char* trailpath,
                           const FidMsg* fid) {
  // With neither an error nor a file ID the object isn't touched, so its error field keeps what it
  // held before rather than becoming 0.
  const auto* ids = error || fid ? IdsOf<ErrorValueFields>(env, errorValue) : nullptr;
  if (!ids) return;
  // Codes of either sign end up positive: -13 and 13 are both stored as 13.
  if (error && ids->FID_errorVal) env->SetIntField(errorValue, ids->FID_errorVal, labs(error));
  if (error == PathLeavesCluster && trailpath && *trailpath) {
    SetText(env, errorValue, ids->FID_errorValTrailPath, trailpath);
  }
  if (fid) SetText(env, errorValue, ids->FID_errorValFidStr, FidText(*fid));
}

bool FillFilePtr(JNIEnv* env, jobject errorValue, const void* inode) {
  const auto* ids = IdsOf<ErrorValueFields>(env, errorValue);
  if (!ids || !ids->FID_errorValFilePtr) return false;
  env->SetLongField(errorValue, ids->FID_errorValFilePtr, reinterpret_cast<jlong>(inode));
  return true;
}

int SetThreadUser(JNIEnv* env, ClusterClient* client, jobject userInfo) {
  if (!userInfo) return apiCommonSetThreadUser(client, nullptr);
  VorlJniUserInfo user(env, userInfo);
  if (!user.ok()) {
    GTRACE(JniCommon, ERROR, "SetThreadUser: Unable to decode VorlUserInfo class");
    return -1;
  }
  return -apiCommonSetThreadUser(client, &user);
}

int SetThreadUser(ClusterClient*, const CredentialsMsg* usrCreds) {
  if (!usrCreds) {
    GTRACE(JniCommon, ERROR, "SetThreadUser: usrCreds is NULL");
    return -1;
  }
  GTRACE(JniCommon, DEBUG, "SetThreadUser: usrCreds uid %u", usrCreds->uid());
  ClusterClient::SetThreadLocalUserInfo(usrCreds->uid(), usrCreds->gids().data(),
                                        usrCreds->gids_size(), currentUserInfo::NoGid, nullptr, 0,
                                        0);
  return 0;
}

int GetUserInfo(JNIEnv* env, ClusterClient* client, jobject userInfo) {
  GTRACE(JniCommon, DEBUG, "GetUserInfo: Getting info for object %p\n", userInfo);
  VorlJniUserInfo user(env, userInfo);
  if (!client || !user.ok()) {
    GTRACE(JniCommon, ERROR, "GetUserInfo: Unable to decode the java VorlUserInfo object");
    return -1;
  }
  // Ask as the process's user, not as the user to whom this thread is bound.
  const ThreadIdentity process(nullptr);
  const int err = apiCommonGetUserInfo(client, &user);
  // ok() is asked again since `user` may have failed during the look-up, and that has to count
  // even if `err` is 0.
  return user.ok() ? err : -1;
}

jstring GetUserName(JNIEnv* env, int uid) {
  return NewJavaString(env, *apiCommonGetUserName(uid));
}

jstring GetGroupName(JNIEnv* env, int gid) {
  return NewJavaString(env, *apiCommonGetGroupName(gid));
}

int GetUid(JNIEnv* env, jstring user, uid_t* uid) {
  if (const JavaString name{env, user}) return GetUid(name.c_str(), uid);
  GTRACE(JniCommon, ERROR, "GetUid failed, could not get username from java string ");
  return -1;
}

int GetGid(JNIEnv* env, jstring group, gid_t* gid) {
  if (const JavaString name{env, group}) return GetGid(name.c_str(), gid);
  GTRACE(JniCommon, ERROR, "GetGid failed, could not get groupname from java string ");
  return -1;
}

const char* TypeName(int type) {
  switch (type) {
    case FTRegular:
      return "FTRegular";
    case FTDirectory:
      return "FTDirectory";
    case FTSymlink:
      return "FTSymLink";
    case FTVolLink:
      return "FTVolLink";
    case FTKvstore:
      return "FTKvStore";
    case FTDevice:
      return "FTDevice";
    default:
      return "FTInval";
  }
}

const char* SubTypeName(int type, int subType) {
  // The names begin with subtype 1. Java has no names for spills and sorted buckets.
  static constexpr const char* OfRegular[] = {"FSTRegBucket", "FSTRegCF", "FSTRegKeyMap"};
  static constexpr const char* OfKvStore[] = {
      "FSTKvTable",    "FSTKvTabletMap", "FSTKvSchema", "FSTKvTablet",      "FSTKvSegMap",
      "FSTKvSpillMap", "FSTKvKeyMap",    "FSTKvXattr",  "FSTKvCopyCursors", "FSTKvIndexTable"};
  static constexpr const char* OfDevice[] = {"FSTDevPipe", "FSTDevSocket", "FSTDevBlock",
                                             "FSTDevChar"};
  // Stays empty for types that have no table here, so a directory gives "FSTInval" whatever its
  // subtype.
  std::span<const char* const> names;
  if (type == FTRegular) names = OfRegular;
  if (type == FTKvstore) names = OfKvStore;
  if (type == FTDevice) names = OfDevice;
  // Subtype 2 of a device reads OfDevice[1], "FSTDevSocket". 0 and 5 lie outside its four names
  // and give "FSTInval".
  return subType >= 1 && subType <= std::ssize(names) ? names[subType - 1] : "FSTInval";
}

std::string FidText(const Fid& fid) {
  return std::to_string(fid.cid()) + '.' + std::to_string(fid.cinum()) + '.' +
         std::to_string(fid.uniq());
}

int createFidFromStr(const char* name, FidMsg* fid) {
  if (ParseFid(name, fid)) return 0;
  GTRACE(JniCommon, ERROR, "Could not parse fid %s", name ? name : "(nil)");
  return EINVAL;
}

bool getFidFromName(const char* s, size_t len, FidMsg* fid) {
  constexpr std::string_view Prefix = "/.vorl::fid::";
  const std::string_view path(s, len);
  // sscanf() needs a terminated text, which a view of `len` bytes doesn't promise, hence the copy.
  // "/.vorl::fid::2049.16.131" passes "2049.16.131" to ParseFid().
  return path.starts_with(Prefix) && ParseFid(std::string(path.substr(Prefix.size())).c_str(), fid);
}

// The body runs before the members end, so user_ and client_ still exist while the outcome is
// written. The trail path is freed last because FillErrorAndTrailPath() reads it and doesn't take
// it over.
JniCall::~JniCall() {
  if (exit_) {
    TraceLine<const char*>(exit_->file, exit_->line, TraceModule::JniCommon, TraceLevel::DEBUG,
                           exit_->format, exit_->subject.c_str());
  }
  if (hasFid_) {
    const FidMsg fid = fid_.ToMsg();
    FillErrorAndTrailPath(env_, err_, errorValue_, trailpath_, &fid);
  } else {
    FillErrorAndTrailPath(env_, err_, errorValue_, trailpath_, nullptr);
  }
  free(trailpath_);
}

void JniCall::Announce(uint16_t file, Line enter, Line exit, const char* subject, uint16_t line) {
  // exit_ stays null then, so the destructor logs no exit line without its enter line.
  if (!GTrace::Records(TraceModule::JniCommon, TraceLevel::DEBUG)) return;
  if (!subject) subject = "(nil)";
  TraceLine<const char*>(file, line, TraceModule::JniCommon, TraceLevel::DEBUG, enter, subject);
  // The subject is copied, since the caller's string may be gone when the destructor logs it.
  CodeOf([&] { return exit_.reset(new Exit{exit, subject, file, line}), 0; });
}

int JniCall::CheckClient() {
  // Answers the outcome so far, not simply 0: an error set earlier still stops the caller.
  if (client_) return err_;
  GTRACE(JniCommon, ERROR, "A native method was called without an open client");
  return Outcome(EINVAL);
}

int JniCall::Bind(jobject userInfo) {
  return CheckClient() ? err_ : Outcome(user_.Bind(env_, client(), userInfo));
}

char** JniCall::trailpath() {
  // The pointer is cleared as it is freed, so neither the next walk nor the destructor meets the
  // old text. Call this anew for each walk.
  free(std::exchange(trailpath_, nullptr));
  return &trailpath_;
}

}  // namespace vorl::fs
