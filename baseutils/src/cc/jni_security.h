#pragma once

#include <jni.h>

namespace vorl::fs {

// Whether Java has what the security natives need of it. For whoever collects the
// classes that the library works with, and wants to fail early. Answers 0 or 1;
// the class then stays loaded until it is released.
int SecurityCacheAndRefClasses(JNIEnv* env);
void SecurityUnRefClasses(JNIEnv* env);

}  // namespace vorl::fs
