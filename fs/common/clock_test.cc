/*
 * Checks, with ForkDuring, that reading the clock works in a child forked meanwhile.
 */
#include "fs/common/clock.h"

#include <gtest/gtest.h>

#include "fs/common/fork_testing.h"

namespace vorl::fs {
namespace {

TEST(Clock, GoesInAForkedChildThoughItsParentWasJustLookingAtIt) {
  EXPECT_EQ(ForkDuring([] { Clock::Get().SteadyMillis(); }), 0);
}

}  // namespace
}  // namespace vorl::fs
