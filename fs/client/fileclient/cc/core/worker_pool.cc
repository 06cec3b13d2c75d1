#include "fs/client/fileclient/cc/core/worker_pool.h"

#include <algorithm>
#include <new>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/lock_soon.h"
#include "fs/common/stats.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreWorkerPool;

// How long an item that names its server may run before it is overdue, if other items wait for its
// berth.
constexpr uint64_t SlowMillis = 100;
constexpr uint64_t NameAnewMillis = 3000;
// For how long a slow server without any work is remembered.
constexpr uint64_t ForgetMillis = 60000;
constexpr size_t WatcherStack = 256 << 10;

uint64_t Now() {
  return Clock::Get().SteadyMillis();
}

ServerName ServerOf(WorkItem* item) {
  ServerName server = NoServer;
  CodeOf([&] { return server = item->Server(), 0; });
  return server;
}

// A caller that waits for an item learns from the item itself that it has failed.
void RunItem(WorkItem* item, JNIEnv** env) {
  if (const int err = CodeOf([&] { return item->Run(env), 0; })) {
    GTRACE(Client, ERROR, "Background work was given up: %s(%d)", STRERROR(err), err);
  }
}

// Answers how long an item may run before it is overdue. An item without a server gets more time,
// since the number of threads for such items has no limit.
uint64_t MostMillis(ServerName server) {
  return server == NoServer ? WorkerPool::OverdueMillis : SlowMillis;
}

}  // namespace

// One thread. While it runs a batch, it writes its atomic members without the lock. The watcher
// only reads them, but it may take away what is left of `batch`.
struct WorkerPool::Worker : ListLink<WorkerPool>, ListLink<WorkerPool::Bell> {
  Worker(WorkerPool* pool, const Bell& bell) : pool(pool), bell(bell) {}

  void Begin(ServerName of) {
    server.store(of, std::memory_order_relaxed);
    startedAt.store(Now(), std::memory_order_release);
  }

  WorkerPool* const pool;
  const Bell bell;
  Berths* berths = nullptr;  // where this thread counts as running, unless it is blocked
  int lane = 0;
  bool isBlocked = false;
  bool hasBatch = false;

  Batch batch;  // items that it has taken, but not begun
  std::atomic<ServerName> server{NoServer};
  std::atomic<uint64_t> startedAt{0};  // when its item began, in steady ms; 0: none has begun
};

thread_local constinit WorkerPool::Worker* WorkerPool::thisWorker_ = nullptr;

int WorkerPool::Berths::numQueued() const {
  int queued = 0;
  for (const Lane& lane : lanes) queued += lane.numQueued;
  return queued;
}

int WorkerPool::Berths::numRunning() const {
  int running = 0;
  for (const Lane& lane : lanes) running += lane.numRunning;
  return running;
}

WorkerPool::BlockingScope::BlockingScope()
    : worker_(thisWorker_ && thisWorker_->pool->options_.replacesBlocked && !thisWorker_->isBlocked
                  ? thisWorker_
                  : nullptr) {
  if (!worker_) return;
  WorkerPool* const pool = worker_->pool;
  Waker waker;
  std::lock_guard lock(pool->mtx_);
  pool->CountLocked(*worker_, -1);
  worker_->isBlocked = true;
  pool->numBlocked_++;
  pool->FindWorkerLocked(&waker);
}

// The item's time starts anew, for this wait says nothing about the item's server.
WorkerPool::BlockingScope::~BlockingScope() {
  if (!worker_) return;
  worker_->startedAt.store(Now(), std::memory_order_release);
  WorkerPool* const pool = worker_->pool;
  Waker waker;  // for an item that was to have this berth, and has to wait again
  std::lock_guard lock(pool->mtx_);
  pool->numBlocked_--;
  worker_->isBlocked = false;
  pool->CountLocked(*worker_, 1);
  pool->FindWorkerLocked(&waker);
}

