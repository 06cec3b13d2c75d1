#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <functional>

// Without this, ThreadSanitizer lets each child process sleep a second at its end.
extern "C" [[gnu::used, gnu::visibility("default")]] inline const char* __tsan_default_options() {
  return "atexit_sleep_ms=0";
}

namespace vorl::fs {

// Runs a test in a child process, for a process can start its RPC layer only once. The caller must
// have started no thread.
inline void InOwnProcess(const std::function<void()>& test) {
  fflush(nullptr);
  const bool hadFailed = testing::Test::HasFailure();
  const pid_t child = fork();
  if (child == 0) {
    alarm(120);
    test();
    exit(!hadFailed && testing::Test::HasFailure());
  }
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
}

}  // namespace vorl::fs
