#pragma once

struct JNIEnv_;
using JNIEnv = JNIEnv_;
struct JavaVM_;

// The Java virtual machine that this library is loaded into, if any.
namespace vorl::fs {

// Remembers the virtual machine of the first Java caller. Null does nothing.
void RecordJavaVm(JNIEnv* env);
// The same for a virtual machine that was found in a C caller's process.
void RecordFoundJavaVm(JavaVM_* vm);

// Answers the calling thread's Java environment. Answers null if there is no virtual machine, or if
// it has ended. A thread that Java doesn't know is attached as a daemon until the thread ends. That
// may wait for Java's memory, so hold no lock.
JNIEnv* GetJniEnv();

}  // namespace vorl::fs
