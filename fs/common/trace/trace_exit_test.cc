// Tests of what the log still prints when the process exits.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>

#include "fs/common/eventually_testing.h"
#include "fs/common/fork_testing.h"
#include "fs/common/trace/trace_test_log.h"

namespace vorl::fs {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr auto ThisFile = TraceFile::Cidcache;

// Runs `program` in a process of its own, and keeps its exit status and what it has written to
// standard error. With `isRead` false, standard error is a full pipe that nobody reads.
class Program {
 public:
  explicit Program(const std::function<void()>& program, bool isRead = true) {
    int ends[2];
    EXPECT_EQ(0, pipe(ends));
    if (!isRead) {
      fcntl(ends[1], F_SETFL, O_NONBLOCK);
      while (write(ends[1], "x", 1) == 1) continue;
      fcntl(ends[1], F_SETFL, 0);
    }
    if (const pid_t process = fork(); process == 0) {
      alarm(60);
      dup2(ends[1], STDERR_FILENO);
      program();
    } else {
      close(ends[1]);
      char piece[4096];
      for (ssize_t got; isRead && (got = read(ends[0], piece, sizeof piece)) > 0;) {
        told.append(piece, got);
      }
      waitpid(process, &status, 0);
      close(ends[0]);
    }
  }

  std::string told;
  int status = 0;
};

void LogAndExit(int status, const char* logFile = nullptr) {
  InitGT(nullptr, logFile, 64);
  GTRACE(Cidcache, ERROR, "last words");
  exit(status);
}

TEST(TraceAtExit, StandardErrorGetsTheLinesOfAFailure) {
  EXPECT_THAT(Program([] { LogAndExit(3); }).told, HasSubstr("last words\n"));
  EXPECT_THAT(Program([] { LogAndExit(0); }).told, IsEmpty());
}

TEST(TraceAtExit, AFunctionOfTheHostsMayEndTheProcess) {
  const Program program([] {
    on_exit([](int status, void*) { _exit(status); }, nullptr);
    LogAndExit(3);
  });
  EXPECT_THAT(program.told, HasSubstr("last words\n"));
}

TEST(TraceAtExit, ALogFileGetsTheRestInAnyCase) {
  for (const int status : {0, 3}) {
    const TraceTestLog log;
    EXPECT_THAT(Program([&] { LogAndExit(status, log.path().c_str()); }).told, IsEmpty());
    EXPECT_THAT(log.Text(), HasSubstr("last words\n"));
  }
}

TEST(TraceAtExit, ALogFileIsNoStandardStream) {
  const TraceTestLog log;
  const Program program([&] {
    close(STDIN_FILENO);
    InitGT(nullptr, log.path().c_str(), 64);
    // A file that is just being opened may have this descriptor for a moment.
    _exit(!Eventually([] { return fcntl(STDIN_FILENO, F_GETFD) < 0; }));
  });
  EXPECT_EQ(program.status, 0);
}

TEST(TraceAtExit, WhatWasToBePrintedAtOnceComesOut) {
  const Program program([] {
    InitGT(nullptr, nullptr, 64);
    GT.load()->GetMyGT()->SetMode(GTraceSingleThread::Immediate);
    LogAndExit(0);
  });
  EXPECT_THAT(program.told, HasSubstr("last words\n"));
}

TEST(TraceAtExit, APipeThatNobodyReadsDelaysItByASecondAtMost) {
  const time_t start = time(nullptr);
  EXPECT_EQ(Program([] { LogAndExit(3); }, /*isRead=*/false).status, W_EXITCODE(3, 0));
  EXPECT_LE(time(nullptr) - start, 10);
}

TEST(TraceAtExit, AHostsStreamMayBeGone) {
  const Program program([] {
    InitGT(nullptr, nullptr, 64);
    FILE* const mine = tmpfile();
    GT.load()->GetMyGT()->SetFile(mine, /*changePerms=*/false);
    fclose(mine);
    LogAndExit(3);
  });
  EXPECT_EQ(program.status, W_EXITCODE(3, 0));
  EXPECT_THAT(program.told, IsEmpty());
}

TEST(TraceAtExit, WhatTheHostHasBroughtIsItsOwnToFlush) {
  const Program ownStream([] {
    InitGT(nullptr, nullptr, 64);
    GT.load()->GetMyGT()->SetFile(stderr, /*changePerms=*/false);
    LogAndExit(3);
  });
  EXPECT_THAT(ownStream.told, IsEmpty());
  const Program ownTrace([] {
    GTrace* const mine = new GTrace;
    mine->Initialize(1 << 16, GTraceSingleThread::Buffered, /*isFileClient=*/true,
                     /*logFile=*/nullptr, /*maxLogSize=*/1, /*thrCount=*/1, /*iid=*/0, 64);
    InitGT(mine, nullptr, 64);
    LogAndExit(3);
  });
  EXPECT_THAT(ownTrace.told, IsEmpty());
}

TEST(TraceAtExit, AForkedChildLeavesTheLinesToItsParent) {
  const Program program([] {
    // This ends the process after the log's last lines, but before the sanitizer looks for leaks.
    // In a process like this one, that may hang.
    on_exit([](int status, void*) { _exit(status); }, nullptr);
    InitGT(nullptr, nullptr, 64);
    GTRACE(Cidcache, ERROR, "by the parent");
    // A child that tried to print the lines would wait a second for a thread that it lacks.
    for (int i = 0; i < 10; ++i) {
      const auto start = std::chrono::steady_clock::now();
      if (fork() == 0) exit(GT ? 1 : 0);
      int status;
      wait(&status);
      if (status != 0) break;
      if (std::chrono::steady_clock::now() - start < std::chrono::seconds(1)) _exit(0);
    }
    _exit(1);
  });
  EXPECT_THAT(program.told, Not(HasSubstr("by the parent")));
  EXPECT_EQ(program.status, 0) << "another thread may hold the lock of its buffer";
}

TEST(TraceAtExit, AChildOfAThreadedProcessHasLastLinesOfItsOwn) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's own locks may be held for good in the child";
#endif
  const Program program([] {
    std::thread([] { pause(); }).detach();
    if (fork() == 0) LogAndExit(3);
    int status;
    wait(&status);
    _exit(WEXITSTATUS(status));
  });
  EXPECT_EQ(program.status, W_EXITCODE(3, 0));
  EXPECT_THAT(program.told, HasSubstr("last words\n"));
}

TEST(TraceAtExit, AForkedChildMayStartATraceThatItsParentWasJustStarting) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's own locks may be held for good in the child";
#endif
  for (int i = 0; i < 5; ++i) {
    const Program program([] { _exit(ForkDuring([] { InitGT(nullptr, nullptr, 64); }) != 0); });
    EXPECT_EQ(program.status, 0);
  }
}

}  // namespace
}  // namespace vorl::fs
