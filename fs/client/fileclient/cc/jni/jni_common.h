#pragma once

#include <jni.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/jni/callers_user.h"
#include "fs/client/fileclient/cc/jni/client_hold.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"
#include "fs/client/fileclient/cc/jni/live_handles.h"
#include "fs/common/trace/trace_format.h"
#include "fs/common/trace/trace_tables.h"

// What the natives of files, tables and streams share. None of these functions leaves a Java
// exception of its own pending, except CacheAndRefClass if a class is missing.
namespace vorl::fs {

class ClusterClient;

// The Java classes that the natives use. They are found when the first client is opened, and kept
// for the life of the process.

extern std::atomic<jclass> JNIFileStatusClass;
extern std::atomic<jclass> vorlblockLocationClass;
extern std::atomic<jclass> inodeAttrClass;
extern std::atomic<jclass> stringClass;
extern std::atomic<jclass> fsStatusClass;  // may stay null
extern std::atomic<jclass> bytebufferClass;
extern std::atomic<jclass> bufferClass;

// Finds the classes above. Answers 0, or 1 if Java lacks a class or method that is needed.
int CacheAndRefClass(JNIEnv* env);

// How many bytes Java's heap may grow to; 0 if Java doesn't tell.
uint64_t MostHeapOf(JNIEnv* env);

struct ByteBufferMethods : JavaIds {
  static const ByteBufferMethods* GetInfo(JNIEnv* env);

  using JavaIds::JavaIds;
  const jmethodID bytebufferArrayMethod =
      Method("array", "()[B", "Could not find java ByteBuffer's array() method.");
  const jmethodID bytebufferIsDirectMethod =
      Method("isDirect", "()Z", "Could not find java ByteBuffer's isDirect() method.");
  const jmethodID bytebufferArrayOffsetMethod =
      Method("arrayOffset", "()I", "Could not find java ByteBuffer's arrayOffset() method.");
  const jmethodID bytebufferPositionMethod =
      Method("position", "()I", "Could not find java ByteBuffer's position() method.");
  const jmethodID bytebufferLimitMethod =
      Method("limit", "()I", "Could not find java ByteBuffer's limit() method.");
};

// A global reference to a Java object. Any thread may use it and drop it.
class JavaGlobal {
 public:
  JavaGlobal() = default;
  JavaGlobal(JNIEnv* env, jobject object);
  JavaGlobal(JavaGlobal&& other) : ref_(std::exchange(other.ref_, nullptr)) {}
  JavaGlobal& operator=(JavaGlobal&& other) {
    std::swap(ref_, other.ref_);
    return *this;
  }
  ~JavaGlobal() { Reset(); }

  explicit operator bool() const { return ref_ != nullptr; }
  jobject get() const { return ref_; }
  // Drops the reference. This is quicker if `env` is the calling thread's environment.
  void Reset(JNIEnv* env = nullptr);

 private:
  jobject ref_ = nullptr;
};

// Java's error-value object, through which a native tells its error. If it is null, or if its class
// lacks a field, nothing is stored there.

// Stores the absolute value of `error` unless it is 0, `trailpath` if the error is
// PathLeavesCluster, and `fid` in any case. `trailpath` and `fid` may be null, and stay the
// caller's.
void FillErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue, const char* trailpath,
                           const FidMsg* fid);
// Stores the address of `inode`. Answers whether the object has a field for it.
bool FillFilePtr(JNIEnv* env, jobject errorValue, const void* inode);

// The user for whom Java calls.

// Binds the user to the thread of the system, for later calls too. Natives call CallersUser::Bind()
// instead. A null `userInfo` stands for the process's user. Answers 0, EACCES if the user is
// refused, or -1 if the object can't be read. After a failure nothing may be sent, for the thread
// still acts for the user of an earlier call.
int SetThreadUser(JNIEnv* env, ClusterClient* client, jobject userInfo);
// Binds the user of these credentials. Answers 0, or -1 if they are null.
int SetThreadUser(ClusterClient* client, const CredentialsMsg* usrCreds);
// Stores user and group IDs in `userInfo`: those of the user whom it names if it is impersonated,
// else those of the process's user. The thread stays bound to the user that it had. Answers 0, -1
// if `userInfo` can't be read, or the error of the look-up.
int GetUserInfo(JNIEnv* env, ClusterClient* client, jobject userInfo);

