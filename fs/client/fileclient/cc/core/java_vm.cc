#include "fs/client/fileclient/cc/core/java_vm.h"

#include <jni.h>

#include <atomic>

#include "fs/common/host/at_thread_end.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

std::atomic<JavaVM*> jvm{nullptr};

// The machine would keep the record of a thread that ends while attached.
constinit thread_local AtThreadEnd detach([] { jvm.load()->DetachCurrentThread(); });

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
  const int err = detach.Arm() ? vm->AttachCurrentThreadAsDaemon(&env, nullptr) : JNI_ENOMEM;
  if (!err) return static_cast<JNIEnv*>(env);
  TellHost("Failed to attach TimeBasedFlusher to JVM, error %d\n", err);
  return nullptr;
}

}  // namespace vorl::fs
