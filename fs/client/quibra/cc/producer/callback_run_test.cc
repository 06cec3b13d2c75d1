#include "fs/client/quibra/cc/producer/callback_run.h"

#include <gtest/gtest.h>

#include <vector>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

TEST(CallbackRun, TellsOfSlowCallbacksOnly) {
  const struct {
    uint64_t millis;  // that each record takes
    bool othersWait;
    std::vector<int> atOnce, told;
  } cases[] = {
      {0, true, {1, 8, 64, 400, 400}, {0}},
      {1, true, {1, 8, 1, 8, 1}, {0, 9, 9}},
      {10, true, {1, 1, 1}, {0, 1, 1, 1}},
      {10, false, {400, 400}, {0, 400, 400}},
  };
  for (const auto& one : cases) {
    ManualClock clock;
    std::vector<int> atOnce, told;
    CallbackRun run([&](uint64_t bytes) {
      told.push_back(bytes);
      return one.othersWait;
    });
    for (size_t i = 0; i < one.atOnce.size(); ++i) {
      atOnce.push_back(run.atOnce());
      clock.Advance(one.millis * run.atOnce());
      run.NoteReturn(run.atOnce(), run.atOnce());
    }
    EXPECT_EQ(one.atOnce, atOnce) << one.millis;
    EXPECT_EQ(one.told, told) << one.millis;
  }
}

TEST(CallbackRun, NoticesSoonThatCallbacksHaveBecomeSlow) {
  ManualClock clock;
  uint64_t told = 0;
  CallbackRun run([&](uint64_t bytes) { return told += bytes, true; });
  for (int i = 0; i < 1000; ++i) run.NoteReturn(1);
  for (int i = 0; i < 50; ++i) clock.Advance(10), run.NoteReturn(1);
  EXPECT_GT(told, 1000u);
}

}  // namespace
}  // namespace vorl::fs
