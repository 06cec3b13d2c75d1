#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class Page;
class RAList;

// What the read-ahead threads know of a stream.
class ReadAheadStream {
 public:
  // A mount sets these before the first window is queued. They are called before and after each
  // window is filled.
  void (*RAFuseLockCb)(uint64_t arg) = nullptr;
  void (*RAFuseUnlockCb)(uint64_t arg) = nullptr;
  uint64_t fuseCbArg = 0;

  // Returns once all windows that were queued for this stream are done. Then the stream may be
  // destroyed.
  void waitForReadAhead();

 protected:
  ~ReadAheadStream() = default;

  // Fills and releases the pages. This runs on a read-ahead thread, to which no user is bound.
  virtual void readPagesAhead(std::span<Page* const> pages) = 0;

  // The stream may use these two also for counting its own calls.
  std::mutex exitMtx_;  // no other lock is taken under it
  std::condition_variable exitCond_;

 private:
  friend class RAList;
  friend class RAWorker;

  void EndReadAhead();

  int numActiveRA_ = 0;  // queued or running; guarded by exitMtx_
};

// A window that is to be read ahead. Once it is queued, only its list touches it.
class RAWorker final : public WorkItem, public ListLink<RAList> {
 public:
  // `server` is the one that has the window's first byte.
  explicit RAWorker(ReadAheadStream* stream, ServerName server = NoServer)
      : inode_(stream), server_(server) {}

  std::vector<Page*> pages_;  // from allocatePages

 private:
  friend class RAList;

  ServerName Server() override { return server_; }
  void Run(JNIEnv** env) override;

  ReadAheadStream* const inode_;
  const ServerName server_;
  RAList* list_ = nullptr;
};

// The windows of all streams, in the order of their arrival. Any thread may call.
class RAList {
 public:
  // Queues a window. From then on waitForReadAhead() of its stream waits for it.
  void enq(std::unique_ptr<RAWorker> w, WorkerPool::Waker* waker);
  // Call this if a reader needs a page that is being read ahead. If the page's window is still
  // queued and all threads are busy, takes the window out of the queue and answers its pages: the
  // reader has to fill them itself. Else answers none, for a thread fills them or is about to.
  std::vector<Page*> Take(ReadAheadStream* stream, const Page& page);

 private:
  friend class RARunner;
  friend class RAWorker;

  bool Begin(RAWorker* w);
  void End();

  std::mutex listMtx_;
  List<RAWorker, RAList> queue_;    // guarded by listMtx_
  int numFilling_ = 0;              // threads at work; guarded by listMtx_
  int width_ = 0;                   // how many threads there are at least
  std::optional<WorkerPool> pool_;  // has all these windows, and also those that readers have taken
};

// The read-ahead threads. They don't belong to the writer pool, for they may wait for its work. If
// a server holds a thread up, another thread takes its place.
class RARunner {
 public:
  static constexpr int MaxThreads = 64;

  // Lets the threads finish what is queued.
  ~RARunner() = default;

  // Starts `numThreads` threads, but at least one and at most MaxThreads. Later calls do nothing.
  // If a thread can't be started, answers the error code, and numThreads() stays 0. Two threads
  // must not call this at the same time.
  int Start(int numThreads);
  // If this is 0, no window may be queued.
  int numThreads() const { return raList_.width_; }

  RAList raList_;
};

}  // namespace vorl::fs
