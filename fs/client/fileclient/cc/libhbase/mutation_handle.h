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
// A run is over when its worker is through with it and its status is known. For a row that
// the put buffers have taken, two threads record these, in either order. The second decides:
// it calls back, or queues the one retry.
class VoduZOMutationHandle final : public RowOpHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::MUTATION); }

  VoduZOMutationHandle(std::string_view rowKey, VDB_MUTATION_TYPE type);

  ServerName Server() override;
  void doWork() override;

  std::string_view tableName() override { return vorlMut->tableName; }
  VorlCRowConstraint& rc() override { return vorlMut->rc; }
  bool IsPutOrDelete() const {
    return mutType == VDB_MUTATION_TYPE::PUT || mutType == VDB_MUTATION_TYPE::DELETEX;
  }
  // Not of an increment.
  VorlCPut& put() { return static_cast<VorlCPut&>(*vorlMut); }

  const VDB_MUTATION_TYPE mutType;
  std::variant<VorlCPut, VorlCIncrement> operation;  // in place, to save each row an allocation
  VorlCMutation* const vorlMut;                      // points to it
  bool bufferable = true;

 private:
  enum MUTATION_STATE : uint32_t { INIT_STATE = 0, VDB_DEQUEUE_DONE = 1, RPC_FLUSH_DONE = 2 };

  static void PutOrDeleteCallBack(int status, void* handle);

  void ResetForSend() override;
  bool CanBeEncoded() override;
  void ResetForRun();
  int Run(bool* buffered);
  void setMutationState(uint32_t reached);

  std::atomic<uint32_t> mutState{INIT_STATE};
  int32_t flushErr = 0;    // written before RPC_FLUSH_DONE
  bool flushDone = false;  // it is queued only to record that
  bool isRetry_ = false;   // the second run of this send
};

}  // namespace vorl::fs
