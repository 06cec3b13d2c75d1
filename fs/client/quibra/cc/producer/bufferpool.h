#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

namespace vorl::fs {

// Counts the bytes of a producer's records that haven't been called back, and holds senders
// back when there are too many. Part of its producer; any thread may call.
class BufferPool {
 public:
  explicit BufferPool(int64_t bufferMemory);

  // Answers the bytes claimed: a large record claims less than it has. Waiters are served in
  // the order of their arrival. Who can't wait overdraws the pool.
  uint64_t GetClaimForRecord(uint64_t size, bool canWait);
  void ReleaseClaim(uint64_t claim);

  // With what is left of advances: less than a 256th of the pool.
  uint64_t BytesUsed() const { return poolSz_; }
  // With less than this in the pool, any claim fits.
  uint64_t forceFlushThreshSz() const { return forceFlushThreshSz_; }

 private:
  struct BufferPoolClaimWaiter {
    uint64_t sz;
    bool granted = false;
    std::condition_variable cv = {};
  };

  // What has been granted to threads ahead of their records: those that send small ones would else
  // all meet at poolSz_.
  struct alignas(64) Advance {
    std::atomic<uint64_t> left{0};  // less than an advance
  };
  static constexpr unsigned Advances = 16;

  bool TryGrant(uint64_t size);
  bool TryAdvance(uint64_t size);

  const uint64_t maxSz_;
  const uint64_t forceFlushThreshSz_;
  const uint64_t maxGrantSz_;
  const uint64_t advanceSz_;
  std::atomic<bool> hasWaiters_{false};  // changed under poolMutex_

  alignas(64) std::atomic<uint64_t> poolSz_{0};      // lowered under poolMutex_
  std::mutex poolMutex_;                             // innermost
  std::deque<BufferPoolClaimWaiter*> claimWaiters_;  // guarded by poolMutex_; the oldest first

  Advance advances_[Advances];
};

}  // namespace vorl::fs
