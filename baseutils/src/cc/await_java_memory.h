#pragma once

#include "fs/common/clock.h"

namespace vorl::fs {

// For what the library owes Java, like a callback: Java's heap may be full just then. Calls `make`
// every 0.1 s until it answers true. The thread holds no lock, and no exception is left pending.
template <class Make>
void AwaitJavaMemory(Make make) {
  while (!make()) Clock::Get().SleepFor(100);
}

}  // namespace vorl::fs
