#include "fs/common/host/background_thread.h"

#include <alloca.h>
#include <gtest/gtest.h>

#include <csignal>
#include <cstring>
#include <future>

namespace vorl::fs {
namespace {

sigset_t MaskOfThisThread() {
  sigset_t mask;
  pthread_sigmask(SIG_SETMASK, nullptr, &mask);
  return mask;
}

TEST(BackgroundThread, LeavesSignalsToTheHost) {
  const sigset_t before = MaskOfThisThread();
  sigset_t there;
  BackgroundThread thread;
  ASSERT_EQ(StartBackgroundThread([&] { there = MaskOfThisThread(); }, &thread), 0);
  thread.join();
  for (int other : {SIGPIPE, SIGTERM, SIGALRM, SIGUSR1}) {
    EXPECT_TRUE(sigismember(&there, other)) << other;
  }
  EXPECT_FALSE(sigismember(&there, SIGSEGV));
  const sigset_t after = MaskOfThisThread();
  for (int signal = 1; signal < 32; ++signal) {
    EXPECT_EQ(sigismember(&after, signal), sigismember(&before, signal)) << signal;
  }
}

// Thread-local storage of the host. The system puts it into each thread's
// stack.
thread_local volatile char own[2 << 20];

TEST(BackgroundThread, HasItsWholeStackBesidesTheHostsThreadLocalStorage) {
  const auto fillStack = [](size_t bytes) {
    own[0] = 1;
    explicit_bzero(alloca(bytes), bytes);
  };
  constexpr size_t Small = 256 << 10, Usual = 2 << 20;
  std::promise<void> filled;
  const auto fillSmall = [&] { fillStack(Small / 2), filled.set_value(); };
  ASSERT_EQ(StartDetachedThread(fillSmall, Small), 0);
  filled.get_future().wait();

  pthread_attr_t usual;
  pthread_attr_init(&usual);
  pthread_attr_setstacksize(&usual, Usual);
  pthread_setattr_default_np(&usual);
  BackgroundThread thread;
  ASSERT_EQ(StartBackgroundThread([&] { fillStack(Usual / 2); }, &thread), 0);
  thread.join();
}

}  // namespace
}  // namespace vorl::fs
