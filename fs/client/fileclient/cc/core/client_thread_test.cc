#include "fs/client/fileclient/cc/core/client_thread.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <new>
#include <optional>

#include "fs/common/clock.h"

namespace vorl::fs {
namespace {

// A clock on which no time passes. AwaitIdler() waits until a thread idles.
class WatchedClock : public Clock {
 public:
  WatchedClock() { Set(this); }
  ~WatchedClock() override { Set(nullptr); }

  timeval WallTime() override { return {}; }
  uint64_t SteadyMillis() override { return 1; }
  void SleepFor(uint64_t) override {}
  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake, uint64_t,
               const std::function<bool()>& done) override {
    lock_ = lock.mutex();
    wake.wait(lock, done);
    return true;
  }

  void AwaitIdler() {
    while (!lock_) std::this_thread::yield();
    const std::lock_guard<std::mutex> released(*lock_);
  }

 private:
  std::atomic<std::mutex*> lock_{nullptr};
};

TEST(ClientThread, KeepsNoForkedChildWaiting) {
  WatchedClock clock;
  std::optional<ClientThread> thread(std::in_place);
  ASSERT_EQ(0, thread->Start([&] { thread->Pause(1000); }));
  clock.AwaitIdler();
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    thread->Wake();
    thread->Wake();
    thread.reset();
    _exit(0);
  }
  int status = -1;
  ASSERT_EQ(child, waitpid(child, &status, 0));
  EXPECT_EQ(0, status);
}

TEST(ClientThread, GoesOnAfterARoundWithoutMemory) {
  std::atomic<int> rounds{0};
  ClientThread thread;
  ASSERT_EQ(0, thread.Start([&] {
    while (thread.Pause(1)) {
      if (++rounds == 1) throw std::bad_alloc();
    }
  }));
  while (rounds < 3) std::this_thread::yield();
}

}  // namespace
}  // namespace vorl::fs
