#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <list>

#include "fs/client/fileclient/cc/data/pool_work.h"

namespace vorl::fs {

// Calls `step` for each number from 0 to `count` - 1, on this thread and on the writer pool, and
// returns when all calls have. They all act for this thread's user. Use it for steps that are one
// remote call each.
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
