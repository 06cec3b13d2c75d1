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
// Any thread may start or wake it; its owner stops it. A forked child doesn't have
// the thread, and may do both without a wait.
class ClientThread {
 public:
  ~ClientThread() { Stop(); }

  // 0 also if it runs already, or has been stopped: it starts at most once. After
  // an error code it may be tried again.
  int Start(std::function<void()> run);
  bool started() const { return started_; }

  // For the thread itself: idles for that long, or until it is woken. False when it
  // is to end. The first pause counts from Start.
  bool Pause(uint64_t millis);
  bool stopping() const { return stopping_; }

  // Ends the pause that it is in, else its next.
  void Wake();
  // Waits for the round under way.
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
  pid_t process_ = 0;       // that has started it
  BackgroundThread thread_;
};

}  // namespace vorl::fs
