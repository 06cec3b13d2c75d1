#pragma once

#include <jni.h>

#include <vector>

#include "fs/client/fileclient/cc/jni/read_adapters.h"

// Java's objects for the updates that answer more than a status. Each is its native's, for
// one call on its thread.
namespace vorl::fs {

class VorlJniIncrement final : public ApiCommonIncrement {
 public:
  // 0, -EINVAL for one that isn't sound, or ENOMEM if Java has no memory for the new values.
  int Read(JNIEnv* env, jobject increment, const TableState& table);

  void encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) override;
  int getNumColumns() override { return deltas_.size(); }
  void encodeIncDeltas(IncrementRequest* request) override;
  StringRef* getKey() override { return key_.ref(); }
  void releaseKey(StringRef*) override {}
  // The status of the last cell that has failed; all new values are written even so.
  int processResponse(IncrementResponse* reply) override;

 private:
  JNIEnv* jniEnv_ = nullptr;
  jobject incObj_ = nullptr;
  const IncFieldsInfo* ids_ = nullptr;
  OwnKey key_;
  VorlJniRowConstraint constraint_{/*setMaxVersions=*/false};
  std::vector<jlong> deltas_;
  jlongArray newValues_ = nullptr;  // made before anything changes
};

class VorlJniUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  VorlJniUpdateAndGet(JNIEnv* env, jobject uagObj)
      : jniEnv_(env), uagObj_(uagObj), ids_(UpdateAndGetFieldsInfo::GetInfo(env, uagObj)) {}

  // Else it must not be used.
  bool isSound() const { return ids_ != nullptr; }

  void setStatus(int status) override;
  void setConditionSuccess(bool held) override;
  void setUpdateStatus(int status) override { setStatus(status); }
  void setConditionStatus(int status) override { setConditionSuccess(status == 0); }
  int processResponse(UpdateAndGetResponse* reply, int) override;

 private:
  JNIEnv* const jniEnv_;
  const jobject uagObj_;
  const UpdateAndGetFieldsInfo* const ids_;
};

}  // namespace vorl::fs
