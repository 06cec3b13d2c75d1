#include "fs/client/fileclient/cc/libhbase/thread_pool.h"

#include <algorithm>
#include <thread>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/common/background_thread.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseThreadPool;

int PositiveOr(int wanted, int otherwise) {
  return wanted > 0 ? wanted : otherwise;
}

}  // namespace

uint32_t getMaxThreadPoolQueueSize() {
  return maxThreadPoolQueueSize;
}

int VorlThreadPool::Init() {
  const ClusterClientInitParams defaults;
  std::lock_guard<std::mutex> hold(poolInitMutex);
  if (!instance) {
    instance = new VorlThreadPool(false);
    if (const int err =
            instance->init(PositiveOr(numThreadPoolThreads, defaults.numThreadPoolThreads),
                           getMaxThreadPoolQueueSize())) {
      GTRACE(Client, ERROR, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
      return err;
    }
  }
  if (!highPriInstance) {
    highPriInstance = new VorlThreadPool(true);
    if (const int err = highPriInstance->init(
            PositiveOr(numHighPriThreadPoolThreads, defaults.highPriThreadPoolThreads), 0)) {
      GTRACE(Client, ERROR, "Error initializing the high Pri thread pool: %s(%d)", STRERROR(err),
             err);
    }
  }
  return instance->initErr ? instance->initErr : highPriInstance->initErr;
}

bool VorlThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker) {
  return instance->enqueueHandle(handle, failIfQueueFull, waker);
}

void VorlThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  Waker waker;
  highPriInstance->enqueueHandle(handle, false, &waker);
}

int VorlThreadPool::init(uint32_t numThreads, uint32_t qSize) {
  GTRACE(Client, DEBUG, "Initializing thread pool with %d threads, %d max queue size", numThreads,
         qSize);
  GTRACE(Client, DEBUG, "Thread Pool Batch Size: %d", maxThreadPoolBatchSize.load());
  maxQueueSize = qSize;
  for (uint32_t started = 0; started < numThreads; ++started) {
    std::thread worker;
    if ((initErr = StartBackgroundThread([this] { poolWorker(); }, &worker))) {
      GTRACE(Client, ERROR, "Error creating new worker thread[%d]\n", started);
      break;
    }
    worker.detach();
  }
  return initErr;
}

StatsCounter& VorlThreadPool::queued() const {
  return isHighPriPool ? clientStats().client.highprithrpoolsize : clientStats().client.thrpoolsize;
}

bool VorlThreadPool::enqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker) {
  std::lock_guard<std::mutex> hold(poolMtx);
  if (failIfQueueFull && maxQueueSize != 0 && asyncHandles.size() >= maxQueueSize) return false;
  asyncHandles.push_back(handle);
  ++queued();
  ChooseOneToWakeLocked(waker);
  return true;
}

// A wake-up costs more than a put, so there is only one on its way at a time. Who is woken
// passes it on if he leaves something behind.
void VorlThreadPool::ChooseOneToWakeLocked(Waker* waker) {
  if (asyncHandles.empty() || sleepers_.empty() || waking_) return;
  waker->bell = sleepers_.back();
  sleepers_.pop_back();
  waking_ = true;
}

void VorlThreadPool::getHandles(std::vector<ClientAsyncHandle*>* batch, size_t maxHandles,
                                std::condition_variable* bell) {
  Waker waker;
  std::unique_lock<std::mutex> lock(poolMtx);
  while (asyncHandles.empty()) {
    sleepers_.push_back(bell);
    bell->wait(lock);
    std::erase(sleepers_, bell);  // it may have woken uncalled
    waking_ = false;
  }
  const auto end = asyncHandles.begin() + std::min(maxHandles, asyncHandles.size());
  batch->assign(asyncHandles.begin(), end);
  asyncHandles.erase(asyncHandles.begin(), end);
  queued() -= batch->size();
  ChooseOneToWakeLocked(&waker);
}

void VorlThreadPool::poolWorker() {
  const size_t batchSize = PositiveOr(maxThreadPoolBatchSize, 1);
  std::condition_variable bell;
  for (std::vector<ClientAsyncHandle*> batch;;) {
    getHandles(&batch, batchSize, &bell);
    for (size_t i = 0; i < batch.size(); ++i) {
      i += batch[i]->doWorkWith(std::span(batch).subspan(i + 1));
    }
  }
}

}  // namespace vorl::fs
