#include "fs/client/fileclient/cc/jni/update_adapters.h"

#include <cerrno>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniUpdateAdapters;

}  // namespace

int VorlJniIncrement::Read(JNIEnv* env, jobject increment, const TableState& table) {
  jniEnv_ = env;
  incObj_ = increment;
  ids_ = IncFieldsInfo::GetInfo(env, increment);
  if (!ids_ || !constraint_.Read(env, increment, ids_->FID_INCRrowConstraint, table)) {
    return -EINVAL;
  }
  const JavaLocal<jlongArray> deltas(env, env->GetObjectField(increment, ids_->FID_INCRdeltas));
  const jsize count = LengthOf(env, deltas);
  if (count == 0 || count != constraint_.numColumns()) {
    GTRACE(JniCommon, ERROR, "Invalid increment: %d deltas for %lld columns", count,
           constraint_.numColumns());
    return -EINVAL;
  }
  deltas_.resize(count);
  env->GetLongArrayRegion(deltas, 0, count, deltas_.data());
  key_.Read(env, increment, ids_->FID_INCRkey);
  newValues_ = env->NewLongArray(count);
  return ClearJavaException(env) ? ENOMEM : 0;
}

void VorlJniIncrement::encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) {
  constraint_.encodeRowConstraintMsg(columns, isJson, isQuibra);
  columns->set_readallcfs(false);
}

void VorlJniIncrement::encodeIncDeltas(IncrementRequest* request) {
  request->mutable_amount()->Add(deltas_.begin(), deltas_.end());
}

int VorlJniIncrement::processResponse(IncrementResponse* reply) {
  int err = 0;
  for (int i = 0; i < reply->cells_size(); ++i) {
    if (const int status = reply->cells(i).status()) {
      GTRACE(JniCommon, ERROR, "Error in increment operation for cell %lld", i);
      err = status;
    }
    const jlong value = reply->cells(i).newvalue();
    jniEnv_->SetLongArrayRegion(newValues_, i, 1, &value);
  }
  jniEnv_->SetObjectField(incObj_, ids_->FID_INCRnewValues, newValues_);
  jniEnv_->SetLongField(incObj_, ids_->FID_INCRtimestamp, reply->timestamp());
  return err;
}

void VorlJniUpdateAndGet::setStatus(int status) {
  jniEnv_->SetIntField(uagObj_, ids_->FID_UAGstatus, status);
}

void VorlJniUpdateAndGet::setConditionSuccess(bool held) {
  jniEnv_->SetBooleanField(uagObj_, ids_->FID_UAGconditionSuccess, held);
}

int VorlJniUpdateAndGet::processResponse(UpdateAndGetResponse* reply, int) {
  int failed = 0;
  for (const UpdateAndGetResponse::Row& row : reply->rows()) {
    setConditionStatus(row.conditionstatus());
    failed += row.conditionstatus() != 0 || row.updatestatus() != 0;
  }
  jniEnv_->SetIntField(uagObj_, ids_->FID_UAGnumSuccess, reply->rows_size() - failed);
  jniEnv_->SetIntField(uagObj_, ids_->FID_UAGnumFailed, failed);
  return 0;
}

}  // namespace vorl::fs
