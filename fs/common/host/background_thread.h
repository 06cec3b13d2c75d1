#pragma once

#include <pthread.h>

#include <cstddef>
#include <functional>
#include <utility>

namespace vorl::fs {

// A thread of the library's own: every thread that isn't a caller's. Whoever starts it joins it.
class BackgroundThread {
 public:
  BackgroundThread() = default;
  BackgroundThread(BackgroundThread&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
  BackgroundThread& operator=(BackgroundThread&& other) noexcept {
    std::swap(id_, other.id_);
    return *this;
  }

  bool joinable() const { return id_ != 0; }
  void join() { pthread_join(std::exchange(id_, 0), nullptr); }

 private:
  friend int StartBackgroundThread(std::function<void()> run, BackgroundThread* thread);

  pthread_t id_ = 0;  // 0 is no thread
};

// Signals are the host program's business, and its handlers expect its own
// threads: none is delivered to such a thread, except what a fault of the thread itself
// raises. So a write to a closed socket answers with an error.
//
// Answers 0, or an error code if the system has no thread left.
int StartBackgroundThread(std::function<void()> run, BackgroundThread* thread);

// The same for a thread that nobody joins, with a stack of this size.
constexpr size_t DefaultStack = 0;
int StartDetachedThread(std::function<void()> run, size_t stackBytes);

}  // namespace vorl::fs
