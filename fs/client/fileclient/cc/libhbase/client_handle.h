#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/libhbase/connection.h"

namespace vorl::fs {

class VoduZOOpHandle;

// Counts the operations that were sent on it, for its flushes and its own end.
//
//   a mutation:  queued -> dequeued: in its table's buffers -> called back
//   a flush:     hands the buffers over once its mutations are dequeued, and fires once they
//                and the flush before it are called back. No thread waits for that.
//
// Its caller's until its disconnection callback has returned; after that only its scanners
// know it. Any thread may use it.
class VoduZOClientHandle final : public HandleOfType<VDB_HANDLE_TYPE::CLIENT>,
                                 public std::enable_shared_from_this<VoduZOClientHandle> {
 public:
  static VoduZOClientHandle* Create(VoduZOConnectionHandle* connection);

  // 0, and the operation may have ended already; ENOBUFS, or EINVAL if the client has gone.
  // Without a table it counts for none.
  int enqueueOperation(VoduZOOpHandle* op, bool isMutation, VoduZOTableInode* table);
  bool IsGone();
  // Once for each send.
  void dequeueMutation(uint64_t sequenceNumber);
  // After the operation's callback. This and the next may be the end of the client.
  void operationFlushed(bool isMutation, uint64_t sequenceNumber);
  // 0, or EINVAL if it has gone or is asked to go a second time; then there is no callback.
  int enqueueFlushCall(hb_client_flush_cb callback, void* context, bool disconnect);

  const std::shared_ptr<VoduZOConnectionHandle> vdbConn;

 private:
  using Lock = std::unique_lock<std::mutex>;

  // It counts the mutations since the flush before it, which fires first.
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

  int EnqueueRead(VoduZOOpHandle* op);
  int EnqueueMutation(VoduZOOpHandle* op);
  FlushCallRecord& RecordOfLocked(uint64_t sequenceNumber);
  void FlushAndLeave(Lock& lock);
  void FireDueRecords(Lock& lock);

  // Guards all below. Taken before the pool's lock; held for no callback and no flush.
  std::mutex clientHandleMtx;
  uint32_t numOutStandingAsyncRequests = 0;
  uint32_t numQueuedMutations_ = 0;  // that no worker has begun yet
  std::deque<FlushCallRecord> flushCalls;
  // Counts the mutations behind the last flush. Its callback is that of the disconnection.
  FlushCallRecord last_;
  bool firing_ = false;
  std::shared_ptr<VoduZOClientHandle> callersPin_;  // null once it has gone
};

}  // namespace vorl::fs
