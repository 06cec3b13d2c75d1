#include "baseutils/src/cc/jni_support.h"

#include <gtest/gtest.h>

#include "fs/common/security/security.h"

#define NATIVE(Result, Name) extern "C" Result Java_com_vorl_##Name

NATIVE(jint, fs_jni_RpcNative_init)(JNIEnv*, jclass, jint, jstring);
NATIVE(jint, fs_jni_RpcNative_initAndExport)(JNIEnv*, jclass, jint, jstring, jintArray);
NATIVE(jlong, fs_jni_RpcNative_createBindingFor)(JNIEnv*, jclass, jint, jint, jstring, jint);
NATIVE(jint, security_JNISecurity_SetKeyInternal)(JNIEnv*, jclass, jint, jbyteArray);
NATIVE(jbyteArray, security_JNISecurity_GenerateTicketAndKeyInternal)
(JNIEnv*, jclass, jint, jstring, jint, jintArray, jlong, jlong, jboolean, jboolean, jboolean,
 jintArray, jintArray, jintArray, jobject);

namespace vorl::fs {
namespace {

// A virtual machine whose host has no memory left for copies of its objects.
struct PoorJava {
  PoorJava() {
    functions.ExceptionCheck = [](JNIEnv*) -> jboolean { return false; };
    functions.GetStringUTFChars = [](JNIEnv*, jstring, jboolean*) -> const char* {
      return nullptr;
    };
    functions.GetByteArrayElements = [](JNIEnv*, jbyteArray, jboolean*) -> jbyte* {
      return nullptr;
    };
    functions.GetIntArrayElements = [](JNIEnv*, jintArray, jboolean*) -> jint* { return nullptr; };
    functions.NewByteArray = [](JNIEnv*, jsize) -> jbyteArray { return &bytes; };
    functions.SetByteArrayRegion = [](JNIEnv*, jbyteArray, jsize, jsize, const jbyte*) {};
    env.functions = &functions;
  }

  static inline _jstring string;
  static inline _jbyteArray bytes;
  static inline _jintArray ints;
  JNINativeInterface_ functions = {};
  JNIEnv env;
};

TEST(JavaText, TakesBothKindsOfUtf8) {
  using namespace std::literals;
  const std::pair<std::string_view, std::u16string_view> cases[] = {
      {"a\xC3\xA4\xE2\x82\xAC", u"a\u00E4\u20AC"},
      {"\xF0\x9F\x98\x80", u"\U0001F600"},
      {"\xED\xA0\xBD\xED\xB8\x80", u"\U0001F600"},
      {"\xC0\x80x\0"sv, u"\0x\0"sv},
      {"\xC0\xAF", u"\uFFFD\uFFFD"},  // not a "/"
      {"\xE0\x80\x80", u"\uFFFD\uFFFD\uFFFD"},
      {"\xE2x\xFF\xC3", u"\uFFFDx\uFFFD\uFFFD"},
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, units] : cases) {
    EXPECT_TRUE(DecodeForJava(bytes) == units) << testing::PrintToString(bytes);
  }
}

// If a method took an argument that it can't read for a missing one, a secure cluster would lose
// its name and be called in the clear, a server would lose its programs and refuse all calls, and a
// ticket would lose its lists and serve anybody.
TEST(Natives, DontTakeWhatTheyCantReadForNothing) {
  PoorJava java;
  EXPECT_LT(Java_com_vorl_fs_jni_RpcNative_init(&java.env, nullptr, 0, &java.string), 0);
  EXPECT_LT(
      Java_com_vorl_fs_jni_RpcNative_initAndExport(&java.env, nullptr, 0, nullptr, &java.ints), 0);
  EXPECT_EQ(Java_com_vorl_fs_jni_RpcNative_createBindingFor(&java.env, nullptr, 1, 1, &java.string,
                                                            ServerKey),
            0);

  Key key;
  Security::GenerateRandomKey(&key);
  KeyStore& store = Security::GetSecurityInstance()->keyStore();
  store.SetKey(ServerKey, key);
  Java_com_vorl_security_JNISecurity_SetKeyInternal(&java.env, nullptr, ServerKey, &java.bytes);
  Key kept;
  ASSERT_EQ(store.GetKey(ServerKey, &kept), 0);
  EXPECT_EQ(kept.key(), key.key());

  const auto makeTicket = [&](jintArray ips, jintArray uids, jintArray gids) {
    return Java_com_vorl_security_JNISecurity_GenerateTicketAndKeyInternal(
        &java.env, nullptr, ServerKey, nullptr, 1, nullptr, 4102444800, 0, false, true, false, ips,
        uids, gids, nullptr);
  };
  EXPECT_NE(makeTicket(nullptr, nullptr, nullptr), nullptr);
  EXPECT_EQ(makeTicket(&java.ints, nullptr, nullptr), nullptr);
  EXPECT_EQ(makeTicket(nullptr, &java.ints, nullptr), nullptr);
  EXPECT_EQ(makeTicket(nullptr, nullptr, &java.ints), nullptr);
}

}  // namespace
}  // namespace vorl::fs
