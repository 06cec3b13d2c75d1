/*
 * Drives one trace buffer from end to end. Lines said through a GTrace pass through its first
 * buffer and come out in a log file, a caller's stream, memory or standard error, where the tests
 * compare the text. Within the fixture, a test first starts the trace, then changes the mode, file
 * or size on `buffer`. The time, place and thread number in a line are known beforehand, so the
 * expected text can be written out in full; a test moves the time with log.clock.Advance. The last
 * two tests do without the fixture and cover the formatting of times and a trace that has no log
 * file.
 */
#include "fs/common/trace/trace_buffer.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "fs/common/trace/trace_test_log.h"

namespace vorl::fs {
namespace {

using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

// The four digits after the comma count tenths of a millisecond and are cut, not rounded: a
// startTime with 81099 microseconds prints as 0810 below.
const std::string Time = "2024-03-05 09:41:27,0810 ";
const std::string Place = "fs/client/fileclient/cc/cidcache:42 ";
const std::string Full = Time + "ERROR Cidcache " + Place + "Thread: 7 ";

// The tests log single numbers, whose entries have 56 bytes each.
class TraceBuffer : public ::testing::Test {
 protected:
  // If Initialize fails, ASSERT_EQ leaves just this helper, and the test itself goes on.
  // maxLogSize is in MiB, and the last argument, 64, is the size of a string's slot in bytes.
  void Start(uint8_t mode, uint32_t size = 4096, uint32_t maxLogSize = 1024) {
    ASSERT_EQ(0, trace.Initialize(size, mode, false, log.path().c_str(), maxLogSize, 1, 0, 64));
  }
  void Numbers(int from, int to) {
    for (int i = from; i <= to; ++i) Say(&trace, TraceLevel::ERROR, "%d", i);
  }
  static std::string Lines(const std::string& prefix, int from, int to) {
    std::string lines;
    for (int i = from; i <= to; ++i) lines += prefix + std::to_string(i) + "\n";
    return lines;
  }