void WorkerPool::Waker::Ring() {
  if (bell_) std::exchange(bell_, nullptr)->notify_one();
  if (startsWorker_) std::exchange(startsWorker_, nullptr)->StartWorker();
  if (startsWatcher_) std::exchange(startsWatcher_, nullptr)->StartWatcher();
}

WorkerPool::~WorkerPool() {
  Lock lock(mtx_);
  closing_ = true;
  for (Worker* each = sleepers_.Front(); each; each = sleepers_.Next(each))
    each->bell->notify_one();
  watchBell_.notify_one();
  threadEnded_.wait(lock, [this] { return numThreads_ == 0 && !hasWatcher_; });
  while (Berths* const slow = slow_.PopFront()) delete slow;
}

int WorkerPool::Start(int width, size_t stackBytes, int atFirst) {
  int missing;
  {
    std::lock_guard lock(mtx_);
    stackBytes_ = stackBytes;
    width_ = width;
    missing = std::max(std::min(width, atFirst) - numThreads_, 0);
    numThreads_ += missing;
  }
  int err = 0;
  for (int i = 0; i < missing; i++) {
    if (const int failure = StartWorker(); !err) err = failure;
  }
  return err;
}

// Starts a thread that numThreads_ includes already. If that fails, the next item that is enqueued
// tries again, or the watcher does.
int WorkerPool::StartWorker() {
  const int err = CodeOf([this] {
    const auto bell = std::make_shared<std::condition_variable>();
    return StartDetachedThread([this, bell] { Work(bell); }, stackBytes_);
  });
  if (!err) return 0;
  GTRACE(Client, ERROR, "Could not start a worker thread, error %s(%d)", STRERROR(err), err);
  Waker waker;
  std::lock_guard lock(mtx_);
  numThreads_--;
  threadEnded_.notify_all();
  if (!isWatching_ && common_.numQueued() > 0) WatchLocked(&waker);
  return err;
}

void WorkerPool::StartWatcher() {
  const int err = StartDetachedThread([this] { Watch(); }, WatcherStack);
  if (!err) return;
  GTRACE(Client, ERROR, "Could not start a watcher thread, error %s(%d)", STRERROR(err), err);
  std::lock_guard lock(mtx_);
  hasWatcher_ = isWatching_ = false;
  threadEnded_.notify_all();
}

// Answers how many queued items could start now. The true number may be a little higher.
int WorkerPool::StartableLocked(const Berths& berths) const {
  if (berths.isNaming) return 0;
  int queued = 0, starving = 0, running = 0;
  for (const Lane& lane : berths.lanes) {
    queued += lane.numQueued;
    starving += lane.starves();
    running += lane.numRunning;
  }
  const int startable = std::max(std::min(queued, width_ - running), starving);
  if (berths.server == NoServer) return startable;
  const int allowed = options_.maxThreads - numSlowRunning_[berths.group()];
  return std::min(startable, std::max(allowed, running == 0 ? 1 : 0));
}

int WorkerPool::StartableLocked() {
  int startable = StartableLocked(common_);
  for (Berths* slow = slow_.Front(); slow; slow = slow_.Next(slow))
    startable += StartableLocked(*slow);
  return startable;
}

// Wakes or starts a worker if a queued item could start now. A pool with batches wakes only one
// worker at a time, for to wake one costs more than to run a small item. The woken worker wakes the
// next one if it leaves items behind.
void WorkerPool::FindWorkerLocked(Waker* waker) {
  if (width_ == 0) return;
  const int startable = StartableLocked();
  const int wanted = options_.batch > 1 ? std::min(startable, 1) : startable;
  if (numCalled_ < wanted && !waker->bell_ && !sleepers_.empty()) {
    waker->bell_ = sleepers_.PopFront()->bell;
    numCalled_++;
  }
  if (startable > NumFreeLocked() && !waker->startsWorker_) {
    numThreads_++;
    waker->startsWorker_ = this;
  }
  if (!isWatching_ && common_.numQueued() > startable) WatchLocked(waker);
}

void WorkerPool::WatchLocked(Waker* waker) {
  isWatching_ = true;
  if (std::exchange(hasWatcher_, true)) {
    watchBell_.notify_one();
  } else {
    waker->startsWatcher_ = this;
  }
}

