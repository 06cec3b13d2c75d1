#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

#include "fs/common/host/background_thread.h"

namespace vorl::fs {

class WriteBuffer;

// A producer's thread for what is to happen later. It makes passes over the records that wait, and
// gives flushes that have met a busy server to the writer pool again. It sleeps while there is
// neither.
//
// Part of its producer; any thread may call.
class TimeBasedFlusher {
 public:
  // `pass` must never wait. It answers whether records are left, for which another pass is needed.
  TimeBasedFlusher(int64_t bufferMaxMillis, std::function<bool()> pass);
  ~TimeBasedFlusher() { Stop(); }

  // Starts the thread, unless it is running. False if the system has no threads left.
  bool Start() { return started_.load(std::memory_order_relaxed) || StartThread(); }
  // Ends the thread for good. Call this when no flush is left.
  void Stop();

  // Tells the thread that records are waiting, so that it makes passes.
  void Activate();
  // Gives `flush` to the writer pool after `millis`.
  void Postpone(WriteBuffer* flush, uint64_t millis);

 private:
  bool StartThread();
  void Run();
  void WakeLocked();

  const uint64_t interval_;  // between two passes, in ms
  const std::function<bool()> pass_;
  std::atomic<bool> started_{false};  // set under the mutex

  // Guards all below. Only the writer pool's lock is taken under it.
  std::mutex timeBasedFlusherMtx_;
  std::condition_variable timeBasedFlusherCV_;
  bool activated_ = false;
  bool woken_ = false;
  bool stopping_ = false;
  std::multimap<uint64_t, WriteBuffer*> postponed_;  // by the time at which they are due
  BackgroundThread thread_;
};

}  // namespace vorl::fs