  // Declared before the trace, so that it is destroyed after it.
  TraceTestLog log;
  GTrace trace;
  // Bound before Start runs, so the tests rely on Initialize leaving the first buffer in its
  // place.
  GTraceSingleThread& buffer = trace.Buffers()[0];
};

TEST_F(TraceBuffer, KeepsEntriesUntilItIsDumped) {
  Start(GTraceSingleThread::Buffered);
  Numbers(1, 2);
  // Flushing the output doesn't print entries that a buffered trace still holds; that takes a
  // Dump.
  buffer.FlushOutput();
  EXPECT_EQ("", log.Text());
  buffer.Dump(true, true);
  EXPECT_EQ(Lines(Full, 1, 2), log.Text());
  // Entries that have been printed don't come out a second time.
  buffer.Dump(true, true);
  EXPECT_EQ(Lines(Full, 1, 2), log.Text());
  struct stat status;
  ASSERT_EQ(0, stat(log.path().c_str(), &status));
  EXPECT_EQ(0600, status.st_mode & 0777);
}

TEST_F(TraceBuffer, AFatalLineBringsOutAllBeforeIt) {
  Start(GTraceSingleThread::Buffered);
  Numbers(1, 2);
  // No Dump follows: the fatal line itself has to print the two held entries and then its own
  // text.
  Say(&trace, TraceLevel::FATAL, "end");
  EXPECT_EQ(Lines(Full, 1, 2) + Time + "FATAL Cidcache " + Place + "Thread: 7 end\n", log.Text());
}

TEST_F(TraceBuffer, IsPrintedWhenItIsFull) {
  // 19 entries take 1064 of the 1120 bytes. The 20th would end at 1120, which already counts as
  // full, so 1 to 19 are printed and 20 is held.
  Start(GTraceSingleThread::Buffered, 20 * 56);
  Numbers(1, 19);
  EXPECT_EQ("", log.Text());
  Numbers(20, 20);  // its entry would end exactly at the buffer's end
  EXPECT_EQ(Lines(Full, 1, 19), log.Text());
  Numbers(21, 60);
  buffer.Dump(true, true);
  EXPECT_EQ(Lines(Full, 1, 60), log.Text());
}

TEST_F(TraceBuffer, DropsOnlyWhatNoBufferHolds) {
  // A string takes a whole slot however short it is, so two strings need 48 + 2 * 504 = 1056
  // bytes, more than the 1024 of the buffer. That entry is dropped, and its neighbours stay.
  ASSERT_EQ(0, trace.Initialize(1024, GTraceSingleThread::Buffered, false, log.path().c_str(), 5, 1,
                                0, /*maxstrlen=*/504));
  Numbers(1, 1);
  Say(&trace, TraceLevel::ERROR, "%s%s", "1056 bytes", "with its slots");
  Numbers(2, 2);
  buffer.Dump(true, true);
  EXPECT_EQ(Lines(Full, 1, 2), log.Text());
}

TEST_F(TraceBuffer, ChangesItsMode) {
  Start(GTraceSingleThread::Buffered);
  Numbers(1, 2);
  buffer.SetMode(GTraceSingleThread::Immediate);
  Numbers(3, 3);
  buffer.SetMode(GTraceSingleThread::ImmediateShort);
  Numbers(4, 5);
  // The clock counts in milliseconds, so this moves the short prefix from 09:41:27 to 09:41:28.
  log.clock.Advance(1000);
  Numbers(6, 6);
  buffer.SetMode(GTraceSingleThread::Buffered);
  buffer.Dump(true, true);
  EXPECT_EQ(Lines(Full, 1, 3) + "09:41:27 " + Lines(Place, 4, 5) + "09:41:28 " + Lines(Place, 6, 6),
            log.Text());
}

TEST_F(TraceBuffer, PreformattedMessagesHaveNoPrefixWhenPrintedAtOnce) {
  Start(GTraceSingleThread::Immediate);
  // The percent sign has to survive, as a preformatted message is text and not a format.
  trace.GtraceMessage("100% mine");
  // Such a message has a slot of 4 * 64 = 256 bytes, of which 255 are left for text beside the
  // terminator.
  trace.GtraceMessage(std::string(300, 'x').c_str());
  buffer.SetMode(GTraceSingleThread::Buffered);
  trace.GtraceMessage("later");
  buffer.Dump(true, true);
  EXPECT_EQ("100% mine\n" + std::string(255, 'x') + "\n" + Time + "INFO Global 0:0 later\n",
            log.Text());
}

TEST_F(TraceBuffer, LosesNothingWhenItIsResized) {
  Start(GTraceSingleThread::Buffered);
  const std::string resized = "****** Resizing trace buffer new size is ";
  // The present size is accepted without a word in the log. 1023 is refused with 22, which is
  // EINVAL, while 1024 is accepted further down.
  EXPECT_EQ(0, buffer.Resize(4096));
  EXPECT_EQ(22, buffer.Resize(1023));
  EXPECT_EQ("", log.Text());
  Numbers(1, 2);
  EXPECT_EQ(0, buffer.Resize(2048));
  Numbers(3, 4);
  EXPECT_EQ(resized + "2048 bytes.\n", log.Text());
  // Shrinking prints the held entries before its note, although these four would need just 4 * 56
  // = 224 bytes.
  EXPECT_EQ(0, buffer.Resize(1024));
  Numbers(5, 6);
  buffer.Dump(true, true);
  EXPECT_EQ(
      resized + "2048 bytes.\n" + Lines(Full, 1, 4) + resized + "1024 bytes.\n" + Lines(Full, 5, 6),
      log.Text());
}

TEST_F(TraceBuffer, PrintsTheNewestFirstIntoMemory) {
  Start(GTraceSingleThread::Buffered);
  GTraceSingleThread::Header header;
  header.program = "fileclient";
  // The highest byte comes first in the text: 0x0a is the 10 of 10.11.12.13.
  header.ip = 0x0a0b0c0d;
  header.port = 80;
  header.pid = 9;
  header.startTime = {1709631687, 81099};
  buffer.SetHeader(header);
  Numbers(1, 2);
  Say(&trace, TraceLevel::ERROR, "%d %s", 3, "last");
  const std::string expected = Time +
                               "Program: fileclient on Host: NULL IP: 10.11.12.13, Port: 80, "
                               "PID: 9\n" +
                               Full + "3 last\n" + Lines(Full, 2, 2) + Lines(Full, 1, 1);
  // The second round gets the same text, since Print leaves the entries in the buffer.
  for (int round = 0; round < 2; ++round) {
    std::vector<char> room(1024);
    EXPECT_EQ(expected.size(), buffer.Print(room.data(), room.size()));
    EXPECT_EQ(expected, room.data());
  }
  // When the text doesn't fit, Print answers the size of the room, 200, and fills it with 199
  // characters and a terminator. When it fits, the answer leaves out the terminator.
  std::vector<char> little(200);
  EXPECT_EQ(little.size(), buffer.Print(little.data(), little.size()));
  EXPECT_EQ(expected.substr(0, 199), little.data());
  EXPECT_EQ(0, buffer.Print(little.data(), 0));
}

TEST_F(TraceBuffer, RotatesItsLogFile) {
  Start(GTraceSingleThread::Immediate, 4096, 5);  // 1 MiB each for log, log.1 ... log.4
  GTraceSingleThread::Header header;
  header.program = "fileclient";
  buffer.SetHeader(header);
  const std::string filler(60, 'x');
  // The size is looked at every 10001 new times; each round writes about 1.5 MiB.
  for (int round = 0; round < 6; ++round) {
    for (int i = 0; i < 10001; ++i) {
      log.clock.Advance(1);
      Say(&trace, TraceLevel::ERROR, "%s%d", filler, round);
    }
  }
  buffer.FlushOutput();
  EXPECT_FALSE(std::filesystem::exists(log.path() + ".5"));
  const std::string files[] = {"", ".1", ".2", ".3", ".4"};
  for (int i = 0; i < 5; ++i) {
    const std::string text = log.Text(files[i]);
    // The last character before the newline is the round. Six rounds meet five files, so the log
    // ends with round 5, log.4 with round 1, and round 0 is gone.
    EXPECT_EQ('0' + 5 - i, text[text.size() - 2]) << files[i];
    // The time before it takes 25 characters, so this finds the header in the first line of each
    // file.
    EXPECT_EQ(25, text.find("Program: fileclient on Host: NULL")) << files[i];
  }
}

TEST_F(TraceBuffer, GoesOnInItsFileWhenThatCannotBeMoved) {
  for (const char* suffix : {".1", ".2", ".3", ".4"}) {
    // The entry inside keeps each directory from being removed or replaced by a rename.
    std::filesystem::create_directories(log.path() + suffix + "/in the way");
  }
  {
    // The file already has its full share, 5 MiB / 5, so the first line sets off the rotation.
    std::ofstream(log.path()) << std::string(1 << 20, '\n');
  }
  Start(GTraceSingleThread::Immediate, 4096, 5);
  CaptureStderr();
  Numbers(1, 1);
  buffer.FlushOutput();
  EXPECT_EQ("ERROR (Is a directory) Failed to rotate logfile " + log.path() + " to new logfile " +
                log.path() + ".1\n",
            GetCapturedStderr());
  // The new line stands behind the old 1 MiB: after the failed move the file is continued, not
  // emptied.
  EXPECT_EQ(Lines(Full, 1, 1), log.Text().substr(1 << 20));
}

TEST_F(TraceBuffer, SharesTheSizeOfItsLogAmongTheFiles) {
  struct Case {
    uint32_t maxLogSize;  // MiB
    int files;
    uint32_t sizeOfEach;  // MiB
  };
  // 1024 / 5 is cut to 204, and 0 still gives 1 MiB to each file. 20480 / 5 would be 4096, so the
  // number of files doubles and each stays at 2048.
  const Case cases[] = {{0, 5, 1}, {1024, 5, 204}, {10240, 5, 2048}, {20480, 10, 2048}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.maxLogSize);
    const std::string last = log.path() + "." + std::to_string(c.files - 1);
    const std::string lastButOne = log.path() + "." + std::to_string(c.files - 2);
    {
      std::ofstream(log.path()) << "first";
    }
    {
      std::ofstream(lastButOne) << "older";
    }
    const uint64_t size = uint64_t{c.sizeOfEach} << 20;
    // Extends the file without writing the bytes. One byte below the limit, the next line must not
    // rotate yet.
    std::filesystem::resize_file(log.path(), size - 1);
    Start(GTraceSingleThread::Immediate, 4096, c.maxLogSize);
    Say(&trace, TraceLevel::FATAL, "not yet");
    EXPECT_FALSE(std::filesystem::exists(last));

    // Starting anew makes the next line look at the size, which would otherwise wait for 10001 new
    // times.
    Start(GTraceSingleThread::Immediate, 4096, c.maxLogSize);
    Say(&trace, TraceLevel::FATAL, "now");
    EXPECT_EQ("older", log.Text(last.substr(log.path().size())));
    EXPECT_GT(size, std::filesystem::file_size(log.path()));
    // The next case expects that its last file doesn't exist yet, so the rotated ones have to go.
    for (int i = 1; i < c.files; ++i) std::filesystem::remove(log.path() + "." + std::to_string(i));
  }
}

TEST_F(TraceBuffer, GoesOnOnStandardErrorWhenThereIsNoFileToBeHad) {
  {
    std::ofstream(log.path()) << std::string(1 << 20, '\n');
  }
  Start(GTraceSingleThread::Immediate, 4096, 5);
  // The log is open by now. Without its directory, both the move and the creation of a new file
  // fail, and the lines follow the two messages to standard error.
  std::filesystem::remove_all(std::filesystem::path(log.path()).parent_path());
  CaptureStderr();
  Numbers(1, 2);
  buffer.FlushOutput();
  EXPECT_EQ("ERROR (No such file or directory) Failed to rotate logfile " + log.path() +
                " to new logfile " + log.path() +
                ".1\nERROR(No such file or directory) Failed to create log file " + log.path() +
                " for trace buffer\n" + Lines(Full, 1, 2),
            GetCapturedStderr());
}

TEST_F(TraceBuffer, NeverRotatesTheCallersFile) {
  Start(GTraceSingleThread::Immediate, 4096, 5);
  FILE* mine = fopen((log.path() + ".mine").c_str(), "w");
  // This is the size at which a log of the trace's own would be rotated.
  ASSERT_EQ(0, ftruncate(fileno(mine), 1 << 20));
  buffer.SetFile(mine, true);
  Numbers(1, 1);
  // The buffer has to let go of the stream before fclose, or it would keep a closed one.
  buffer.SetFile(stderr, false);
  fclose(mine);
  EXPECT_FALSE(std::filesystem::exists(log.path() + ".1"));
  // ftruncate leaves the position at 0, so the line overwrites the first zero bytes. c_str() cuts
  // the text at the first zero left behind it.
  EXPECT_EQ(Lines(Full, 1, 1), std::string(log.Text(".mine").c_str()));
}

TEST_F(TraceBuffer, WritesToAStreamThatStaysTheCallers) {
  Start(GTraceSingleThread::Immediate);
  char* text = nullptr;
  size_t size = 0;
  FILE* mine = open_memstream(&text, &size);
  buffer.SetFile(nullptr, false);
  Numbers(1, 1);
  buffer.SetFile(mine, false);
  Numbers(2, 2);
  buffer.SetFile(stderr, false);
  // open_memstream settles `text` and `size` when the stream is flushed or closed, so they are
  // read after this.
  EXPECT_EQ(0, fclose(mine));
  EXPECT_EQ(Lines(Full, 1, 1), log.Text());
  EXPECT_EQ(Lines(Full, 2, 2), std::string(text, size));
  free(text);
}

// If root logged to /dev/null and restricted that as well, no other user could open it any more.
TEST_F(TraceBuffer, RestrictsOnlyFiles) {
  ASSERT_EQ(0, mkfifo(log.path().c_str(), 0));
  // mkfifo's mode is subject to the umask, chmod's is not.
  ASSERT_EQ(0, chmod(log.path().c_str(), 0666));
  // The pipe needs a reader, or opening it for writing would block; O_NONBLOCK keeps this open
  // from waiting for a writer in turn.
  const int reader = open(log.path().c_str(), O_RDONLY | O_NONBLOCK);
  Start(GTraceSingleThread::Buffered);
  // The duplicate lets fclose(mine) leave `reader` open.
  FILE* mine = fdopen(dup(reader), "r");
  buffer.SetFile(mine, /*changePerms=*/true);
  struct stat status;
  ASSERT_EQ(0, fstat(reader, &status));
  EXPECT_EQ(0666, status.st_mode & 0777);
  buffer.SetFile(stderr, false);
  fclose(mine);
  close(reader);
}

TEST(TracePrinter, ShowsLocalTime) {
  // In this notation the sign counts westwards, so -5:30 means 5:30 ahead of UTC. Full hours then
  // fall on half hours of UTC.
  TraceTestLog log("IST-5:30");
  TracePrinter printer;
  struct Case {
    int64_t seconds, microseconds;
    const char* text;
    bool isNew;
  };
  // One printer takes the cases in order, and isNew says whether the text differs from the one
  // before: 81599 and 81500 both give 0815. The times also cross an hour forwards and backwards,
  // and the last is the end of the greatest year that an int tm_year holds, 2147483647 + 1900.
  const Case cases[] = {
      {0, 0, "1970-01-01 05:30:00,0000", true},
      {1709631687, 81599, "2024-03-05 15:11:27,0815", true},
      {1709631687, 81500, "2024-03-05 15:11:27,0815", false},
      {1709634599, 0, "2024-03-05 15:59:59,0000", true},
      {1709634600, 999999, "2024-03-05 16:00:00,9999", true},
      {1709631000, 0, "2024-03-05 15:00:00,0000", true},
      {1709630999, 0, "2024-03-05 14:59:59,0000", true},
      {67768036191676799 - 19800, 0, "2147485547-12-31 23:59:59,0000", true},
  };
  printer.SetHeader({});
  for (const Case& c : cases) {
    EXPECT_EQ(c.isNew, printer.FormatTime(c.seconds, c.microseconds)) << c.text;
    std::string line;
    printer.PrintHeader(&line, /*formatTime=*/false);
    EXPECT_EQ(c.text, line.substr(0, line.find(" Program")));
  }
}

TEST(TraceOnStandardError, LeavesTheHostsStreamAsItIs) {
  TraceTestLog log;
  CaptureStderr();
  {
    GTrace trace;
    ASSERT_EQ(0,
              trace.Initialize(4096, GTraceSingleThread::Immediate, false, nullptr, 0, 1, 0, 64));
    // Said first but expected second: the trace keeps its line in a buffer of its own until the
    // block ends, while the host's stream stays unbuffered.
    Say(&trace, TraceLevel::ERROR, "the trace's");
    fprintf(stderr, "the host's, at once\n");
  }
  fprintf(stderr, "the host's, afterwards\n");
  EXPECT_EQ("the host's, at once\n" + Full + "the trace's\nthe host's, afterwards\n",
            GetCapturedStderr());
}

}  // namespace
}  // namespace vorl::fs
