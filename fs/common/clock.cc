#include "fs/common/clock.h"

#include <time.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace vorl::fs {
namespace {

class SystemClock : public Clock {
 public:
  timeval WallTime() override {
    timeval now;
    gettimeofday(&now, nullptr);
    return now;
  }

  uint32_t WallSeconds() override { return time(nullptr); }

  uint64_t SteadyMillis() override {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
  }

  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake, uint64_t millis,
               const std::function<bool()>& done) override {
    return wake.wait_for(lock, std::chrono::milliseconds(millis), done);
  }

  void SleepFor(uint64_t millis) override {
    std::this_thread::sleep_for(std::chrono::milliseconds(millis));
  }
};

// Never destroyed, for threads of the library outlive main(). Never made either: a program may
// fork during the first use, and its child would find the clock half made.
constinit union Forever {
  constexpr Forever() : clock() {}
  ~Forever() {}
  SystemClock clock;
} forever;

constinit std::atomic<Clock*> current{nullptr};

}  // namespace

Clock& Clock::Get() {
  Clock* clock = current.load(std::memory_order_acquire);
  return clock ? *clock : forever.clock;
}

void Clock::Set(Clock* clock) {
  current.store(clock, std::memory_order_release);
}

}  // namespace vorl::fs
