#include "fs/client/quibra/cc/producer/timebasedflusher.h"

#include <algorithm>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

// Decades, but not too long for a function that waits.
constexpr int64_t LongestInterval = int64_t{1} << 40;

}  // namespace

// A record is flushed by the second pass that finds it, so two intervals make up `bufferMaxMillis`.
TimeBasedFlusher::TimeBasedFlusher(int64_t bufferMaxMillis, std::function<bool()> pass)
    : interval_(std::clamp<int64_t>(bufferMaxMillis / 2, 1, LongestInterval)),
      pass_(std::move(pass)) {}

bool TimeBasedFlusher::StartThread() {
  std::lock_guard<std::mutex> hold(timeBasedFlusherMtx_);
  if (!started_ && !stopping_) started_ = StartBackgroundThread([this] { Run(); }, &thread_) == 0;
  return started_;
}

void TimeBasedFlusher::Stop() {
  std::unique_lock<std::mutex> lock(timeBasedFlusherMtx_);
  stopping_ = true;
  WakeLocked();
  lock.unlock();
  if (thread_.joinable()) thread_.join();
}

void TimeBasedFlusher::WakeLocked() {
  woken_ = true;
  timeBasedFlusherCV_.notify_one();
}

void TimeBasedFlusher::Activate() {
  std::lock_guard<std::mutex> hold(timeBasedFlusherMtx_);
  if (activated_) return;
  activated_ = true;
  WakeLocked();
}

void TimeBasedFlusher::Postpone(WriteBuffer* flush, uint64_t millis) {
  const auto postpone = [&] {
    std::lock_guard<std::mutex> hold(timeBasedFlusherMtx_);
    postponed_.emplace(Clock::Get().SteadyMillis() + millis, flush);
    return WakeLocked(), 0;
  };
  if (Start() && CodeOf(postpone) == 0) return;
  const WriteQueue::BlockingScope blocking;
  Clock::Get().SleepFor(millis);
  g_WriteQueue.Enq(flush, WriteQueue::Streams);
}

void TimeBasedFlusher::Run() {
  const std::function<bool()> isWoken = [this] { return woken_; };
  uint64_t nextPass = 0;
  std::unique_lock<std::mutex> lock(timeBasedFlusherMtx_);
  while (!stopping_) {
    Clock& clock = Clock::Get();
    const uint64_t now = clock.SteadyMillis();
    woken_ = false;
    while (!postponed_.empty() && postponed_.begin()->first <= now) {
      g_WriteQueue.Enq(postponed_.extract(postponed_.begin()).mapped(), WriteQueue::Streams);
    }
    if (activated_ && now >= nextPass) {
      nextPass = now + interval_;
      activated_ = false;
      lock.unlock();
      bool goesOn = true;
      CodeOf([&] { return goesOn = pass_(), 0; });
      lock.lock();
      activated_ |= goesOn;
    } else if (!postponed_.empty()) {
      const uint64_t until =
          std::min(postponed_.begin()->first, activated_ ? nextPass : UINT64_MAX);
      clock.WaitFor(lock, timeBasedFlusherCV_, until - now, isWoken);
    } else if (activated_) {
      clock.IdleUntil(lock, timeBasedFlusherCV_, nextPass, isWoken);
    } else {
      timeBasedFlusherCV_.wait(lock, isWoken);
    }
  }
}

}  // namespace vorl::fs
