#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/core/batch_queue.h"
#include "fs/client/fileclient/cc/core/java_vm.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class StatsCounter;

// What an item waits for: mostly a server, whose number CidCache::ServerOf has, but it may be
// anything that can hold work up, like the buffered rows of a table. Items that the same thing
// would hold up have the same number.
using ServerName = uint64_t;
constexpr ServerName NoServer = 0;  // the item waits for nothing, for several, or can't tell

// A piece of background work. A worker calls Run once; from then on the pool doesn't touch it.
class WorkItem : private BatchItem {
 public:
  // What Run will wait for first. The pool asks just before it calls Run, perhaps several times,
  // on any thread and without its lock. The answer comes from what is at hand, without a wait.
  virtual ServerName Server() = 0;
  // `*env` is the worker's Java environment, null until an item stores one there.
  virtual void Run(JNIEnv** env) = 0;

 protected:
  ~WorkItem() = default;

 private:
  friend class WorkerPool;
  ServerName namedAnew_ = NoServer;  // while it is away from its queue
};

// Threads that start items in the order of their arrival, and wait for servers in them.
//
//   Enq -> common berths, as many as the pool is wide -> done
//            |  an item has run for 0.1 s: it is overdue, and its server slow
//            v
//          berths of that server, as many again, with a queue of their own
//
// So a server that hangs holds the others up for a moment, and one that is only slow is served
// as fast as ever. An item without a server is overdue after a second, and just leaves its berth.
// Once an item was quick and none is overdue, that server's threads have no other bound than the
// width, and once its queue is empty, too, the server isn't slow any more. What is queued for it
// names its server anew every few seconds, for data moves.
//
// Nobody looks for overdue items unless something waits for a berth.
//
// Items are of lanes: kinds of work that could wait for something else than the server. A
// lane of which no item is running gets a thread beyond the width, with each server.
//
// The pool lends no identity: an item that acts for somebody binds his. Any thread may call.
// No other lock is taken under the pool's, so it may be used under any.
class WorkerPool {
  struct Worker;

 public:
  static constexpr int MaxLanes = 3;
  static constexpr uint64_t OverdueMillis = 1000;

  struct Options {
    int limit = 1000;  // of each lane's queue, common or a slow server's
    // How many items of servers with overdue ones run at once; but each server has at least one.
    int maxThreads = 128;
    // So many a worker takes at once, if they are small. What it hasn't begun when one of
    // them is overdue goes back to the front of the queue.
    int batch = 1;
    // Whether BlockingScopes count here. Not if no item waits for another of this pool.
    bool replacesBlocked = true;
    StatsCounter& (*numQueued)() = nullptr;  // where the host's statistics count them
  };

  // Stands around every wait for something that an item of the same pool brings about. On
  // a worker it gives the berth back meanwhile; elsewhere it does nothing. It may be
  // nested, and be entered under the caller's locks.
  class BlockingScope {
   public:
    BlockingScope();
    ~BlockingScope();
    BlockingScope(const BlockingScope&) = delete;
    BlockingScope& operator=(const BlockingScope&) = delete;

   private:
    Worker* const worker_;
  };

  // Wakes or starts a worker when it goes out of scope. Who enqueues under a lock that the
  // items want too declares it before that lock.
  class Waker {
   public:
    Waker() = default;
    ~Waker() { Ring(); }
    Waker(const Waker&) = delete;
    Waker& operator=(const Waker&) = delete;

   private:
    friend class WorkerPool;
    void Ring();

    std::shared_ptr<std::condition_variable> bell_;
    WorkerPool* startsWorker_ = nullptr;
    WorkerPool* startsWatcher_ = nullptr;
  };

  explicit WorkerPool(const Options& options) : options_(options) {}
  // Runs what is queued, and waits for the threads to end.
  ~WorkerPool();

  // Starts `width` threads; what is queued by then runs. Answers the first error of a thread that
  // didn't start. Then the caller may try again, which starts only the missing ones. Later items
  // do so, too.
  int Start(int width, size_t stackBytes);

  // Never waits. True: some queue is over its limit, and the caller is to Wait once he holds
  // no locks.
  bool Enq(WorkItem* item, int lane, Waker* waker);
  bool Enq(WorkItem* item, int lane) {
    Waker waker;
    return Enq(item, lane, &waker);
  }
  // False, with nothing done, if that would put the common queue over the limit.
  bool EnqIfRoom(WorkItem* item, int lane, Waker* waker);

