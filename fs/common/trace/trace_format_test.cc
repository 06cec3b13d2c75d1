/*
 * Checks which pattern a list of argument kinds gets and whether a format fits it, calling at run
 * time the functions that TraceFormat uses while compiling. The last two tests build entries by
 * hand and compare the text that AppendTraceMessage makes of them. Their words hold the strings
 * first, then one word for each number.
 */
#include "fs/common/trace/trace_format.h"

#include <gtest/gtest.h>

#include <bit>
#include <vector>

namespace vorl::fs {
namespace {

constexpr TraceKind N = TraceKind::Number, R = TraceKind::Real, S = TraceKind::String;

TEST(TraceFormat, PatternOfTheArguments) {
  struct Case {
    std::vector<TraceKind> kinds;
    int pattern;
  };
  // A real counts as a number here. {S, N, S} fails because its two strings span three places, and
  // {N, S, N} because its string is neither first nor last.
  const Case cases[] = {
      {{}, 0},
      {{N}, 1},
      {{N, R}, 2},
      {std::vector(16, N), 16},
      {std::vector(17, N), TracePattern::None},
      {{S}, 17},
      {{S, N, N, N, N, N, N, N}, 17},
      {{S, S}, 18},
      {{S, S, N}, 18},
      {{S, S, S, S}, 19},
      {{S, S, S}, 20},
      {{N, N, N, S}, 21},
      {{N, S, S}, 22},
      {{S, N, S}, TracePattern::None},
      {{N, S, N}, TracePattern::None},
      {{S, S, S, N}, TracePattern::None},
      {{S, S, S, S, S}, TracePattern::None},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.pattern);
    EXPECT_EQ(c.pattern, TracePatternOf(c.kinds.data(), c.kinds.size()));
  }
}

TEST(TraceFormat, FitsItsArguments) {
  struct Case {
    const char* format;
    std::vector<TraceKind> kinds;
    bool fits;
  };
  // "%%" uses up no argument, while one left over is an error, as in "%d" with {N, N}. In "%.*s"
  // the star itself is read as the conversion's type, and no kind of argument matches that.
  const Case cases[] = {
      {"plain", {}, true},
      {"%s: %d of %5.2f%%", {S, N, R}, true},
      {"%016llx %p %zu %c", {N, N, N, N}, true},
      {"%s", {N}, false},
      {"%d", {S}, false},
      {"%f", {N}, false},
      {"%d", {R}, false},
      {"%d", {}, false},
      {"%d", {N, N}, false},
      {"%.*s", {S}, false},
      {"%n", {N}, false},
      {"%", {N}, false},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(c.fits, TraceFormatFits(c.format, c.kinds.data(), c.kinds.size())) << c.format;
  }
}

std::string Message(const char* format, uint8_t pattern, const std::vector<uint64_t>& words,
                    size_t slotBytes = 8) {
  std::string out;
  AppendTraceMessage(
      &out, format,
      {pattern, reinterpret_cast<const uint8_t*>(words.data()), words.size(), slotBytes});
  return out;
}

// Takes exactly eight characters and drops the literal's closing zero. "12345678" thus fills its
// slot without a terminator, and reading it has to stop at the slot's end.
uint64_t Slot(const char (&text)[9]) {
  return std::bit_cast<uint64_t>(*reinterpret_cast<const std::array<char, 8>*>(text));
}

TEST(TraceFormat, Text) {
  const uint64_t abc = Slot("abc\0\0\0\0\0"), full = Slot("12345678");
  const uint64_t minus5 = -5;
  struct Case {
    const char* format;
    uint8_t pattern;
    std::vector<uint64_t> words;
    const char* text;
  };
  // Words are in the order of the entry, not of the format: pattern 21 prints 1, 2 and 3 before
  // abc, though abc is the first word. Without a length, %u takes the low 32 bits, so minus5 gives
  // 4294967291, which is 2^32 - 5.
  const Case cases[] = {
      {"100%% as it stands", 0, {}, "100%% as it stands"},
      {"%d %u %x %lld %llu %llx",
       6,
       {minus5, minus5, minus5, minus5, minus5, minus5},
       "-5 4294967291 fffffffb -5 18446744073709551611 fffffffffffffffb"},
      {"%hd %hhu %o %X", 4, {65537, 257, 8, 255}, "1 1 10 FF"},
      {"[%5d] [%-5d] [%05u] [%+d] [%.3d]",
       5,
       {42, 42, 42, 42, 42},
       "[   42] [42   ] [00042] [+42] [042]"},
      {"%#x %p %p %c %016llx", 5, {255, 4096, 0, 'x', 255}, "0xff 0x1000 (nil) x 00000000000000ff"},
      {"%.2f%%", 1, {std::bit_cast<uint64_t>(12.345)}, "12.35%"},
      {"%s=%d", 17, {abc, 7}, "abc=7"},
      {"[%5s] [%-5.2s]", 18, {abc, abc}, "[  abc] [ab   ]"},
      {"%s%s%s%s", 19, {abc, full, abc, full}, "abc12345678abc12345678"},
      {"%s %s %s", 20, {abc, full, abc}, "abc 12345678 abc"},
      {"%d %d %d %s", 21, {abc, 1, 2, 3}, "1 2 3 abc"},
      {"%d %s %s", 22, {abc, full, 1}, "1 abc 12345678"},
      {"%s", 23, {full, full, full, abc}, "123456781234567812345678abc"},
      // Entries that don't fit their formats, as a damaged file may have them.
      {"%s and %d", 1, {7}, "%s and 7"},
      {"%d and %s and %q %", 17, {abc}, "%d and abc and %q %"},
      {"%*d %n", 1, {7}, "%*d %n"},
      {"words are missing %s", 19, {abc, abc}, ""},
      {"no such pattern", 24, {}, ""},
      {"too many numbers", 16, std::vector<uint64_t>(17), ""},
  };
  for (const Case& c : cases) EXPECT_EQ(c.text, Message(c.format, c.pattern, c.words)) << c.format;
}

// Width and precision are both cut to 1000. The last case has a sign, 309 digits, a point and 1000
// decimals, 1311 characters in all.
TEST(TraceFormat, AHostileWidthIsCut) {
  EXPECT_EQ(1000, Message("%999999999999d", 1, {7}).size());
  EXPECT_EQ(1000, Message("%999999999999s", 17, {0}).size());
  EXPECT_EQ(1311, Message("%.99999999999f", 1, {std::bit_cast<uint64_t>(-1e308)}).size());
}

}  // namespace
}  // namespace vorl::fs
