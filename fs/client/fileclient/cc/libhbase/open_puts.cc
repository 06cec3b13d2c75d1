#include "fs/client/fileclient/cc/libhbase/open_puts.h"

#include "fs/common/clock.h"
#include "fs/common/host/background_thread.h"

namespace vorl::fs {

void OpenPuts::NoteSent() {
  if (!callbacks_.IsFull(0, NoServer)) return;
  if (IsThreadOfLibrary()) {
    --numLetIn_;  // in place of another thread's send
    return;
  }
  Clock& clock = Clock::Get();
  const std::lock_guard<std::mutex> hold(next_);
  // Callbacks that wait for a lock are overdue after OverdueMillis. Then the pool starts others,
  // and a few return. If sends waited that long, only a few would go on each second.
  constexpr uint64_t MostMillis = WorkerPool::OverdueMillis / 2;
  for (const uint64_t start = clock.SteadyMillis(); numLetIn_ <= 0;) {
    clock.SleepFor(1);
    const uint64_t millis = clock.SteadyMillis() - start;
    // If callbacks put as many rows as they are called for, they return, but let nobody in. Only
    // the later ones count, for some may return before all stop.
    if (millis < MostMillis / 2) hasCalledBack_ = false;
    if (millis >= MostMillis) numLetIn_ = hasCalledBack_ ? MostKept : LetInAtOnce;
  }
  --numLetIn_;
}

}  // namespace vorl::fs
