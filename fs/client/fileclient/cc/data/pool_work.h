#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {

// How a function runs on the writer pool, or on another one like it.
struct PoolTerms {
  WriteQueue::Lane lane = WriteQueue::Tables;
  // The server that the function will wait for first. If that server is slow, the pool may hold the
  // function back. Without a server it never does.
  ServerOfCid server = {};
  // The function runs as this user. By default it is the user of the thread that starts it.
  std::shared_ptr<const currentUserInfo> user = ThreadIdentity::Current();
  WriteQueue& pool = g_WriteQueue;
};

// Queues `work`, and doesn't wait for it.
void StartOnPool(PoolTerms terms, std::function<void()> work);

// A function that is queued at once, and waited for later: by Wait(), or at the end of this object.
class PoolWork {
 public:
  explicit PoolWork(std::function<void()> work, PoolTerms terms = {});
  ~PoolWork() { Wait(); }
  PoolWork(const PoolWork&) = delete;
  PoolWork& operator=(const PoolWork&) = delete;

  // May also be called on a worker of the same pool.
  void Wait();
  // Waits no longer than this. Answers whether the function has returned.
  bool EndsWithin(int millis) const { return !item_ || item_->EndsWithin(millis); }

 private:
  AsyncReqBuffer* item_;
};

}  // namespace vorl::fs
