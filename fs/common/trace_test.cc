/*
 * Logs through GTRACE before and after InitGT and compares what reaches stderr, where a FATAL line
 * also brings out the ERROR line buffered before it.
 */
#include "fs/common/trace.h"

#include <gmock/gmock.h>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

constexpr auto ThisFile = TraceFile::Cidcache;

TEST(Trace, WritesALineOnceItHasStarted) {
  ManualClock clock;
  CaptureStderr();
  int evaluated = 0;
  GTRACE(Cidcache, FATAL, "%d", ++evaluated);
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  GTRACE(Cidcache, WARN, "%d", ++evaluated);
  GTRACE(Cidcache, ERROR, "Container %u: no master, err %d", 7, -5);
  GTRACE(Cidcache, FATAL, "that's all");
  // Still 0, because neither the line before the start nor the WARN line, whose level is not
  // enabled, evaluates its arguments.
  EXPECT_EQ(0, evaluated);
  EXPECT_THAT(GetCapturedStderr(),
              ::testing::MatchesRegex(
                  "20..-..-.. ..:..:..,.... ERROR Cidcache fs/client/fileclient/cc/cidcache:[0-9]+ "
                  "Thread: [0-9]+ Container 7: no master, err -5\n.* that's all\n"));
}

}  // namespace
}  // namespace vorl::fs
