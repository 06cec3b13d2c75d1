#pragma once

#include <sys/time.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "fs/common/assert.h"
#include "fs/common/host/thread_id.h"

// Work queues: how threads of the library hand work to each other.
//
// Each queue has a number and one thread that serves it. A piece of work is a
// callback with its argument and an error code, in a record that its sender
// owns, so that queuing allocates nothing. Work from one queue to another runs
// in the order it was sent.
//
//   struct Job { GlobalDispatchWA wa; ... } job;
//   GlobalDispatch::ExecuteAt(CpuQ_Rpc, RunJob, &job, 0, 0, &job.wa);
namespace vorl::fs {

enum CpuQid : int {
  CpuQ_Min = 1,
  CpuQ_Rpc = 1,  // the RPC thread of RPC server 0
  CpuQ_IOMgr1 = 2,
  CpuQ_FS = 3,
  CpuQ_IOMgr = 4,
  CpuQ_DBMain = 5,
  CpuQ_DBHelper1 = 6,
  CpuQ_DBHelper2 = 7,
  CpuQ_DBHelper3 = 8,
  CpuQ_DBFlush1 = 9,
  CpuQ_DBFlush2 = 10,
  CpuQ_DBFlush3 = 11,
  CpuQ_DBFlush4 = 12,
  CpuQ_DBFlush5 = 13,
  CpuQ_DBFlush6 = 14,
  CpuQ_DBFlushMax = 14,
  CpuQ_Compress1 = 15,
  CpuQ_Compress2 = 16,
  CpuQ_Compress3 = 17,
  CpuQ_CompressMax = 17,
  CpuQ_SysCalls = 18,
  CpuQ_SysCalls1 = 19,
  CpuQ_SysCalls2 = 20,
  CpuQ_SysCallsMAX = 20,
  CpuQ_ExtInstance = 21,  // no thread has it: stands for senders of other instances
  CpuQ_Rpc1 = 22,         // the RPC threads of RPC servers 1 to 3
  CpuQ_Rpc2 = 23,
  CpuQ_Rpc3 = 24,
  CpuQ_Max = 25
};

constexpr bool IsRpcQueue(int qid) {
  return qid == CpuQ_Rpc || (qid >= CpuQ_Rpc1 && qid <= CpuQ_Rpc3);
}

inline int GetRPCQid(int serverId) {
  VORL_ASSERT(serverId >= 0 && serverId <= 3);
  return serverId == 0 ? CpuQ_Rpc : CpuQ_Rpc1 + serverId - 1;
}

using CallbackFunc = void (*)(void* arg, int err);

// One piece of work in a queue. The record belongs to the queue until the
// callback is entered; the callback may queue the record again.
struct GlobalDispatchWA {
  GlobalDispatchWA* next = nullptr;
  CallbackFunc cb = nullptr;
  void* arg = nullptr;
  int err = 0;
  uint16_t iid = 0;  // the sender's instance, or the other one that the work goes to
  uint16_t qid = 0;  // the sender's queue
  uint64_t dispatchId = 0;
  uint64_t dispatchTime = 0;   // timed work: when it is due, in ms since the epoch
  uint64_t dispatchAfter = 0;  // timed work: the delay in ms that it was queued with
};

// The dispatchId of the work that the calling thread is running.
inline constinit thread_local uint64_t DispatchIdKey = 0;

// One queue. Users go through GlobalDispatch.
class DispatchThreaded {
 public:
  static constexpr int DispatchHistoryMax = 8;

  // Any thread may call these.
  void EventAdd(int fromQid, GlobalDispatchWA* head, GlobalDispatchWA* tail);
  int GetDispatchHistory(CallbackFunc* cbList, int listSz) const;
  void SetWakeUp(const std::function<void()>* wakeUp) { wakeUp_ = wakeUp; }

  // Only the thread that serves the queue calls these.
  void AddOwn(GlobalDispatchWA* head, GlobalDispatchWA* tail) { own_.Append(head, tail); }
  void AddTimed(GlobalDispatchWA* wa);
  bool TimeTillFirstEvent(timeval* sleepTv, timeval* currentTime) const;
  int Dispatch(int myQid, bool forever);
  void MarkInDispatch() { inDispatch_.store(true, std::memory_order_relaxed); }

 private:
  struct List {
    GlobalDispatchWA* head_ = nullptr;
    GlobalDispatchWA* tail_ = nullptr;

    void Append(GlobalDispatchWA* head, GlobalDispatchWA* tail);
    GlobalDispatchWA* TakeFirst();
  };

