/*
 * Runs GTrace with several threads at once: logging during changes of mode and size, into a pipe
 * that nobody reads, on a cancelled thread, and with two instances. Tests that read a log file do
 * so after the block that holds the GTrace, because its destructor still prints what is left.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/shm.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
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
    // Runs while the threads are logging. None of these changes may cost a line, for the count at
    // the end expects all 12000.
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
  // Compares only the text from "line " on, so a message printed twice is noticed even if the two
  // times differ. If two lines ran together, they would count as one message and the total would
  // fall short.
  for (std::string line; std::getline(lines, line);) {
    const size_t at = line.find("line ");
    if (at == line.npos) continue;
    EXPECT_TRUE(messages.insert(line.substr(at)).second) << line;
  }
  EXPECT_EQ(Threads * Lines, messages.size());
}

// While this object lives, standard error is a full pipe.
class FullPipe {
 public:
  FullPipe() : usual_(dup(STDERR_FILENO)) {
    EXPECT_EQ(0, pipe(ends_));
    // Without O_NONBLOCK the loop below would hang on the full pipe instead of ending with an
    // error. The flag is cleared afterwards, so that a write to standard error really would block.
    fcntl(ends_[1], F_SETFL, O_NONBLOCK);
    while (write(ends_[1], "x", 1) == 1) continue;
    fcntl(ends_[1], F_SETFL, 0);
    dup2(ends_[1], STDERR_FILENO);
  }
  ~FullPipe() {
    dup2(usual_, STDERR_FILENO);
    for (const int end : {usual_, ends_[0], ends_[1]}) close(end);
  }
  // Takes all text out of the pipe and answers it.
  std::string Read() {
    // One read is enough, as a pipe holds far less than 1 MiB by default. On an empty pipe it
    // blocks, since this object keeps the writing end open itself.
    std::string text(1 << 20, '\0');
    text.resize(read(ends_[0], text.data(), text.size()));
    return text;
  }

 private:
  const int usual_;
  int ends_[2];
};

TEST(TraceThreads, NobodyWaitsForAPipeThatIsNotRead) {
  constexpr int Threads = 4, Lines = 1000;
  FullPipe pipe;
  std::string text;
  {
    GTrace trace;
    ASSERT_EQ(0, trace.Initialize(4096, GTraceSingleThread::Buffered, /*isFileClient=*/true,
                                  nullptr, 0, 1, 0, 64));
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::thread> threads;
    for (int t = 0; t < Threads; ++t) {
      threads.emplace_back([&trace] {
        for (int i = 0; i < Lines; ++i) Say(&trace, TraceLevel::ERROR, "line %d", i);
      });
    }
    for (std::thread& thread : threads) thread.join();
    // A wait of one second for each line would take 1000 seconds, even with the four threads
    // waiting side by side.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
    // Takes out the filling, which makes room for what Dump writes. The second Read then gets only
    // the trace's own text.
    pipe.Read();
    EXPECT_TRUE(trace.Buffers()[0].Dump(true, true));
    text = pipe.Read();
  }
  // The report of the dropped lines has a newline too, hence the one less. With 50 newlines, 49
  // lines were printed and the report must say 3951.
  const int printed = std::count(text.begin(), text.end(), '\n') - 1;
  EXPECT_THAT(text, ::testing::HasSubstr("\n(" + std::to_string(Threads * Lines - printed) +
                                         " lines dropped)\n"));
}

// A cancelled thread logs while another thread prints, and so has to wait for its turn to print. If
// it ended there, the whole process would.
TEST(TraceThreads, ACancelledThreadEndsBehindItsLine) {
  struct Printer {
    GTrace trace;
    bool isBehind = false;
  } printer;
  ASSERT_EQ(0, printer.trace.Initialize(4096, GTraceSingleThread::Buffered, /*isFileClient=*/true,
                                        nullptr, 0, 1, 0, 64));
  const auto write = [](void* cookie, const char*, size_t size) -> ssize_t {
    auto* const printing = static_cast<Printer*>(cookie);
    // Later writes to the stream, such as those of the Flush below, must not start another thread.
    if (printing->isBehind) return size;
    std::thread([printing] {
      // Cancellation is deferred by default, so this only marks the thread, and the next
      // cancellation point would end it. Say must get past its own such points and return, which
      // isBehind records, before pthread_testcancel ends the thread. The join keeps the outer
      // print waiting all the while, so Say can't count on that print to finish first.
      pthread_cancel(pthread_self());
      Say(&printing->trace, TraceLevel::FATAL, "a line that is printed at once");
      printing->isBehind = true;
      pthread_testcancel();
      ADD_FAILURE() << "the thread wasn't cancelled";
    }).join();
    return size;
  };
  FILE* const stream = fopencookie(&printer, "w", {nullptr, write, nullptr, nullptr});
  printer.trace.Buffers()[0].SetFile(stream, false);
  Say(&printer.trace, TraceLevel::FATAL, "prints");
  EXPECT_TRUE(printer.isBehind);
  printer.trace.Flush();
  // The trace outlives the stream, so it has to let go of it before fclose. Otherwise its
  // destructor would still use a closed stream.
  printer.trace.Buffers()[0].SetFile(stderr, false);
  fclose(stream);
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
    // The upper half selects the instance, so "one" goes to the file of iid 1. The key is set back
    // to 0 so that later lines of this thread don't go there too.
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
    // This attachment keeps the shared memory readable after the trace is gone, so the flag can be
    // checked below. Nothing here calls Dump or Flush: ending the trace must both print the line
    // and clear modifyDebug.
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
