/*
 * Builds saved trace buffers byte by byte, writes them to a file and checks what
 * GTraceSingleThread loads and prints from them. The fixture keeps the image in `bytes` and the
 * offset of its newest entry in `prev`: Add extends both, Load hands them to SetBuffer, and then
 * Dump or Print is called. Dump follows nextEntry from offset 0 and takes the formats from a
 * second file, while Print follows prevEntry from the newest entry and has just the formats'
 * addresses to show. The later tests damage the arguments, the links or arbitrary bytes.
 */
#include <gmock/gmock.h>

#include <random>

#include "fs/common/trace/trace_test_log.h"

namespace vorl::fs {
namespace {

using ::testing::internal::CaptureStdout;
using ::testing::internal::GetCapturedStdout;

// As in SavedFormats, these are keys to compare and print, not pointers to follow.
constexpr uint64_t CountFormat = 0x7f00'1000, NameFormat = 0x7f00'2000;

// A buffer as another process would have saved it.
class SavedTrace : public ::testing::Test {
 protected:
  // Adds two entries to the buffer.
  void Add() {
    // On a little-endian machine 0x6261 is stored as the bytes 'a', 'b' and then zeros, so the
    // text is "ab". It takes up the first eight words, and the number 5 is the ninth.
    AddEntry(NameFormat, TracePattern::StringNumbers, {0x6261, 0, 0, 0, 0, 0, 0, 0, 5});
    AddEntry(CountFormat, 2, {7, 8});
  }

  // Appends a header and its words. The links are offsets from the start of `bytes`: prevEntry is
  // the entry added before, nextEntry the first byte behind this one. The first entry has
  // prevEntry 0, which is its own offset.
  void AddEntry(uint64_t format, uint8_t pattern, const std::vector<uint64_t>& words) {
    TraceEntry entry = {};
    entry.level = TraceLevel::ERROR;
    entry.module = TraceModule::Cidcache;
    entry.length = words.size();
    entry.type = pattern;
    entry.source = {TraceFile::Cidcache, 42};
    entry.prevEntry = prev;
    // The old value has to be stored in prevEntry before this, and the size taken before the bytes
    // are appended, or the entry would not link to its predecessor.
    prev = bytes.size();
    entry.nextEntry = bytes.size() + sizeof entry + 8 * words.size();
    entry.seconds = 1709631687;
    entry.microseconds = 81599;
    entry.userDefID = 7;
    entry.fmt = format;
    bytes.append(reinterpret_cast<const char*>(&entry), sizeof entry);
    bytes.append(reinterpret_cast<const char*>(words.data()), 8 * words.size());
  }

  int Load() {
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // SetBuffer opens the file.
    std::ofstream(log.path()) << bytes;
    return buffer.SetBuffer(log.path().c_str(), bytes.size(), bytes.size(), 0, prev, 0);
  }

  // Answers the result of Dump and the text that it has printed.
  std::pair<int, std::string> Dump(const std::string& formats, int lines) {
    const std::string name = log.path() + ".formats";
    std::ofstream(name) << formats;
    CaptureStdout();
    // The result is stored first, so that Dump has ended before the captured text is fetched.
    const int result = buffer.Dump(name.c_str(), lines);
    return {result, GetCapturedStdout()};
  }

