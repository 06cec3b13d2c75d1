#include "fs/common/log_line.h"

#include <gmock/gmock.h>

#include <string>

namespace vorl::fs {
namespace {

TEST(LogLine, EndsWithItsLineHoweverLong) {
  testing::internal::CaptureStderr();
  LogLine("%s\n", std::string(5000, 'x').c_str());
  LogLine("%s %d\n", "next", 7);
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_THAT(text, testing::MatchesRegex("....-..-.. ..:..:..,.... x+\n"
                                          "....-..-.. ..:..:..,.... next 7\n"));
  EXPECT_LT(text.size(), 2000u);
}

}  // namespace
}  // namespace vorl::fs
