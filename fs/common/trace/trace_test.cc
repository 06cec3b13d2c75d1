/*
 * Checks the trace from a log call to the text that it leaves on stderr or in a log file. The
 * first three tests go through GTRACE and the process-wide trace GT, which InitGT starts once and
 * which stays for the tests after them. The others make a GTrace of their own, mostly with a
 * TraceTestLog whose fixed clock lets whole lines be compared, or call the printing helpers
 * directly. Module levels and debugTraceEnabled_ belong to the process, so they outlast the test
 * that sets them.
 */
#include "fs/common/trace/trace.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "fs/common/host/vorl_host.h"
#include "fs/common/trace/trace_test_log.h"

namespace vorl::fs {
namespace {

using ::testing::HasSubstr;
using ::testing::MatchesRegex;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

constexpr auto ThisFile = TraceFile::Cidcache;

// This test has to come first: once a process has started its trace, nothing
// ends it.
TEST(Trace, WritesLinesOnceItHasStarted) {
  // Set before there is a trace: InitGT must keep this level, as the checks after it show.
  SetTraceLevel(TraceModule::Client, TraceLevel::DEBUG, nullptr, nullptr);
  CaptureStderr();
  int evaluated = 0;
  // GT is not started yet, so the line is dropped before its arguments are evaluated.
  GTRACE(Cidcache, FATAL, "%d", ++evaluated);
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  EXPECT_EQ(TraceLevel::DEBUG, GTrace::ModuleLevel(TraceModule::Client)) << "as the host set it";
  EXPECT_TRUE(GTraceSingleThread::debugTraceEnabled_);
  GTrace* const first = GT;
  GTRACE(Cidcache, WARN, "%d", ++evaluated);
  GTRACE(Cidcache, ERROR, "Container %u: no master, err %d", 7, -5);
  // The ERROR line before it waits in the buffer; FATAL prints both, which is why the capture
  // holds two lines.
  GTRACE(Cidcache, FATAL, "that's all");
  EXPECT_EQ(0, evaluated);
  EXPECT_THAT(GetCapturedStderr(),
              MatchesRegex("20..-..-.. ..:..:..,.... ERROR Cidcache "
                           "fs/client/fileclient/cc/cidcache:[0-9]+ "
                           "Thread: [0-9]+ Container 7: no master, err -5\n.* that's all\n"));

  char text[200];
  first->Buffers()[0].Print(text, sizeof text);
  EXPECT_THAT(text, MatchesRegex("2.* Program: fileclient on Host: NULL IP: 0.0.0.0, Port: 0, "
                                 "PID: 0\n"));

  // A second InitGT reports success but must not put this trace into GT, which would dangle once
  // the test returns.
  GTrace other;
  EXPECT_EQ(0, InitGT(&other, nullptr, 64));
  EXPECT_EQ(first, GT);
}

TEST(Trace, IsPrintedOnceByWhoeverLogged) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  GTrace* const parents = GT;
  CaptureStderr();
  GTRACE(Cidcache, ERROR, "by the parent");
  // The child gets a copy of the memory, the parent's unprinted line included, and must not print
  // it a second time.
  const pid_t child = fork();
  if (child == 0) {
    GTRACE(Cidcache, FATAL, "by the child");  // a FATAL line would print all that is buffered
    _exit(0);
  }
  EXPECT_EQ(child, waitpid(child, nullptr, 0));
  parents->Buffers()[0].Dump(true, true);
  EXPECT_THAT(GetCapturedStderr(), MatchesRegex("[^\n]* by the parent\n"));
}

TEST(Trace, ALineWithoutMemoryIsLeftOut) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  CaptureStderr();
  // Throws while the arguments of GTRACE are being evaluated; if the exception came out of the
  // macro, it would end this test.
  const auto text = []() -> std::string { throw std::bad_alloc(); };
  GTRACE(Cidcache, ERROR, "%s", text());
  GTRACE(Cidcache, ERROR, "the next line");
  GT.load()->Flush();
  EXPECT_THAT(GetCapturedStderr(), MatchesRegex("[^\n]* the next line\n"));
}

