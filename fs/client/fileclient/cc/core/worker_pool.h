#pragma once

#include <atomic>
#include <climits>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/core/batch_queue.h"
#include "fs/client/fileclient/cc/core/java_vm.h"
#include "fs/client/fileclient/cc/location/server_name.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class StatsCounter;

// A piece of background work. A worker calls Run once; from then on the pool doesn't touch it.
class WorkItem : private BatchItem {
 public:
  // Answers what Run will wait for first. The pool asks just before it calls Run, perhaps several
  // times, on any thread and without its lock. The answer must come at once, without a wait.
  virtual ServerName Server() = 0;
  // `*env` is the worker's Java environment, null until an item stores one there.
  virtual void Run(JNIEnv** env) = 0;

  // Flows take turns, so an item's flow is whose work it is: its file's, its table's, its
  // producer's, or that of the thread that waits for it. Set these two before you queue the item.
  using BatchItem::flow;
  using BatchItem::isIdle;

 protected:
  ~WorkItem() = default;

 private:
  friend class WorkerPool;
  // Used while the item is out of its queue, see NameLaneAnewLocked().
  ServerName namedAnew_ = NoServer;
};

// Threads that run items, and wait for servers in them. The items' flows take turns, see
// BatchQueue. Each running item has a berth: the right to a thread.
//
//   Enq -> common berths, as many as the pool is wide -> done
//            |  an item has run for 0.1 s: it is overdue, and its server slow
//            v
//          berths of that server, as many again, with a queue of their own
//
// So a server that hangs delays the items of other servers only for a moment, and a server that is
// only slow is served as fast as ever, unless dozens are slow: all servers with overdue items share
// `maxThreads` threads. An item without a server is overdue after a second, and just leaves its
// berth.
//
// Once a slow server's item was quick and no other is overdue, the server shares as many threads
// with the other servers of which this is true, for they may all hang again at once. Once its queue
// is empty, too, the server isn't slow any more. Every few seconds, the pool asks the items in a
// slow server's queue for their server again, since their data may have moved to another one.
//
// The pool looks for overdue items only while something waits for a berth.
//
// Each item belongs to a lane, which is a kind of work. A free berth goes to the lane of which the
// fewest items are running. All running items of the other lanes may wait for something that isn't
// a server. So a lane of which no item is running gets one berth more, among the common ones and
// with each slow server.
//
// The pool binds no user to its threads: an item that acts for a user binds that user itself. Any
// thread may call the pool, and under any lock, for the pool takes no other lock under its own.
class WorkerPool {
  struct Worker;

 public:
  static constexpr int MaxLanes = 3;
  static constexpr uint64_t OverdueMillis = 1000;

  struct Options {
    int limit = 1000;  // the most items in a lane's queue, common or a slow server's
    // The most items that run at once for all servers with overdue items together, for all other
    // slow servers together, and for all containers and tablets together that are busy or have no
    // known server. But each of them always gets at least one thread.
    int maxThreads = 128;
    // How many items a worker takes at once, if they are small. If one of them is overdue, those
    // that the worker hasn't begun go back to the front of the queue.
    int batch = 1;
    // Whether BlockingScopes have an effect. Clear it if no item waits for another one of this
    // pool.
    bool replacesBlocked = true;
    // Whether GoOn() has an effect. Clear it if the items run code of the program, which may make
    // any request: then they keep the name that they began with, and its limits.
    bool renamesItems = true;
    // If not null, counts the queued items in the process's statistics.
    StatsCounter& (*numQueued)() = nullptr;
  };

  // Create one of these around every wait for something that an item of the same pool does. On a
  // thread of the pool, it gives the berth back meanwhile, so that another item can run. On other
  // threads it does nothing. BlockingScopes may be nested, and may begin under the caller's locks.
  class BlockingScope {
   public:
    BlockingScope();
    ~BlockingScope();
    BlockingScope(const BlockingScope&) = delete;
    BlockingScope& operator=(const BlockingScope&) = delete;

   private:
    Worker* const worker_;
  };

  // Wakes or starts a worker of one pool when it goes out of scope. If you enqueue an item under a
  // lock that items need, too, declare the Waker before that lock.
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

  // Starts `width` threads, which run what is queued already. If threads don't start, answers the
  // first error. The caller may then try again, which starts only the missing threads. Items that
  // are enqueued later do that, too. So with a smaller `atFirst`, the others start when they are
  // needed.
  int Start(int width, size_t stackBytes, int atFirst = INT_MAX);

  // Queues an item. Never waits. True means that some queue is over its limit: then the caller
  // should call Wait() once it holds no locks.
  bool Enq(WorkItem* item, int lane, Waker* waker);
  bool Enq(WorkItem* item, int lane) {
    Waker waker;
    return Enq(item, lane, &waker);
  }
  // The same, but if the common queue is at its limit, does nothing and answers false.
  bool EnqIfRoom(WorkItem* item, int lane, Waker* waker);

