// Waiting for a table's indexes. These natives take no user: a tracker asks the servers as the user
// to whom its creating thread is bound.

#include <memory>

#include "fs/client/fileclient/cc/jni/index_sync_adapter.h"
#include "fs/client/fileclient/cc/jni/table_call.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniIndexSync;

constexpr TableNative Create = {.noTable = EINVAL};

struct JavaTracker {
  JavaTracker(const TableCall& call, int64_t maxPutTs)
      : held(call), adapter(call.inode(), maxPutTs) {}

  const HeldTable held;
  VorlJniIndexSyncStateTracker adapter;
};

int Refuse(int err, const char* why) {
  GTRACE(JniCommon, ERROR, "Invalid index sync request: %s", why);
  return err;
}

int ReadKeys(JNIEnv* env, jobjectArray array, std::vector<std::string>* keys) {
  if (!array) return Refuse(EINVAL, "no list of keys");
  for (jsize i = 0, count = env->GetArrayLength(array); i < count; ++i) {
    const JavaLocal<jbyteArray> key(env, env->GetObjectArrayElement(array, i));
    if (!key) return Refuse(EINVAL, "a key is missing");
    keys->push_back(CopyJavaBytes(env, key));
  }
  return 0;
}

}  // namespace

VORL_TABLE_TOOLS(jint, CreateJNISyncStateTracker)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject jTracker, jobjectArray jstartKeys,
 jobjectArray jendKeys, jlong maxTs) {
  if (!clntPtr || !filePtr) return Refuse(1, "no table");
  const TableCall call(env, Create, clntPtr, filePtr);
  if (const int err = call.CheckTable()) return err;
  const auto* ids = IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
  if (!ids) return Refuse(EINVAL, "no tracker object");
  std::vector<std::string> startKeys, endKeys;
  if (const int err = ReadKeys(env, jstartKeys, &startKeys)) return err;
  if (const int err = ReadKeys(env, jendKeys, &endKeys)) return err;
  if (startKeys.size() != endKeys.size()) return Refuse(1, "not as many end keys as start keys");

  const auto tracker = std::make_shared<JavaTracker>(call, maxTs);
  if (!tracker->held) return Refuse(EINVAL, "the table is gone");
  for (size_t i = 0; i < startKeys.size(); ++i) {
    if (const int err = tracker->adapter.addNewKeyRange(startKeys[i], endKeys[i])) return err;
  }
  tracker->adapter.Start();
  env->SetLongField(jTracker, ids->JFID_jniPtr, LiveHandles<JavaTracker>::Add(tracker));
  return 0;
}

VORL_TABLE_TOOLS(jint, CheckIndexSyncState)(JNIEnv* env, jclass, jobject jTracker, jlong jniP) {
  const auto* ids = IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
  if (!ids) return Refuse(EINVAL, "no tracker object");
  const std::shared_ptr<JavaTracker> tracker = LiveHandles<JavaTracker>::Find(jniP);
  if (!tracker) return Refuse(EINVAL, "no such tracker");
  VorlJniIndexSyncStateTracker::State state;
  if (const int err = tracker->adapter.Check(&state)) return err;
  env->SetBooleanField(jTracker, ids->JFID_haveIndexesSynced, state.haveIndexesSynced);
  env->SetLongField(jTracker, ids->JFID_estimatedWaitMs, state.estimatedWaitMs);
  return 0;
}

VORL_TABLE_TOOLS(jint, ReleaseJNISyncStateTracker)(JNIEnv*, jclass, jlong jniP) {
  LiveHandles<JavaTracker>::Remove(jniP);
  return 0;
}

}  // namespace vorl::fs
