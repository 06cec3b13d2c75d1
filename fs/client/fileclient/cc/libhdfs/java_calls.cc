/*
 * Reads Hadoop's configuration and switches off a check of its domain sockets by calling Java from
 * C, and turns Java exceptions into errno codes. The C functions at the end hand a body to
 * WithJava, which finds the thread's environment and opens a frame for local references. The body
 * makes its Java calls in a row and then asks Check once. Check has to come before a result is
 * used, because after an exception the results are just null or 0.
 */
#include "fs/client/fileclient/cc/libhdfs/java_calls.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/core/java_vm.h"
#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

struct ExceptionCode {
  // Compared with the end of the class's full name, so an entry that starts with a dot fits that
  // class in any package.
  std::string_view nameEnd;
  int code;
};
constexpr ExceptionCode ExceptionCodes[] = {
    {"java.io.FileNotFoundException", ENOENT},
    {".AccessControlException", EACCES},  // Java has one such class, and Hadoop several
    {"java.lang.UnsupportedOperationException", EOPNOTSUPP},
    {"java.lang.IllegalArgumentException", EINVAL},
    {"java.lang.OutOfMemoryError", ENOMEM},
};

// `get` reads the key from a new Configuration, and answers 0 or a negative code.
template <class Get>
int WithConfiguration(const char* function, const char* key, const void* val, Get get) {
  const int result = WithJava([&](const JavaCalls& java) {
    // This comes first because `key` is put into a std::string on the next line, which must not be
    // given null.
    if (!key || !val) return -EINVAL;
    const std::string context = std::string(function) + "(" + key + "): ";
    const jobject conf = java.New("org/apache/hadoop/conf/Configuration");
    if (const int code = java.Check(context + "new Configuration")) return code;
    return get(java, conf, context);
  });
  // WithJava reports a failure as a negative result with the code in errno. The callers' C
  // functions answer the code itself, and 0 for success.
  return result < 0 ? errno : 0;
}

}  // namespace

// Tries the machine that is already known, then looks for one that other code in the process has
// created. That one has to be recorded before the second GetJniEnv() can find it.
JNIEnv* getJNIEnv() {
  if (JNIEnv* const env = GetJniEnv()) return env;
  JavaVM* vm = nullptr;
  jsize count = 0;
  // JNI answers JNI_OK with a count of 0 when no machine exists, so both are tested.
  if (JNI_GetCreatedJavaVMs(&vm, 1, &count) != JNI_OK || count == 0) return nullptr;
  RecordFoundJavaVm(vm);
  return GetJniEnv();
}

jobject JavaCalls::New(const char* className) const {
  const jclass type = Class(className);
  const jmethodID constructor = type ? env_->GetMethodID(type, "<init>", "()V") : nullptr;
  return constructor ? env_->NewObject(type, constructor) : nullptr;
}

jobject JavaCalls::StaticField(jclass type, const char* name, const char* signature) const {
  const jfieldID field = failed() ? nullptr : env_->GetStaticFieldID(type, name, signature);
  return field ? env_->GetStaticObjectField(type, field) : nullptr;
}

// Must be called with no exception pending, for Call() would do nothing then. The inner frame
// frees the references of each call, so the loop in CodeOf doesn't pile them up. If getName itself
// throws, that exception is dropped and the name is empty.
std::string JavaCalls::NameOf(jclass type) const {
  const JavaCalls inner(env_);
  const jobject name = Call(&JNIEnv::CallObjectMethod, type, "getName", "()Ljava/lang/String;");
  const JavaString text(env_, static_cast<jstring>(name));
  env_->ExceptionClear();
  return text ? text.c_str() : "";
}

// Needs a pending exception. It is cleared while the name is fetched, since NameOf can't call Java
// otherwise, and then thrown again.
std::string JavaCalls::PendingClassName() const {
  const jthrowable exception = env_->ExceptionOccurred();
  env_->ExceptionClear();
  const std::string name = NameOf(env_->GetObjectClass(exception));
  env_->Throw(exception);
  return name;
}

// Goes from the exception's class up through its superclasses until a name fits.
// NumberFormatException isn't in the table, but its superclass IllegalArgumentException is, so it
// gives EINVAL. Above Object there is no class, and the answer is EINTERNAL.
int JavaCalls::CodeOf(jthrowable exception) const {
  for (jclass type = env_->GetObjectClass(exception); type; type = env_->GetSuperclass(type)) {
    const std::string name = NameOf(type);
    for (const ExceptionCode& known : ExceptionCodes) {
      if (name.ends_with(known.nameEnd)) return known.code;
    }
  }
  return EINTERNAL;
}

int JavaCalls::Check(const std::string& context) const {
  if (!failed()) return 0;
  const JavaCalls inner(env_);
  // The reference is taken before the exception is cleared, and CodeOf runs after that, because it
  // calls Java methods itself.
  const jthrowable exception = env_->ExceptionOccurred();
  TellHost("%s error:\n", context.c_str());
  env_->ExceptionDescribe();
  env_->ExceptionClear();
  return -CodeOf(exception);
}

}  // namespace vorl::fs

using namespace vorl::fs;

// Sets `*val` to a copy that the caller frees with hdfsConfStrFree, or to null if the key has no
// value. After a Java exception `*val` is left as it was.
int hdfsConfGetStr(const char* key, char** val) {
  const auto get = [&](const JavaCalls& java, jobject conf, const std::string& context) {
    const jobject value = java.Call(&JNIEnv::CallObjectMethod, conf, "get",
                                    "(Ljava/lang/String;)Ljava/lang/String;", java.String(key));
    const JavaString text(java.env(), static_cast<jstring>(value));
    if (const int code = java.Check(context + "hadoopConfGetStr")) return code;
    *val = text ? strdup(text.c_str()) : nullptr;
    return text && !*val ? -ENOMEM : 0;
  };
  return WithConfiguration("hdfsConfGetStr", key, val, get);
}

// On entry `*val` holds the default. If it is 5 and the key isn't set, the answer is 0 and `*val`
// stays 5. It also keeps its value after an exception.
int hdfsConfGetInt(const char* key, int32_t* val) {
  const auto get = [&](const JavaCalls& java, jobject conf, const std::string& context) {
    const jint value = java.Call(&JNIEnv::CallIntMethod, conf, "getInt", "(Ljava/lang/String;I)I",
                                 java.String(key), *val);
    if (const int code = java.Check(context + "hadoopConfGetInt")) return code;
    *val = value;
    return 0;
  };
  return WithConfiguration("hdfsConfGetInt", key, val, get);
}

void hdfsConfStrFree(char* val) {
  free(val);
}

int hdfsDisableDomainSocketSecurity() {
  return WithJava([](const JavaCalls& java) {
    // If the class isn't found, CallStatic does nothing, and Check reports the exception of the
    // lookup.
    java.CallStatic(&JNIEnv::CallStaticVoidMethod,
                    java.Class("org/apache/hadoop/net/unix/DomainSocket"),
                    "disableBindPathValidation", "()V");
    return java.Check("DomainSocket#disableBindPathValidation");
  });
}
