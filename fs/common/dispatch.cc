#include "fs/common/dispatch.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "fs/common/clock.h"

namespace vorl::fs {
namespace {

constexpr int MaxItemsInARow = 31;

// If the clock was set back by more than this many ms, the times of waiting work are computed anew.
// After a smaller step the work just runs later.
constexpr uint64_t ClockWentBack = 5000;

// A queue is made when it is first used, for most never are. It is never destroyed, for threads of
// the library outlive main().
std::atomic<DispatchThreaded*> g_DispThr[MaxInstances][CpuQ_Max];

DispatchThreaded& QueueAt(uint32_t instance, int qid) {
  VORL_ASSERT(instance < MaxInstances && qid >= 0 && qid < CpuQ_Max);
  std::atomic<DispatchThreaded*>& place = g_DispThr[instance][qid];
  DispatchThreaded* queue = place.load(std::memory_order_acquire);
  if (queue) return *queue;
  auto made = std::make_unique<DispatchThreaded>();
  return place.compare_exchange_strong(queue, made.get()) ? *made.release() : *queue;
}

DispatchThreaded& MyQueue() {
  // Queue 0 is that of all application threads, and no thread serves it.
  VORL_ASSERT(MyCpuQid() != 0);
  return QueueAt(MyInstanceId(), MyCpuQid());
}

void Fill(GlobalDispatchWA* wa, CallbackFunc func, void* arg, int err, uint64_t dispId) {
  wa->cb = func;
  wa->arg = arg;
  wa->err = err;
  wa->iid = MyInstanceId();
  wa->qid = MyCpuQid();
  wa->dispatchId = dispId;
}

// Reverses the order of the list and answers its new head.
GlobalDispatchWA* Reverse(GlobalDispatchWA* list) {
  GlobalDispatchWA* reversed = nullptr;
  while (list) {
    GlobalDispatchWA* next = list->next;
    list->next = reversed;
    reversed = list;
    list = next;
  }
  return reversed;
}

void Add(uint32_t instance, int fromQid, int atQid, GlobalDispatchWA* head,
         GlobalDispatchWA* tail) {
  DispatchThreaded& queue = QueueAt(instance, atQid);
  // Queue 0 is that of all application threads: none of them owns it.
  const bool own = instance == MyInstanceId() && atQid == MyCpuQid() && atQid != 0;
  if (own) {
    queue.AddOwn(head, tail);
  } else {
    queue.EventAdd(fromQid, head, tail);
  }
}

}  // namespace

void DispatchThreaded::List::Append(GlobalDispatchWA* head, GlobalDispatchWA* tail) {
  (head_ ? tail_->next : head_) = head;
  tail_ = tail;
  tail->next = nullptr;
}

GlobalDispatchWA* DispatchThreaded::List::TakeFirst() {
  GlobalDispatchWA* first = head_;
  head_ = first->next;
  return first;
}

void DispatchThreaded::EventAdd(int fromQid, GlobalDispatchWA* head, GlobalDispatchWA* tail) {
  tail->next = nullptr;
  Reverse(head);
  std::atomic<GlobalDispatchWA*>& list = cpuQ_[fromQid];
  GlobalDispatchWA* before = list.load(std::memory_order_relaxed);
  do {
    head->next = before;
  } while (!list.compare_exchange_weak(before, tail));
  // If the list was empty, the serving thread may be about to sleep. This function adds the work
  // first and reads inDispatch_ then; BecomeIdle clears inDispatch_ first and reads the lists then.
  // So at least one of the two notices the other, as long as both use the default memory order.
  if (!before && !inDispatch_) Wake();
}

void DispatchThreaded::Wake() {
  if (const std::function<void()>* wakeUp = wakeUp_) return (*wakeUp)();
  if (poked_) return;
  std::lock_guard<std::mutex> hold(dispMtx_);
  poked_ = true;
  dispCond_.notify_one();
}

bool DispatchThreaded::BecomeIdle() {
  inDispatch_ = false;
  for (const auto& list : cpuQ_) {
    if (!list.load()) continue;
    MarkInDispatch();
    return false;
  }
  return true;
}

void DispatchThreaded::Sleep() {
  std::unique_lock<std::mutex> lock(dispMtx_);
  const auto poked = [this] { return poked_.load(); };
  if (timedHead_) {
    Clock& clock = Clock::Get();
    // GatherTimed takes work only once its time has passed, so this waits a millisecond longer.
    clock.WaitFor(lock, dispCond_, MillisTillFirstEvent(clock.WallMillis()) + 1, poked);
  } else {
    dispCond_.wait(lock, poked);
  }
  poked_ = false;
}

int DispatchThreaded::Dispatch(int myQid, bool forever) {
  int mayRun = MaxItemsInARow;
  for (;;) {
    MarkInDispatch();
    Gather();
    for (; mayRun > 0 && batch_.head_; --mayRun) Run(batch_.TakeFirst());
    const bool more = batch_.head_ || own_.head_;
    if (IsRpcQueue(myQid)) {
      if (more && mayRun > 0) continue;
      return more || !BecomeIdle();
    }
    mayRun = MaxItemsInARow;
    if (more || !BecomeIdle()) continue;
    if (!forever) return 0;
    Sleep();
  }
}

// Appends all work that is waiting to batch_, behind what an earlier pass has left there.
void DispatchThreaded::Gather() {
  for (auto& list : cpuQ_) {
    if (!list.load(std::memory_order_relaxed)) continue;
    GlobalDispatchWA* newest = list.exchange(nullptr);
    batch_.Append(Reverse(newest), newest);
  }
  if (timedHead_) GatherTimed();
  if (own_.head_) batch_.Append(own_.head_, own_.tail_);
  own_ = {};
}

void DispatchThreaded::GatherTimed() {
  const uint64_t now = Clock::Get().WallMillis();
  if (now + ClockWentBack < lastDispTime_) {
    AddThreadListWithCurTime(std::exchange(timedHead_, nullptr));
  }
  lastDispTime_ = now;
  while (timedHead_ && timedHead_->dispatchTime < now) {
    GlobalDispatchWA* due = timedHead_;
    timedHead_ = due->next;
    batch_.Append(due, due);
  }
}

void DispatchThreaded::AddThreadListWithCurTime(GlobalDispatchWA* list) {
  while (list) {
    GlobalDispatchWA* next = list->next;
    AddTimed(list);
    list = next;
  }
}

void DispatchThreaded::AddTimed(GlobalDispatchWA* wa) {
  wa->dispatchTime = Clock::Get().WallMillis() + wa->dispatchAfter;
  GlobalDispatchWA** place = &timedHead_;
  while (*place && (*place)->dispatchTime <= wa->dispatchTime) place = &(*place)->next;
  wa->next = *place;
  *place = wa;
}

// Answers at most the delay that the work was queued with. If the clock has been set back since the
// last pass, dispatchTime is too far away until GatherTimed corrects it.
uint64_t DispatchThreaded::MillisTillFirstEvent(uint64_t now) const {
  if (timedHead_->dispatchTime <= now) return 1;
  return std::clamp<uint64_t>(timedHead_->dispatchAfter, 1, timedHead_->dispatchTime - now);
}

bool DispatchThreaded::TimeTillFirstEvent(timeval* sleepTv, timeval* currentTime) const {
  if (!timedHead_) return false;
  const timeval now = Clock::Get().WallTime();
  const uint64_t millis =
      MillisTillFirstEvent(static_cast<uint64_t>(now.tv_sec) * 1000 + now.tv_usec / 1000);
  *sleepTv = {static_cast<time_t>(millis / 1000), static_cast<suseconds_t>(millis % 1000 * 1000)};
  if (currentTime) *currentTime = now;
  return true;
}

void DispatchThreaded::Run(GlobalDispatchWA* wa) {
  DispatchIdKey = wa->dispatchId;
  const uint32_t index = dispatchHistoryIdx_.load(std::memory_order_relaxed);
  dispatchHistory_[index % DispatchHistoryMax].store(wa->cb, std::memory_order_relaxed);
  dispatchHistoryIdx_.store(index + 1, std::memory_order_relaxed);
  wa->cb(wa->arg, wa->err);
}

int DispatchThreaded::GetDispatchHistory(CallbackFunc* cbList, int listSz) const {
  const uint32_t index = dispatchHistoryIdx_.load(std::memory_order_relaxed);
  int count = 0;
  for (int i = 0; i < DispatchHistoryMax && count < listSz; ++i) {
    const CallbackFunc cb =
        dispatchHistory_[(index + i) % DispatchHistoryMax].load(std::memory_order_relaxed);
    if (cb) cbList[count++] = cb;
  }
  return count;
}

void GlobalDispatch::SetMyCpuQid(int myQid, int instanceId) {
  VORL_ASSERT(myQid >= 0 && myQid < CpuQ_Max && instanceId >= 0 && instanceId < MaxInstances);
  CpuQKey = static_cast<uint64_t>(instanceId) << 32 | myQid;
}

void GlobalDispatch::ExecuteAt(int atQid, CallbackFunc func, void* arg, int err, uint64_t dispId,
                               GlobalDispatchWA* wa) {
  Fill(wa, func, arg, err, dispId);
  ExecuteBatch(atQid, wa, wa);
}

void GlobalDispatch::SaveCpuQidAndExecuteAt(int atQid, uint16_t* saveCpuQidp, CallbackFunc func,
                                            void* arg, int err, uint64_t dispId,
                                            GlobalDispatchWA* wa) {
  *saveCpuQidp = MyCpuQid();
  ExecuteAt(atQid, func, arg, err, dispId, wa);
}

void GlobalDispatch::ExecuteAt(int fromInstance, int toInstance, int atQid, CallbackFunc func,
                               void* arg, int err, uint64_t dispId, GlobalDispatchWA* wa) {
  Fill(wa, func, arg, err, dispId);
  wa->iid = toInstance;
  const int fromQid = fromInstance == toInstance ? MyCpuQid() : int{CpuQ_ExtInstance};
  Add(toInstance, fromQid, atQid, wa, wa);
}

void GlobalDispatch::ExecuteBatch(int atQid, GlobalDispatchWA* h, GlobalDispatchWA* t) {
  Add(MyInstanceId(), MyCpuQid(), atQid, h, t);
}

void GlobalDispatch::Execute(CallbackFunc func, void* arg, int err, uint64_t dispId,
                             GlobalDispatchWA* wa) {
  ExecuteAt(MyCpuQid(), func, arg, err, dispId, wa);
}

void GlobalDispatch::AddTimed(uint64_t afterMilliSecs, CallbackFunc func, void* arg, int err,
                              uint64_t dispId, GlobalDispatchWA* wa) {
  Fill(wa, func, arg, err, dispId);
  wa->dispatchAfter = afterMilliSecs;
  MyQueue().AddTimed(wa);
}

int GlobalDispatch::Dispatch(bool forever) {
  return MyQueue().Dispatch(MyCpuQid(), forever);
}

bool GlobalDispatch::TimeTillFirstEvent(timeval* sleepTv, timeval* currentTime) {
  return MyQueue().TimeTillFirstEvent(sleepTv, currentTime);
}

void GlobalDispatch::MarkInDispatch() {
  MyQueue().MarkInDispatch();
}

void GlobalDispatch::SetWakeUp(int instance, int qid, const std::function<void()>* wakeUp) {
  QueueAt(instance, qid).SetWakeUp(wakeUp);
}

int GlobalDispatch::GetDispatchHistory(int qid, CallbackFunc* cbList, int listSz) {
  return QueueAt(MyInstanceId(), qid).GetDispatchHistory(cbList, listSz);
}

}  // namespace vorl::fs
