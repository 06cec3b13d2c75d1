#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/common/background_thread.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWritequeue;

// Items run Java code.
constexpr size_t RestrictedStack = 1 << 20;
constexpr size_t FullStack = 8 << 20;

// Of a worker, while it is outside any BlockingScope.
thread_local WriteQueue* poolOfThisThread = nullptr;
thread_local int laneOfThisThread = 0;  // of its item

}  // namespace

WriteQueue& g_WriteQueue = *new WriteQueue;
int NumWBufToWaitBehind = 160;

int BuffersToWaitBehind(int poolPages) {
  const int buffers = poolPages / 18;
  return buffers == 0 || buffers > 500 ? 500 : buffers;
}

int AsyncReqBuffer::FlushWrite(JNIEnv** env) {
  if (!*env) *env = GetJniEnv();
  reqFn_(*env, reqArg_, 0);
  std::lock_guard lock(mtx_);
  done_ = true;
  cv_.notify_all();
  return 0;
}

void AsyncReqBuffer::Free(JNIEnv*) {
  std::unique_lock lock(mtx_);
  if (--numRefs_ > 0) return;
  lock.unlock();
  delete this;
}

void AsyncReqBuffer::WaitOnCompletion() {
  std::unique_lock lock(mtx_);
  if (done_) return;
  const WriteQueue::BlockingScope blocking;
  cv_.wait(lock, [this] { return done_; });
}

WriteQueue::BlockingScope::BlockingScope() : pool_(std::exchange(poolOfThisThread, nullptr)) {
  if (!pool_) return;
  std::unique_lock lock(pool_->qMtx_);
  pool_->lanes_[laneOfThisThread].numRunning_--;
  pool_->numBlocked_++;
  pool_->FindWorkerAndUnlock(lock);
}

WriteQueue::BlockingScope::~BlockingScope() {
  if (!pool_) return;
  poolOfThisThread = pool_;
  std::lock_guard lock(pool_->qMtx_);
  pool_->numBlocked_--;
  pool_->lanes_[laneOfThisThread].numRunning_++;
}

WriteQueue::~WriteQueue() {
  std::unique_lock lock(qMtx_);
  closing_ = true;
  for (const Bell& bell : sleepers_) bell->notify_one();
  threadEnded_.wait(lock, [this] { return numThreads_ == 0; });
}

void WriteQueue::Init(int numThreads, bool restrictStackSize) {
  const int width = std::clamp(numThreads, 1, MaxThreads);
  GTRACE(Client, DEBUG, "Initializing %d number of writer/flusher threads", width);
  NumWBufToWaitBehind = BuffersToWaitBehind(shmem.TotalPages());
  {
    std::lock_guard lock(qMtx_);
    stackBytes_ = restrictStackSize ? RestrictedStack : FullStack;
    width_ = numThreads_ = width;
  }
  for (int i = 0; i < width; i++) StartThread();
}

// It is counted already. If it fails, the next item to come tries again.
void WriteQueue::StartThread() {
  const int err = StartDetachedThread([this] { Work(); }, stackBytes_);
  if (!err) return;
  GTRACE(Client, ERROR, "Could not start a writer thread, error %s(%d)", STRERROR(err), err);
  std::lock_guard lock(qMtx_);
  numThreads_--;
}

int WriteQueue::NumRunningLocked() const {
  int running = 0;
  for (const Items& lane : lanes_) running += lane.numRunning_;
  return running;
}

// At least so many items could start now.
int WriteQueue::StartableLocked() const {
  int queued = 0, starving = 0, running = 0;
  for (const Items& lane : lanes_) {
    queued += lane.numQueued_;
    starving += lane.starves();
    running += lane.numRunning_;
  }
  return std::max(std::min(queued, width_ - running), starving);
}

// A blocked worker is replaced only when an item is there that needs it.
void WriteQueue::FindWorkerAndUnlock(std::unique_lock<std::mutex>& lock) {
  const int startable = width_ > 0 ? StartableLocked() : 0;
  Bell bell;
  if (startable > 0 && !sleepers_.empty()) {
    bell = std::move(sleepers_.back());
    sleepers_.pop_back();
  }
  const bool start = startable > numThreads_ - numBlocked_ - NumRunningLocked();
  if (start) numThreads_++;
  lock.unlock();
  if (bell) bell->notify_one();
  if (start) StartThread();
}

