#include "fs/client/fileclient/cc/data/read_ahead.h"

#include <algorithm>
#include <utility>

#include "fs/common/background_thread.h"

namespace vorl::fs {

void ReadAheadStream::waitForReadAhead() {
  std::unique_lock lock(exitMtx_);
  exitCond_.wait(lock, [this] { return numActiveRA_ == 0; });
}

void RAWorker::Run() {
  if (inode_->RAFuseLockCb) inode_->RAFuseLockCb(inode_->fuseCbArg);
  inode_->readPagesAhead(pages_);
  if (inode_->RAFuseUnlockCb) inode_->RAFuseUnlockCb(inode_->fuseCbArg);

  // As soon as this lock is free, the stream may be gone.
  std::lock_guard lock(inode_->exitMtx_);
  if (--inode_->numActiveRA_ == 0) inode_->exitCond_.notify_all();
}

void RAList::enq(RAWorker w) {
  {
    std::lock_guard lock(w.inode_->exitMtx_);
    w.inode_->numActiveRA_++;
  }
  {
    std::lock_guard lock(listMtx_);
    queue_.push_back(std::move(w));
  }
  // Woken under the lock, a thread would at once sleep again.
  listCond_.notify_one();
}

std::optional<RAWorker> RAList::deq() {
  std::unique_lock lock(listMtx_);
  listCond_.wait(lock, [this] { return exiting_ || !queue_.empty(); });
  if (queue_.empty()) return std::nullopt;
  RAWorker w = std::move(queue_.front());
  queue_.pop_front();
  return w;
}

void RAList::close() {
  std::lock_guard lock(listMtx_);
  exiting_ = true;
  listCond_.notify_all();
}

RARunner::~RARunner() {
  raList_.close();
  for (std::thread& thread : threads_) thread.join();
}

int RARunner::Start(int numThreads) {
  const auto runner = [this] {
    while (std::optional<RAWorker> w = raList_.deq()) w->Run();
  };
  while (std::ssize(threads_) < std::clamp(numThreads, 1, MaxThreads)) {
    std::thread thread;
    if (const int err = StartBackgroundThread(runner, &thread)) return err;
    threads_.push_back(std::move(thread));
  }
  return 0;
}

}  // namespace vorl::fs
