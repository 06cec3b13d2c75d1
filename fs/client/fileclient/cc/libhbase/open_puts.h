#pragma once

#include <atomic>
#include <mutex>

#include "fs/client/fileclient/cc/core/worker_pool.h"

namespace vorl::fs {

// The limit of the process's puts and deletes that are stored, but haven't called back. They take
// memory. So while far too many callbacks are due, each one that returns lets in one send. If it
// has put a row itself, that was this send.
//
// But the waiting thread may hold a lock that the callbacks need. So if none returns for a while,
// thousands of sends are let in.
class OpenPuts {
 public:
  static constexpr int MostDue = 512 << 10;  // 430 MB, if the rows are small
  static constexpr int LetInAtOnce = MostDue / 8;

  // `callbacks` runs the callbacks. It must be full once more than MostDue of them are queued.
  explicit OpenPuts(WorkerPool* callbacks) : callbacks_(*callbacks) {}

  // Call this when a put or delete was sent, without a lock. May wait, but not on threads of the
  // library: they may be the ones that have to run the callbacks.
  void NoteSent();
  // Call this when its callback has returned.
  void NoteCalledBack() {
    if (!hasCalledBack_) hasCalledBack_ = true;
    if (numLetIn_ < MostKept) ++numLetIn_;
  }

 private:
  // While there is room, no send uses up what callbacks let in. So little of it is kept, or the
  // limit would come too late.
  static constexpr int MostKept = 1000;

  WorkerPool& callbacks_;
  std::mutex next_;                         // held by the waiting thread that is let in next
  std::atomic<int> numLetIn_{0};            // sends that needn't wait
  std::atomic<bool> hasCalledBack_{false};  // while that thread was waiting
};

}  // namespace vorl::fs
