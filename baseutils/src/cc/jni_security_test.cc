/*
 * Runs the class cache against a fake table of JNI functions and counts global references, to show
 * that repeated calls hold one and release it once.
 */
#include "baseutils/src/cc/jni_security.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

// As much of a virtual machine as the cache of classes needs.
struct FakeJava {
  FakeJava() {
    functions.FindClass = [](JNIEnv*, const char*) -> jclass {
      return hasClass ? &theClass : nullptr;
    };
    functions.NewGlobalRef = [](JNIEnv*, jobject object) { return ++globalRefs, object; };
    functions.DeleteGlobalRef = [](JNIEnv*, jobject) { --globalRefs; };
    env.functions = &functions;
  }

  // These are static because the table takes plain function pointers, so the lambdas can't capture
  // the object.
  static inline _jclass theClass;
  static inline bool hasClass = false;
  static inline int globalRefs = 0;
  JNINativeInterface_ functions = {};
  JNIEnv env;
};

TEST(SecurityClasses, AreHeldOnce) {
  FakeJava java;
  EXPECT_EQ(SecurityCacheAndRefClasses(&java.env), 1);
  java.hasClass = true;
  EXPECT_EQ(SecurityCacheAndRefClasses(&java.env), 0);
  EXPECT_EQ(SecurityCacheAndRefClasses(&java.env), 0);
  EXPECT_EQ(java.globalRefs, 1);
  SecurityUnRefClasses(&java.env);
  SecurityUnRefClasses(&java.env);
  EXPECT_EQ(java.globalRefs, 0);
}

}  // namespace
}  // namespace vorl::fs
