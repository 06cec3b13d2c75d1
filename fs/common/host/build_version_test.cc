#include "fs/common/host/build_version.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

namespace {

// The Java layer compares both texts with its own, byte by byte.
TEST(BuildVersion, HasItsForm) {
  const std::string version = getVorlBuildVersion();
  EXPECT_THAT(version,
              testing::MatchesRegex("[0-9]+\\.[0-9]+\\.[0-9]+\\.[0-9]{14}\\.[A-Za-z0-9_-]+"));
  EXPECT_THAT(std::string(getVorlBuildVersionId()),
              testing::MatchesRegex("\\$Id: vorl-version: [^ ]+ [0-9a-f]{40} \\$"));
  EXPECT_THAT(std::string(getVorlBuildVersionId()), testing::HasSubstr(" " + version + " "));
}

}  // namespace