TEST(Trace, StringsAreCopiedAndCut) {
  TraceTestLog log;
  GTrace trace;
  ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Buffered));
  const char* const nothing = nullptr;
  // A slot has 64 bytes, one of them for the terminator: 63 characters fit and the 64th is cut.
  const std::string fits(63, 'a'), tooLong(64, 'b');
  {
    std::string shortLived = "gone soon";
    Say(&trace, TraceLevel::ERROR, "%s %s", shortLived, nothing);
    shortLived.assign(9, '!');
  }
  Say(&trace, TraceLevel::ERROR, "%s %s", fits, tooLong.c_str());
  Say(&trace, TraceLevel::ERROR, "%d %s %s", 5, StringRef("part of it", 4), StringRef());
  Say(&trace, TraceLevel::ERROR, "%s.%s.%s", "", std::string_view("x"), fits.substr(60));
  trace.Buffers()[0].Dump(true, true);
  // The clock's 81 milliseconds are 810 units of 100 microseconds, printed with four digits as
  // 0810.
  const std::string prefix =
      "2024-03-05 09:41:27,0810 ERROR Cidcache fs/client/fileclient/cc/cidcache:42 Thread: 7 ";
  EXPECT_EQ(prefix + "gone soon (nil)\n" + prefix + fits + " " + std::string(63, 'b') + "\n" +
                prefix + "5 part (nil)\n" + prefix + ".x.aaa\n",
            log.Text());
}

TEST(Trace, LevelsOfAModule) {
  TraceTestLog log;
  GTrace trace;
  ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Immediate));
  struct Case {
    int module, level;
    int result;
    int levelAfter;
    bool debug;
  };
  // The rows build on each other: a refused call leaves level and flag as an earlier row set them,
  // and a module outside the table reads as FATAL.
  const Case cases[] = {
      {TraceModule::Client, TraceLevel::INFO, 0, TraceLevel::INFO, false},
      {TraceModule::Client, 5, -22, TraceLevel::INFO, false},
      {TraceModule::Client, -1, -22, TraceLevel::INFO, false},
      {TraceModule::Client, TraceLevel::DEBUG, 0, TraceLevel::DEBUG, true},
      {TraceModule::Count, TraceLevel::DEBUG, -22, TraceLevel::FATAL, true},
      {-1, TraceLevel::DEBUG, -22, TraceLevel::FATAL, true},
  };
  for (const Case& c : cases) {
    // Neither 0 nor -22, so a callback that never ran would be noticed.
    int result = 1;
    CaptureStderr();
    trace.SetTraceLevel(
        c.module, c.level, [](void* to, int value) { *static_cast<int*>(to) = value; }, &result);
    EXPECT_EQ("SetTrace(" + std::to_string(c.module) + ", " + std::to_string(c.level) + ")",
              GetCapturedStderr());
    EXPECT_EQ(c.result, result);
    EXPECT_EQ(c.levelAfter, GTrace::ModuleLevel(c.module));
    EXPECT_EQ(c.debug, GTraceSingleThread::debugTraceEnabled_);
  }
  ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Immediate));
  EXPECT_FALSE(GTraceSingleThread::debugTraceEnabled_);
}

TEST(Trace, AModuleOutsideTheTableHasFatalLinesOnly) {
  TraceTestLog log;
  GTrace trace;
  ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Immediate));
  // There is no name for file 65000 or module 200, so both are printed as numbers, and no id
  // stands in front of the text.
  trace.Gtrace(65000, 1, 200, TraceLevel::ERROR, 7, "not this");
  trace.Gtrace(65000, 1, 200, TraceLevel::FATAL, 7, "but this");
  EXPECT_EQ("2024-03-05 09:41:27,0810 FATAL 200 65000:1 but this\n", log.Text());
}

