#pragma once

#include <chrono>
#include <utility>
#include <vector>

#include "fs/common/clock.h"

namespace vorl::fs {

// A clock for tests. Its time passes only when a thread sleeps, which returns at once, or when the
// test calls Advance. It records every sleep. The whole process uses it from its construction until
// its destruction.
class ManualClock : public Clock {
 public:
  explicit ManualClock(uint64_t wallMillis = 1'700'000'000'000) : wallMillis_(wallMillis) {
    Set(this);
  }
  ~ManualClock() override { Set(nullptr); }

  // Answers a clock that is never destroyed. For tests of code whose threads run until the process
  // ends.
  static ManualClock& ForGood() {
    static ManualClock& clock = *new ManualClock;
    return clock;
  }

  timeval WallTime() override {
    std::lock_guard<std::mutex> hold(mtx_);
    return {static_cast<time_t>(wallMillis_ / 1000),
            static_cast<suseconds_t>(wallMillis_ % 1000 * 1000)};
  }

  uint64_t SteadyMillis() override {
    std::lock_guard<std::mutex> hold(mtx_);
    return steadyMillis_;
  }

  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable&, uint64_t millis,
               const std::function<bool()>& done) override {
    if (done()) return true;
    lock.unlock();
    SleepFor(millis);
    lock.lock();
    return done();
  }

  // Advance can't wake the threads that wait here, for it doesn't know their locks. So they look at
  // the time every millisecond, and at `done`, too.
  bool IdleUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                 uint64_t deadline, const std::function<bool()>& done) override {
    while (!done()) {
      if (SteadyMillis() >= deadline) return false;
      sleepsUntilWoken ? wake.wait(lock) : void(wake.wait_for(lock, std::chrono::milliseconds(1)));
    }
    return true;
  }

  // A test sets this in a thread of its own to find out whether the thread is woken. Then the time
  // doesn't end the thread's IdleUntil.
  static inline thread_local bool sleepsUntilWoken = false;

  void SleepFor(uint64_t millis) override {
    std::lock_guard<std::mutex> hold(mtx_);
    sleeps_.push_back(millis);
    wallMillis_ += millis;
    steadyMillis_ += millis;
  }

  void Advance(uint64_t millis) {
    std::lock_guard<std::mutex> hold(mtx_);
    wallMillis_ += millis;
    steadyMillis_ += millis;
  }

  // Acts as if somebody had set the host's clock. SteadyMillis() stays as it is.
  void SetWallMillis(uint64_t millis) {
    std::lock_guard<std::mutex> hold(mtx_);
    wallMillis_ = millis;
  }

  // The sleeps since the last call, in their order.
  std::vector<uint64_t> TakeSleeps() {
    std::lock_guard<std::mutex> hold(mtx_);
    return std::exchange(sleeps_, {});
  }

 private:
  std::mutex mtx_;
  uint64_t wallMillis_;  // guarded by mtx_, as all below
  uint64_t steadyMillis_ = 1000;
  std::vector<uint64_t> sleeps_;
};

}  // namespace vorl::fs
