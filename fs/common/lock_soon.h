#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>

namespace vorl::fs {

// Locks `mtx`. For a lock that busy threads take again and again, each for an instant. If another
// thread holds the lock, this one doesn't sleep, for being woken takes far longer: it tries again
// after some microseconds. It doesn't touch the lock in between, so that what the other thread
// changes stays in the cache of that thread's processor. After 20 tries it waits as usual.
inline std::unique_lock<std::mutex> LockSoon(std::mutex* mtx) {
  constexpr int Tries = 20, LongestPause = 1 << 14;  // pauses count turns of the inner loop
  std::unique_lock<std::mutex> lock(*mtx, std::try_to_lock);
  for (int tries = 0, pause = 1 << 12; tries < Tries && !lock.owns_lock(); ++tries) {
    for (int i = 0; i < pause; ++i) std::atomic_signal_fence(std::memory_order_seq_cst);
    pause = std::min(2 * pause, LongestPause);
    (void)lock.try_lock();
  }
  if (!lock.owns_lock()) lock.lock();
  return lock;
}

}  // namespace vorl::fs
