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

// A producer's thread for what is to happen later: it makes passes over the records that wait,
// and queues flushes again that have met a busy server. It sleeps while there is neither.
//
// Part of its producer; any thread may call.
class TimeBasedFlusher {
 public:
  // `pass` never waits, and tells whether there is still something to look after.
  TimeBasedFlusher(int64_t bufferMaxMillis, std::function<bool()> pass);
  ~TimeBasedFlusher() { Stop(); }

  // Unless it runs. False if the system has no thread left.
  bool Start() { return started_.load(std::memory_order_relaxed) || StartThread(); }
  // For good, when no flush is left.
  void Stop();

  // There is something for the passes.
  void Activate();
  // The writer pool gets it after that time.
  void Postpone(WriteBuffer* flush, uint64_t millis);

 private:
  bool StartThread();
  void Run();
  void WakeLocked();

  const uint64_t interval_;  // of passes, in ms
  const std::function<bool()> pass_;
  std::atomic<bool> started_{false};  // set under the mutex

  // Guards all below. Only the writer pool's lock is taken under it.
  std::mutex timeBasedFlusherMtx_;
  std::condition_variable timeBasedFlusherCV_;
  bool activated_ = false;
  bool woken_ = false;
  bool stopping_ = false;
  std::multimap<uint64_t, WriteBuffer*> postponed_;  // by their time
  BackgroundThread thread_;
};

}  // namespace vorl::fs
