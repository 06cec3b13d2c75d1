#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/core/worker_pool.h"

namespace vorl::fs {

class ClusterClient;

// An item of background work: a file's bytes, a table's rows, a stream's records,
// a function. One worker calls FlushWrite and then Free, once each; after that the
// pool doesn't touch it.
class WriteBuffer : public WorkItem {
 public:
  // `*env` is the worker's Java environment, null until an item stores one there.
  // An error is only logged.
  virtual int FlushWrite(JNIEnv** env) = 0;
  virtual void Free(JNIEnv* env) = 0;

 protected:
  ~WriteBuffer() = default;
  void Run(JNIEnv** env) override;
};

// Names the server that takes updates for a container, or for a tablet there; see
// CidCache::ServerOf(). Without a client it names none. The client must exist until the item
// starts.
struct ServerOfCid {
  ClusterClient* client = nullptr;
  uint32_t cid = 0;
  uint32_t cinum = 0;  // the tablet's, else 0

  ServerName operator()() const;
};

// A function that runs on the pool. The pool and the requester each Free it once,
// in either order. For Java, the function calls GetJniEnv(): its `env` may be null.
class AsyncReqBuffer final : public WriteBuffer {
 public:
  using Function = void (*)(JNIEnv* env, void* arg, int status);

  AsyncReqBuffer(Function fn, void* arg, const ServerOfCid& server)
      : reqFn_(fn), reqArg_(arg), server_(server) {}

  int FlushWrite(JNIEnv** env) override;
  void Free(JNIEnv* env) override;
  ServerName Server() override { return server_(); }
  // Returns once the function has returned.
  void WaitOnCompletion();
  // Waits no longer than this. Answers whether the function has returned.
  bool EndsWithin(int millis) {
    std::unique_lock lock(mtx_);
    return cv_.wait_for(lock, std::chrono::milliseconds(millis), [this] { return done_; });
  }

 private:
  ~AsyncReqBuffer() = default;

  const Function reqFn_;
  void* const reqArg_;
  const ServerOfCid server_;
  std::mutex mtx_;
  std::condition_variable cv_;
  bool done_ = false;  // guarded by mtx_
  int numRefs_ = 2;    // guarded by mtx_
};

// The writer pool, which runs the background work of files, tables and streams.
class WriteQueue : public WorkerPool {
 public:
  enum Lane { Files, Tables, Streams, NumLanes };
  static constexpr int SoftLimit = 1000;  // items in each queue
  static constexpr int MaxThreads = 128;

  WriteQueue();

  // Call this once, after the page pool's Init. Starts at least one thread.
  void Init(int numThreads, bool restrictStackSize);

  // Queues a function. `server` is the one that the function will wait for first. Leave it out if
  // that isn't known.
  AsyncReqBuffer* ScheduleAsyncRequest(AsyncReqBuffer::Function fn, void* arg, Lane lane,
                                       const ServerOfCid& server = {});
};
static_assert(WriteQueue::NumLanes <= WorkerPool::MaxLanes);

// The pool of this process. It is never destroyed.
extern WriteQueue& g_WriteQueue;
// The same for work that may take long on a server that answers all else at once, so that nothing
// else waits for it: scans of tables, and chores for which nobody waits. Init starts this pool,
// too. It is never destroyed.
extern WriteQueue& g_ScanQueue;
// Runs the program's callbacks for rows and messages. These may wait for anything, also for a lock
// whose holder waits for the writer pool. Its items' servers have the names that CallbacksOf()
// answers, so callbacks that block hold up few others. Init starts this pool, too. It is never
// destroyed.
extern WorkerPool& g_CallbackPool;

// How many unwritten buffers a file may have before its writers wait. Set by Init.
extern int NumWBufToWaitBehind;
// Answers that number for a page pool with `poolPages` pages.
int BuffersToWaitBehind(int poolPages);

}  // namespace vorl::fs
