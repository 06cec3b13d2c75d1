// The native methods of com.vorl.security.UnixUserGroupHelper.
#include <grp.h>
#include <unistd.h>

#include <vector>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/host/user_database.h"

#define NATIVE(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_security_UnixUserGroupHelper_##Name

namespace vorl::fs {
namespace {

void ThrowSecurityException(JNIEnv* env, const char* text) {
  ThrowJava(env, "java/lang/SecurityException", text);
}

// Returns false if there is no such user. Then an exception is pending.
bool FindJavaUser(JNIEnv* env, jstring name, HostUser* user) {
  const JavaString userName(env, name);
  if (userName && FindUser(userName.c_str(), user) == 0) return true;
  ThrowSecurityException(env, userName ? "Unknown username" : "Missing username");
  return false;
}

// Changes the process from root's rights to the user's. Changes the groups first, for only root may
// do that.
bool Become(const HostUser& user) {
  if (geteuid() == 0 && (initgroups(user.name.c_str(), user.gid) != 0 || setgid(user.gid) != 0)) {
    return false;
  }
  return setuid(user.uid) == 0;
}

}  // namespace

NATIVE(jint, getUserId)(JNIEnv* env, jobject, jstring name) {
  HostUser user;
  return FindJavaUser(env, name, &user) ? user.uid : -1;
}

NATIVE(jintArray, getGroups)(JNIEnv* env, jobject, jstring name) {
  HostUser user;
  if (!FindJavaUser(env, name, &user)) return nullptr;
  std::vector<gid_t> gids;
  if (FindGroupsOf(user, &gids) != 0) {
    ThrowSecurityException(env, "Unknown username");
    return nullptr;
  }
  return NewJavaInts(env, {reinterpret_cast<jint*>(gids.data()), gids.size()});
}

NATIVE(jint, getGroupId)(JNIEnv* env, jobject, jstring name) {
  const JavaString groupName(env, name);
  HostGroup group;
  if (groupName && FindGroup(groupName.c_str(), &group) == 0) return group.gid;
  ThrowSecurityException(env, groupName ? "Unknown groupname" : "Missing group name");
  return -1;
}

NATIVE(jstring, getUsername)(JNIEnv* env, jobject, jint uid) {
  HostUser user;
  if (FindUser(uid, &user) == 0) return NewJavaString(env, user.name);
  ThrowSecurityException(env, "Unknown uid");
  return nullptr;
}

NATIVE(jstring, getGroupname)(JNIEnv* env, jobject, jint gid) {
  HostGroup group;
  if (FindGroup(gid, &group) == 0) return NewJavaString(env, group.name);
  ThrowSecurityException(env, "Unknown gid");
  return nullptr;
}

NATIVE(void, setUID)(JNIEnv* env, jobject, jstring name) {
  HostUser user;
  if (FindJavaUser(env, name, &user) && !Become(user)) {
    ThrowSecurityException(env, "Cannot setuid for the process");
  }
}

NATIVE(jstring, getLoggedinUsername)(JNIEnv* env, jobject) {
  return NewJavaString(env, GetUserName(getuid()));
}

}  // namespace vorl::fs