void WorkerPool::InsertLocked(Berths* berths, int laneNumber, WorkItem* item) {
  Lane& lane = berths->lanes[laneNumber];
  lane.numQueued++;
  // At a slow server there may be parts without end, and all else would wait for them.
  if (berths != &common_) item->isPart = false;
  lane.queue.Insert(item, berths == &common_ ? options_.batch : 1);
}

bool WorkerPool::Enq(WorkItem* item, int lane, Waker* waker) {
  if (options_.numQueued) ++options_.numQueued();
  std::lock_guard lock(mtx_);
  InsertLocked(&common_, lane, item);
  FindWorkerLocked(waker);
  bool isFull = IsFullLocked(&common_, lane);
  for (Berths* slow = slow_.Front(); slow && !isFull; slow = slow_.Next(slow)) {
    isFull = IsFullLocked(slow, lane);
  }
  return isFull;
}

bool WorkerPool::EnqIfRoom(WorkItem* item, int lane, Waker* waker) {
  const Lock lock = LockSoon(&mtx_);
  if (common_.lanes[lane].numQueued >= options_.limit) return false;
  if (options_.numQueued) ++options_.numQueued();
  InsertLocked(&common_, lane, item);
  FindWorkerLocked(waker);
  return true;
}

bool WorkerPool::IsFull(int lane, ServerName server) {
  std::lock_guard lock(mtx_);
  return IsFullLocked(&common_, lane) || IsFullLocked(FindLocked(server), lane);
}

void WorkerPool::Wait(int lane, ServerName server) {
  if (!IsFull(lane, server)) return;
  const BlockingScope blocking;
  Lock lock(mtx_);
  const auto wait = [&](auto find) {
    const Berths* const full = find();
    if (!IsFullLocked(full, lane)) return;
    // Callbacks queue new items without a wait. If they do that without end, there is never room.
    room_.wait(lock, [&, end = full->lanes[lane].End()] {
      const Berths* const berths = find();
      return !IsFullLocked(berths, lane) || berths->lanes[lane].numStarted >= end;
    });
  };
  wait([this] { return &common_; });
  wait([&] { return FindLocked(server); });
}

bool WorkerPool::HasQueued() {
  std::lock_guard lock(mtx_);
  const Berths* const own =
      thisWorker_ && thisWorker_->pool == this ? thisWorker_->berths : nullptr;
  return (own ? own : &common_)->numQueued() > 0;
}

bool WorkerPool::HasQueued(ServerName server) {
  std::lock_guard lock(mtx_);
  const Berths* const slow = FindLocked(server);
  return (slow ? slow : &common_)->numQueued() > 0;
}

void WorkerPool::GoOn(ServerName server) {
  if (thisWorker_ && thisWorker_->pool->options_.renamesItems) thisWorker_->Begin(server);
}

// Finds the berths of a slow server. Answers null if the server isn't slow.
WorkerPool::Berths* WorkerPool::FindLocked(ServerName server) {
  Berths* slow = slow_.Front();
  while (slow && slow->server != server) slow = slow_.Next(slow);
  return slow;
}

// Finds the berths for the overdue items of this server.
WorkerPool::Berths* WorkerPool::FindOrAddLocked(ServerName server) {
  if (server == NoServer) return &unnamed_;
  if (Berths* const known = FindLocked(server)) return known;
  Berths* const added = new (std::nothrow) Berths;
  if (!added) return &unnamed_;
  added->server = server;
  added->namedAt = Now();
  slow_.PushBack(added);
  ++numSlow_;
  return added;
}

void WorkerPool::CountLocked(const Worker& worker, int change) {
  worker.berths->lanes[worker.lane].numRunning += change;
  numRunning_ += change;
  if (worker.berths->server != NoServer) numSlowRunning_[worker.berths->group()] += change;
}

