#pragma once

#include <sys/time.h>

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

namespace vorl::fs {

// Where the library gets its time and its sleep, so that a test can control both.
//
// Get() answers the system's clock unless a test has put its own in place.
class Clock {
 public:
  virtual ~Clock() = default;

  virtual timeval WallTime() = 0;       // since the epoch; may be set back
  virtual uint64_t SteadyMillis() = 0;  // never goes back

  // Waits on `wake` until done() is true or `millis` have passed, and answers done(). `lock` guards
  // what `done` reads, and is held whenever `done` runs.
  virtual bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                       uint64_t millis, const std::function<bool()>& done) = 0;

  // Like WaitFor, but waits until SteadyMillis() is `deadline`. For threads that idle between two
  // rounds of work: with a test's clock, WaitFor returns at once and moves the time, but IdleUntil
  // waits until the test moves it.
  virtual bool IdleUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                         uint64_t deadline, const std::function<bool()>& done) {
    const uint64_t now = SteadyMillis();
    return WaitFor(lock, wake, deadline > now ? deadline - now : 0, done);
  }

  // For sleeps that nobody needs to end early.
  virtual void SleepFor(uint64_t millis) = 0;

  // The wall time in seconds, for time stamps that are taken very often. It may lag some ms behind
  // WallTime().
  virtual uint32_t WallSeconds() { return WallTime().tv_sec; }

  uint64_t WallMillis() {
    const timeval now = WallTime();
    return static_cast<uint64_t>(now.tv_sec) * 1000 + now.tv_usec / 1000;
  }

  static Clock& Get();
  // For tests: makes `clock` the clock of the whole process, or the system's clock if it is null.
  // The test has to keep `clock` alive until no thread can use it any more.
  static void Set(Clock* clock);
};

}  // namespace vorl::fs
