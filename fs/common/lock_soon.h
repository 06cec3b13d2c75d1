#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>

namespace vorl::fs {

// For a lock that busy threads take again and again, each for an instant. Who finds it taken stays
// away for some microseconds, and meanwhile its holder has all that he changes in his processor's
// cache. To sleep and be woken takes far longer.
inline std::unique_lock<std::mutex> LockSoon(std::mutex* mtx) {
  constexpr int Tries = 20, LongestPause = 1 << 14;  // in turns of the loop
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
