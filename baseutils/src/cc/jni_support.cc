#include "baseutils/src/cc/jni_support.h"

namespace vorl::fs {

jbyteArray NewJavaBytes(JNIEnv* env, StringRef bytes) {
  jbyteArray array = env->ExceptionCheck() ? nullptr : env->NewByteArray(bytes.size_);
  if (array) {
    env->SetByteArrayRegion(array, 0, bytes.size_, reinterpret_cast<const jbyte*>(bytes.data_));
  }
  return array;
}

jintArray NewJavaInts(JNIEnv* env, std::span<const jint> ints) {
  jintArray array = env->ExceptionCheck() ? nullptr : env->NewIntArray(ints.size());
  if (array) env->SetIntArrayRegion(array, 0, ints.size(), ints.data());
  return array;
}

void ThrowJava(JNIEnv* env, const char* className, const char* text) {
  if (env->ExceptionCheck()) return;
  if (jclass type = env->FindClass(className)) env->ThrowNew(type, text);
}

}  // namespace vorl::fs
