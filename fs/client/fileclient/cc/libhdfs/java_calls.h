#pragma once

#include <jni.h>

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/libhdfs/handles.h"

namespace vorl::fs {

// The calling thread's environment in the process's Java machine, or null. Never starts
// a machine.
JNIEnv* getJNIEnv();

// Calls from C into Java, for the length of one C function: its local references end
// with this. While an exception is pending the calls do nothing and answer null or 0,
// so a row of them needs one check.
class JavaCalls {
 public:
  explicit JavaCalls(JNIEnv* env) : env_(env), framed_(env->PushLocalFrame(16) == JNI_OK) {}
  ~JavaCalls() {
    if (framed_) env_->PopLocalFrame(nullptr);
  }
  JavaCalls(const JavaCalls&) = delete;
  JavaCalls& operator=(const JavaCalls&) = delete;

  JNIEnv* env() const { return env_; }
  bool failed() const { return env_->ExceptionCheck(); }

  // `name` is like "java/lang/Error".
  jclass Class(const char* name) const { return failed() ? nullptr : env_->FindClass(name); }
  jstring String(const char* text) const { return failed() ? nullptr : env_->NewStringUTF(text); }
  // By the constructor without arguments.
  jobject New(const char* className) const;
  jobject StaticField(jclass type, const char* name, const char* signature) const;

  // `call` is such as &JNIEnv::CallIntMethod.
  template <class Result, class... Args>
  Result Call(Result (JNIEnv::*call)(jobject, jmethodID, ...), jobject object, const char* name,
              const char* signature, Args... args) const {
    const jmethodID method =
        failed() ? nullptr : env_->GetMethodID(env_->GetObjectClass(object), name, signature);
    return method ? (env_->*call)(object, method, args...) : Result();
  }
  template <class Result, class... Args>
  Result CallStatic(Result (JNIEnv::*call)(jclass, jmethodID, ...), jclass type, const char* name,
                    const char* signature, Args... args) const {
    const jmethodID method = failed() ? nullptr : env_->GetStaticMethodID(type, name, signature);
    return method ? (env_->*call)(type, method, args...) : Result();
  }

  // The name of the pending exception's class, as in "java.lang.Error"; empty if that
  // can't be had. It stays pending.
  std::string PendingClassName() const;
  // 0 if no exception is pending. Else prints it behind `context`, clears it, and answers
  // its code, which is negative.
  int Check(const std::string& context) const;

 private:
  std::string NameOf(jclass type) const;
  int CodeOf(jthrowable exception) const;

  JNIEnv* const env_;
  const bool framed_;
};

// The frame of a C function that needs Java: `body` gets JavaCalls, and answers as for
// Answer. Without a machine it is EINTERNAL.
template <class Body>
int64_t WithJava(Body body) {
  return Answer([&]() -> int64_t {
    JNIEnv* const env = getJNIEnv();
    return env ? body(JavaCalls(env)) : -EINTERNAL;
  });
}

}  // namespace vorl::fs
