#include "fs/client/fileclient/cc/libhbase/get_handle.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseGetHandle;

}  // namespace

VoduZOGetHandle::VoduZOGetHandle(std::string_view rowKey) : RowOpHandle(VDB_OPERATION_TYPE::GET) {
  vorlGet.rowKey = StringRef(rowKey);
  vorlGet.rc.setMaxVersions = true;
}

void VoduZOGetHandle::doWork() {
  VoduZOGetHandle* const alone[] = {this};
  if (const int err = Read(alone)) {
    GTRACE(LibHdfsApi, ERROR, "Could not perform GET operation on table %s: err = %s(%lld)",
           vdbInode->name, STRERROR(err), err);
    status_ = err;
  }
  RetryOrComplete();
}

size_t VoduZOGetHandle::doWorkWith(std::span<ClientAsyncHandle* const> following) {
  std::vector<VoduZOGetHandle*> gets = {this};
  for (ClientAsyncHandle* handle : following) {
    auto* const get = dynamic_cast<VoduZOGetHandle*>(handle);
    if (!get || get->vdbInode != vdbInode) break;
    gets.push_back(get);
  }
  // After a failure each runs alone, so that a bad row fails only its own get.
  const bool together = gets.size() > 1 && Read(gets) == 0;
  for (VoduZOGetHandle* get : gets) together ? get->RetryOrComplete() : get->doWork();
  return gets.size() - 1;
}

// They hold one entry, and so are of one connection. After 0 each has its outcome.
int VoduZOGetHandle::Read(std::span<VoduZOGetHandle* const> gets) {
  const CachedTable& table = gets.front()->vdbInode;
  const ConnectionUser user(*table->connection);
  if (user.error()) return user.error();

  // Neighbours share a request while their keys lie in one tablet.
  std::vector<ApiCommonGet*> byKey;
  byKey.reserve(gets.size());
  for (VoduZOGetHandle* get : gets) byKey.push_back(&get->vorlGet);
  std::sort(byKey.begin(), byKey.end(), [](ApiCommonGet* a, ApiCommonGet* b) {
    return static_cast<VorlCGet*>(a)->rowKey < static_cast<VorlCGet*>(b)->rowKey;
  });
  if (const int err = apiCommonGet(byKey, /*shouldFlush=*/true, table->inode,
                                   table->connection->clusterClient, nullptr, false)) {
    for (VoduZOGetHandle* get : gets) get->vorlGet.result.reset();
    return std::abs(err);
  }

  const std::shared_ptr<Arena> reply(byKey.front()->getAllocator(), apiCommonFreeArenas);
  byKey.front()->setAllocator(0);
  VorlCResult::FamilyNames names;
  for (VoduZOGetHandle* get : gets) get->TakeRow(reply, &names);
  return 0;
}

void VoduZOGetHandle::TakeRow(const std::shared_ptr<Arena>& reply,
                              VorlCResult::FamilyNames* names) {
  std::unique_ptr<VorlCResult> row = std::move(vorlGet.result);
  status_ = 0;
  if (!row || row->columnFamilies.empty()) return;
  if ((status_ = row->populateFamilyNames(vdbInode->inode, names))) {
    GTRACE(LibHdfsApi, ERROR,
           "Could not populateFamilyNames during GET on table %s: err = %s(%lld)", vdbInode->name,
           STRERROR(status_), status_);
    return;
  }
  result_ = std::make_unique<VoduZOResultHandle>(vdbInode, std::move(row));
  result_->DetachFromOperation(reply);
}

void VoduZOGetHandle::RetryOrComplete() {
  if (TakeRetry(status_) && (status_ = reopenTable()) == 0) {
    VorlThreadPool::EnqueueHandle(this, /*failIfQueueFull=*/false);
  } else {
    Complete(status_, std::move(result_));
  }
}

}  // namespace vorl::fs
