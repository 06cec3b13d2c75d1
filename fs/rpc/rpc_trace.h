#pragma once

#include <atomic>

#include "fs/common/host/log_line.h"

namespace vorl::fs {

// The RPC layer's own trace: lines on standard error. The level comes from VORL_RPCTRACE. The
// administration program can change it, to look into a running process.
class RpcTrace {
 public:
  static constexpr int MaxLevel = 0x3fff;

  static int level() { return level_.load(std::memory_order_relaxed); }
  // Below 0 nothing is written, not even about bad input. At 0 the number of lines is limited, as a
  // peer can cause many. Above 0 every line is written.
  static void SetLevel(int level) {
    level = level < 0 ? -1 : level & MaxLevel;
    level_.store(level, std::memory_order_relaxed);
    LimitLogLines(level <= 0);
  }

 private:
  static inline constinit std::atomic<int> level_{0};
};

// Writes a line if the level is above the given one; -1 for always. Arguments
// aren't evaluated otherwise.
#define RPC_TRACE(above, ...) \
  ((above) < ::vorl::fs::RpcTrace::level() ? ::vorl::fs::LogLine(__VA_ARGS__) : (void)0)

}  // namespace vorl::fs
