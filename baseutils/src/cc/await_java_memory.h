#pragma once

#include "fs/common/clock.h"

namespace vorl::fs {

// For something that the library owes Java, like a callback, although Java's heap may be full just
// then. Calls `make` every 0.1 s until it returns true. The caller holds no lock, and `make` leaves
// no exception pending.
template <class Make>
void AwaitJavaMemory(Make make) {
  while (!make()) Clock::Get().SleepFor(100);
}

}  // namespace vorl::fs
