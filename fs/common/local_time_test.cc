/*
 * Checks the conversions before and after vorl_localtime_init, which changes them for the rest of
 * the process. The zones are mostly in the POSIX form, whose offsets count westward: UTC-3 is
 * three hours ahead of UTC.
 */
#include "fs/common/local_time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

namespace vorl::fs {
namespace {

// This test has to come first: the next one calls vorl_localtime_init, which
// can't be undone.
TEST(LocalTime, LeavesTheEnvironmentAloneUntilAsked) {
  setenv("TZ", "UTC-3", 1);
  tzset();
  tm local;
  ASSERT_NE(vorl_localtime_r("UTC+5", 0, &local), nullptr);
  // If the name were heeded, the hour would be 19, on the day before.
  EXPECT_EQ(local.tm_hour, 3);
  EXPECT_STREQ(getenv("TZ"), "UTC-3");
}

TEST(LocalTime, ConvertsInTheNamedZone) {
  vorl_localtime_init();
  constexpr int64_t Day = 86'400'000;
  struct Case {
    const char* what;
    const char* zone;
    int64_t millis, time, date;
  };
  // In the east, the last millisecond of day 0 is already 02:59:59.999 of day 1. Day 20,000 lies
  // before the change in October, so midnight UTC is 02:00 there.
  const Case kCases[] = {
      {"start", "UTC", 1500, 1500, 0},
      {"last of the first day", "UTC", Day - 1, Day - 1, 0},
      {"first of the second", "UTC", Day, 0, 1},
      {"east", "UTC-3", Day - 1, 3 * 3'600'000 - 1, 1},
      {"west", "UTC+5", Day, 19 * 3'600'000, 0},
      {"summer time", "CET-1CEST,M3.5.0,M10.5.0/3", 20'000 * Day + 250, 7'200'250, 20'000},
      {"before the epoch, toward zero", "UTC", -500, -500, 0},
      {"a day before the epoch", "UTC", -Day, 0, -1},
  };
  for (const Case& c : kCases) {
    EXPECT_EQ(timestamp_to_time(c.millis, c.zone), c.time) << c.what;
    EXPECT_EQ(timestamp_to_date(c.millis, c.zone), c.date) << c.what;
  }

  tm noon = {};
  noon.tm_year = 70;
  noon.tm_mday = 1;
  noon.tm_hour = 12;
  EXPECT_EQ(vorl_mktime("UTC+5", &noon), 17 * 3600);
}

}  // namespace
}  // namespace vorl::fs
