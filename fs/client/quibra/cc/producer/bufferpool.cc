#include "fs/client/quibra/cc/producer/bufferpool.h"

#include <algorithm>

#include "fs/client/quibra/cc/producer/activity.h"
#include "fs/common/prefetch.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Bufferpool;

constexpr int64_t MinPoolSz = 10240;
constexpr double ForceFlushShare = 0.7;
constexpr uint64_t Reserve = 1000;
constexpr uint64_t AdvancesInPool = 4096;
constexpr uint64_t Patience = 8;

}  // namespace

BufferPool::BufferPool(int64_t bufferMemory)
    : maxSz_(std::max(bufferMemory, MinPoolSz)),
      forceFlushThreshSz_(static_cast<uint64_t>(static_cast<double>(maxSz_) * ForceFlushShare)),
      maxGrantSz_(maxSz_ - forceFlushThreshSz_ - Reserve),
      advanceSz_(maxSz_ / AdvancesInPool) {
  GTRACE(StreamsClient, DEBUG,
         "SetMaxPoolSz: bufferpool maxSz %lu forceFlushThreshSz %lu maxGrantSz %lu", maxSz_,
         forceFlushThreshSz_, maxGrantSz_);
}

// If several threads try at the same time, each may go beyond the limit by one grant.
bool BufferPool::TryGrant(uint64_t size, uint64_t excused) {
  // Fetches the cache line of poolSz_ once for both steps. Otherwise the load would fetch it for
  // reading, and the addition once more for writing.
  PrefetchToWrite(&poolSz_);
  if (poolSz_.load(std::memory_order_relaxed) + size > maxSz_ + excused) return false;
  poolSz_.fetch_add(size, std::memory_order_relaxed);
  return true;
}

bool BufferPool::TryAdvance(uint64_t size) {
  if (size > advanceSz_) return false;
  std::atomic<uint64_t>& left = advances_[NumberOfThread() % Advances].left;
  uint64_t before = left.load(std::memory_order_relaxed);
  while (before >= size) {
    if (left.compare_exchange_weak(before, before - size, std::memory_order_relaxed)) return true;
  }
  if (!TryGrant(advanceSz_)) return false;
  const uint64_t rest = advanceSz_ - size;
  // Another thread that uses this Advance may have filled it meanwhile. Then the rest goes back,
  // for one advance is enough.
  if (!left.compare_exchange_strong(before, before + rest, std::memory_order_relaxed)) {
    ReleaseClaim(rest);
  }
  return true;
}

uint64_t BufferPool::TryClaim(uint64_t size) {
  if (hasWaiters_.load(std::memory_order_relaxed)) return 0;
  const uint64_t want = std::min(size, maxGrantSz_);
  return TryAdvance(want) || TryGrant(want) ? want : 0;
}

uint64_t BufferPool::GetClaimForRecord(uint64_t size, bool canWait,
                                       const std::function<bool()>& needsNone) {
  const uint64_t want = std::min(size, maxGrantSz_);
  if (!canWait) {
    poolSz_.fetch_add(want, std::memory_order_relaxed);
    return want;
  }

  std::unique_lock<std::mutex> lock(poolMutex_);
  if (claimWaiters_.empty() && TryGrant(want)) return want;
  BufferPoolClaimWaiter waiter = {want};
  if (claimWaiters_.empty()) releasedSz_ = 0;
  claimWaiters_.push_back(&waiter);
  hasWaiters_ = true;
  const auto mayGoOn = [&] {
    GrantLocked();
    return waiter.granted || (needsNone && needsNone());
  };
  // The patience is that of GrantFirstLocked().
  uncalled_.AwaitRoom(lock, waiter.cv, std::ref(mayGoOn), UINT64_MAX);
  if (waiter.granted) return want;
  uncalled_.TakeNoRoom();
  std::erase(claimWaiters_, &waiter);
  GrantLocked();
  return 0;
}

// Callbacks never wait for room. If they go on claiming as much as is released, there is never any.
// So the first in line also gets its claim once eight times as much has been released while it was
// waiting. That is still little enough for the pool to shrink to its limit when the callbacks end.
bool BufferPool::GrantFirstLocked(uint64_t size) {
  if (TryGrant(size, uncalled_.excused())) {
    releasedSz_ = 0;
    return true;
  }
  if (releasedSz_ < Patience * size) return false;
  releasedSz_ -= Patience * size;
  poolSz_ += size;
  return true;
}

void BufferPool::ReleaseClaim(uint64_t claim) {
  GTRACE(StreamsClient, DEBUG, "ReleaseBatchClaim: size %lu", claim);
  std::lock_guard<std::mutex> hold(poolMutex_);
  poolSz_ -= claim;
  if (claimWaiters_.empty()) return;
  releasedSz_ += claim;
  GrantLocked();
}

void BufferPool::NoteAnswered(uint64_t claim) {
  std::lock_guard<std::mutex> hold(poolMutex_);
  uncalled_.Add(claim);
}

void BufferPool::NoteCalledBack(uint64_t claim) {
  {
    std::lock_guard<std::mutex> hold(poolMutex_);
    uncalled_.Remove(claim);
  }
  ReleaseClaim(claim);
}

void BufferPool::GrantLocked() {
  while (!claimWaiters_.empty() && GrantFirstLocked(claimWaiters_.front()->sz)) {
    claimWaiters_.front()->granted = true;
    claimWaiters_.front()->cv.notify_one();
    claimWaiters_.pop_front();
  }
  hasWaiters_ = !claimWaiters_.empty();
}

}  // namespace vorl::fs
