#include "fs/client/fileclient/cc/jni/java_ids.h"

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniJavaIds;

void LogMissing(const char* name, const char* missing) {
  if (missing) {
    TraceFormat<> line("");  // as an argument of "%s", the text would be cut
    line.text = missing;
    GTRACE(JniCommon, ERROR, line);
  } else {
    GTRACE(JniCommon, ERROR, "Could not find %s in the Java classes", name);
  }
}

}  // namespace

JavaIds::JavaIds(JNIEnv* env, jclass of)
    : type(static_cast<jclass>(env->NewGlobalRef(of))),
      env_(env),
      initSuccess(type != nullptr),
      complete_(initSuccess) {}

template <class Id>
Id JavaIds::Required(Id id, const char* name, const char* missing) {
  if (id) return id;
  ClearJavaException(env_);
  LogMissing(name, missing);
  initSuccess = complete_ = false;
  return nullptr;
}

jfieldID JavaIds::Field(const char* name, const char* signature, const char* missing) {
  return initSuccess ? Required(env_->GetFieldID(type, name, signature), name, missing) : nullptr;
}

jmethodID JavaIds::Method(const char* name, const char* signature, const char* missing) {
  return initSuccess ? Required(env_->GetMethodID(type, name, signature), name, missing) : nullptr;
}

jmethodID JavaIds::StaticMethod(const char* name, const char* signature) {
  return initSuccess ? Required(env_->GetStaticMethodID(type, name, signature), name, nullptr)
                     : nullptr;
}

jfieldID JavaIds::OptionalField(const char* name, const char* signature) {
  const jfieldID id = initSuccess ? env_->GetFieldID(type, name, signature) : nullptr;
  if (!id) {
    ClearJavaException(env_);
    complete_ = false;
  }
  return id;
}

const JavaIds* JavaIdsCache::OfObject(JNIEnv* env, jobject object) {
  if (!object || env->ExceptionCheck()) return nullptr;
  for (const JavaIds* ids = records_; ids; ids = ids->next_) {
    if (ids->complete_ && env->IsInstanceOf(object, ids->type)) return ids;
  }
  return OfClass(env, JavaLocal<jclass>(env, env->GetObjectClass(object)));
}

const JavaIds* JavaIdsCache::OfClass(JNIEnv* env, jclass type) {
  if (!type || env->ExceptionCheck()) return nullptr;
  const JavaIds* ids = records_;
  while (ids && !env->IsSameObject(type, ids->type)) ids = ids->next_;
  if (!ids) {
    // Two threads may each add a record for the same class. The records are alike, so that does no
    // harm.
    JavaIds* const built = build_(env, type);
    while (!records_.compare_exchange_weak(built->next_, built)) continue;
    ids = built;
  }
  return ids->initSuccess ? ids : nullptr;
}

const JavaIds* JavaIdsCache::OfName(JNIEnv* env, const char* name, const char* missing) {
  if (env->ExceptionCheck()) return nullptr;
  if (const JavaIds* ids = named_) return ids;
  const JavaLocal<jclass> type(env, env->FindClass(name));
  if (!type) {
    ClearJavaException(env);
    LogMissing(name, missing);
  }
  const JavaIds* const ids = OfClass(env, type);
  if (ids) named_ = ids;
  return ids;
}

}  // namespace vorl::fs
