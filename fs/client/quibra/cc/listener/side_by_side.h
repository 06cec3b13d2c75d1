#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <list>

#include "fs/client/fileclient/cc/data/pool_work.h"

namespace vorl::fs {

// Calls `step` for 0 to `count` - 1, here and on the writer pool, all for this thread's user,
// and waits for them. For steps that are one remote call each.
inline void SideBySide(size_t count, const std::function<void(size_t)>& step) {
  constexpr size_t Width = 32;
  std::atomic<size_t> next{0};
  const auto work = [&] {
    WriteQueue::BlockingScope blocking;
    for (size_t i; (i = next++) < count;) step(i);
  };
  std::list<PoolWork> helpers;
  while (helpers.size() + 1 < std::min(count, Width)) {
    helpers.emplace_back(work, PoolTerms{.lane = WriteQueue::Streams});
  }
  work();
}

}  // namespace vorl::fs
