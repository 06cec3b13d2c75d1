#pragma once

#include <cerrno>

#include "fs/common/host/persist.h"

namespace vorl::fs {

// Use this for what Java must get even if memory is short just then, like a callback. Calls `make`
// every 0.1 s until it returns true. `make` returns false if Java's heap is full, and may throw
// std::bad_alloc, but not once Java has got what it makes. The caller holds no lock, and `make`
// leaves no exception pending.
template <class Make>
void AwaitJavaMemory(Make make) {
  Persist([&make] { return make() ? 0 : ENOMEM; });
}

}  // namespace vorl::fs
