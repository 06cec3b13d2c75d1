#include "fs/common/errors.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <thread>

#include "fs/common/host/thread_id.h"

namespace vorl::fs {
namespace {

TEST(Errors, HaveTheirTexts) {
  struct Case {
    int code;
    const char* text;
  };
  const Case kCases[] = {
      {116, "Stale File handle"},
      {-116, "Stale File handle"},
      {136, "Path has symlinks to another cluster"},
      {-137, "Invalid region size, needs to be at least 256MB"},
      {20020, "No ticket to communicate with the server"},
      {20021, "Invalid ticket used to communicate with the server"},
      {-2, strerror(2)},
      {0, strerror(0)},
  };
  for (const Case& c : kCases) EXPECT_STREQ(STRERROR(c.code), c.text) << c.code;
  EXPECT_NE(STRERROR(INT_MIN), nullptr);
}

TEST(ThreadId, IsTheKernelsAndStays) {
  const uint64_t mine = GetMyThreadId();
  EXPECT_EQ(mine, static_cast<uint64_t>(getpid()));
  EXPECT_EQ(GetMyThreadId(), mine);
  uint64_t other = 0;
  std::thread([&] { other = GetMyThreadId(); }).join();
  EXPECT_NE(other, mine);
  EXPECT_NE(other, 0u);
}

}  // namespace
}  // namespace vorl::fs
