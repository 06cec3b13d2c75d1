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

constexpr auto ThisFile = TraceFile::Writequeue;

// Items run Java code.
constexpr size_t RestrictedStack = 1 << 20;
constexpr size_t FullStack = 8 << 20;

// Of a worker, while it is outside any BlockingScope.
thread_local WriteQueue* poolOfThisThread = nullptr;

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
  pool_->numRunning_--;
  pool_->numBlocked_++;
  pool_->FindWorkerAndUnlock(lock);
}

WriteQueue::BlockingScope::~BlockingScope() {
  if (!pool_) return;
  poolOfThisThread = pool_;
  std::lock_guard lock(pool_->qMtx_);
  pool_->numBlocked_--;
  pool_->numRunning_++;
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

// A blocked worker is replaced only when an item is there that needs it.
void WriteQueue::FindWorkerAndUnlock(std::unique_lock<std::mutex>& lock) {
  Bell bell;
  if (numQueued_ > 0 && !sleepers_.empty()) {
    bell = std::move(sleepers_.back());
    sleepers_.pop_back();
  }
  const bool start = numQueued_ > threadAvail_ && numThreads_ - numBlocked_ < width_;
  if (start) numThreads_++;
  lock.unlock();
  if (bell) bell->notify_one();
  if (start) StartThread();
}

bool WriteQueue::Enq(WriteBuffer* wbuf) {
  wbuf->nextbuf_ = nullptr;
  ++clientStats().client.writequeuesize;
  std::unique_lock lock(qMtx_);
  (qHead_ ? qTail_->nextbuf_ : qHead_) = wbuf;
  qTail_ = wbuf;
  const bool full = ++numQueued_ > SoftLimit;
  FindWorkerAndUnlock(lock);
  return full;
}

bool WriteQueue::IsFull() {
  std::lock_guard lock(qMtx_);
  return numQueued_ > SoftLimit;
}

void WriteQueue::Wait() {
  if (!IsFull()) return;
  const BlockingScope blocking;
  std::unique_lock lock(qMtx_);
  qfullCond_.wait(lock, [this] { return numQueued_ <= SoftLimit; });
}

AsyncReqBuffer* WriteQueue::ScheduleAsyncRequest(AsyncReqBuffer::Function fn, void* arg) {
  auto* request = new AsyncReqBuffer(fn, arg);
  Enq(request);
  return request;
}

// Null for a thread that is one too many.
WriteBuffer* WriteQueue::TakeLocked(std::unique_lock<std::mutex>& lock, const Bell& bell) {
  while (!qHead_ || numRunning_ >= width_) {
    if (closing_ || numThreads_ - numBlocked_ > width_) return nullptr;
    threadAvail_++;
    sleepers_.push_back(bell);
    bell->wait(lock);
    std::erase(sleepers_, bell);  // it may have woken uncalled
    threadAvail_--;
  }
  WriteBuffer* item = std::exchange(qHead_, qHead_->nextbuf_);
  if (--numQueued_ == SoftLimit) qfullCond_.notify_all();
  return item;
}

void WriteQueue::Work() {
  poolOfThisThread = this;
  JNIEnv* env = nullptr;
  const Bell bell = std::make_shared<std::condition_variable>();
  std::unique_lock lock(qMtx_);
  while (WriteBuffer* item = TakeLocked(lock, bell)) {
    numRunning_++;
    lock.unlock();
    --clientStats().client.writequeuesize;
    if (const int err = item->FlushWrite(&env)) GTRACE(Client, ERROR, "WriteBuf null/err. %d", err);
    item->Free(env);
    lock.lock();
    numRunning_--;
  }
  poolOfThisThread = nullptr;
  numThreads_--;
  threadEnded_.notify_all();
}

}  // namespace vorl::fs
