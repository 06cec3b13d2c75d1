#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {

// A function that runs on the writer pool, for the user that its starter acts for.
// It starts at once; the end of this object waits for it.
class PoolWork {
 public:
  explicit PoolWork(std::function<void()> work, WriteQueue::Lane lane = WriteQueue::Tables)
      : work_(std::move(work)), item_(g_WriteQueue.ScheduleAsyncRequest(Run, this, lane)) {}
  ~PoolWork() { Wait(); }
  PoolWork(const PoolWork&) = delete;
  PoolWork& operator=(const PoolWork&) = delete;

  // Also on a worker of the pool.
  void Wait() {
    if (!item_) return;
    WriteQueue::BlockingScope blocking;
    item_->WaitOnCompletion();
    std::exchange(item_, nullptr)->Free(nullptr);
  }

 private:
  static void Run(JNIEnv*, void* arg, int) {
    auto* const self = static_cast<PoolWork*>(arg);
    ThreadIdentity user(self->user_);
    self->work_();
  }

  const std::shared_ptr<const currentUserInfo> user_ = ThreadIdentity::Current();
  const std::function<void()> work_;
  AsyncReqBuffer* item_;
};

}  // namespace vorl::fs
