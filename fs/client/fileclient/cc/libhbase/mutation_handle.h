#pragma once

#include <atomic>
#include <variant>

#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/tableops/c_increment.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"

namespace vorl::fs {

enum class VDB_MUTATION_TYPE { INVAL_MUT, PUT, APPEND, INCREMENT, DELETEX };

// A put, delete, append or increment.
//
// A run of a mutation is over when two things have happened: its worker has finished, and its
// status is known. If the put buffers have taken the row, two threads record these, in either
// order. The thread that comes second then calls back, or queues the mutation to run again.
class VoduZOMutationHandle final : public RowOpHandle, public QueuedRow {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::MUTATION); }

  VoduZOMutationHandle(std::string_view rowKey, VDB_MUTATION_TYPE type);

  ServerName Server() override;
  void doWork() override;

  std::string_view tableName() override { return vorlMut->tableName; }
  std::string_view key() override;
  VorlCRowConstraint& rc() override { return vorlMut->rc; }
  bool IsPutOrDelete() const {
    return mutType == VDB_MUTATION_TYPE::PUT || mutType == VDB_MUTATION_TYPE::DELETEX;
  }
  // Not for an increment, whose `vorlMut` is no VorlCPut.
  VorlCPut& put() { return static_cast<VorlCPut&>(*vorlMut); }

  const VDB_MUTATION_TYPE mutType;
  std::variant<VorlCPut, VorlCIncrement> operation;  // in place, to save each row an allocation
  VorlCMutation* const vorlMut;                      // points into `operation`
  bool bufferable = true;

 private:
  enum MUTATION_STATE : uint32_t { INIT_STATE = 0, VDB_DEQUEUE_DONE = 1, RPC_FLUSH_DONE = 2 };

  static void PutOrDeleteCallBack(int status, void* handle);

  void ResetForSend() override;
  bool CanBeEncoded() override;
  void ResetForRun();
  int RunOnce(bool* buffered);
  void setMutationState(uint32_t reached);

  std::atomic<uint32_t> mutState{INIT_STATE};
  int32_t flushErr = 0;    // the run's status; written before RPC_FLUSH_DONE is recorded
  bool flushDone = false;  // this mutation is queued only to record RPC_FLUSH_DONE
  bool isRetry_ = false;   // this isn't the first run since the send
};

}  // namespace vorl::fs
