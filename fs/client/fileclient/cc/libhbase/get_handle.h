#pragma once

#include <span>

#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"

namespace vorl::fs {

class VoduZOGetHandle final : public RowOpHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::GET); }

  explicit VoduZOGetHandle(std::string_view rowKey);

  void doWork() override;
  // Takes along the gets that follow it and are of the same table.
  size_t doWorkWith(std::span<ClientAsyncHandle* const> following) override;

  std::string_view tableName() override { return vorlGet.tableName; }
  VorlCRowConstraint& rc() override { return vorlGet.rc; }

  VorlCGet vorlGet;

 private:
  static int Read(std::span<VoduZOGetHandle* const> gets);
  void TakeRow(const std::shared_ptr<Arena>& reply, VorlCResult::FamilyNames* names);
  void RetryOrComplete();

  // From the read to the callback.
  int status_ = 0;
  std::unique_ptr<VoduZOResultHandle> result_;
};

}  // namespace vorl::fs
