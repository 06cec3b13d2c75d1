#include "fs/client/fileclient/cc/core/java_vm.h"

#include <jni.h>

#include <atomic>
#include <utility>

#include "baseutils/src/cc/await_java_memory.h"
#include "fs/client/fileclient/cc/core/loaded_jvm.h"
#include "fs/common/host/at_thread_end.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

std::atomic<JavaVM*> jvm{nullptr};

// Detaches a thread when it ends. Otherwise Java would keep its record of the thread.
constinit thread_local AtThreadEnd detach([] { jvm.load()->DetachCurrentThread(); });

// Whether the program has ended its virtual machine. The machine then refuses all threads, but with
// the same error as for a full heap.
bool HasEnded() {
  JavaVM* vm;
  jsize count = 1;
  const auto list = OfLoadedJvm<decltype(JNI_GetCreatedJavaVMs)>("JNI_GetCreatedJavaVMs");
  return list && list(&vm, 1, &count) == JNI_OK && count == 0;
}

}  // namespace

void RecordJavaVm(JNIEnv* env) {
  JavaVM* vm = nullptr;
  if (env && !jvm && env->GetJavaVM(&vm) == JNI_OK) RecordFoundJavaVm(vm);
}

void RecordFoundJavaVm(JavaVM* vm) {
  JavaVM* none = nullptr;
  jvm.compare_exchange_strong(none, vm);
}

JNIEnv* GetJniEnv() {
  JavaVM* vm = jvm;
  if (!vm) return nullptr;
  void* env = nullptr;
  if (vm->GetEnv(&env, JNI_VERSION_1_6) == JNI_OK) return static_cast<JNIEnv*>(env);
  bool isTold = false;
  AwaitJavaMemory([&] {
    const int err = detach.Arm() ? vm->AttachCurrentThreadAsDaemon(&env, nullptr) : JNI_ENOMEM;
    if (!err) return true;
    env = nullptr;
    if (!std::exchange(isTold, true)) {
      TellHost("Failed to attach TimeBasedFlusher to JVM, error %d\n", err);
    }
    return HasEnded();
  });
  return static_cast<JNIEnv*>(env);
}

}  // namespace vorl::fs
