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
  CpuQ_ExtInstance = 21,  // not served: where work from other instances arrives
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

// One piece of work on its way. It belongs to the queue until its callback is
// entered, which may queue it anew.
struct GlobalDispatchWA {
  GlobalDispatchWA* next = nullptr;
  CallbackFunc cb = nullptr;
  void* arg = nullptr;
  int err = 0;
  uint16_t iid = 0;  // the sender's instance, or the other one that it was sent to
  uint16_t qid = 0;  // the sender's queue
  uint64_t dispatchId = 0;
  uint64_t dispatchTime = 0;   // timed work: when it is due, in ms since the epoch
  uint64_t dispatchAfter = 0;  // and the delay that it was queued with
};

// The dispatchId of the work that the calling thread is running.
inline constinit thread_local uint64_t DispatchIdKey = 0;

// One queue. Users go through GlobalDispatch.
class DispatchThreaded {
 public:
  static constexpr int DispatchHistoryMax = 8;

  // From any thread.
  void EventAdd(int fromQid, GlobalDispatchWA* head, GlobalDispatchWA* tail);
  int GetDispatchHistory(CallbackFunc* cbList, int listSz) const;
  void SetWakeUp(const std::function<void()>* wakeUp) { wakeUp_ = wakeUp; }

  // From the serving thread only.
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

  // The inbound lists, one for each sending queue, newest first. Senders push
  // one by one, the server takes a list whole: neither ever waits for the other.
  std::atomic<GlobalDispatchWA*> cpuQ_[CpuQ_Max] = {};

  // The server is at work and will look at the inbound lists before it sleeps.
  std::atomic<bool> inDispatch_{false};

  // Sleep and wake-up of a server that waits here.
  std::atomic<bool> poked_{false};  // written under dispMtx_
  std::mutex dispMtx_;
  std::condition_variable dispCond_;
  // For one that waits elsewhere.
  std::atomic<const std::function<void()>*> wakeUp_{nullptr};

  // Touched by the serving thread only.
  List batch_;                             // about to run
  List own_;                               // what the server queued for itself
  GlobalDispatchWA* timedHead_ = nullptr;  // sorted by dispatchTime
  uint64_t lastDispTime_ = 0;

  // The last callbacks run; others may read them.
  std::atomic<CallbackFunc> dispatchHistory_[DispatchHistoryMax] = {};
  std::atomic<uint32_t> dispatchHistoryIdx_{0};
};

// All queues of the process, as the calling thread sees them: without an
// instance given, its own is meant.
class GlobalDispatch {
 public:
  // Each serving thread says once which queue is its own.
  static void SetMyCpuQid(int myQid, int instanceId);

  static void ExecuteAt(int atQid, CallbackFunc func, void* arg, int err, uint64_t dispId,
                        GlobalDispatchWA* wa);
  // Also tells the caller's queue, so that the work can be answered there. An
  // application thread has queue 0, which nobody serves.
  static void SaveCpuQidAndExecuteAt(int atQid, uint16_t* saveCpuQidp, CallbackFunc func, void* arg,
                                     int err, uint64_t dispId, GlobalDispatchWA* wa);
  static void ExecuteAt(int fromInstance, int toInstance, int atQid, CallbackFunc func, void* arg,
                        int err, uint64_t dispId, GlobalDispatchWA* wa);
  // Records that their sender has filled and linked from h to t.
  static void ExecuteBatch(int atQid, GlobalDispatchWA* h, GlobalDispatchWA* t);

  // On the calling thread's own queue. Timed work can't be taken back: its
  // owner ignores it when it comes.
  static void Execute(CallbackFunc func, void* arg, int err, uint64_t dispId, GlobalDispatchWA* wa);
  static void AddTimed(uint64_t afterMilliSecs, CallbackFunc func, void* arg, int err,
                       uint64_t dispId, GlobalDispatchWA* wa);

  // Serves the calling thread's queue. An RPC queue runs at most 31 items, so
  // that its sockets get their turn, and tells whether more is waiting: 1 or 0.
  // Any other runs until it is idle or, with `forever`, for good.
  static int Dispatch(bool forever);
  // How long the calling thread may sleep. False: no timed work, so for good.
  static bool TimeTillFirstEvent(timeval* sleepTv, timeval* currentTime = nullptr);
  // A thread that slept outside Dispatch calls this when it wakes: until its
  // next Dispatch nobody needs to wake it again.
  static void MarkInDispatch();

  // How to wake the thread of an RPC queue, which sleeps in a wait of its own.
  // The function is called by any thread and outlives all work for the queue.
  static void SetWakeUp(int instance, int qid, const std::function<void()>* wakeUp);

  // The last callbacks that a queue ran, oldest first; answers how many.
  static int GetDispatchHistory(int qid, CallbackFunc* cbList, int listSz);
};

}  // namespace vorl::fs
