/*
 * Puts memory files and pipes in the place of standard error, or captures it, and checks what the
 * log functions write there, when they hold lines back and when they give up. Descriptor 2 belongs
 * to the whole process, so each test that replaces it keeps a duplicate and puts that back for the
 * tests after it.
 */
#include "fs/common/host/log_line.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <csignal>
#include <string>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

// This test comes first: a daemon closes its streams before the library has written any line.
TEST(LogLine, LeavesAloneWhatHasTheNumberOfStandardErrorByNow) {
  const int usual = dup(STDERR_FILENO), file = memfd_create("own", 0);
  // The mark alone doesn't rule the stream out: StandardError() also asks whether another file is
  // there than at loading.
  fcntl(STDERR_FILENO, F_SETFD, FD_CLOEXEC);
  EXPECT_EQ(StandardError(), STDERR_FILENO) << "itself, as Node marks it";
  // Unlike dup2 below, dup3 can set the mark on the new descriptor, so this looks like a file that
  // the program opened for itself.
  dup3(file, STDERR_FILENO, O_CLOEXEC);
  LogLine("line\n");
  EXPECT_EQ(0, lseek(file, 0, SEEK_END));
  dup2(file, STDERR_FILENO);
  LogLine("line\n");
  dup2(usual, STDERR_FILENO);
  EXPECT_NE(0, lseek(file, 0, SEEK_END)) << "the host has redirected it";
  for (const int end : {usual, file}) close(end);
}

TEST(LogLine, EndsWithItsLineHoweverLong) {
  testing::internal::CaptureStderr();
  // The text is cut, for both lines together stay below 2000 bytes, but the newline must survive
  // the cut, or the next line would be joined to this one.
  LogLine("%s\n", std::string(5000, 'x').c_str());
  LogLine("%s %d\n", "next", 7);
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_THAT(text, testing::MatchesRegex("....-..-.. ..:..:..,.... x+\n"
                                          "....-..-.. ..:..:..,.... next 7\n"));
  EXPECT_LT(text.size(), 2000u);
}

TEST(LogLine, WaitsForTheEndOfALock) {
  testing::internal::CaptureStderr();
  {
    const LogAfterwards outer;
    LogLine("first\n");
    {
      const LogAfterwards inner;
      TellHost("%s\n", "second");
    }
    // Comes out first, because the end of `inner` writes nothing: both lines wait until `outer`
    // ends.
    fputs("meanwhile ", stderr);
  }
  LogLine("third\n");
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::MatchesRegex("meanwhile .*first\n.*second\n.*third\n"));
}

TEST(LogLine, WaitsASecondForAPipeThatNobodyReads) {
  int ends[2];
  ASSERT_EQ(0, pipe(ends));
  // The pipe is filled without blocking and then made blocking again, so a plain write to it would
  // now hang.
  fcntl(ends[1], F_SETFL, O_NONBLOCK);
  while (write(ends[1], "x", 1) == 1) continue;
  fcntl(ends[1], F_SETFL, 0);
  const int usual = dup(STDERR_FILENO);
  dup2(ends[1], STDERR_FILENO);
  const time_t start = time(nullptr);
  // If each of the 20 lines waited a second of its own, this would take about 20 s and break the
  // bound of 10.
  for (int i = 0; i < 20; ++i) i % 2 ? LogLine("line\n") : TellHost("line\n");
  const time_t seconds = time(nullptr) - start;
  std::string text(1 << 20, '\0');
  EXPECT_LT(0, read(ends[0], text.data(), text.size()));
  LogLine("next\n");
  text.resize(read(ends[0], text.data(), text.size()));
  {
    const LogAfterwards atOnce;  // more lines than the pipe holds
    // Each line has 199 digits and a newline, so 1000 lines make 200,000 bytes, which nobody reads
    // while the scope ends.
    for (int i = 0; i < 1000; ++i) TellHost("%0199d\n", i);
  }
  dup2(usual, STDERR_FILENO);
  EXPECT_LE(seconds, 10);
  EXPECT_THAT(text, testing::MatchesRegex("....-..-.. ..:..:..,.... .20 lines dropped. next\n"));
  for (const int end : {usual, ends[0], ends[1]}) close(end);
}

TEST(LogLine, APipeWithoutAReaderDoesNotEndTheHost) {
  // Static, because a lambda that serves as a signal handler can't capture a local variable.
  static int signals;
  signals = 0;
  const auto before = signal(SIGPIPE, [](int) { ++signals; });
  int ends[2];
  ASSERT_EQ(0, pipe(ends));
  close(ends[0]);
  const int usual = dup(STDERR_FILENO);
  dup2(ends[1], STDERR_FILENO);
  LogLine("line\n");
  dup2(usual, STDERR_FILENO);
  EXPECT_EQ(0, signals);
  // Raises the signal once, which shows that LogLine has left neither the signal blocked nor the
  // handler replaced.
  EXPECT_EQ(-1, write(ends[1], "x", 1));
  EXPECT_EQ(1, signals) << "the host's own writes are as they were";
  signal(SIGPIPE, before);
  for (const int end : {usual, ends[1]}) close(end);
}

TEST(LogLine, EndsNoThreadThatIsToBeCancelled) {
  bool goesOn = false;
  const auto log = [](void* goesOn) -> void* {
    // The request stays pending until a cancellation point such as write(), where the thread would
    // end before it sets `goesOn`.
    pthread_cancel(pthread_self());
    LogLine("line\n");
    *static_cast<bool*>(goesOn) = true;
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(0, pthread_create(&thread, nullptr, log, &goesOn));
  pthread_join(thread, nullptr);
  EXPECT_TRUE(goesOn);
}

}  // namespace
}  // namespace vorl::fs
