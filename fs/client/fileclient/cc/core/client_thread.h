#pragma once

#include <sys/types.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "fs/common/host/background_thread.h"

namespace vorl::fs {

// A thread that works for one client, in rounds, until the client closes.
//
//   thread_.Start([this] {
//     while (thread_.Pause(1000)) DoRound();
//   });
//
// Any thread may start or wake it. Only its owner stops it. A forked child doesn't have the thread:
// Wake() and Stop() return at once there.
class ClientThread {
 public:
  ~ClientThread() { Stop(); }

  // Starts the thread. Answers 0 also if it runs already or was stopped, for it starts at most
  // once. After an error code you may try again.
  int Start(std::function<void()> run);
  bool started() const { return started_; }

  // Only the thread itself calls this. It waits for `millis`, or until Wake() is called. Answers
  // false if the thread has to end. The first pause counts from Start().
  bool Pause(uint64_t millis);
  bool stopping() const { return stopping_; }

  // Ends the thread's current pause, or else its next one.
  void Wake();
  // Ends the thread. Waits for its current round.
  void Stop();

 private:
  bool StayedInParent() const;

  std::mutex mtx_;
  std::condition_variable wake_;
  // All are changed under mtx_.
  std::atomic<bool> started_{false};
  std::atomic<bool> stopping_{false};
  bool woken_ = false;
  uint64_t startedAt_ = 0;  // 0 after the first pause
  pid_t process_ = 0;       // the process that has started the thread
  BackgroundThread thread_;
};

}  // namespace vorl::fs
