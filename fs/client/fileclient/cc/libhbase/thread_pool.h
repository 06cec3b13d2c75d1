#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

namespace vorl::fs {

class StatsCounter;

// What a pool runs, once for each time that it was queued. The pool never frees it.
class ClientAsyncHandle {
 public:
  virtual void doWork() = 0;
  // What a worker calls. It may do the work of the first of `following` too, which are
  // next in that worker's batch, and answers of how many.
  virtual size_t doWorkWith(std::span<ClientAsyncHandle* const> /*following*/) {
    doWork();
    return 0;
  }

 protected:
  ~ClientAsyncHandle() = default;
};

// Of the normal pool's queue; 0 is no bound.
uint32_t getMaxThreadPoolQueueSize();

// The workers behind the C functions for tables. The normal pool runs operations. The other
// completes puts, and so goes on while all normal workers wait for a flush.
//
// Both last until the process ends. Any thread may enqueue, and none ever waits for room:
// it might be the one that has to make it.
class VorlThreadPool {
 public:
  // Starts them unless that is done. A failure stays.
  static int Init();
  // Wakes a worker when it goes out of scope: an enqueuer who holds a lock that workers
  // want too declares it first.
  struct Waker {
    ~Waker() {
      if (bell) bell->notify_one();
    }
    std::condition_variable* bell = nullptr;
  };
  // Without `failIfQueueFull` the queue may grow beyond its bound.
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker);
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
    Waker waker;
    return EnqueueHandle(handle, failIfQueueFull, &waker);
  }
  static void EnqueueHighPriHandle(ClientAsyncHandle* handle);

 private:
  explicit VorlThreadPool(bool highPriority) : isHighPriPool(highPriority) {}

  int init(uint32_t numThreads, uint32_t qSize);
  bool enqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull, Waker* waker);
  // The bell is the worker's own.
  void getHandles(std::vector<ClientAsyncHandle*>* batch, size_t maxHandles,
                  std::condition_variable* bell);
  void ChooseOneToWakeLocked(Waker* waker);
  [[noreturn]] void poolWorker();
  StatsCounter& queued() const;

  static inline std::mutex poolInitMutex;  // guards the making of these two
  static inline VorlThreadPool* instance = nullptr;
  static inline VorlThreadPool* highPriInstance = nullptr;

  const bool isHighPriPool;
  uint32_t maxQueueSize = 0;  // these two are set once
  int initErr = 0;

  std::mutex poolMtx;  // guards all below; no other lock is taken under it
  std::deque<ClientAsyncHandle*> asyncHandles;
  // Of the workers that wait. The last is woken first: its stack is still in some cache.
  std::vector<std::condition_variable*> sleepers_;
  bool waking_ = false;  // a worker was woken, and hasn't looked yet
};

}  // namespace vorl::fs
