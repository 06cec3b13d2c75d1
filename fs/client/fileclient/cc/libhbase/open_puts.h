#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/core/worker_pool.h"

namespace vorl::fs {

// The open puts and deletes of the process: those that were sent, and haven't called back.
//
// They take memory. So while too many are open and thousands of callbacks are due, each send waits
// until another callback has returned: then the callbacks set the pace.
//
// But the waiting thread may hold a lock that the callbacks need. So if none returns during a
// pause, sends are free for a while. If callbacks return in that time, waiting is what holds them
// up, and the next pause is shorter. Otherwise they are only slow, and need longer pauses. And the
// more of them return while sends wait, the longer they may then stop, for a slow disk for example.
class OpenPuts {
 public:
  static constexpr int Most = 32 << 10;
  static constexpr int MostDue = Most / 2;

  // `callbacks` runs the callbacks. It must be full once more than MostDue of them are queued.
  explicit OpenPuts(WorkerPool* callbacks) : callbacks_(*callbacks) {}

  // Call this when a put or delete was sent, without a lock. May wait, but not on threads of the
  // library: they may be the ones that have to run the callbacks.
  void NoteSent();
  // Call this when its callback has returned.
  void NoteCalledBack();

 private:
  static constexpr uint64_t LeastPause = 20, MostPause = 5000;  // ms
  // How much longer pauses get with each wait in which callbacks return, and up to which length.
  static constexpr uint64_t Patience = 5, MostPatience = 300;  // ms

  int64_t count() const { return numSent_ - numCalledBack_; }
  bool HasRoom() { return count() <= most_ || !callbacks_.IsFull(0, NoServer); }

  WorkerPool& callbacks_;
  // A put may call back before it is counted as sent.
  std::atomic<int64_t> numSent_{0};
  std::atomic<int64_t> numCalledBack_{0};
  std::atomic<int64_t> most_{Most};  // grows while sends are free, and shrinks with each callback

  std::mutex mtx_;  // guards all below, and changes of most_
  std::condition_variable haveCalledBack_;
  uint64_t pause_ = LeastPause;
  uint64_t freeUntil_ = 0;             // in steady ms
  int64_t calledBackAtLastPause_ = 0;  // numCalledBack_ after the last pause in which none returned
};

}  // namespace vorl::fs
