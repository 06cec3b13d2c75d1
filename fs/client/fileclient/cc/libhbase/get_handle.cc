#include "fs/client/fileclient/cc/libhbase/get_handle.h"

#include <utility>

#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseGetHandle;

}  // namespace

// Removes the gets that have to wait for puts of their rows.
void VoduZOGetHandle::WaitForPuts(GetGroup::Gets* gets) {
  GetGroup::Gets ready;
  PutBuffers::Lock lock;  // one for all gets of a table that follow each other
  const PutBuffers* locked = nullptr;
  while (VoduZOGetHandle* const get = gets->PopFront()) {
    PutBuffers& puts = get->vdbInode->inode->table().puts();
    if (std::exchange(locked, &puts) != &puts) {
      lock = {};  // never holds two at a time
      lock = puts.LockForPuts();
    }
    // A get that waits may be another worker's as soon as this one releases the lock.
    if (!puts.BeginWaitForRow(get->key(), get, lock)) ready.PushBack(get);
  }
  gets->TakeFront(&ready);
}

VoduZOGetHandle::VoduZOGetHandle(std::string_view rowKey) : RowOpHandle(VDB_OPERATION_TYPE::GET) {
  vorlGet.rowKey = StringRef(rowKey);
  vorlGet.rc.setMaxVersions = true;
}

// Takes the gets of the worker's batch: the more are sorted at once, the more share a request.
void VoduZOGetHandle::doWork() {
  GetGroup::Gets gets;
  gets.PushBack(this);
  WorkerPool::TakeEach([&](WorkItem* item) {
    auto* const get = dynamic_cast<VoduZOGetHandle*>(item);
    if (get) gets.PushBack(get);
    return get != nullptr;
  });
  WaitForPuts(&gets);
  GetGroup::Enqueue(&gets);
}

void VoduZOGetHandle::AfterMutation(GetGroup::Gets* gets) {
  WaitForPuts(gets);
  WorkerPool::Waker waker;
  GetGroup::Enqueue(gets, nullptr, &waker);
}

// The get doesn't look for puts again: otherwise a row that is put all the time could never be
// read.
void VoduZOGetHandle::EndWaitForRow(WorkerPool::Waker* waker) {
  GetGroup::Gets gets;
  gets.PushBack(this);
  GetGroup::Enqueue(&gets, nullptr, waker);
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
