#include "fs/client/fileclient/cc/jni/callers_user.h"

#include <atomic>
#include <cerrno>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/common/host/call_frame.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {
namespace {

constexpr jint Java21 = 21 << 16;  // the first version with virtual threads

struct ThreadMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID currentThread = StaticMethod("currentThread", "()Ljava/lang/Thread;");
  const jmethodID isVirtual = Method("isVirtual", "()Z");
};

struct ThreadLocalMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID create = Method("<init>", "()V");
  const jmethodID get = Method("get", "()Ljava/lang/Object;");
  const jmethodID set = Method("set", "(Ljava/lang/Object;)V");
};

// What a java.lang.ThreadLocal holds for the calling virtual thread: a CredentialsMsg in a byte[],
// or null for the process's user. If the user of the thread's last call couldn't be kept, it holds
// itself.
class KeptUser {
 public:
  // The functions below answer 0 or a code. They fail if Java has no memory, or if an exception was
  // pending here.
  explicit KeptUser(JNIEnv* env)
      : env_(env),
        ids_(IdsOfName<ThreadLocalMethods>(env, "java/lang/ThreadLocal")),
        users_(ids_ ? Users() : nullptr) {}

  // Binds this user, in place of the process's user.
  int Bind() const;
  // Keeps the user that is bound now. This is a copy: once the native has returned, the program may
  // fill the object that it has passed for another user.
  int Take() const;
  // From now on, Bind() fails. This needs memory only in a thread's first native. Without that
  // memory Java throws an error, so that the program doesn't go on as the process's user.
  void SetUnknown() const {
    if (users_) return env_->CallVoidMethod(users_, ids_->set, users_);
    ThrowJava(env_, "java/lang/OutOfMemoryError", "there is no memory for the thread's user");
  }

 private:
  jobject Users() const;
  int Set(jobject user) const;

  JNIEnv* const env_;
  const ThreadLocalMethods* const ids_;
  const jobject users_;  // the ThreadLocal, which is the same for all threads
};

jobject KeptUser::Users() const {
  static std::atomic<jobject> users{nullptr};
  if (const jobject made = users) return made;
  const JavaLocal<> local(env_, env_->NewObject(ids_->type, ids_->create));
  if (ClearJavaException(env_)) return nullptr;
  const jobject made = env_->NewGlobalRef(local);
  jobject none = nullptr;
  if (!made || users.compare_exchange_strong(none, made)) return made;
  env_->DeleteGlobalRef(made);
  return none;
}

int KeptUser::Set(jobject user) const {
  if (!users_) return ENOMEM;
  env_->CallVoidMethod(users_, ids_->set, user);
  return ClearJavaException(env_) ? ENOMEM : 0;
}

int KeptUser::Bind() const {
  if (!users_) return ENOMEM;
  const JavaLocal<jbyteArray> kept(env_, env_->CallObjectMethod(users_, ids_->get));
  if (ClearJavaException(env_)) return ENOMEM;
  if (!kept) return 0;
  if (env_->IsSameObject(kept, users_)) return EACCES;
  CredentialsMsg user;
  const bool isRead = ParseJavaBytes(env_, kept, &user);
  ClearJavaException(env_);
  if (!isRead || !user.has_uid()) return EINVAL;  // without a uid, it would be root
  const std::string& message = user.encryptedimpersonationmsg();
  ClusterClient::SetThreadLocalUserInfo(user.uid(), user.gids().data(), user.gids_size(),
                                        currentUserInfo::NoGid, message.data(), message.size(), 0);
  return 0;
}

int KeptUser::Take() const {
  const currentUserInfo* const bound = ThreadIdentity::Peek();
  if (!bound) return Set(nullptr);
  CredentialsMsg user;
  user.set_uid(bound->userID);
  user.mutable_gids()->Add(bound->groupIDList.begin(), bound->groupIDList.end());
  user.set_encryptedimpersonationmsg(bound->encryptedImpersonationMsg);
  const JavaLocal<> copy(env_, NewJavaBytes(env_, user));
  return ClearJavaException(env_) ? ENOMEM : Set(copy);
}

void BindNobody() {
  // If there is no memory for this, the call itself binds a user who can make no request.
  CodeOf([] {
    ClusterClient::SetThreadLocalUserInfo(currentUserInfo::Nobody, nullptr, 0,
                                          currentUserInfo::NoGid, nullptr, 0, 0);
    return 0;
  });
}

}  // namespace

CallersUser::ThreadKind CallersUser::FindKind(JNIEnv* env) {
  if (env->ExceptionCheck()) return ThreadKind::Unknown;
  if (env->GetVersion() < Java21) return ThreadKind::Platform;  // it has no Thread.isVirtual
  const auto* ids = IdsOfName<ThreadMethods>(env, "java/lang/Thread");
  if (!ids) return ThreadKind::Unknown;
  const JavaLocal<> thread(env, env->CallStaticObjectMethod(ids->type, ids->currentThread));
  if (ClearJavaException(env)) return ThreadKind::Unknown;
  const bool isVirtual = env->CallBooleanMethod(thread, ids->isVirtual);
  if (ClearJavaException(env)) return ThreadKind::Unknown;
  return isVirtual ? ThreadKind::Virtual : ThreadKind::Platform;
}

void CallersUser::BindKept(JNIEnv* env) {
  if (kind_ == ThreadKind::Unknown) kind_ = FindKind(env);
  if (kind_ == ThreadKind::Platform) return;
  kept_.emplace(nullptr);
  if (kind_ == ThreadKind::Unknown || CodeOf([env] { return KeptUser(env).Bind(); })) BindNobody();
}

int CallersUser::Bind(JNIEnv* env, ClusterClient* client, jobject userInfo) {
  if (!kept_) return SetThreadUser(env, client, userInfo);
  // If this is a platform thread after all, it would lose the user with kept_.
  if (kind_ != ThreadKind::Virtual) return -1;
  if (const int err = SetThreadUser(env, client, userInfo)) return err;
  const KeptUser kept(env);
  if (CodeOf([&kept] { return kept.Take(); }) == 0) return 0;
  // The program may go on after this failure. Its next calls must be made neither for the process's
  // user nor for the one of an earlier call.
  kept.SetUnknown();
  BindNobody();
  return -1;
}

}  // namespace vorl::fs
