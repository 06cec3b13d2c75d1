#pragma once

#include <jni.h>

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"
#include "fs/client/fileclient/cc/jni/live_handles.h"
#include "fs/common/trace/trace_format.h"
#include "fs/common/trace/trace_tables.h"

// What the natives of files, tables and streams share. None of it leaves an exception of
// its own pending, but for a class that the first open can't find.
namespace vorl::fs {

class ClusterClient;

// The classes. Found at the first open, and kept for the life of the process.

extern std::atomic<jclass> JNIFileStatusClass;
extern std::atomic<jclass> vorlblockLocationClass;
extern std::atomic<jclass> inodeAttrClass;
extern std::atomic<jclass> stringClass;
extern std::atomic<jclass> fsStatusClass;  // may stay null
extern std::atomic<jclass> bytebufferClass;
extern std::atomic<jclass> bufferClass;

// 0, or 1 if Java lacks something.
int CacheAndRefClass(JNIEnv* env);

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

// A global reference. Any thread may use it, and let it go.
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
  // Quicker with the calling thread's environment.
  void Reset(JNIEnv* env = nullptr);

 private:
  jobject ref_ = nullptr;
};

// The error-value object. Null, and a field that its class lacks, are passed over.

// Stores `error` without its sign unless it is 0, the trail path if it is PathLeavesCluster, and
// the fid in any case. Both may be null, and stay the caller's.
void FillErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue, const char* trailpath,
                           const FidMsg* fid);
// Whether it was stored.
bool FillFilePtr(JNIEnv* env, jobject errorValue, const void* inode);

// The calling user.

// Binds him to the thread, for later calls too; null is the process's user. 0, EACCES if he
// is refused, or -1 if the object can't be read. After a failure nothing may be sent:
// the thread still acts for whom it served last.
int SetThreadUser(JNIEnv* env, ClusterClient* client, jobject userInfo);
// 0, or -1 for null.
int SetThreadUser(ClusterClient* client, const CredentialsMsg* usrCreds);
// Fills the object with the ids of its name, or of the process's user if it isn't
// impersonated. The thread's binding stays. 0, -1, or the look-up's error.
int GetUserInfo(JNIEnv* env, ClusterClient* client, jobject userInfo);

// Names.

jstring GetUserName(JNIEnv* env, int uid);
jstring GetGroupName(JNIEnv* env, int gid);
// 0, the look-up's error, or -1 without a text.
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

// Fids as text: "cid.cinum.uniq". The numbers may have signs, and anything may follow.

std::string FidText(const Fid& fid);
// 0, or EINVAL with a log line; null too.
int createFidFromStr(const char* name, FidMsg* fid);
// For a path "/.vorl::fid::" and such a text.
bool getFidFromName(const char* s, size_t len, FidMsg* fid);

// The scope of one native call, on its stack. When it ends, Java's error-value object
// has the outcome.
//
//   JniCall call(env, clntPtr, errorValue);
//   call.Announce(" -- Enter JNI getattr -- %s", " -- Exit JNI getattr -- %s", path.c_str());
//   if (call.Bind(userInfo)) return nullptr;
//   if (call.Outcome(call.client()->LookupFid(..., call.trailpath(), ...))) return nullptr;
class JniCall {
 public:
  JniCall(JNIEnv* env, jlong clntPtr, jobject errorValue = nullptr)
      : env_(env), client_(reinterpret_cast<ClusterClient*>(clntPtr)), errorValue_(errorValue) {}
  ~JniCall();
  JniCall(const JniCall&) = delete;
  JniCall& operator=(const JniCall&) = delete;

  JNIEnv* env() const { return env_; }
  ClusterClient* client() const { return client_; }

  // Logs the one line now and the other at the end, as the caller's file.
  using Line = TraceFormat<const char*>;
  void Announce(uint16_t file, Line enter, Line exit, const char* subject,
                uint16_t line = __builtin_LINE());

  // These answer the outcome so far: 0 or a code.

  int Outcome(int err) { return err_ = err; }
  int err() const { return err_; }
  // EINVAL for a zero handle.
  int CheckClient();
  // The same, then SetThreadUser.
  int Bind(jobject userInfo);

  // The place for a walk's trail path, emptied.
  char** trailpath();
  // Java learns of it even if the call fails.
  void ReportFid(const Fid& fid) { fid_ = fid, hasFid_ = true; }

 private:
  JNIEnv* const env_;
  ClusterClient* const client_;
  const jobject errorValue_;

  int err_ = 0;
  char* trailpath_ = nullptr;
  Fid fid_;
  bool hasFid_ = false;

  // Only while such lines are recorded.
  struct Exit {
    Line format;
    std::string subject;
    uint16_t file;
    uint16_t line;
  };
  std::unique_ptr<Exit> exit_;
};

}  // namespace vorl::fs
