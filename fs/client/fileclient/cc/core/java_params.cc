#include "fs/client/fileclient/cc/core/java_params.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreJavaParams;

class FieldReader {
 public:
  FieldReader(JNIEnv* env, jobject object, jclass type) : env_(env), object_(object), type_(type) {}

  void Read(const char* name, bool* value) {
    if (const jfieldID id = Find(name, "Z")) *value = env_->GetBooleanField(object_, id);
  }
  void Read(const char* name, int* value) {
    if (const jfieldID id = Find(name, "I")) *value = env_->GetIntField(object_, id);
  }
  template <class Unsigned>
  void Read(const char* name, Unsigned* value) {
    if (const jfieldID id = Find(name, "I")) *value = std::max(0, env_->GetIntField(object_, id));
  }
  void Read(const char* name, std::string* value) {
    const jfieldID id = Find(name, "Ljava/lang/String;");
    if (!id) return;
    const auto string = static_cast<jstring>(env_->GetObjectField(object_, id));
    {
      const JavaString text(env_, string);
      *value = text ? text.c_str() : "";
    }
    env_->ExceptionClear();
    env_->DeleteLocalRef(string);
  }

 private:
  jfieldID Find(const char* name, const char* signature) {
    if (const jfieldID id = env_->GetFieldID(type_, name, signature)) return id;
    env_->ExceptionClear();
    const std::string_view field = name;
    GTRACE(Client, ERROR, "ClusterClientInitParams: Unable to get %s%s%sfieldID from Java",
           field == "allTrace" ? "the " : "", name, field == "setSeperateAuditPath" ? "" : " ");
    return nullptr;
  }

  JNIEnv* const env_;
  const jobject object_;
  const jclass type_;
};

}  // namespace

ClusterClientInitParams ReadJavaInitParams(JNIEnv* env, jobject initObj) {
  ClusterClientInitParams params;
  const jclass type = initObj ? env->GetObjectClass(initObj) : nullptr;
  if (!type) {
    GTRACE(Client, ERROR,
           "ClusterClientInitParams: Unable to get the ClusterClientInitParams class from Java");
    return params;
  }
  FieldReader reader(env, initObj, type);
#define READ(field) reader.Read(#field, &params.field)
  READ(allTrace);
  READ(aggregateWrites);
  READ(dbPutBufSize);
  READ(dbPutThresholdMB);
  READ(dbPutThresholdSec);
  READ(dbTableSchemaTTLMillis);
  READ(dbTabletMapTTLMillis);
  READ(dbTableCacheMaxLruSizeMB);
  READ(dbTableCacheMaxSizeMB);
  READ(disableLocalIO);
  READ(memPoolSize);
  READ(numWriters);
  READ(tabletLruLimitKB);
  READ(readBuffering);
  READ(hardMount);
  READ(setSeperateAuditPath);
  READ(rpcTimeout);
  READ(connectTimeout);
  READ(slowOpsThreshold);
  READ(spoofedGid);
  READ(spoofedGroup);
  READ(spoofedUid);
  READ(spoofedUser);
  READ(blQueueSizeMB);
  READ(blFlags);
  READ(numThreadPoolThreads);
  READ(maxThreadPoolQueueSize);
  READ(maxThreadPoolBatchSize);
  READ(highPriThreadPoolThreads);
  READ(idleFlusherEnabled);
  READ(idleFlusherTimeout);
  READ(resolveUserAtServer);
  READ(flushUnaligned);
  READ(bindRetries);
  READ(uidCacheTimeoutSeconds);
  READ(flushInline);
#undef READ
  env->DeleteLocalRef(type);
  return params;
}

}  // namespace vorl::fs
