// Programs that were linked against a Java machine find two of its functions here. If the process
// has loaded a real Java machine, they pass the call on to it.

#include <jni.h>

#include "fs/client/fileclient/cc/core/loaded_jvm.h"
#include "fs/common/host/standard_streams.h"

using vorl::fs::OfLoadedJvm;

JNIEXPORT jint JNICALL JNI_CreateJavaVM(JavaVM** vm, void** env, void* args) {
  if (const auto real = OfLoadedJvm<decltype(JNI_CreateJavaVM)>("JNI_CreateJavaVM")) {
    return real(vm, env, args);
  }
  vorl::fs::TellHost("CreateJavaVM is called for C library: link -ljvm before -lvorlclient\n");
  return JNI_ERR;
}

JNIEXPORT jint JNICALL JNI_GetCreatedJavaVMs(JavaVM** vms, jsize room, jsize* count) {
  if (const auto real = OfLoadedJvm<decltype(JNI_GetCreatedJavaVMs)>("JNI_GetCreatedJavaVMs")) {
    return real(vms, room, count);
  }
  vorl::fs::TellHost("GetCreatedJavaVMs is called for C library: link -ljvm before -lvorlclient\n");
  return JNI_ERR;
}
