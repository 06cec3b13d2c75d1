#pragma once

#include "fs/client/fileclient/cc/libhbase/get_group.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"

namespace vorl::fs {

// A get. Gets that wait for a worker at the same time travel in groups.
class VoduZOGetHandle final : public RowOpHandle, public ListLink<GetGroup> {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::GET); }

  explicit VoduZOGetHandle(std::string_view rowKey);

  void doWork() override;

  std::string_view tableName() override { return vorlGet.tableName; }
  std::string_view key() override { return vorlGet.rowKey.view(); }
  VorlCRowConstraint& rc() override { return vorlGet.rc; }

  VorlCGet vorlGet;

 private:
  friend class GetGroup;

  void TakeRow(const std::shared_ptr<Arena>& reply, VorlCResult::FamilyNames* names);
  void Fail(int err);
  void RetryOrComplete();

  GetGroup group_{this};

  // The outcome, kept between the read and the callback.
  int status_ = 0;
  std::unique_ptr<VoduZOResultHandle> result_;
};

}  // namespace vorl::fs