bool WriteQueue::Enq(WriteBuffer* wbuf, Lane lane) {
  wbuf->nextbuf_ = nullptr;
  ++clientStats().client.writequeuesize;
  std::unique_lock lock(qMtx_);
  wbuf->arrival_ = ++arrivals_;
  Items& items = lanes_[lane];
  (items.qHead_ ? items.qTail_->nextbuf_ : items.qHead_) = wbuf;
  items.qTail_ = wbuf;
  const bool full = ++items.numQueued_ > SoftLimit;
  FindWorkerAndUnlock(lock);
  return full;
}

bool WriteQueue::IsFull(Lane lane) {
  std::lock_guard lock(qMtx_);
  return lanes_[lane].numQueued_ > SoftLimit;
}

bool WriteQueue::HasQueued() {
  std::lock_guard lock(qMtx_);
  return std::any_of(std::begin(lanes_), std::end(lanes_),
                     [](const Items& items) { return items.qHead_ != nullptr; });
}

void WriteQueue::Wait(Lane lane) {
  if (!IsFull(lane)) return;
  const BlockingScope blocking;
  std::unique_lock lock(qMtx_);
  qfullCond_.wait(lock, [&] { return lanes_[lane].numQueued_ <= SoftLimit; });
}

AsyncReqBuffer* WriteQueue::ScheduleAsyncRequest(AsyncReqBuffer::Function fn, void* arg,
                                                 Lane lane) {
  auto* request = new AsyncReqBuffer(fn, arg);
  Enq(request, lane);
  return request;
}

// That of the oldest item that may start, or -1.
int WriteQueue::NextLaneLocked() const {
  const bool hasRoom = NumRunningLocked() < width_;
  int next = -1;
  for (int lane = 0; lane < NumLanes; ++lane) {
    const Items& items = lanes_[lane];
    if (hasRoom ? !items.qHead_ : !items.starves()) continue;
    if (next < 0 || items.qHead_->arrival_ < lanes_[next].qHead_->arrival_) next = lane;
  }
  return next;
}

// Null for a thread that is one too many. While the pool is full, those of the other lanes stay.
WriteBuffer* WriteQueue::TakeLocked(std::unique_lock<std::mutex>& lock, const Bell& bell) {
  while ((laneOfThisThread = NextLaneLocked()) < 0) {
    const int kept = NumRunningLocked() < width_ ? width_ : width_ + NumLanes - 1;
    if (closing_ || numThreads_ - numBlocked_ > kept) return nullptr;
    sleepers_.push_back(bell);
    bell->wait(lock);
    std::erase(sleepers_, bell);  // it may have woken uncalled
  }
  Items& items = lanes_[laneOfThisThread];
  WriteBuffer* item = std::exchange(items.qHead_, items.qHead_->nextbuf_);
  if (--items.numQueued_ == SoftLimit) qfullCond_.notify_all();
  return item;
}

void WriteQueue::Work() {
  poolOfThisThread = this;
  JNIEnv* env = nullptr;
  const Bell bell = std::make_shared<std::condition_variable>();
  std::unique_lock lock(qMtx_);
  while (WriteBuffer* item = TakeLocked(lock, bell)) {
    lanes_[laneOfThisThread].numRunning_++;
    if (NumRunningLocked() >= width_) {
      FindWorkerAndUnlock(lock);  // another lane may have counted on this thread
    } else {
      lock.unlock();
    }
    --clientStats().client.writequeuesize;
    if (const int err = item->FlushWrite(&env)) GTRACE(Client, ERROR, "WriteBuf null/err. %d", err);
    item->Free(env);
    lock.lock();
    lanes_[laneOfThisThread].numRunning_--;
  }
  poolOfThisThread = nullptr;
  numThreads_--;
  threadEnded_.notify_all();
}

}  // namespace vorl::fs
