#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/core/java_vm.h"

namespace vorl::fs {

// An item of background work: a file's bytes, a table's rows, a stream's records,
// a function. One worker calls FlushWrite and then Free, once each; after that the
// pool doesn't touch it.
class WriteBuffer {
 public:
  // `*env` is the worker's Java environment, null until an item stores one there.
  // An error is only logged.
  virtual int FlushWrite(JNIEnv** env) = 0;
  virtual void Free(JNIEnv* env) = 0;

 protected:
  ~WriteBuffer() = default;

 private:
  friend class WriteQueue;
  WriteBuffer* nextbuf_ = nullptr;
  uint64_t arrival_ = 0;
};

// A function that runs on the pool. The pool and the requester each Free it once,
// in either order.
class AsyncReqBuffer final : public WriteBuffer {
 public:
  using Function = void (*)(JNIEnv* env, void* arg, int status);

  AsyncReqBuffer(Function fn, void* arg) : reqFn_(fn), reqArg_(arg) {}

  int FlushWrite(JNIEnv** env) override;
  void Free(JNIEnv* env) override;
  // Until the function has returned.
  void WaitOnCompletion();

 private:
  ~AsyncReqBuffer() = default;

  const Function reqFn_;
  void* const reqArg_;
  std::mutex mtx_;
  std::condition_variable cv_;
  bool done_ = false;  // guarded by mtx_
  int numRefs_ = 2;    // guarded by mtx_
};

// The writer pool: threads that start items in the order of their arrival.
//
// Items wait for servers, and a stalled table could take all threads. So a lane of which
// no item is running gets a thread beyond the pool's width.
//
// It lends no identity: an item that acts for somebody binds his, with
// ThreadIdentity. Any thread may call.
class WriteQueue {
 public:
  enum Lane { Files, Tables, Streams, NumLanes };
  static constexpr int SoftLimit = 1000;  // of each lane
  static constexpr int MaxThreads = 128;

  // Stands around every wait for something that an item of the pool brings about.
  // On a worker it has another thread work meanwhile; elsewhere it does nothing.
  // It may be nested, and be entered under the caller's locks.
  class BlockingScope {
   public:
    BlockingScope();
    ~BlockingScope();
    BlockingScope(const BlockingScope&) = delete;
    BlockingScope& operator=(const BlockingScope&) = delete;

   private:
    WriteQueue* const pool_;
  };

  WriteQueue() = default;
  // Runs what is queued, and waits for the threads to end.
  ~WriteQueue();

  // Once, after the page pool's. At least one thread starts.
  void Init(int numThreads, bool restrictStackSize);

  // Never waits, so it may be called under locks. True: the queue is over its
  // limit, and the caller is to Wait once he holds none.
  bool Enq(WriteBuffer* wbuf, Lane lane);
  bool IsFull(Lane lane);
  // An item of any lane waits for a thread.
  bool HasQueued();
  void Wait(Lane lane);

  AsyncReqBuffer* ScheduleAsyncRequest(AsyncReqBuffer::Function fn, void* arg, Lane lane);

 private:
  // A worker's own. Shared, for it is rung without the lock.
  using Bell = std::shared_ptr<std::condition_variable>;

  struct Items {
    WriteBuffer* qHead_ = nullptr;
    WriteBuffer* qTail_ = nullptr;
    int numQueued_ = 0;
    int numRunning_ = 0;  // in an item, and not in a BlockingScope

    bool starves() const { return qHead_ && numRunning_ == 0; }
  };

  void Work();
  WriteBuffer* TakeLocked(std::unique_lock<std::mutex>& lock, const Bell& bell);
  int NextLaneLocked() const;
  int StartableLocked() const;
  int NumRunningLocked() const;
  void FindWorkerAndUnlock(std::unique_lock<std::mutex>& lock);
  void StartThread();

  std::mutex qMtx_;                    // guards all; no other lock is taken under it
  std::condition_variable qfullCond_;  // the queue is back at its limit
  std::condition_variable threadEnded_;
  Items lanes_[NumLanes];
  uint64_t arrivals_ = 0;
  // Of the workers that wait and haven't been called. The last is called first: its stack and
  // its heap are still in the processor's caches.
  std::vector<Bell> sleepers_;

  size_t stackBytes_ = 0;
  bool closing_ = false;
  int width_ = 0;       // how many items run at once, blocked ones aside
  int numThreads_ = 0;  // those that are starting included
  int numBlocked_ = 0;
};

// The pool of this process. It is never destroyed.
extern WriteQueue& g_WriteQueue;

// How many unwritten buffers a file may have before its writers wait. Set by Init.
extern int NumWBufToWaitBehind;
// For a page pool of this size.
int BuffersToWaitBehind(int poolPages);

}  // namespace vorl::fs
