#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/common/clock.h"

namespace vorl::fs {

// The bytes of rows or messages that are stored, but whose callbacks haven't returned. They take
// memory, so a thread that writes more has to wait while there are too many.
//
// But a callback may need a lock that the waiting thread holds. So if no callback returns and no
// thread finds room during a pause, some bytes are excused: they don't count any more. Each pause
// is longer than the one before, and returning callbacks bring the limit back. So callbacks that
// are only slow cost little memory, and those that are stuck for long cost it slowly.
//
// And callbacks may write as much as they are called for. They never wait, so there would never be
// room for others. That's why a thread goes on without room once many bytes have returned.
//
// Guarded by its owner's lock.
class UncalledBytes {
 public:
  void Add(uint64_t bytes) { all_ += bytes; }
  // Call this when the callbacks for these bytes have returned.
  void Remove(uint64_t bytes) {
    if (bytes == 0) return;  // no callback has returned
    all_ -= bytes;
    excused_ = std::min(excused_ - std::min(excused_, bytes / 2), all_);
    returned_ += bytes;
    ++numChanges_;
  }
  uint64_t all() const { return all_; }
  uint64_t excused() const { return excused_; }
  uint64_t counted() const { return all_ - excused_; }

  // Waits until `hasRoom` is true, which must leave out excused bytes. `changed` has to be notified
  // when callbacks have returned. If `patience` bytes return without making room for any thread,
  // one goes on all the same. So `patience` must be several times as much as it writes then.
  // `step` bytes are excused at a time. If they are many, slow callbacks cost more memory, but a
  // thread with a lock that callbacks need waits less.
  void AwaitRoom(std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                 const std::function<bool()>& hasRoom, uint64_t patience, uint64_t step = 1 << 20) {
    const WorkerPool::BlockingScope blocking;
    const auto mayGoOn = [&] { return hasRoom() || returned_ >= patience; };
    if (numWaiting_++ == 0) returned_ = 0;
    for (uint64_t least = LeastMillis;;) {
      const uint64_t before = numChanges_;
      const uint64_t end = Clock::Get().SteadyMillis() + least + 8 * excused_ / step;
      // A copy of mayGoOn would need memory, and may fail.
      const bool goesOn = Clock::Get().IdleUntil(lock, changed, end, std::ref(mayGoOn));
      if (excused_ == all_) {
        least = std::min(2 * least, MostMillis);  // all else waits for a server, maybe for long
      } else if (numChanges_ == before && Clock::Get().SteadyMillis() >= end) {
        // Also if this thread goes on now, for its next bytes would wait as long again.
        excused_ = std::min(excused_ + step, all_);
        ++numChanges_;
        changed.notify_all();
      }
      if (goesOn) break;
    }
    --numWaiting_;
    returned_ = 0;
    ++numChanges_;
  }
  // Call this right after AwaitRoom() if the thread takes no room after all. Otherwise such threads
  // would pass for progress, and while they come and go, no bytes would be excused for the others.
  void TakeNoRoom() { --numChanges_; }

 private:
  // After 12 s without a callback, some 50 steps are excused. If one returns every 100 ms, they
  // pass for stuck until 10 are.
  static constexpr uint64_t LeastMillis = 20, MostMillis = 1000;

  uint64_t all_ = 0;
  uint64_t excused_ = 0;
  int numWaiting_ = 0;       // threads in AwaitRoom()
  uint64_t returned_ = 0;    // the bytes removed since one of them has gone on
  uint64_t numChanges_ = 0;  // how often callbacks returned, a thread found room, or excused bytes
};

}  // namespace vorl::fs
