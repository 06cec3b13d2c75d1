#include <gmock/gmock.h>
#include <sys/shm.h>

#include <set>
#include <thread>

#include "fs/common/trace/trace_test_log.h"

namespace vorl::fs {
namespace {

TEST(TraceThreads, EveryLineComesOutWhole) {
  constexpr int Threads = 4, Lines = 3000;
  TraceTestLog log;
  {
    GTrace trace;
    ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Buffered, 1, /*isFileClient=*/true));
    GTraceSingleThread& buffer = trace.Buffers()[0];
    std::vector<std::thread> threads;
    for (int t = 0; t < Threads; ++t) {
      threads.emplace_back([&trace, t] {
        for (int i = 0; i < Lines; ++i) Say(&trace, TraceLevel::ERROR, "%s %d %d", "line", t, i);
      });
    }
    char text[1000];
    for (int i = 0; i < 100; ++i) {
      buffer.SetMode(i % 3);
      buffer.Resize(4096 + i % 2 * 4096);
      buffer.Print(text, sizeof text);
      GTrace::SetModuleLevel(TraceModule::Client, i % 5);
    }
    for (std::thread& thread : threads) thread.join();
    buffer.Dump(true, true);
  }
  std::set<std::string> messages;
  std::istringstream lines(log.Text());
  for (std::string line; std::getline(lines, line);) {
    const size_t at = line.find("line ");
    if (at == line.npos) continue;
    EXPECT_TRUE(messages.insert(line.substr(at)).second) << line;
  }
  EXPECT_EQ(Threads * Lines, messages.size());
}

TEST(TraceThreads, InstancesShareTheFlusher) {
  TraceTestLog log;
  {
    GTrace trace;
    const std::string second = log.path() + "2";
    ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Buffered, 2, /*isFileClient=*/true));
    ASSERT_EQ(0, trace.Initialize(4096, GTraceSingleThread::Immediate, /*isFileClient=*/true,
                                  second.c_str(), 1024, 2, /*iid=*/1, 64));
    Say(&trace, TraceLevel::ERROR, "zero");
    CpuQKey = uint64_t{1} << 32;
    Say(&trace, TraceLevel::FATAL, "one");
    CpuQKey = 0;
  }
  EXPECT_THAT(log.Text("-0"), ::testing::HasSubstr("zero"));
  EXPECT_THAT(log.Text("2-0"), ::testing::HasSubstr("one"));
}

TEST(TraceThreads, TheFlusherPrintsWhatIsLeftAndServesTheTool) {
  TraceTestLog log;
  debuglevel_s* tool;
  {
    GTrace trace;
    ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Buffered, 1, /*isFileClient=*/true));
    Say(&trace, TraceLevel::ERROR, "last words");
    tool = static_cast<debuglevel_s*>(shmat(trace.shmid(), nullptr, 0));
    ASSERT_NE(reinterpret_cast<void*>(-1), tool);
    tool->modifyDebug = true;
  }
  EXPECT_THAT(log.Text(), ::testing::HasSubstr("last words"));
  EXPECT_FALSE(tool->modifyDebug);
  shmdt(tool);
}

}  // namespace
}  // namespace vorl::fs
