#pragma once

#include <sys/time.h>

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

namespace vorl::fs {

// Where the library gets its time and its sleep, so that a test can own both.
//
// Get() answers the system's clock unless a test has put its own in place.
class Clock {
 public:
  virtual ~Clock() = default;

  virtual timeval WallTime() = 0;       // since the epoch; may be set back
  virtual uint64_t SteadyMillis() = 0;  // never goes back

  // Waits on `wake` until `done` holds or `millis` have passed, and answers
  // done(). `lock` guards what `done` reads and is held whenever it runs.
  virtual bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                       uint64_t millis, const std::function<bool()>& done) = 0;

  // The same until SteadyMillis() is `deadline`, for threads that idle between rounds
  // of work: a test's clock doesn't let that time pass by itself.
  virtual bool IdleUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                         uint64_t deadline, const std::function<bool()>& done) {
    const uint64_t now = SteadyMillis();
    return WaitFor(lock, wake, deadline > now ? deadline - now : 0, done);
  }

  // For sleeps that nobody needs to end early.
  virtual void SleepFor(uint64_t millis) = 0;

  // For stamps that are taken all the time. May lag behind by some ms.
  virtual uint32_t WallSeconds() { return WallTime().tv_sec; }

  uint64_t WallMillis() {
    const timeval now = WallTime();
    return static_cast<uint64_t>(now.tv_sec) * 1000 + now.tv_usec / 1000;
  }

  static Clock& Get();
  // For tests: the clock of the whole process from now on, null for the
  // system's. Whoever set it keeps it alive until no thread can use it.
  static void Set(Clock* clock);
};

}  // namespace vorl::fs
