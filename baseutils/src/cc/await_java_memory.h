#pragma once

#include "fs/common/clock.h"

namespace vorl::fs {

// Use this for what Java must get even if its heap is full just then, like a callback. Calls `make`
// every 0.1 s until it returns true. The caller holds no lock, and `make` leaves no exception
// pending.
template <class Make>
void AwaitJavaMemory(Make make) {
  while (!make()) Clock::Get().SleepFor(100);
}

}  // namespace vorl::fs
