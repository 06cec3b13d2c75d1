#pragma once

struct JNIEnv_;
using JNIEnv = JNIEnv_;
struct JavaVM_;

// The Java virtual machine that this library is loaded into, if any.
namespace vorl::fs {

// Remembers the machine of the first Java caller. Null does nothing.
void RecordJavaVm(JNIEnv* env);
// The same for one that a C caller's host has started.
void RecordFoundJavaVm(JavaVM_* vm);

// The calling thread's environment; null without a machine, or once that has ended. A new thread is
// attached as a daemon, until it ends. That may wait for Java's memory, so hold no lock.
JNIEnv* GetJniEnv();

}  // namespace vorl::fs
