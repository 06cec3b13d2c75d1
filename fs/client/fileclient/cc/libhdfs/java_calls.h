#pragma once

#include <jni.h>

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/libhdfs/handles.h"

namespace vorl::fs {

// The calling thread's environment in the process's Java machine, or null. Never starts
// a machine.
JNIEnv* getJNIEnv();

// Calls from C into Java. Each C function makes an object of this class; the local references that
// it gets from Java end with this object. While an exception is pending the calls do nothing and
// answer null or 0, so a row of them needs one check.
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
  // Makes an object, with the constructor that takes no arguments.
  jobject New(const char* className) const;
  jobject StaticField(jclass type, const char* name, const char* signature) const;

  // `call` is the function of JNIEnv for the result's type, such as &JNIEnv::CallIntMethod.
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

  // The name of the pending exception's class, as in "java.lang.Error", or empty if the name can't
  // be found out. The exception stays pending.
  std::string PendingClassName() const;
  // Answers 0 if no exception is pending. Else it prints `context` and the exception, clears the
  // exception, and answers a negative error code for it.
  int Check(const std::string& context) const;

 private:
  std::string NameOf(jclass type) const;
  int CodeOf(jthrowable exception) const;

  JNIEnv* const env_;
  const bool framed_;
};

// The frame of a C function that needs Java. `body` gets a JavaCalls, and answers a number or a
// negative error code, as with Answer(). Without a Java machine the function fails with EINTERNAL.
template <class Body>
int64_t WithJava(Body body) {
  return Answer([&]() -> int64_t {
    JNIEnv* const env = getJNIEnv();
    return env ? body(JavaCalls(env)) : -EINTERNAL;
  });
}

}  // namespace vorl::fs
