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
  // A mount's, called before and after each fill. Set before the first is queued.
  void (*RAFuseLockCb)(uint64_t arg) = nullptr;
  void (*RAFuseUnlockCb)(uint64_t arg) = nullptr;
  uint64_t fuseCbArg = 0;

  // Until all that was queued for it has ended. Then it may be destroyed.
  void waitForReadAhead();

 protected:
  ~ReadAheadStream() = default;

  // Fills and releases the pages. The thread acts for nobody.
  virtual void readPagesAhead(std::span<Page* const> pages) = 0;

  // The stream may count its own calls with them.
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
  // The server is that of its first byte.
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
  // From here on the window counts as active in its stream.
  void enq(std::unique_ptr<RAWorker> w, WorkerPool::Waker* waker);
  // For a reader who needs this page while all threads are at work: the pages of its window,
  // which are his to fill then. None if a thread has begun to, or is free to.
  std::vector<Page*> Take(ReadAheadStream* stream, const Page& page);

 private:
  friend class RARunner;
  friend class RAWorker;

  bool Begin(RAWorker* w);
  void End();

  std::mutex listMtx_;
  List<RAWorker, RAList> queue_;    // guarded by listMtx_
  int numFilling_ = 0;              // threads at work; guarded by listMtx_
  int width_ = 0;                   // how many there are at least
  std::optional<WorkerPool> pool_;  // has all of them, and those that readers took
};

// The read-ahead threads. They are no part of the writer pool, whose items they
// wait for. One that a server holds up is replaced.
class RARunner {
 public:
  static constexpr int MaxThreads = 64;

  // Lets the threads finish what is queued.
  ~RARunner() = default;

  // Starts so many threads, once: at least one, at most MaxThreads. If one doesn't start,
  // answers its error, and none counts. For one caller at a time.
  int Start(int numThreads);
  // Without any, nothing must be queued.
  int numThreads() const { return raList_.width_; }

  RAList raList_;
};

}  // namespace vorl::fs