  void Gather();
  void GatherTimed();
  void AddThreadListWithCurTime(GlobalDispatchWA* list);
  void Run(GlobalDispatchWA* wa);
  bool BecomeIdle();
  void Wake();
  void Sleep();
  uint64_t MillisTillFirstEvent(uint64_t now) const;

  // The inbound lists, one for each sending queue, the newest work first.
  // Senders push one by one, and the serving thread takes a whole list at once:
  // neither ever waits for the other.
  std::atomic<GlobalDispatchWA*> cpuQ_[CpuQ_Max] = {};

  // True while the serving thread is at work: it will look at the inbound lists
  // before it sleeps.
  std::atomic<bool> inDispatch_{false};

  // For a serving thread that sleeps in Sleep(): a sender sets `poked_` and
  // wakes it.
  std::atomic<bool> poked_{false};  // written under dispMtx_
  std::mutex dispMtx_;
  std::condition_variable dispCond_;
  // For a serving thread that sleeps elsewhere: the function that wakes it.
  // Else null.
  std::atomic<const std::function<void()>*> wakeUp_{nullptr};

  // Touched by the serving thread only.
  List batch_;                             // about to run
  List own_;                               // what the serving thread queued for itself
  GlobalDispatchWA* timedHead_ = nullptr;  // sorted by dispatchTime
  uint64_t lastDispTime_ = 0;

  // The last callbacks that ran. Other threads may read them.
  std::atomic<CallbackFunc> dispatchHistory_[DispatchHistoryMax] = {};
  std::atomic<uint32_t> dispatchHistoryIdx_{0};
};

// All queues of the process. There may be several instances, each with all the
// queues; the library's threads belong to instance 0. Functions that take no
// instance mean the calling thread's.
class GlobalDispatch {
 public:
  // Each serving thread says once which queue is its own.
  static void SetMyCpuQid(int myQid, int instanceId);

  static void ExecuteAt(int atQid, CallbackFunc func, void* arg, int err, uint64_t dispId,
                        GlobalDispatchWA* wa);
  // Also stores the number of the calling thread's queue in `saveCpuQidp`, so
  // that the answer can be sent there. An application thread has queue 0, which
  // no thread serves.
  static void SaveCpuQidAndExecuteAt(int atQid, uint16_t* saveCpuQidp, CallbackFunc func, void* arg,
                                     int err, uint64_t dispId, GlobalDispatchWA* wa);
  static void ExecuteAt(int fromInstance, int toInstance, int atQid, CallbackFunc func, void* arg,
                        int err, uint64_t dispId, GlobalDispatchWA* wa);
  // Queues several records at once. Their sender has filled them and linked
  // them from `h` to `t`.
  static void ExecuteBatch(int atQid, GlobalDispatchWA* h, GlobalDispatchWA* t);

  // These two queue work for the calling thread itself, AddTimed after a delay.
  // Timed work can't be taken back: if it is no longer wanted, its callback has
  // to do nothing.
  static void Execute(CallbackFunc func, void* arg, int err, uint64_t dispId, GlobalDispatchWA* wa);
  static void AddTimed(uint64_t afterMilliSecs, CallbackFunc func, void* arg, int err,
                       uint64_t dispId, GlobalDispatchWA* wa);

  // Runs the work in the calling thread's queue. For an RPC queue it runs at
  // most 31 items, so that the thread's sockets get their turn, and answers 1
  // if more work is waiting, else 0. For any other queue it returns 0 once the
  // queue is empty, or never if `forever` is set.
  static int Dispatch(bool forever);
  // Sets `sleepTv` to the time until the calling thread's next timed work.
  // Answers false if there is none: then the thread may sleep until it is
  // woken.
  static bool TimeTillFirstEvent(timeval* sleepTv, timeval* currentTime = nullptr);
  // A thread that has slept outside Dispatch calls this when it wakes. From
  // then until its next Dispatch, senders don't wake it again.
  static void MarkInDispatch();

  // Sets the function that wakes the thread of an RPC queue, which doesn't
  // sleep in Dispatch. Any thread may call the function, and it has to live as
  // long as work may be sent to the queue.
  static void SetWakeUp(int instance, int qid, const std::function<void()>* wakeUp);

  // Writes the last callbacks that a queue ran, at most 8, into `cbList`, the
  // oldest first. Answers how many there are.
  static int GetDispatchHistory(int qid, CallbackFunc* cbList, int listSz);
};

}  // namespace vorl::fs
