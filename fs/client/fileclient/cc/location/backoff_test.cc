#include "fs/client/fileclient/cc/location/backoff.h"

#include <gmock/gmock.h>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Ge;
using ::testing::Le;

TEST(Backoff, GrowsOnAHardMountOnly) {
  ManualClock clock;
  RadaBackoff(5, true);
  RadaBackoff(200, true);
  RadaBackoff(0, true);
  RadaBackoff(200, false);
  EXPECT_THAT(clock.TakeSleeps(), ElementsAre(5000, 90000, 0, 1000));
}

TEST(Backoff, IsShortUntilAllServersWereTried) {
  ManualClock clock;
  RadaFastBackoff(false, 7, true);
  RadaFastBackoff(true, 7, true);
  RadaFastBackoff(true, 7, false);
  EXPECT_THAT(clock.TakeSleeps(), ElementsAre(1000, 7000, 1000));
}

TEST(Backoff, SpreadsClientsOverTheWholeRange) {
  ManualClock clock;
  for (int i = 0; i < 200; ++i) RadaRandomMilliBackoff(100, 103);
  const auto sleeps = clock.TakeSleeps();
  EXPECT_THAT(sleeps, Each(AllOf(Ge(100u), Le(103u))));
  EXPECT_THAT(sleeps, ::testing::IsSupersetOf({100, 101, 102, 103}));
}

}  // namespace
}  // namespace vorl::fs
