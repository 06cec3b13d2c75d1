#include "fs/client/quibra/cc/listener/jni_callbacks.h"

#include <cerrno>

#include "baseutils/src/cc/await_java_memory.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/nativedata.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerJniCallbacks;

struct NativeDataClass : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID nativeCtor = Method("<init>", "()V");
};

struct RebalanceMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID assignCbID_ = Method("onPartitionsAssigned", "(Lcom/vorl/fs/jni/NativeData;)V");
  const jmethodID revokeCbID_ = Method("onPartitionsRevoked", "(Lcom/vorl/fs/jni/NativeData;)V");
};

struct CommitMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID cbID_ = Method("onComplete", "(Lcom/vorl/fs/jni/NativeData;[JI)V");
};

struct JoinMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID joinCbID_ = Method("onJoin", "([B)V");
  const jmethodID rejoinCbID_ = Method("onRejoin", "([B)V");
};

const NativeDataClass* FindNativeData(JNIEnv* env) {
  return IdsOfName<NativeDataClass>(env, "com/vorl/fs/jni/NativeData");
}

// Null if it can't be made.
JavaLocal<> NewFeedList(JNIEnv* env, const FeedHandles& feeds) {
  const NativeDataClass* const ids = FindNativeData(env);
  JavaLocal<> list(env, ids ? env->NewObject(ids->type, ids->nativeCtor) : nullptr);
  const bool isFilled = list && FeedToNativeResult(env, feeds, list) == 0;
  return {env, isFilled ? list.Release() : nullptr};
}

// A Java object, and the methods of it that are called.
template <class Methods>
class JavaCallback {
 public:
  JavaCallback(JNIEnv* env, jobject cbObj)
      : callbackObj_(env, cbObj), methods_(IdsOf<Methods>(env, cbObj)) {}
  bool IsUsable() const { return callbackObj_ && methods_; }

 protected:
  // `call` gets this thread's Java environment. If Java has no memory for the callback's arguments,
  // it answers false, and is called again later.
  template <class Call>
  void InJava(const Call& call) const {
    JNIEnv* const env = GetJniEnv();
    if (env) AwaitJavaMemory([&] { return call(env); });
    if (!env || ClearJavaException(env)) {
      GTRACE(StreamsListener, ERROR, "Callback of listener object %p has failed",
             callbackObj_.get());
    }
  }

  const JavaGlobal callbackObj_;
  const Methods* const methods_;
};

class ListenerRebalanceCallbackJNI final : public ListenerRebalanceCallback,
                                           public JavaCallback<RebalanceMethods> {
 public:
  using JavaCallback::JavaCallback;

  void DoPartitionAssignCallback(const FeedHandles& feeds) override {
    Tell(methods_->assignCbID_, feeds);
  }
  void DoPartitionRevokeCallback(const FeedHandles& feeds) override {
    Tell(methods_->revokeCbID_, feeds);
  }

 private:
  void Tell(jmethodID method, const FeedHandles& feeds) const {
    InJava([&](JNIEnv* env) {
      const JavaLocal<> list = NewFeedList(env, feeds);
      if (!list) return !ClearJavaException(env);
      env->CallVoidMethod(callbackObj_.get(), method, list.get());
      return true;
    });
  }
};

class ListenerCommitCallbackJNI final : public ListenerCommitCallback,
                                        public JavaCallback<CommitMethods> {
 public:
  ListenerCommitCallbackJNI(JNIEnv* env, jobject cbObj, const FeedHandles& feeds,
                            const std::vector<int64_t>& offsets)
      : JavaCallback(env, cbObj), feeds_(feeds), offsets_(offsets) {}

  void OnCommitCompletion(const FeedHandles& feeds, std::span<const int64_t> offsets,
                          int error) override {
    InJava([&](JNIEnv* env) {
      const JavaLocal<> list = NewFeedList(env, feeds.empty() ? feeds_ : feeds);
      const JavaLocal<> longs(env, NewJavaLongs(env, feeds.empty() ? offsets_ : offsets));
      if (!list || !longs) return !ClearJavaException(env);
      env->CallVoidMethod(callbackObj_.get(), methods_->cbID_, list.get(), longs.get(), error);
      return true;
    });
  }

 private:
  const FeedHandles feeds_;
  const std::vector<int64_t> offsets_;
};

class QuibraJoinCallbackJNI final : public QuibraJoinCallback, public JavaCallback<JoinMethods> {
 public:
  using JavaCallback::JavaCallback;

  void OnJoin(const JoinGroupInfo& info) override { NotifyEvent(info, methods_->joinCbID_); }
  void OnRejoin(const JoinGroupInfo& info) override { NotifyEvent(info, methods_->rejoinCbID_); }

 private:
  void NotifyEvent(const JoinGroupInfo& info, jmethodID methodID) const {
    InJava([&](JNIEnv* env) {
      const JavaLocal<> bytes(env, NewJavaBytes(env, info));
      if (!bytes) return !ClearJavaException(env);
      env->CallVoidMethod(callbackObj_.get(), methodID, bytes.get());
      return true;
    });
  }
};

template <class Callback, class Pointer, class... Args>
int Make(JNIEnv* env, jobject cbObj, Pointer* callback, const Args&... args) {
  if (!cbObj) return 0;
  auto made = std::make_unique<Callback>(env, cbObj, args...);
  // The class is looked up now, because the library's own threads don't see the program's classes.
  if (!made->IsUsable() || !FindNativeData(env)) return EINVAL;
  *callback = std::move(made);
  return 0;
}

}  // namespace

int NewRebalanceCallbackJNI(JNIEnv* env, jobject cbObj, RebalanceCallbackRef* callback) {
  return Make<ListenerRebalanceCallbackJNI>(env, cbObj, callback);
}

int NewCommitCallbackJNI(JNIEnv* env, jobject cbObj, const FeedHandles& feeds,
                         const std::vector<int64_t>& offsets,
                         std::unique_ptr<ListenerCommitCallback>* callback) {
  return Make<ListenerCommitCallbackJNI>(env, cbObj, callback, feeds, offsets);
}

int NewJoinCallbackJNI(JNIEnv* env, jobject cbObj, std::shared_ptr<QuibraJoinCallback>* callback) {
  return Make<QuibraJoinCallbackJNI>(env, cbObj, callback);
}

}  // namespace vorl::fs