  TraceTestLog log;
  GTraceSingleThread buffer;
  std::string bytes;
  uint32_t prev = 0;
};

// 1709631687 seconds are 09:41:27 in UTC. The 81599 microseconds appear as 0815: four digits, cut
// off and not rounded.
const std::string Prefix =
    "2024-03-05 09:41:27,0815 ERROR Cidcache fs/client/fileclient/cc/cidcache:42 Thread: 7 ";
// Three lines, of which the first is empty: it is read as address 0 with no text and still counts
// towards `lines`.
const std::string Formats = "\n0x7f002000 name %s, %d\n0x7f001000 %d of %d\n";

TEST_F(SavedTrace, IsPrintedWithTheFormatsOfItsProcess) {
  Add();
  Add();
  ASSERT_EQ(0, Load());
  const std::string lines = Prefix + "name ab, 5\n" + Prefix + "7 of 8\n";
  EXPECT_EQ(std::pair(0, lines + lines), Dump(Formats, 3));
  EXPECT_EQ(std::pair(0, lines + lines), Dump(Formats, 3)) << "the buffer itself has changed";
  char text[1024];
  ASSERT_LT(0, buffer.Print(text, sizeof text));
  // Print gets no formats file, so the address stands in place of the text. It begins at `prev`,
  // hence the order is the reverse of Dump's.
  const std::string newestFirst = Prefix + "0x7f001000\n" + Prefix + "0x7f002000\n";
  EXPECT_EQ(newestFirst + newestFirst, text);
}

TEST_F(SavedTrace, WithAnOlderChain) {
  Add();
  const uint32_t newest = prev;
  const uint32_t current = bytes.size();
  Add();
  std::ofstream(log.path()) << bytes;
  // `current` and `newest` describe the first pair alone, and the last argument names the newest
  // entry of the second pair. Load can't be used, for it passes the whole size and 0.
  ASSERT_EQ(0, buffer.SetBuffer(log.path().c_str(), bytes.size(), current, 0, newest, prev));
  char text[1024];
  ASSERT_LT(0, buffer.Print(text, sizeof text));
  const std::string pair = Prefix + "0x7f001000\n" + Prefix + "0x7f002000\n";
  // Six lines: two from the chain at `newest`, and four from the chain at `prev`, because the
  // second pair links back to the first.
  EXPECT_EQ(pair + pair + pair, text);
}

TEST_F(SavedTrace, WithAFormatMissing) {
  Add();
  ASSERT_EQ(0, Load());
  // With two lines read, the format of the second entry is unknown. Dump then lists the formats it
  // has and stops, but still answers 0. The empty line is listed as a null address.
  EXPECT_EQ(std::pair(0, Prefix + "name ab, 5\n" +
                             "No fmt string found for 0x7f001000\n"
                             "-------- Format String Dump --------\n"
                             "(nil) \n0x7f002000 name %s, %d\n"),
            Dump(Formats, 2));
}

TEST_F(SavedTrace, Refused) {
  const std::string path = log.path();
  Add();
  ASSERT_EQ(0, Load());
  const uint32_t size = bytes.size();
  struct Case {
    const char* what;
    const char* file;
    uint32_t size, current, prev;
    // What SetBuffer prints. It is empty for the arguments that are refused before the file is
    // opened.
    std::string told;
  };
  const Case cases[] = {
      {"no file", nullptr, size, size, 0, ""},
      {"no size", path.c_str(), 0, 0, 0, ""},
      {"end behind the end", path.c_str(), size, size + 8, 0, ""},
      {"newest behind the end", path.c_str(), size, size, size + 8, ""},
      {"missing file", "/no/such/file", size, size, 0,
       "ERROR in reading trace data. Invalid file : /no/such/file\n"},
      {"short file", path.c_str(), size + 8, size, 0,
       "ERROR in reading trace data. Failed to read " + std::to_string(size + 8) +
           " bytes. instead read " + std::to_string(size) + " bytes\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    CaptureStdout();
    // 22 is EINVAL on Linux.
    EXPECT_EQ(22, buffer.SetBuffer(c.file, c.size, c.current, 0, c.prev, 0));
    EXPECT_EQ(c.told, GetCapturedStdout());
  }
  // The formats file has three lines, so reading the fourth fails, and Dump returns before it
  // prints an entry.
  EXPECT_EQ(std::pair(22,
                      "ERROR in dumping trace data. Failed to read 4 lines instead read 3 "
                      "lines : " +
                          path + ".formats\n"),
            Dump(Formats, 4));
  // Called directly, because the fixture's Dump would create the formats file first.
  CaptureStdout();
  EXPECT_EQ(22, buffer.Dump("/no/such/file", 1));
  EXPECT_EQ("ERROR in dumping trace data. Invalid format string file : /no/such/file\n",
            GetCapturedStdout());
}

TEST_F(SavedTrace, AnEntryThatLeadsNowhere) {
  Add();
  const uint32_t second = prev;
  // The entry names itself as its predecessor. Print has to stop after showing it once instead of
  // going round for ever.
  reinterpret_cast<TraceEntry*>(&bytes[second])->prevEntry = second;
  ASSERT_EQ(0, Load());
  char text[1024];
  ASSERT_LT(0, buffer.Print(text, sizeof text));
  EXPECT_EQ(Prefix + "0x7f001000\n", text);

  // Now the way forward is a circle too. Dump prints the first entry, then refuses the second at
  // its offset; otherwise its loop would come back to the same offset without end.
  reinterpret_cast<TraceEntry*>(&bytes[second])->nextEntry = second;
  ASSERT_EQ(0, Load());
  EXPECT_EQ(std::pair(22, Prefix +
                              "name ab, 5\nERROR in dumping trace data. Invalid entry at "
                              "offset " +
                              std::to_string(second) + "\n"),
            Dump(Formats, 3));
}

// Whatever the file holds, it is printed or refused. The sanitizers would
// report a wrong access to memory.
TEST_F(SavedTrace, SurvivesAnyBytes) {
  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::minstd_rand random(1);
  Add();
  Add();
  const std::string sound = bytes;
  char text[4096];
  for (int round = 0; round < 500; ++round) {
    bytes = sound;
    // Changes one to eight bytes, as `i` starts at 0 to 7 and the loop includes 0. The same byte
    // may be hit twice.
    for (int i = random() % 8; i >= 0; --i) bytes[random() % bytes.size()] = random();
    // Odd rounds also start Print at an arbitrary offset. It isn't reset, so an even round after
    // the first uses the offset of the round before.
    if (round % 2) prev = random() % bytes.size();
    // Loading succeeds whatever the bytes are, since SetBuffer checks the offsets it is given and
    // not the entries. Those are checked while printing, whose results may differ here and are
    // ignored.
    ASSERT_EQ(0, Load());
    buffer.Print(text, sizeof text);
    Dump(Formats, 3);
  }
}

}  // namespace
}  // namespace vorl::fs