void WorkerPool::MoveLocked(Worker* worker, Berths* to) {
  if (!worker->isBlocked) CountLocked(*worker, -1);
  worker->berths = to;
  if (!worker->isBlocked) CountLocked(*worker, 1);
}

// Takes items for a worker if any may start now. If several lanes have equally few running items,
// they take turns.
bool WorkerPool::TakeFromLocked(Berths* berths, Worker* self) {
  if (StartableLocked(*berths) <= 0) return false;
  const bool hasRoom = berths->numRunning() < width_;
  Lane* next = nullptr;
  for (int i = 1; i <= MaxLanes; i++) {
    Lane& lane = berths->lanes[(berths->lastLane + i) % MaxLanes];
    if (hasRoom ? lane.queue.empty() : !lane.starves()) continue;
    if (!next || lane.numRunning < next->numRunning) next = &lane;
  }
  self->startedAt.store(0, std::memory_order_relaxed);
  const int taken = next->queue.Take(&self->batch);
  const bool wasFull = IsFullLocked(berths, next - berths->lanes);
  const uint64_t before = std::exchange(next->numStarted, next->numStarted + taken);
  next->numQueued -= taken;
  // While the queue stays full, to wake those that wait once in a thousand items is enough.
  if (wasFull && (next->numQueued <= options_.limit || next->numStarted / 1000 != before / 1000)) {
    room_.notify_all();
  }
  if (options_.numQueued) options_.numQueued() -= taken;

  self->berths = berths;
  self->lane = berths->lastLane = next - berths->lanes;
  self->hasBatch = taken > 1;
  CountLocked(*self, 1);
  return true;
}

// Waits for items and takes them. Answers false if there are too many threads, and this one has to
// end. A few more than the width stay, for a lane may need a thread while the other lanes hold all
// berths.
bool WorkerPool::TakeLocked(Lock& lock, Worker* self) {
  for (;;) {
    if (TakeFromLocked(&common_, self)) return true;
    for (Berths* slow = slow_.Front(); slow; slow = slow_.Next(slow)) {
      if (!TakeFromLocked(slow, self)) continue;
      slow_.PushBack(slow);  // another slow server is next, for they share their threads
      return true;
    }
    const int kept = std::max(width_ - common_.numRunning(), MaxLanes);
    if (closing_ || NumFreeLocked() > kept) return false;
    sleepers_.PushFront(self);
    self->bell->wait(lock);
    ListLink<Bell>* const place = self;
    if (place->linked()) {
      place->Unlink();  // it has woken up by itself
    } else {
      numCalled_--;
    }
  }
}

// Answers whether the worker may run the item in its berth. If the item belongs to other berths, it
// is queued there.
bool WorkerPool::StaysHere(Worker* self, WorkItem* item, ServerName server) {
  if (numSlow_.load(std::memory_order_relaxed) == 0) return true;
  Waker waker;
  std::lock_guard lock(mtx_);
  Berths* const slow = FindLocked(server);
  Berths* const home = slow ? slow : &common_;
  if (self->berths == home) return true;
  InsertLocked(home, self->lane, item);
  if (options_.numQueued) ++options_.numQueued();
  // If the batch is empty, this worker itself looks for the next item at once.
  if (!self->batch.empty()) FindWorkerLocked(&waker);
  return false;
}

void WorkerPool::Work(const Bell& bell) {
  Worker self(this, bell);
  thisWorker_ = &self;
  JNIEnv* env = nullptr;
  Lock lock(mtx_);
  workers_.PushBack(&self);
  while (TakeLocked(lock, &self)) {
    Waker waker;  // another lane may have needed this thread, or more items could start
    FindWorkerLocked(&waker);
    if (!isWatching_ && self.hasBatch) WatchLocked(&waker);
    lock.unlock();
    waker.Ring();
    while (WorkItem* const item = Pop(&self.batch)) {
      const ServerName server = ServerOf(item);
      if (!StaysHere(&self, item, server)) continue;
      self.Begin(server);
      RunItem(item, &env);
    }
    lock.lock();
    EndLocked(&self);
  }
  static_cast<ListLink<WorkerPool>&>(self).Unlink();
  thisWorker_ = nullptr;
  numThreads_--;
  if (closing_) watchBell_.notify_one();
  threadEnded_.notify_all();
}

