#include "fs/client/fileclient/cc/libhbase/thread_pool.h"

#include <climits>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/libhbase/open_puts.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseThreadPool;

int PositiveOr(int wanted, int otherwise) {
  return wanted > 0 ? wanted : otherwise;
}

StatsCounter& NumQueued() {
  return clientStats().client.thrpoolsize;
}

StatsCounter& NumHighPriQueued() {
  return clientStats().client.highprithrpoolsize;
}

}  // namespace

uint32_t getMaxThreadPoolQueueSize() {
  return maxThreadPoolQueueSize;
}

bool OnceAMinute::IsDue() {
  const uint64_t now = Clock::Get().SteadyMillis();
  uint64_t next = nextMillis_;
  return now >= next && nextMillis_.compare_exchange_strong(next, now + 60'000);
}

int VorlThreadPool::Init() {
  return CodeOf(StartAll);
}

int VorlThreadPool::StartAll() {
  if (allHaveStarted) return 0;
  const ClusterClientInitParams defaults;
  std::lock_guard<std::mutex> hold(poolInitMutex);
  if (allHaveStarted) return 0;
  const uint32_t qSize = getMaxThreadPoolQueueSize();
  const int numThreads = PositiveOr(numThreadPoolThreads, defaults.numThreadPoolThreads);
  if (!instance) instance = new VorlThreadPool(false, qSize);
  if (!scanInstance) scanInstance = new VorlThreadPool(false, qSize);
  int err = instance->init(numThreads, qSize);
  if (!err) err = scanInstance->init(numThreads, qSize, /*atFirst=*/1);
  if (err) {
    GTRACE(Client, ERROR, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
    return err;
  }
  if (!highPriInstance) highPriInstance = new VorlThreadPool(true, OpenPuts::MostDue);
  if (!openPuts) openPuts = new OpenPuts(highPriInstance);
  err = highPriInstance->init(
      PositiveOr(numHighPriThreadPoolThreads, defaults.highPriThreadPoolThreads), 0);
  if (err) {
    GTRACE(Client, ERROR, "Error initializing the high Pri thread pool: %s(%d)", STRERROR(err),
           err);
    return err;
  }
  allHaveStarted = true;
  return 0;
}

VorlThreadPool::VorlThreadPool(bool highPriority, uint32_t qSize)
    : WorkerPool({.limit = qSize == 0 || qSize > INT_MAX ? INT_MAX : static_cast<int>(qSize),
                  .batch = PositiveOr(maxThreadPoolBatchSize, 1),
                  .replacesBlocked = false,
                  .numQueued = highPriority ? NumHighPriQueued : NumQueued}) {}

int VorlThreadPool::init(uint32_t numThreads, uint32_t qSize, int atFirst) {
  GTRACE(Client, DEBUG, "Initializing thread pool with %d threads, %d max queue size", numThreads,
         qSize);
  GTRACE(Client, DEBUG, "Thread Pool Batch Size: %d", maxThreadPoolBatchSize.load());
  return Start(numThreads, DefaultStack, atFirst);  // for the program's callbacks, which run there
}

bool VorlThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker) {
  WorkerPool& pool = handle->IsScan() ? Scans() : Normal();
  if (!failIfQueueFull) {
    pool.Enq(handle, 0, waker);
    return true;
  }
  if (pool.EnqIfRoom(handle, 0, waker)) return true;
  static constinit OnceAMinute line;
  if (line.IsDue()) {
    GTRACE(LibHdfsApi, ERROR,
           "Operations are refused with 105: %u wait for a thread already, and "
           "fs.vorl.pool.queue.max_size allows no more",
           getMaxThreadPoolQueueSize());
  }
  return false;
}

void VorlThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  highPriInstance->Enq(handle, 0);
}

}  // namespace vorl::fs
