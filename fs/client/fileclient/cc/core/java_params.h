#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/config/clientinitparams.h"

namespace vorl::fs {

// Reads the options from a Java object, whose fields have the names of the record's members. If the
// object lacks a field, the option keeps its default. No Java exception is left pending.
ClusterClientInitParams ReadJavaInitParams(JNIEnv* env, jobject initObj);

}  // namespace vorl::fs
