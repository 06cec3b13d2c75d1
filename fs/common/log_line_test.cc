/*
 * Captures standard error to check that LogLine cuts a line too long for its buffer but ends it
 * with a newline, and to check the order expected of lines written during a LogAfterwards.
 */
#include "fs/common/log_line.h"

#include <gmock/gmock.h>

#include <string>

#include "fs/common/standard_streams.h"

namespace vorl::fs {
namespace {

TEST(LogLine, EndsWithItsLineHoweverLong) {
  testing::internal::CaptureStderr();
  LogLine("%s\n", std::string(5000, 'x').c_str());
  LogLine("%s %d\n", "next", 7);
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_THAT(text, testing::MatchesRegex("....-..-.. ..:..:..,.... x+\n"
                                          "....-..-.. ..:..:..,.... next 7\n"));
  // The first line is cut to 1024 bytes and the second takes 32, which makes 1056.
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
    fputs("meanwhile ", stderr);
  }
  LogLine("third\n");
  // The pattern has to match the whole text, so nothing may precede "meanwhile", not even when the
  // inner scope ends.
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::MatchesRegex("meanwhile .*first\n.*second\n.*third\n"));
}

}  // namespace
}  // namespace vorl::fs