void WorkerPool::EndLocked(Worker* self) {
  CountLocked(*self, -1);
  self->hasBatch = false;
  Berths* const berths = std::exchange(self->berths, nullptr);
  const uint64_t startedAt = self->startedAt.exchange(0, std::memory_order_relaxed);
  if (berths->server == NoServer) return;

  const uint64_t now = berths->lastUseAt = Now();
  const bool isIdle = berths->numQueued() == 0;
  // Without one of these, nothing would change. HasOverdueLocked() looks through all workers.
  if (!berths->hasOverdue && !isIdle) return;
  // An item that has gone elsewhere says nothing about this server.
  const bool isQuick = startedAt ? now - startedAt < SlowMillis : !berths->hasOverdue;
  if (!isQuick || HasOverdueLocked(*berths, now)) return;
  SetOverdueLocked(berths, false);
  if (isIdle) ForgetLocked(berths);
}

bool WorkerPool::HasOverdueLocked(const Berths& slow, uint64_t now) {
  for (Worker* worker = workers_.Front(); worker; worker = workers_.Next(worker)) {
    const uint64_t since = worker->startedAt.load(std::memory_order_relaxed);
    if (worker->berths == &slow && !worker->isBlocked && since && now - since >= SlowMillis) {
      return true;
    }
  }
  return false;
}

void WorkerPool::SetOverdueLocked(Berths* slow, bool hasOverdue) {
  const int running = slow->numRunning();
  numSlowRunning_[slow->group()] -= running;
  slow->hasOverdue = hasOverdue;
  numSlowRunning_[slow->group()] += running;
}

void WorkerPool::ForgetLocked(Berths* slow) {
  for (Worker* worker = workers_.Front(); worker; worker = workers_.Next(worker)) {
    if (worker->berths == slow) MoveLocked(worker, &common_);
  }
  slow->Unlink();
  delete slow;
  --numSlow_;
}

Batch& WorkerPool::BatchOfThisThread() {
  return thisWorker_->batch;
}

bool WorkerPool::HasNext() {
  return !thisWorker_->batch.empty();
}

void WorkerPool::EnqPart(WorkItem* part) {
  WorkerPool* const pool = thisWorker_->pool;
  const ServerName server = ServerOf(part);
  Waker waker;
  std::lock_guard lock(pool->mtx_);
  const Berths* const home = pool->InsertPartLocked(part, thisWorker_->lane, server);
  // Only a berth that this worker gives back itself is certainly free for the part.
  if (HasNext() || thisWorker_->berths != home) pool->FindWorkerLocked(&waker);
}

void WorkerPool::EnqPart(WorkItem* part, int lane, Waker* waker) {
  const ServerName server = ServerOf(part);
  std::lock_guard lock(mtx_);
  InsertPartLocked(part, lane, server);
  FindWorkerLocked(waker);
}

WorkerPool::Berths* WorkerPool::InsertPartLocked(WorkItem* part, int lane, ServerName server) {
  Berths* const slow = FindLocked(server);
  Berths* const home = slow ? slow : &common_;
  part->isPart = true;
  InsertLocked(home, lane, part);
  if (options_.numQueued) ++options_.numQueued();
  return home;
}

void WorkerPool::Watch() {
  Lock lock(mtx_);
  for (;;) {
    while (!IsWatchNeededLocked()) {
      if (closing_) {
        hasWatcher_ = false;
        threadEnded_.notify_all();
        return;
      }
      isWatching_ = false;
      watchBell_.wait(lock, [this] { return isWatching_ || closing_; });
    }
    const uint64_t next = FindOverdueLocked(Now());
    NameAnewLocked(lock);
    Waker waker;  // wakes one worker, which then wakes the next
    FindWorkerLocked(&waker);
    lock.unlock();
    waker.Ring();
    lock.lock();
    Clock::Get().IdleUntil(lock, watchBell_, next,
                           [this] { return closing_ && !IsWatchNeededLocked(); });
  }
}

