#include "fs/common/host/call_host.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <stdexcept>
#include <string>

#include "fs/common/host/background_thread.h"

namespace vorl::fs {
namespace {

using testing::HasSubstr;

template <class Work>
std::string LinesOf(Work work) {
  testing::internal::CaptureStderr();
  work();
  return testing::internal::GetCapturedStderr();
}

TEST(CallHost, TellsOfEachExceptionAndGoesOn) {
  const std::string isLong(10'000, 'x');
  const struct {
    void (*callback)(const char*);
    const char* what;
    std::string line;
  } cases[] = {
      {[](const char*) {}, "", ""},
      {[](const char* what) { throw std::runtime_error(what); }, "no disk", ": no disk\n"},
      {[](const char* what) { throw std::runtime_error(what); }, isLong.c_str(), "xxx\n"},
      {[](const char* what) { throw what; }, "", "unknown type\n"},
  };
  for (const auto& each : cases) {
    const std::string lines = LinesOf([&] { CallHost(each.callback, each.what); });
    EXPECT_THAT(lines, HasSubstr(each.line));
    EXPECT_EQ(lines.empty(), each.line.empty());
  }
}

TEST(CallHost, LetsAThreadEnd) {
  static bool goesOn = false;
  const std::string lines = LinesOf([] {
    BackgroundThread thread;
    ASSERT_EQ(0, StartBackgroundThread(
                     [] {
                       CallHost(+[] { pthread_exit(nullptr); });
                       goesOn = true;
                     },
                     &thread));
    thread.join();
  });
  EXPECT_EQ("", lines);
  EXPECT_FALSE(goesOn);
}

}  // namespace
}  // namespace vorl::fs
