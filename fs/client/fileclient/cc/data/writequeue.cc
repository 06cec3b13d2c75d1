#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWritequeue;

// Stack sizes. Items may run Java code, which needs at least the smaller one.
constexpr size_t RestrictedStack = 1 << 20;
constexpr size_t FullStack = 8 << 20;
// How many callbacks with one name may wait for each other, at least.
constexpr int LeastCallbacks = 32;

}  // namespace

WriteQueue& g_WriteQueue = *new WriteQueue;
WriteQueue& g_ScanQueue = *new WriteQueue;
WorkerPool& g_CallbackPool = *new WorkerPool(
    {.maxThreads = WriteQueue::MaxThreads, .replacesBlocked = false, .renamesItems = false});
int NumWBufToWaitBehind = 160;

int BuffersToWaitBehind(int poolPages) {
  const int buffers = poolPages / 18;
  return buffers == 0 || buffers > 500 ? 500 : buffers;
}

void WriteBuffer::Run(JNIEnv** env) {
  if (const int err = CodeOf([&] { return FlushWrite(env); })) {
    GTRACE(Client, ERROR, "WriteBuf null/err. %d", err);
  }
  Free(*env);
}

ServerName ServerOfCid::operator()() const {
  return client ? client->cidCache_.ServerOf(cid, true, cinum) : NoServer;
}

int AsyncReqBuffer::FlushWrite(JNIEnv** env) {
  const int err = CodeOf([&] { return reqFn_(*env, reqArg_, 0), 0; });
  std::lock_guard lock(mtx_);
  done_ = true;
  cv_.notify_all();
  return err;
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

WriteQueue::WriteQueue()
    : WorkerPool({.limit = SoftLimit, .maxThreads = MaxThreads, .numQueued = []() -> StatsCounter& {
                    return clientStats().client.writequeuesize;
                  }}) {}

void WriteQueue::Init(int numThreads, bool restrictStackSize) {
  const int width = std::clamp(numThreads, 1, MaxThreads);
  GTRACE(Client, DEBUG, "Initializing %d number of writer/flusher threads", width);
  NumWBufToWaitBehind = BuffersToWaitBehind(shmem.TotalPages());
  const size_t stackBytes = restrictStackSize ? RestrictedStack : FullStack;
  g_CallbackPool.Start(std::max(width, LeastCallbacks), stackBytes, /*atFirst=*/1);
  g_ScanQueue.Start(width, stackBytes, /*atFirst=*/1);
  Start(width, stackBytes);
}

AsyncReqBuffer* WriteQueue::ScheduleAsyncRequest(AsyncReqBuffer::Function fn, void* arg, Lane lane,
                                                 const ServerOfCid& server) {
  auto* request = new AsyncReqBuffer(fn, arg, server);
  request->flow = FlowOfThisThread();
  Enq(request, lane);
  return request;
}

}  // namespace vorl::fs
