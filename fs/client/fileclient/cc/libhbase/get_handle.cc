#include "fs/client/fileclient/cc/libhbase/get_handle.h"

#include <bitset>
#include <functional>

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

// Takes the gets of the worker's batch: the more are sorted at once, the more share a request. But
// a get doesn't overtake a mutation of its row. Programs that wait for neither expect to read what
// they have just put.
void VoduZOGetHandle::doWork() {
  GetGroup::Gets gets;
  gets.PushBack(this);
  std::bitset<1024> changed;  // by the hashes of their keys, the rows of the mutations
  WorkerPool::TakeEach([&](WorkItem* item) {
    auto* const op = dynamic_cast<RowOpHandle*>(item);
    if (!op) return false;
    const size_t row = std::hash<std::string_view>()(op->key()) % changed.size();
    if (!Is(*op)) changed.set(row);
    if (changed[row]) return false;
    gets.PushBack(static_cast<VoduZOGetHandle*>(op));
    return true;
  });
  GetGroup::Sort(&gets);
}

void VoduZOGetHandle::Fail(int err) {
  GTRACE(LibHdfsApi, ERROR, "Could not perform GET operation on table %s: err = %s(%lld)",
         vdbInode->name, STRERROR(err), err);
  status_ = err;
  result_.reset();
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
  if (TakeRetry(status_) && (status_ = PrepareRetry()) == 0) {
    VorlThreadPool::EnqueueHandle(this, /*failIfQueueFull=*/false);
  } else {
    Complete(status_, std::move(result_));
  }
}

}  // namespace vorl::fs
