#pragma once

#include <jni.h>

#include <cstdint>
#include <optional>

#include "fs/client/fileclient/cc/core/client_identity.h"

namespace vorl::fs {

class ClusterClient;

// The user for whom a native acts: the one that it is given, or else the one of its thread's last
// call.
//
// A platform thread of Java is a thread of the system, which stays bound to its user. But a virtual
// thread may go on with another thread of the system after each native, and that one has served
// other virtual threads meanwhile. So Java keeps a copy of a virtual thread's user, and each native
// binds this copy until it ends.
//
// This object lies on the native's stack. It must end after all that may still send requests.
class CallersUser {
 public:
  // If the user of a virtual thread can't be found out, because Java has no memory or an exception
  // is pending, the native acts for nobody, and its requests are refused.
  explicit CallersUser(JNIEnv* env) {
    if (kind_ != ThreadKind::Platform) BindKept(env);
  }

  // Calls SetThreadUser(), and keeps that user for later calls of a virtual thread. Answers what
  // SetThreadUser() does, and also -1 if the user can't be kept. After a failure, nothing may be
  // sent.
  int Bind(JNIEnv* env, ClusterClient* client, jobject userInfo);

 private:
  enum class ThreadKind : uint8_t { Unknown, Platform, Virtual };

  static ThreadKind FindKind(JNIEnv* env);
  void BindKept(JNIEnv* env);

  // Of the system's thread. It never changes: Java runs virtual threads on threads of their own.
  static inline constinit thread_local ThreadKind kind_ = ThreadKind::Unknown;

  std::optional<ThreadIdentity> kept_;  // empty on a platform thread
};

}  // namespace vorl::fs
