#pragma once

#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// Calls `work` every 0.1 s until it answers 0. For work that other threads wait for: if the process
// is short of memory for a moment, the work is late, but it isn't given up.
template <class Work>
void Persist(Work work) {
  constexpr uint64_t PauseMillis = 100;
  while (CodeOf(work)) Clock::Get().SleepFor(PauseMillis);
}

}  // namespace vorl::fs
