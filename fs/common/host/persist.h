#pragma once

#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// For what others wait for: does `work` again every 0.1 s until it answers 0. A process that is
// short of memory for a moment is only late with it.
template <class Work>
void Persist(Work work) {
  constexpr uint64_t PauseMillis = 100;
  while (CodeOf(work)) Clock::Get().SleepFor(PauseMillis);
}

}  // namespace vorl::fs
