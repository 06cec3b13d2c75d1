#include "fs/common/host/background_thread.h"

#include <gtest/gtest.h>

#include <csignal>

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
  std::thread thread;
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

}  // namespace
}  // namespace vorl::fs