  // Whether more work for this server has to wait for room.
  bool IsFull(int lane, ServerName server);
  void Wait(int lane, ServerName server);
  // An item waits for a berth: for one like that of the calling worker, else for a common one.
  bool HasQueued();
  // For an item that takes one request after the other: now comes the next, and only if that
  // takes too long is it overdue.
  static void GoOn(ServerName server);
  int numSlowServers() const { return numSlow_; }
  bool IsSlow(ServerName server);

  // For a running item of a batch: the next one, if that would start now and `wanted`. The
  // caller runs it.
  template <class Wanted>
  static WorkItem* TakeNextIf(Wanted wanted) {
    WorkItem* const next = PopOfBatch();
    if (!next || wanted(next)) return next;
    ReturnToBatch(next);
    return nullptr;
  }
  // For a running item that finds out what it consists of: each part is an item that names
  // its own server, and takes `whole`'s place in the order. Any worker may begin it at once.
  static void PutBack(WorkItem* part, const WorkItem& whole);
  // The same for the last of them, if it can't start here and now. True: the caller runs it.
  static bool BeginPart(WorkItem* part, const WorkItem& whole);

 private:
  using Bell = std::shared_ptr<std::condition_variable>;
  using Lock = std::unique_lock<std::mutex>;

  struct Lane {
    BatchQueue queue;
    int numQueued = 0;   // those included that are away to name their servers
    int numRunning = 0;  // workers in an item, and not in a BlockingScope

    bool starves() const { return !queue.empty() && numRunning == 0; }
  };
  struct Berths : ListLink<WorkerPool> {
    ServerName server = NoServer;
    bool hasOverdue = false;  // an item was overdue, and none has been quick since
    Lane lanes[MaxLanes];
    bool isNaming = false;   // its items are away, to name their servers
    uint64_t namedAt = 0;    // these two in steady ms
    uint64_t lastUseAt = 0;  // when an item of it last ended

    int numQueued() const;
    int numRunning() const;
  };

  static thread_local Worker* thisWorker_;  // null on other threads
  static WorkItem* Pop(Batch* batch) { return static_cast<WorkItem*>(batch->Pop()); }
  static WorkItem* PopOfBatch();
  static void ReturnToBatch(WorkItem* item);

  void Work(const Bell& bell);
  bool TakeLocked(Lock& lock, Worker* self);
  bool TakeFromLocked(Berths* berths, Worker* self);
  bool StaysHere(Worker* self, WorkItem* item, ServerName server);
  void EndLocked(Worker* self);

  void InsertLocked(Berths* berths, int lane, WorkItem* item);
  bool IsFullLocked(int lane, ServerName server);
  Berths* FindLocked(ServerName server);
  Berths* FindOrAddLocked(ServerName server);
  void CountLocked(const Worker& worker, int change);
  void MoveLocked(Worker* worker, Berths* to);
  bool HasOverdueLocked(const Berths& slow, uint64_t now);
  void SetOverdueLocked(Berths* slow, bool hasOverdue);
  void ForgetLocked(Berths* slow);

  int StartableLocked(const Berths& berths) const;
  int StartableLocked();
  int NumFreeLocked() const { return numThreads_ - numBlocked_ - numRunning_; }
  void FindWorkerLocked(Waker* waker);
  void WatchLocked(Waker* waker);
  int StartWorker();
  void StartWatcher();

  void Watch();
  bool IsWatchNeededLocked();
  uint64_t FindOverdueLocked(uint64_t now);
  void NameAnewLocked(Lock& lock);

  const Options options_;

  std::mutex mtx_;                // guards all below, and the workers but for their atomics
  std::condition_variable room_;  // a queue is back at its limit
  std::condition_variable threadEnded_;
  Berths common_;
  Berths unnamed_;                 // without a queue: overdue items that know no server
  List<Berths, WorkerPool> slow_;  // owned
  std::atomic<int> numSlow_{0};    // the length of slow_, for who has no lock
  uint64_t arrivals_ = 0;
  List<Worker, WorkerPool> workers_;
  // Those that wait and haven't been called. The last is called first: its stack and its heap
  // are still in the processor's caches.
  List<Worker, Bell> sleepers_;
  int numCalled_ = 0;  // who haven't looked yet

  size_t stackBytes_ = 0;
  bool closing_ = false;
  int width_ = 0;
  int numThreads_ = 0;  // those that are starting included
  int numBlocked_ = 0;
  int numRunning_ = 0;         // in all berths
  int numOverdueRunning_ = 0;  // in those with `hasOverdue`

  // With all workers waiting nothing happens by itself, so one more thread looks for overdue
  // items while others wait for a thread. It starts when that first happens.
  std::condition_variable watchBell_;
  bool hasWatcher_ = false;
  bool isWatching_ = false;
};

}  // namespace vorl::fs
