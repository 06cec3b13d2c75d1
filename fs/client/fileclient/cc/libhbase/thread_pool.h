#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/core/worker_pool.h"

namespace vorl::fs {

class OpenPuts;

// An item of the pools below. It runs once each time that it is queued, and no pool ever frees it.
class ClientAsyncHandle : public WorkItem {
 public:
  virtual void doWork() = 0;
  // Whether this is a scan. The server may need long for its next rows, and still answer all else
  // at once.
  virtual bool IsScan() const { return false; }
  ServerName Server() override { return NoServer; }

 protected:
  ~ClientAsyncHandle() = default;

 private:
  void Run(JNIEnv**) final { doWork(); }
};

// The bound of the normal pool's queue; 0 if it has none.
uint32_t getMaxThreadPoolQueueSize();

// Lets one log line a minute through, where a program that sends in a loop would cause thousands.
class OnceAMinute {
 public:
  bool IsDue();

 private:
  std::atomic<uint64_t> nextMillis_{0};
};

// The workers behind the C functions for tables. The normal pool runs operations, but for scans,
// which have a pool of their own. The high-priority pool only completes puts, so that this goes on
// while all normal workers are busy.
//
// All last until the process ends. Any thread may enqueue, and none ever waits for room in a
// queue: it might be the very thread that has to make room.
class VorlThreadPool final : public WorkerPool {
 public:
  // Starts the workers of all pools. If one can't be started, answers the error, and the next call
  // starts the workers that are missing.
  static int Init();
  // False if the queue is full and `failIfQueueFull` is set; without that, the queue may grow
  // beyond its bound. If you hold a lock that the workers want, too, declare `waker` before that
  // lock: it wakes a worker at the end of its scope.
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker);
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
    Waker waker;
    return EnqueueHandle(handle, failIfQueueFull, &waker);
  }
  static void EnqueueHighPriHandle(ClientAsyncHandle* handle);
  static OpenPuts& Puts() { return *openPuts; }
  // These two are for operations that ask whether a server is slow.
  static WorkerPool& Normal() { return *instance; }
  static WorkerPool& Scans() { return *scanInstance; }

 private:
  VorlThreadPool(bool highPriority, uint32_t qSize);

  static int StartAll();
  int init(uint32_t numThreads, uint32_t qSize, int atFirst = INT_MAX);

  static inline std::mutex poolInitMutex;  // held while the pools are made and started
  static inline VorlThreadPool* instance = nullptr;
  static inline VorlThreadPool* scanInstance = nullptr;
  static inline VorlThreadPool* highPriInstance = nullptr;
  static inline OpenPuts* openPuts = nullptr;  // whose callbacks highPriInstance runs
  static inline std::atomic<bool> allHaveStarted = false;
};

}  // namespace vorl::fs
