#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

namespace vorl::fs {

class Page;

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
  friend struct RAWorker;

  int numActiveRA_ = 0;  // queued or running; guarded by exitMtx_
};

// A window that is to be read ahead.
struct RAWorker {
  void Run();

  ReadAheadStream* inode_;
  std::vector<Page*> pages_;  // from allocatePages
  uint64_t startOff_ = 0;
  uint64_t length_ = 0;
};

// The windows of all streams, in the order of their arrival. Any thread may call.
class RAList {
 public:
  // From here on the window counts as active in its stream.
  void enq(RAWorker w);
  // Waits for one. None once the list is closed and empty.
  std::optional<RAWorker> deq();
  void close();

 private:
  std::mutex listMtx_;
  std::condition_variable listCond_;
  std::deque<RAWorker> queue_;  // guarded by listMtx_
  bool exiting_ = false;        // too
};

// The read-ahead threads. They are no part of the writer pool, whose items they
// wait for.
class RARunner {
 public:
  static constexpr int MaxThreads = 64;

  // Lets the threads finish what is queued.
  ~RARunner();

  // Starts threads until there are so many: at least one, at most MaxThreads. 0, or
  // the error of the one that didn't start. For one caller at a time.
  int Start(int numThreads);
  // Without any, nothing must be queued.
  int numThreads() const { return threads_.size(); }

  RAList raList_;

 private:
  std::vector<std::thread> threads_;
};

}  // namespace vorl::fs
