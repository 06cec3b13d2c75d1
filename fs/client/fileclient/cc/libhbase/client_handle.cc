#include "fs/client/fileclient/cc/libhbase/client_handle.h"

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/libhbase/mutation_handle.h"
#include "fs/client/fileclient/cc/libhbase/open_puts.h"
#include "fs/common/assert.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/unsent_data.h"

namespace vorl::fs {
namespace {

// Called under a client's lock, so that its mutations and flushes are numbered in their order.
uint64_t getNextSequenceNumber() {
  static constinit std::atomic<uint64_t> globalSequenceNumber{0};
  return globalSequenceNumber.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace

VoduZOClientHandle* VoduZOClientHandle::Create(VoduZOConnectionHandle* connection) {
  auto* const client = new VoduZOClientHandle(connection);
  client->callersPin_.reset(client);
  connection->CountClients(+1);
  return client;
}

int VoduZOClientHandle::enqueueOperation(VoduZOOpHandle* op, bool isMutation,
                                         VoduZOTableInode* table) {
  // A scan's end is no send: if it is refused, the calling thread itself ends the scan.
  const bool failIfFull = !table || FullQueuesRefuseSend();
  if (!op->BeginWaiting(table, failIfFull)) return ENOBUFS;
  auto* const mutation = isMutation ? static_cast<VoduZOMutationHandle*>(op) : nullptr;
  const bool isPut = mutation && mutation->IsPutOrDelete();
  const int err = mutation ? EnqueueMutation(mutation, failIfFull) : EnqueueRead(op, failIfFull);
  if (err) {
    op->EndWaiting();
  } else if (isPut) {
    VorlThreadPool::Puts().NoteSent();  // the operation and this client may be gone by now
  }
  return err;
}

// Queues the read without the client's lock, because workers take that lock for each read, too. If
// a mutation of a get's row is queued, the get waits, and that mutation's worker lets it go on.
int VoduZOClientHandle::EnqueueRead(VoduZOOpHandle* op, bool failIfQueueFull) {
  {
    Lock lock(clientHandleMtx);
    if (!callersPin_) return EINVAL;
    ++numOutStandingAsyncRequests;
  }
  if (op->opType == VDB_OPERATION_TYPE::GET && !QueuedRows::IsEmpty()) {
    auto* const get = static_cast<VoduZOGetHandle*>(op);
    if (QueuedRows::Follow(get, get->HashOfRow())) return 0;
  }
  if (VorlThreadPool::EnqueueHandle(op, failIfQueueFull)) return 0;
  operationFlushed(false, op->sequenceNumber);
  return ENOBUFS;
}

// Counts a mutation only once it is queued, and holds the lock for both. Otherwise a flush could
// wait for a mutation that is then refused, and would call back within this send.
int VoduZOClientHandle::EnqueueMutation(VoduZOMutationHandle* op, bool failIfQueueFull) {
  const uint64_t row = op->HashOfRow();
  VorlThreadPool::Waker waker;
  Lock lock(clientHandleMtx);
  if (!callersPin_) return EINVAL;
  op->sequenceNumber = getNextSequenceNumber();
  if (!VorlThreadPool::EnqueueHandle(op, failIfQueueFull, &waker)) return ENOBUFS;
  ++numOutStandingAsyncRequests;
  ++last_.numEnqueuedMutations;
  QueuedRows::Enter(op, row);
  if (numQueuedMutations_++ == 0) UnsentData::Note(UnsentData::Tables, true);
  return 0;
}

bool VoduZOClientHandle::IsGone() {
  Lock lock(clientHandleMtx);
  return !callersPin_;
}

VoduZOClientHandle::FlushCallRecord& VoduZOClientHandle::RecordOfLocked(uint64_t sequenceNumber) {
  const auto record = std::partition_point(
      flushCalls.begin(), flushCalls.end(),
      [&](const FlushCallRecord& earlier) { return earlier.flushSequenceNumber < sequenceNumber; });
  return record != flushCalls.end() ? *record : last_;
}

// Has the connection's buffered rows sent. Touches nothing of the client after the unlock: its
// flushes may call back from then on, and free it.
void VoduZOClientHandle::FlushAndLeave(Lock& lock) {
  const std::shared_ptr<VoduZOConnectionHandle> connection = vdbConn;
  lock.unlock();
  connection->flushInodes();
}

void VoduZOClientHandle::dequeueMutation(VoduZOMutationHandle* mutation, QueuedRows::Gets* gets) {
  Lock lock(clientHandleMtx);
  QueuedRows::Leave(mutation, gets);
  FlushCallRecord& record = RecordOfLocked(mutation->sequenceNumber);
  VORL_ASSERT(record.numEnqueuedMutations > 0);
  --record.numEnqueuedMutations;
  if (--numQueuedMutations_ == 0) UnsentData::Note(UnsentData::Tables, false);
  ++record.numUnflushedMutations;
  if (record.callback && record.AwaitsOnlyBuffers()) FlushAndLeave(lock);
}

void VoduZOClientHandle::operationFlushed(bool isMutation, uint64_t sequenceNumber) {
  Lock lock(clientHandleMtx);
  --numOutStandingAsyncRequests;
  if (isMutation) {
    FlushCallRecord& record = RecordOfLocked(sequenceNumber);
    VORL_ASSERT(record.numUnflushedMutations > 0);
    --record.numUnflushedMutations;
  }
  FireDueRecords(lock);
}

int VoduZOClientHandle::enqueueFlushCall(hb_client_flush_cb callback, void* context,
                                         bool disconnect) {
  Lock lock(clientHandleMtx);
  if (!callersPin_ || (disconnect && last_.callback)) return EINVAL;
  FlushCallRecord* record = &last_;
  if (!disconnect) {
    if (const int err = CodeOf([&] { return record = &flushCalls.emplace_back(), 0; })) return err;
    record->flushSequenceNumber = getNextSequenceNumber();
    std::swap(record->numEnqueuedMutations, last_.numEnqueuedMutations);
    std::swap(record->numUnflushedMutations, last_.numUnflushedMutations);
  }
  record->callback = callback;
  record->userContext = context;
  record->AwaitsOnlyBuffers() ? FlushAndLeave(lock) : FireDueRecords(lock);
  return 0;
}

// Calls back for all flushes that are due, and then for the client's end. Only one thread at a time
// does so: the flushes keep their order, and none is calling back when the client is freed.
void VoduZOClientHandle::FireDueRecords(Lock& lock) {
  if (std::exchange(firing_, true)) return;
  while (!flushCalls.empty() && flushCalls.front().IsDue()) {
    const FlushCallRecord record = flushCalls.front();
    flushCalls.pop_front();
    lock.unlock();
    CallBack(record.callback, 0, opaque(), record.userContext);
    lock.lock();
  }
  firing_ = false;
  if (!last_.callback || numOutStandingAsyncRequests != 0) return;

  const std::shared_ptr<VoduZOClientHandle> untilCalledBack = std::move(callersPin_);
  const FlushCallRecord record = last_;
  lock.unlock();
  vdbConn->CountClients(-1);
  FlushTraceOutput();
  CallBack(record.callback, 0, opaque(), record.userContext);
}

}  // namespace vorl::fs