  // Whether more work for this server has to wait for room.
  bool IsFull(int lane, ServerName server);
  // Waits until there is room, or until as many items have started as are queued now.
  void Wait(int lane, ServerName server);
  // The flow of what the calling thread waits for, or of what it only starts. These are two, so
  // that the thread doesn't wait for all that it has started before.
  static const void* FlowOfThisThread(bool waits = true) {
    return reinterpret_cast<const char*>(&thisWorker_) + !waits;
  }
  // Whether an item waits for a berth. On a worker of this pool, only berths like its own count:
  // the common ones, or those of the same slow server. On other threads, the common ones count.
  bool HasQueued();
  // Whether an item for this server would have to wait for a berth behind others.
  bool HasQueued(ServerName server);
  // Call this in an item that sends one request after another, before each of them. Then only a
  // single request that takes too long makes the item overdue.
  static void GoOn(ServerName server);
  int numSlowServers() const { return numSlow_; }

  // Call this in a running item of a batch. Calls `take` with each item of the batch that hasn't
  // begun yet. If that answers true, the caller runs the item.
  template <class Take>
  static void TakeEach(Take take) {
    BatchOfThisThread().TakeEach(
        [&](BatchItem* item) { return take(static_cast<WorkItem*>(item)); });
  }
  // Call this in a running item. Whether further items of its batch wait for this worker.
  static bool HasNext();
  // Call this at the end of an item that has found out of which parts it consists. Each part is an
  // item that names its own server. It starts before all that is queued. If the batch has no next
  // item, this usually wakes no other worker, for the calling one looks into the queue at once.
  static void EnqPart(WorkItem* part);
  // The same on any thread, for an item that has waited without a worker, and not in the queue.
  void EnqPart(WorkItem* part, int lane, Waker* waker);
  // Whether a thread of any pool calls this.
  static bool IsWorker() { return thisWorker_; }

 private:
  using Bell = std::shared_ptr<std::condition_variable>;
  using Lock = std::unique_lock<std::mutex>;

  struct Lane {
    BatchQueue queue;
    int numQueued = 0;        // includes items that are out of the queue, see NameLaneAnewLocked()
    int numRunning = 0;       // workers that are in an item, and not in a BlockingScope
    uint64_t numStarted = 0;  // items that workers have taken from the queue, ever

    // What numStarted will be once as many items have started as are queued now.
    uint64_t End() const { return numStarted + numQueued; }
    bool starves() const { return !queue.empty() && numRunning == 0; }
  };
  struct Berths : ListLink<WorkerPool> {
    ServerName server = NoServer;
    bool hasOverdue = false;  // an item was overdue, and none has been quick since
    Lane lanes[MaxLanes];
    int lastLane = 0;        // the one of which an item has started last
    bool isNaming = false;   // its items are out of the queue, see NameLaneAnewLocked()
    uint64_t namedAt = 0;    // these two in steady ms
    uint64_t lastUseAt = 0;  // when an item of it last ended

    int numQueued() const;
    int numRunning() const;
    // Slow servers of the same group share `maxThreads` threads.
    int group() const { return server & ContainerBit ? 2 : hasOverdue; }
  };

  static thread_local Worker* thisWorker_;  // null on other threads
  static WorkItem* Pop(Batch* batch) { return static_cast<WorkItem*>(batch->Pop()); }
  static Batch& BatchOfThisThread();

  void Work(const Bell& bell);
  bool TakeLocked(Lock& lock, Worker* self);
  bool TakeFromLocked(Berths* berths, Worker* self);
  bool StaysHere(Worker* self, WorkItem* item, ServerName server);
  void EndLocked(Worker* self);

  Berths* InsertPartLocked(WorkItem* part, int lane, ServerName server);
  void InsertLocked(Berths* berths, int lane, WorkItem* item);
  bool IsFullLocked(const Berths* berths, int lane) const {
    return berths && berths->lanes[lane].numQueued > options_.limit;
  }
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
  void NameLaneAnewLocked(Lock& lock, Berths* slow, int laneNumber);

  const Options options_;

  std::mutex mtx_;                // guards all below, and the workers' members that aren't atomic
  std::condition_variable room_;  // signals that a queue is back at its limit
  std::condition_variable threadEnded_;
  Berths common_;
  Berths unnamed_;                 // for overdue items that name no server; nothing is queued here
  List<Berths, WorkerPool> slow_;  // owned
  std::atomic<int> numSlow_{0};    // the length of slow_, for threads without the lock
  List<Worker, WorkerPool> workers_;
  // Workers that wait for work and haven't been woken. The last one to fall asleep is woken first:
  // its stack and its heap are still in the processor's caches.
  List<Worker, Bell> sleepers_;
  int numCalled_ = 0;  // workers that were woken, and haven't looked for work yet

  size_t stackBytes_ = 0;
  bool closing_ = false;
  int width_ = 0;
  int numThreads_ = 0;  // includes threads that are still starting
  int numBlocked_ = 0;
  int numRunning_ = 0;          // running items in all berths
  int numSlowRunning_[3] = {};  // running items of slow servers, for each group

  // If all workers wait, none of them can look for overdue items. So one more thread, the watcher,
  // does that while items wait for a thread. It starts when that first happens.
  std::condition_variable watchBell_;
  bool hasWatcher_ = false;
  bool isWatching_ = false;
};

}  // namespace vorl::fs
