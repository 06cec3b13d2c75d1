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
// memory, so who writes more has to wait while there are too many.
//
// But a callback may need a lock that the waiting thread holds. So if no thread finds room during a
// pause, some bytes are excused: they don't count any more. Each pause is longer than the one
// before, and returning callbacks bring the limit back. So callbacks that are only slow cost little
// memory, and those that are stuck for long cost it slowly. Guarded by its owner's lock.
class UncalledBytes {
 public:
  void Add(uint64_t bytes) { all_ += bytes; }
  // Call this when the callbacks for these bytes have returned.
  void Remove(uint64_t bytes) {
    all_ -= bytes;
    excused_ = std::min(excused_ - std::min(excused_, bytes / 2), all_);
  }
  uint64_t excused() const { return excused_; }
  uint64_t counted() const { return all_ - excused_; }

  // Waits until `hasRoom` is true, which must leave out excused bytes. `changed` has to be notified
  // when callbacks have returned.
  void AwaitRoom(std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                 const std::function<bool()>& hasRoom) {
    const WorkerPool::BlockingScope blocking;
    for (uint64_t least = LeastMillis;;) {
      const uint64_t before = numChanges_;
      const uint64_t pause = least + excused_ / BytesPerMilli;
      if (Clock::Get().IdleUntil(lock, changed, Clock::Get().SteadyMillis() + pause, hasRoom))
        break;
      if (excused_ == all_) {
        least = std::min(2 * least, MostMillis);  // all else waits for a server, maybe for long
      } else if (numChanges_ == before) {
        excused_ = std::min(excused_ + Step, all_);
        ++numChanges_;
        changed.notify_all();
      }
    }
    ++numChanges_;
  }

 private:
  // After 12 s without a callback, some 50 MiB are excused.
  static constexpr uint64_t LeastMillis = 20, MostMillis = 1000, BytesPerMilli = 128 << 10,
                            Step = 1 << 20;

  uint64_t all_ = 0;
  uint64_t excused_ = 0;
  uint64_t numChanges_ = 0;  // how often a thread has found room, or bytes were excused
};

}  // namespace vorl::fs
