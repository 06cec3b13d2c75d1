#pragma once

#include <pthread.h>

#include <cstddef>
#include <functional>
#include <utility>

namespace vorl::fs {

// A thread that the library has started itself. The code that starts it has to join it.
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

// Starts a thread that calls `run`. Answers 0, or an error code if the system can't start it.
//
// The thread gets no signals, except those that a fault of its own raises: signals are the host
// program's business, and its handlers expect the program's own threads. So a write to a closed
// socket answers with an error, and no signal ends the host.
int StartBackgroundThread(std::function<void()> run, BackgroundThread* thread);

// Starts a thread in the same way, but one that is never joined. Its stack has `stackBytes`, or the
// system's usual size if that is DefaultStack.
constexpr size_t DefaultStack = 0;
int StartDetachedThread(std::function<void()> run, size_t stackBytes);

// Whether the calling thread was started by one of these functions.
bool IsThreadOfLibrary();

}  // namespace vorl::fs
