#pragma once

#include <jni.h>

namespace vorl::fs {

// Checks that Java has the class that the security methods need. For callers that look up the
// library's Java classes early, so that a missing one shows at once. Returns 0, or 1 if the class
// is missing. After a 0 the class stays loaded until SecurityUnRefClasses().
int SecurityCacheAndRefClasses(JNIEnv* env);
void SecurityUnRefClasses(JNIEnv* env);

}  // namespace vorl::fs
