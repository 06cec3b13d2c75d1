#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {

// How a function runs on the writer pool.
struct PoolTerms {
  WriteQueue::Lane lane = WriteQueue::Tables;
  // Whom it waits for first. Without one it is never held back.
  ServerOfCid server = {};
  // For whom it acts: its starter's user.
  std::shared_ptr<const currentUserInfo> user = ThreadIdentity::Current();
};

// Runs it some time, and waits for nothing.
void StartOnPool(PoolTerms terms, std::function<void()> work);

// One that is waited for, at the latest by the end of this object. It starts at once.
class PoolWork {
 public:
  explicit PoolWork(std::function<void()> work, PoolTerms terms = {});
  ~PoolWork() { Wait(); }
  PoolWork(const PoolWork&) = delete;
  PoolWork& operator=(const PoolWork&) = delete;

  // Also on a worker of the pool.
  void Wait();

 private:
  AsyncReqBuffer* item_;
};

}  // namespace vorl::fs
