#pragma once

#include <jni.h>

#include <vector>

#include "fs/client/fileclient/cc/jni/read_adapters.h"

// Adapters for Java's objects of those updates that answer more than a status. Each belongs to one
// native call and its thread.
namespace vorl::fs {

class VorlJniIncrement final : public ApiCommonIncrement {
 public:
  // Reads the Java object. Answers 0, -EINVAL if it isn't sound, or ENOMEM if Java has no memory
  // for the new values.
  int Read(JNIEnv* env, jobject increment, const TableState& table);

  void encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) override;
  int getNumColumns() override { return deltas_.size(); }
  void encodeIncDeltas(IncrementRequest* request) override;
  StringRef* getKey() override { return key_.ref(); }
  void releaseKey(StringRef*) override {}
  // Stores all new values in the Java object, even if some cells have failed. Answers 0, or the
  // status of the last cell that has failed.
  int processResponse(IncrementResponse* reply) override;

 private:
  JNIEnv* jniEnv_ = nullptr;
  jobject incObj_ = nullptr;
  const IncFieldsInfo* ids_ = nullptr;
  OwnKey key_;
  VorlJniRowConstraint constraint_{/*setMaxVersions=*/false};
  std::vector<jlong> deltas_;
  jlongArray newValues_ = nullptr;  // allocated before the increment is sent
};

class VorlJniUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  VorlJniUpdateAndGet(JNIEnv* env, jobject uagObj)
      : jniEnv_(env), uagObj_(uagObj), ids_(UpdateAndGetFieldsInfo::GetInfo(env, uagObj)) {}

  // False if the Java object is null or lacks a field. Then no other method may be called.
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
