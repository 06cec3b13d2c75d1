/*
 * Copies a user's identity from a Java object into C++ and can write parts of it back. The
 * constructor looks up the member ids, asks Java whether the user is impersonated, and only then
 * copies the user id, groups and encrypted message; the two names are read when first asked for.
 * After each call of a Java method, Threw() clears and records an exception, because JNI allows
 * few calls while one is pending.
 */
#include "fs/client/fileclient/cc/jni/vorl_jni_ui.h"

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniVorlJniUi;

}  // namespace

// Each lookup pairs a Java name with a JNI signature that must match the declaration exactly:
// "([I)V" takes an int array and returns nothing.
struct UGIFieldsInfo : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID JFID_UGIuserName = Field(
      "userName", "Ljava/lang/String;",
      "UGIFieldsInfo: Unable to obtain userName field ID of the VorlUserInfo object from Java");
  const jfieldID JFID_UGIfullUserName = Field(
      "fullUserName", "Ljava/lang/String;",
      "UGIFieldsInfo: Unable to obtain fullUserName field ID of the VorlUserInfo object from Java");
  const jmethodID JMID_IsImpersonatedUser =
      Method("IsImpersonatedUser", "()Z", "UGIFieldsInfo: Unable to obtain IsImpersonatedUser");
  const jmethodID JMID_SetUserID = Method(
      "SetUserID", "(I)V",
      "UGIFieldsInfo: Unable to get the SetUserID method ID of the VorlUserInfo object from Java");
  const jmethodID JMID_GetUserID =
      Method("GetUserID", "()I",
             "UGIFieldsInfo: Unable to obtain GetUserID method ID for the VorlUserInfo class");
  const jmethodID JMID_SetGroupID = Method(
      "SetGroupIDList", "([I)V",
      "UGIFieldsInfo: Unable to get the SetGroupID method ID of the VorlUserInfo object from Java");
  const jmethodID JMID_GetGroupID =
      Method("GetGroupIDList", "()[I",
             "UGIFieldsInfo: Unable to obtain GetGroupIDList method ID for the VorlUserInfo class");
  const jmethodID JMID_SetEncryptedImpersonationMsg =
      Method("SetEncryptedImpersonationMsg", "([B)V",
             "UGIFieldsInfo: Unable to get the SetEncryptedImpersonationMsg method ID of the "
             "VorlUserInfo object from Java");
  const jmethodID JMID_GetEncryptedImpersonationMsg =
      Method("GetEncryptedImpersonationMsg", "()[B",
             "UGIFieldsInfo: Unable to obtain GetEncryptedImpersonationMsg method ID for the "
             "VorlUserInfo class");
};

VorlJniUserInfo::VorlJniUserInfo(JNIEnv* env, jobject object)
    : jniEnv(env), userInfo(object), ugiFieldsInfo(IdsOf<UGIFieldsInfo>(env, object)) {
  if (!ugiFieldsInfo) return;
  impersonated_ = env->CallBooleanMethod(userInfo, ugiFieldsInfo->JMID_IsImpersonatedUser);
  // Threw() is asked first, because the boolean means nothing after an exception. For a user who
  // isn't impersonated, the user id stays at -1 and the lists stay empty.
  if (!Threw() && impersonated_) ReadImpersonated();
}

bool VorlJniUserInfo::Threw() {
  if (!ClearJavaException(jniEnv)) return false;
  GTRACE(JniCommon, ERROR, "A method of the VorlUserInfo object has thrown an exception");
  return threw_ = true;
}

void VorlJniUserInfo::ReadImpersonated() {
  uid_ = jniEnv->CallIntMethod(userInfo, ugiFieldsInfo->JMID_GetUserID);
  if (Threw()) return;

  const JavaLocal<jintArray> gids(
      jniEnv, jniEnv->CallObjectMethod(userInfo, ugiFieldsInfo->JMID_GetGroupID));
  if (Threw()) return;
  // A null or empty array leaves the list at size 0. Otherwise Resize() answers the memory to
  // fill: for 3 groups the inline array, for 100, which is more than 64, the vector.
  if (const jsize count = gids ? jniEnv->GetArrayLength(gids) : 0) {
    jniEnv->GetIntArrayRegion(gids, 0, count, reinterpret_cast<jint*>(groupIDList.Resize(count)));
  }

  const JavaLocal<jbyteArray> message(
      jniEnv, jniEnv->CallObjectMethod(userInfo, ugiFieldsInfo->JMID_GetEncryptedImpersonationMsg));
  if (Threw()) return;
  if (const jsize length = message ? jniEnv->GetArrayLength(message) : 0) {
    jniEnv->GetByteArrayRegion(message, 0, length,
                               reinterpret_cast<jbyte*>(encryptedImpersonationMsg.Resize(length)));
  }
}

// Keeps the text in *name, so that the pointer stays valid while this object lives. If no text was
// read, *name stays empty, the answer is null, and the next call tries again.
const char* VorlJniUserInfo::ReadName(jfieldID field, std::optional<std::string>* name) {
  if (!*name) {
    const JavaLocal<jstring> string(jniEnv, jniEnv->GetObjectField(userInfo, field));
    if (const JavaString text{jniEnv, string}) *name = text.c_str();
    Threw();
  }
  return *name ? (*name)->c_str() : nullptr;
}

const char* VorlJniUserInfo::getUserName() {
  return ReadName(ugiFieldsInfo->JFID_UGIuserName, &userName);
}

const char* VorlJniUserInfo::getFullUserName() {
  return ReadName(ugiFieldsInfo->JFID_UGIfullUserName, &fullUserName);
}

void VorlJniUserInfo::setUserID(uid_t uid) {
  // Java's int is signed, so an id above 0x7fffffff arrives negative: 4294967294 becomes -2.
  jniEnv->CallVoidMethod(userInfo, ugiFieldsInfo->JMID_SetUserID, static_cast<jint>(uid));
  Threw();
}

// The caller has just created `array`, so an exception from that may still be pending, and the
// setter must not be called before Threw() has looked.
int VorlJniUserInfo::Hand(jmethodID setter, jarray array) {
  const JavaLocal<jarray> made(jniEnv, array);
  if (Threw()) return -1;  // Java had no memory for the array
  jniEnv->CallVoidMethod(userInfo, setter, array);
  return Threw() ? -1 : 0;
}

int VorlJniUserInfo::setGroupIDList(gid_t* gids, uint32_t count) {
  // For no groups Java gets null, which ReadImpersonated() would read back as an empty list.
  return Hand(ugiFieldsInfo->JMID_SetGroupID,
              count ? NewJavaInts(jniEnv, {reinterpret_cast<jint*>(gids), count}) : nullptr);
}

int VorlJniUserInfo::setEncryptedImpersonationMsg(const uint8_t* msg, int length) {
  // Java isn't called then, so its object keeps the message it has.
  if (length < 1) return 0;
  return Hand(ugiFieldsInfo->JMID_SetEncryptedImpersonationMsg,
              NewJavaBytes(jniEnv, StringRef(reinterpret_cast<const char*>(msg), length)));
}

}  // namespace vorl::fs
