#include "fs/client/fileclient/cc/data/read_ahead.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace vorl::fs {

void ReadAheadStream::waitForReadAhead() {
  std::unique_lock lock(exitMtx_);
  exitCond_.wait(lock, [this] { return numActiveRA_ == 0; });
}

// Another thread may destroy the stream as soon as the lock is free.
void ReadAheadStream::EndReadAhead() {
  std::lock_guard lock(exitMtx_);
  if (--numActiveRA_ == 0) exitCond_.notify_all();
}

void RAWorker::Run(JNIEnv**) {
  const std::unique_ptr<RAWorker> self(this);
  if (!list_->Begin(this)) return;
  if (inode_->RAFuseLockCb) inode_->RAFuseLockCb(inode_->fuseCbArg);
  inode_->readPagesAhead(pages_);
  if (inode_->RAFuseUnlockCb) inode_->RAFuseUnlockCb(inode_->fuseCbArg);
  list_->End();
  inode_->EndReadAhead();
}

void RAList::enq(std::unique_ptr<RAWorker> w, WorkerPool::Waker* waker) {
  {
    std::lock_guard lock(w->inode_->exitMtx_);
    w->inode_->numActiveRA_++;
  }
  w->list_ = this;
  {
    std::lock_guard lock(listMtx_);
    queue_.PushBack(w.get());
  }
  pool_->Enq(w.release(), 0, waker);
}

// False if a reader has taken the window's pages. Then the stream may have been destroyed.
bool RAList::Begin(RAWorker* w) {
  std::lock_guard lock(listMtx_);
  if (!w->linked()) return false;
  w->Unlink();
  numFilling_++;
  return true;
}

void RAList::End() {
  std::lock_guard lock(listMtx_);
  numFilling_--;
}

std::vector<Page*> RAList::Take(ReadAheadStream* stream, const Page& page) {
  const auto isWanted = [&](const RAWorker& w) {
    return w.inode_ == stream && std::ranges::count(w.pages_, &page) > 0;
  };
  std::vector<Page*> pages;
  {
    std::lock_guard lock(listMtx_);
    int numFree = width_ - numFilling_;
    RAWorker* w = queue_.Front();
    for (; w && !isWanted(*w); w = queue_.Next(w)) numFree--;
    if (!w || numFree > 0) return {};
    w->Unlink();
    pages = std::move(w->pages_);
  }
  stream->EndReadAhead();
  return pages;
}

int RARunner::Start(int numThreads) {
  if (raList_.pool_) return 0;
  const int width = std::clamp(numThreads, 1, MaxThreads);
  raList_.pool_.emplace(WorkerPool::Options{.limit = INT_MAX,
                                            .maxThreads = std::max(MaxThreads - width, width),
                                            .replacesBlocked = false});
  const int err = raList_.pool_->Start(width, 0);
  if (!err) raList_.width_ = width;
  return err;
}

}  // namespace vorl::fs
