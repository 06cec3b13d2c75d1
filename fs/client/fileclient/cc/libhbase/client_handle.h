#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/libhbase/connection.h"
#include "fs/client/fileclient/cc/libhbase/queued_rows.h"

namespace vorl::fs {

class VoduZOMutationHandle;
class VoduZOOpHandle;

// The client behind an hb_client_t. Counts the operations that are sent on it, so that it knows
// when a flush may call back, and when the client itself may end.
//
//   a mutation:  queued -> dequeued: in its table's buffers, or sent -> called back
//   a flush:     waits for the mutations that were sent before it. Once they are all dequeued, it
//                has the buffers sent. Once they and the flush before it have called back, it calls
//                back, too. No thread waits for that.
//
// The program may use it until the disconnection callback has returned. After that only the
// client's scanners keep it alive. Any thread may use it.
class VoduZOClientHandle final : public HandleOfType<VDB_HANDLE_TYPE::CLIENT>,
                                 public std::enable_shared_from_this<VoduZOClientHandle> {
 public:
  static VoduZOClientHandle* Create(VoduZOConnectionHandle* connection);

  // Queues an operation, which may have ended by the time this returns. Answers 0, ENOBUFS if too
  // much is queued, or EINVAL if the client is gone. The operation counts among those that wait for
  // `table`. That is null for the end of a scan.
  int enqueueOperation(VoduZOOpHandle* op, bool isMutation, VoduZOTableInode* table);
  bool IsGone();
  // A worker calls this once for each send of a mutation: when the mutation is in its table's
  // buffers, or has been sent. The caller must pass the `gets` that have waited for this to
  // VoduZOGetHandle::AfterMutation().
  void dequeueMutation(VoduZOMutationHandle* mutation, QueuedRows::Gets* gets);
  // Call this after the operation's callback. This function and enqueueFlushCall() may end the
  // client, so don't touch it afterwards.
  void operationFlushed(bool isMutation, uint64_t sequenceNumber);
  // Begins a flush, or the client's end if `disconnect` is set. After an error nothing calls back.
  // EINVAL means that the client is gone, or that its end has begun before.
  int enqueueFlushCall(hb_client_flush_cb callback, void* context, bool disconnect);

  const std::shared_ptr<VoduZOConnectionHandle> vdbConn;

 private:
  using Lock = std::unique_lock<std::mutex>;

  // A flush that hasn't called back yet. It counts the mutations that were sent between the flush
  // before it and itself. Flushes call back in their order.
  struct FlushCallRecord {
    bool AwaitsOnlyBuffers() const {
      return numEnqueuedMutations == 0 && numUnflushedMutations != 0;
    }
    bool IsDue() const { return numEnqueuedMutations == 0 && numUnflushedMutations == 0; }

    hb_client_flush_cb callback = nullptr;
    void* userContext = nullptr;
    uint64_t flushSequenceNumber = UINT64_MAX;
    uint64_t numEnqueuedMutations = 0;
    uint64_t numUnflushedMutations = 0;
  };

  explicit VoduZOClientHandle(VoduZOConnectionHandle* connection)
      : vdbConn(connection->shared_from_this()) {}

  int EnqueueRead(VoduZOOpHandle* op, bool failIfQueueFull);
  int EnqueueMutation(VoduZOMutationHandle* op, bool failIfQueueFull);
  FlushCallRecord& RecordOfLocked(uint64_t sequenceNumber);
  void FlushAndLeave(Lock& lock);
  void FireDueRecords(Lock& lock);

  // Guards all below. Taken before the pool's lock, and never held during a callback or a flush.
  std::mutex clientHandleMtx;
  uint32_t numOutStandingAsyncRequests = 0;
  uint32_t numQueuedMutations_ = 0;  // sent by the program, but not taken by a worker yet
  std::deque<FlushCallRecord> flushCalls;
  // Counts the mutations since the last flush. Its callback is null until the client's end begins:
  // then it is the disconnection callback.
  FlushCallRecord last_;
  bool firing_ = false;
  std::shared_ptr<VoduZOClientHandle> callersPin_;  // null once the client is gone
};

}  // namespace vorl::fs
