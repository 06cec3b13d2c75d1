// The native method of com.vorl.fs.jni.VorlCLINative.
#include <cstdlib>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/ace/roleresolver.h"

// Whether the role exists.
extern "C" JNIEXPORT jboolean JNICALL
Java_com_vorl_fs_jni_VorlCLINative_validateRolePresence(JNIEnv* env, jclass, jstring role) {
  const vorl::fs::JavaString name(env, role);
  // A program that runs with more rights than its caller mustn't load a library that the caller
  // names.
  return name && vorl::fs::RoleResolver(secure_getenv("VORL_ROLES_LIB_PATH"))
                     .ValidateRolePresence(name.c_str());
}
