/*
 * Runs the resolver against a full plug-in, one with only the membership function, and none that
 * is usable. The messages are checked through captured output, so each capture starts before the
 * resolver is constructed.
 */
#include "fs/common/ace/roleresolver.h"

#include <gmock/gmock.h>

#include <optional>

namespace vorl::fs {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(RoleResolver, AsksThePlugin) {
  testing::internal::CaptureStdout();
  // The optional lets the test destroy the resolver, and so trigger cleanup, before it reads the
  // output.
  std::optional<RoleResolver> resolver(ROLES_PLUGIN);
  const char* roles[] = {"admin", "user", "king"};
  bool holds[3];
  resolver->GetSecurityMembership(0, roles, 3, holds);
  EXPECT_THAT(holds, ElementsAre(true, true, false));
  resolver->GetSecurityMembership(1000, roles, 3, holds);
  EXPECT_THAT(holds, ElementsAre(false, true, false));
  EXPECT_TRUE(resolver->ValidateRolePresence("admin"));
  EXPECT_FALSE(resolver->ValidateRolePresence("king"));
  resolver.reset();
  // The exact match also shows that no message about a missing cleanup function was printed.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "The roles are gone.\n");
}

TEST(RoleResolver, BearsAPluginThatOnlyKnowsMembers) {
  testing::internal::CaptureStderr();
  const RoleResolver resolver(SMALL_ROLES_PLUGIN);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("does not export 'validateRolePresence' function.\n"));
  const char* role = "admin";
  bool holds = false;
  resolver.GetSecurityMembership(0, &role, 1, &holds);
  EXPECT_TRUE(holds);
  EXPECT_FALSE(resolver.ValidateRolePresence(role));
}

TEST(RoleResolver, KnowsNoRolesWithoutAPlugin) {
  struct Case {
    const char *library, *message;
  };
  // These cases need a machine where the default library can't be loaded. The last one names a
  // library that loads but lacks the required function, so it is closed again.
  const Case kCases[] = {
      {nullptr, "Error loading roles from default library"},
      {"", "Error loading roles from default library"},
      {"/no/such/file", "Library '/no/such/file' failed to load"},
      {"libz.so.1", "Library 'libz.so.1' does not export 'getSecurityMembership' function."},
  };
  for (const Case& c : kCases) {
    testing::internal::CaptureStderr();
    const RoleResolver resolver(c.library);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(c.message));
    const char* role = "admin";
    // Starts as true, so a false afterwards must have been written by the resolver.
    bool holds = true;
    resolver.GetSecurityMembership(0, &role, 1, &holds);
    EXPECT_FALSE(holds);
    EXPECT_FALSE(resolver.ValidateRolePresence(role));
  }
}

}  // namespace
}  // namespace vorl::fs
