#pragma once

namespace vorl::fs {

// While one of these lives, its thread doesn't wait for a container whose servers are all down: its
// requests there fail with EAGAIN, also on a hard mount.
class Impatience {
 public:
  Impatience() { ++depth_; }
  ~Impatience() { --depth_; }
  Impatience(const Impatience&) = delete;
  Impatience& operator=(const Impatience&) = delete;

  static bool IsOn() { return depth_ > 0; }

 private:
  static inline constinit thread_local int depth_ = 0;
};

}  // namespace vorl::fs