// Names.

jstring GetUserName(JNIEnv* env, int uid);
jstring GetGroupName(JNIEnv* env, int gid);
// Both answer 0, the error of the look-up, or -1 if Java gave no name.
int GetUid(JNIEnv* env, jstring user, uid_t* uid);
int GetGid(JNIEnv* env, jstring group, gid_t* gid);

const char* TypeName(int type);
const char* SubTypeName(int type, int subType);
inline jstring GetTypeName(JNIEnv* env, int type) {
  return NewJavaString(env, TypeName(type));
}
inline jstring GetSubTypeName(JNIEnv* env, int type, int subType) {
  return NewJavaString(env, SubTypeName(type, subType));
}

// File IDs as text: "cid.cinum.uniq". In a text that is read, the numbers may have signs, and
// anything may follow the last one.

std::string FidText(const Fid& fid);
// Answers 0, or EINVAL with a log line if `name` is null or no such text.
int createFidFromStr(const char* name, FidMsg* fid);
// Reads a path that consists of "/.vorl::fid::" and such a text. Answers false for any other path.
bool getFidFromName(const char* s, size_t len, FidMsg* fid);

// The scope of one native call, on its stack. When it ends, it stores the outcome in Java's
// error-value object.
//
//   JniCall call(env, clntPtr, errorValue);
//   call.Announce(" -- Enter JNI getattr -- %s", " -- Exit JNI getattr -- %s", path.c_str());
//   if (call.Bind(userInfo)) return nullptr;
//   if (call.Outcome(call.client()->LookupFid(..., {.trailpath = call.trailpath()}))) {
//     return nullptr;
//   }
class JniCall {
 public:
  JniCall(JNIEnv* env, jlong clntPtr, jobject errorValue = nullptr)
      : user_(env), env_(env), client_(clntPtr), errorValue_(errorValue) {}
  ~JniCall();
  JniCall(const JniCall&) = delete;
  JniCall& operator=(const JniCall&) = delete;

  JNIEnv* env() const { return env_; }
  // Null if Java has no open client with the handle that it has passed.
  ClusterClient* client() const { return client_.get(); }

  // Logs `enter` now and `exit` when the call ends, both with `subject`. The lines name `file` and
  // `line` as their source.
  using Line = TraceFormat<const char*>;
  void Announce(uint16_t file, Line enter, Line exit, const char* subject,
                uint16_t line = __builtin_LINE());

  // These answer the outcome so far: 0 or a code.

  int Outcome(int err) { return err_ = err; }
  int err() const { return err_; }
  // Sets the outcome to EINVAL if client() is null.
  int CheckClient();
  // Calls CheckClient(), then CallersUser::Bind().
  int Bind(jobject userInfo);

  // Pass this to a walk such as LookupFid(). If the path leaves the cluster, the walk stores there
  // where the path goes on. Forgets what an earlier walk has stored.
  char** trailpath();
  // Stores `fid` for Java, even if the call fails.
  void ReportFid(const Fid& fid) { fid_ = fid, hasFid_ = true; }

 private:
  CallersUser user_;  // ends last
  JNIEnv* const env_;
  const ClientHold client_;
  const jobject errorValue_;

  int err_ = 0;
  char* trailpath_ = nullptr;
  Fid fid_;
  bool hasFid_ = false;

  // The line that the destructor logs. Null if DEBUG lines aren't recorded.
  struct Exit {
    Line format;
    std::string subject;
    uint16_t file;
    uint16_t line;
  };
  std::unique_ptr<Exit> exit_;
};

}  // namespace vorl::fs
