#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

#include "fs/client/fileclient/cc/data/uncalled_bytes.h"

namespace vorl::fs {

// Counts the bytes of a producer's records that haven't been called back, and holds senders
// back when there are too many. Part of its producer; any thread may call.
class BufferPool {
 public:
  explicit BufferPool(int64_t bufferMemory);

  // Claims room for a record of this size, and answers how many bytes it has claimed. A very large
  // record claims less than its size. With `canWait`, the thread waits until there is room, and
  // those that wait are served in the order of their arrival. Without it, the claim may go beyond
  // the pool's limit. A thread that waits goes on without a claim once `needsNone` answers true,
  // and then the answer is 0. `needsNone` is called with the pool's mutex held, so it must take no
  // send buffer's mutex.
  uint64_t GetClaimForRecord(uint64_t size, bool canWait,
                             const std::function<bool()>& needsNone = nullptr);
  // The same, but never waits. Answers 0 if the thread would have to.
  uint64_t TryClaim(uint64_t size);
  void ReleaseClaim(uint64_t claim);
  // Call these two for a claim whose records are stored: before their callbacks, and afterwards.
  // The second one releases the claim.
  void NoteAnswered(uint64_t claim);
  void NoteCalledBack(uint64_t claim);

  // The bytes that are claimed. They include what is left of the advances, which is less than a
  // 256th of the pool.
  uint64_t BytesUsed() const { return poolSz_; }
  // When this number of bytes can be flushed, the producer flushes them. While less is claimed, any
  // claim fits.
  uint64_t forceFlushThreshSz() const { return forceFlushThreshSz_; }

 private:
  struct BufferPoolClaimWaiter {
    uint64_t sz;
    bool granted = false;
    std::condition_variable cv = {};
  };

  // Room that some threads have claimed before they have records for it. Without it, all threads
  // that send small records would hold each other up at poolSz_.
  struct alignas(64) Advance {
    std::atomic<uint64_t> left{0};  // always less than advanceSz_
  };
  static constexpr unsigned Advances = 16;

  bool TryGrant(uint64_t size, uint64_t excused = 0);
  bool TryAdvance(uint64_t size);
  bool GrantFirstLocked(uint64_t size);
  void GrantLocked();

  const uint64_t maxSz_;
  const uint64_t forceFlushThreshSz_;
  const uint64_t maxGrantSz_;
  const uint64_t advanceSz_;
  std::atomic<bool> hasWaiters_{false};  // changed under poolMutex_

  alignas(64) std::atomic<uint64_t> poolSz_{0};      // lowered under poolMutex_
  std::mutex poolMutex_;                             // quibrasendbuffer.h has the order
  std::deque<BufferPoolClaimWaiter*> claimWaiters_;  // guarded by poolMutex_; the oldest first
  uint64_t releasedSz_ = 0;  // guarded by poolMutex_; the bytes released for the first in line
  UncalledBytes uncalled_;   // guarded by poolMutex_

  Advance advances_[Advances];
};

}  // namespace vorl::fs
