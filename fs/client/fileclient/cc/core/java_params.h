#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/config/clientinitparams.h"

namespace vorl::fs {

// The options in a Java object whose fields are named as the record's. A field that
// it lacks keeps its default; no exception is left behind.
ClusterClientInitParams ReadJavaInitParams(JNIEnv* env, jobject initObj);

}  // namespace vorl::fs
