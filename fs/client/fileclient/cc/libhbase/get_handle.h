#pragma once

#include "fs/client/fileclient/cc/libhbase/get_group.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/tables/put_buffers.h"

namespace vorl::fs {

// A get. Gets that wait for a worker at the same time travel in groups.
//
//   queued -> puts of its row are under way: waits for them, without a worker -> joins a group
//          -> none are -> joins a group
class VoduZOGetHandle final : public RowOpHandle, public ListLink<GetGroup>, public RowReader {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::GET); }

  explicit VoduZOGetHandle(std::string_view rowKey);

  // Call this for gets whose mutation has run. They wait for puts of their rows, or join a group.
  static void AfterMutation(GetGroup::Gets* gets);
  void doWork() override;
  void EndWaitForRow(WorkerPool::Waker* waker) override;

  std::string_view tableName() override { return vorlGet.tableName; }
  std::string_view key() override { return vorlGet.rowKey.view(); }
  VorlCRowConstraint& rc() override { return vorlGet.rc; }

  VorlCGet vorlGet;

 private:
  friend class GetGroup;

  static void WaitForPuts(GetGroup::Gets* gets);
  void TakeRow(const std::shared_ptr<Arena>& reply, VorlCResult::FamilyNames* names);
  void Fail(int err);
  void RetryOrComplete();

  GetGroup group_{this};

  // The outcome, kept between the read and the callback.
  int status_ = 0;
  std::unique_ptr<VoduZOResultHandle> result_;
};

}  // namespace vorl::fs
