#pragma once

#include <cstdint>

namespace vorl::fs {

// While one of these lives, its thread doesn't wait for a container whose servers are all down: its
// requests there fail with EAGAIN, also on a hard mount. A read asks three servers at most, one
// right after the other. Each has three seconds, for a busy server may need as long. Unless the
// caller needs an answer, a read also fails if a server asks to come again later.
class Impatience {
 public:
  static constexpr int MaxTries = 3;

  // Set `needsAnswer` if the caller can't do without one. Then the last server has the usual time.
  explicit Impatience(bool needsAnswer = false) : needsAnswer_(needsAnswer) { now_ = this; }
  ~Impatience() { now_ = nullptr; }
  Impatience(const Impatience&) = delete;
  Impatience& operator=(const Impatience&) = delete;

  static bool IsOn() { return now_; }
  // Whether the caller does without an answer rather than wait for one.
  static bool CanDoWithout() { return now_ && !now_->needsAnswer_; }
  // The time-out of a request that has failed so often. 0: the usual one.
  static uint64_t MaxMillis(int failures) {
    return CanDoWithout() || (IsOn() && failures < MaxTries - 1) ? 3000 : 0;
  }

 private:
  static inline constinit thread_local const Impatience* now_ = nullptr;

  const bool needsAnswer_;
};

}  // namespace vorl::fs
