#pragma once

#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/shortage.h"

namespace vorl::fs {

// Calls `work`, and again every 0.1 s while it fails for lack of memory or descriptors. For work
// that other threads wait for: after a moment of shortage it is late, but it isn't given up.
template <class Work>
void Persist(Work work) {
  constexpr uint64_t PauseMillis = 100;
  while (IsShortage(CodeOf(work))) Clock::Get().SleepFor(PauseMillis);
}

}  // namespace vorl::fs