// Whether something waits for a thread, or a slow server has to be forgotten in time.
bool WorkerPool::IsWatchNeededLocked() {
  if (common_.numQueued() > 0) return true;
  for (Berths* slow = slow_.Front(); slow; slow = slow_.Next(slow)) {
    if (!closing_ || slow->numQueued() > 0) return true;
  }
  for (Worker* worker = workers_.Front(); worker; worker = workers_.Next(worker)) {
    if (worker->hasBatch) return true;  // FindOverdueLocked() may just have missed its `batch`
  }
  return false;
}

// Moves overdue items to the berths of their servers, and puts the rest of their workers' batches
// back into the queue. Answers when the next item may be overdue.
uint64_t WorkerPool::FindOverdueLocked(uint64_t now) {
  uint64_t next = now + SlowMillis;
  for (Worker* worker = workers_.Front(); worker; worker = workers_.Next(worker)) {
    const uint64_t since = worker->startedAt.load(std::memory_order_acquire);
    if (since == 0 || worker->isBlocked) continue;
    const ServerName server = worker->server.load(std::memory_order_relaxed);
    if (const uint64_t due = since + MostMillis(server); now < due) {
      next = std::min(next, due);
      continue;
    }
    Lane& lane = common_.lanes[worker->lane];
    const int rest = lane.queue.PutBack(&worker->batch);
    lane.numQueued += rest;
    if (options_.numQueued) options_.numQueued() += rest;
    Berths* const home = FindOrAddLocked(server);
    home->lastUseAt = now;
    if (home != &unnamed_) SetOverdueLocked(home, true);
    if (worker->berths != home) MoveLocked(worker, home);
  }
  for (Berths *slow = slow_.Front(), *other; slow; slow = other) {
    other = slow_.Next(slow);
    if (!slow->numQueued() && !slow->numRunning() && now - slow->lastUseAt >= ForgetMillis) {
      ForgetLocked(slow);
    }
  }
  return next;
}

// Every few seconds, asks the items in slow servers' queues for their servers again, and queues
// them where they belong now.
void WorkerPool::NameAnewLocked(Lock& lock) {
  const auto nextDue = [this] {
    const uint64_t now = Now();
    Berths* slow = slow_.Front();
    while (slow && (slow->numQueued() == 0 || now - slow->namedAt < NameAnewMillis)) {
      slow = slow_.Next(slow);
    }
    return slow;
  };
  while (Berths* const slow = nextDue()) {
    slow->isNaming = true;
    for (int lane = 0; lane < MaxLanes; lane++) {
      if (slow->lanes[lane].numQueued > 0) NameLaneAnewLocked(lock, slow, lane);
    }
    slow->isNaming = false;
    slow->namedAt = Now();
    room_.notify_all();
  }
}

// Releases the lock while it asks the items. Meanwhile `numQueued` still includes them, so that
// their berths aren't forgotten.
void WorkerPool::NameLaneAnewLocked(Lock& lock, Berths* slow, int laneNumber) {
  Lane& lane = slow->lanes[laneNumber];
  BatchQueue away = std::exchange(lane.queue, {}), stay, leave;
  Batch next;
  lock.unlock();
  while (away.Take(&next) > 0) {
    WorkItem* const item = Pop(&next);
    item->namedAnew_ = ServerOf(item);
    (item->namedAnew_ == slow->server ? stay : leave).Insert(item, 1);
  }
  lock.lock();
  // What has arrived meanwhile goes behind the items that stay.
  BatchQueue late = std::exchange(lane.queue, stay);
  while (late.Take(&next) > 0) lane.queue.Insert(Pop(&next), 1);
  while (leave.Take(&next) > 0) {
    WorkItem* const item = Pop(&next);
    lane.numQueued--;
    Berths* const home = FindLocked(item->namedAnew_);
    InsertLocked(home ? home : &common_, laneNumber, item);
  }
}

}  // namespace vorl::fs