TEST(Trace, EachQueueHasItsBuffer) {
  TraceTestLog log;
  GTrace trace;
  ASSERT_EQ(0, log.Start(&trace, GTraceSingleThread::Immediate, 3));
  struct Case {
    uint64_t key;
    const char* file;
  };
  // The low 32 bits of the key, modulo 3, choose the buffer: 3 gives 0, and 77 << 32 gives 0 as
  // well, though the whole number modulo 3 would be 2.
  const Case cases[] = {
      {0, "-0"}, {2, "-2"}, {3, "-0"}, {uint64_t{9} << 32 | 1, "-1"}, {uint64_t{77} << 32, "-0"}};
  for (const Case& c : cases) {
    CpuQKey = c.key;
    Say(&trace, TraceLevel::FATAL, "queue %llx", c.key);
    char line[32];
    snprintf(line, sizeof line, "queue %lx\n", c.key);
    EXPECT_THAT(log.Text(c.file), HasSubstr(line));
  }
  CpuQKey = 0;
}

TEST(Trace, ALogFileThatCannotBeMade) {
  CaptureStderr();
  GTrace trace;
  EXPECT_EQ(22, trace.Initialize(4096, 0, false, "/no/such/folder/log", 1024, 1, 0, 64));
  EXPECT_EQ(
      "ERROR(No such file or directory) Failed to create log file /no/such/folder/log for trace "
      "buffer\n",
      GetCapturedStderr());
}

TEST(Trace, IdsByModule) {
  struct Case {
    uint8_t module;
    uint64_t id;
    const char* text;
  };
  // For RPC the two highest bits must be 01 for the id to be printed; 0x1538 is the port 5432 and
  // 0a0b0c0d the address.
  const Case cases[] = {
      {TraceModule::Client, 4711, "Thread: 4711 "},
      {TraceModule::RPC, 0x4000'1538'0a0b'0c0d, "10.11.12.13:5432 "},
      {TraceModule::RPC, 0x0000'1538'0a0b'0c0d, ""},
      {TraceModule::RPC, 0x8000'1538'0a0b'0c0d, ""},
      {TraceModule::RPC, 0xc000'1538'0a0b'0c0d, ""},
      {TraceModule::NFSD, 0x0a0b'0c0d'0000'00ff, "10.11.12.13[0xff] "},
  };
  for (const Case& c : cases) {
    std::string text;
    ModuleInfo[c.module].printID(&text, c.id);
    EXPECT_EQ(c.text, text);
  }
}

TEST(Trace, DumpPrintableString) {
  struct Case {
    StringRef source;
    size_t room;
    const char* text;
  };
  // An escape is written whole or left out: A\x5c needs five characters and the terminator, so it
  // fits in 6 bytes, while 4 leave only the A. The (nil) of an empty source is cut like other
  // text.
  const Case cases[] = {
      {StringRef("A\\\x01", 3), 64, "A\\x5c\\x01"},
      {StringRef("A\\\x01", 3), 4, "A"},
      {StringRef("A\\\x01", 3), 6, "A\\x5c"},
      {StringRef("\xff", 1), 64, "\\xff"},
      {StringRef("ABC"), 4, "ABC"},
      {StringRef("ABCD"), 4, "ABC"},
      {StringRef("ABCD"), 1, ""},
      {StringRef(""), 64, "(nil)"},
      {StringRef(), 64, "(nil)"},
      {StringRef(), 3, "(n"},
  };
  for (const Case& c : cases) {
    std::vector<char> room(c.room, '#');
    EXPECT_EQ(room.data(), DumpPrintableString(c.source, room.data(), room.size()));
    EXPECT_STREQ(c.text, room.data());
  }
  char untouched = '#';
  DumpPrintableString(StringRef("ABC"), &untouched, 0);
  EXPECT_EQ('#', untouched);
}

}  // namespace
}  // namespace vorl::fs
