/*
 * Checks path joining against a table, and loads zlib, which the host must have, to look up one
 * function that exists and one that doesn't.
 */
#include "fs/common/host/plugin.h"

#include <gtest/gtest.h>

namespace vorl::fs::utils {
namespace {

TEST(Plugin, AppendsPaths) {
  struct Case {
    const char *parent, *child, *path;
  };
  // Slashes are added but never removed, so two stay two. An empty parent adds none, or "x.so"
  // would become an absolute path.
  const Case kCases[] = {
      {"/opt/lib", "x.so", "/opt/lib/x.so"},
      {"/opt/lib/", "x.so", "/opt/lib/x.so"},
      {"/opt/lib", "/x.so", "/opt/lib/x.so"},
      {"/opt/lib/", "/x.so", "/opt/lib//x.so"},
      {"", "x.so", "x.so"},
  };
  for (const Case& c : kCases) EXPECT_EQ(AppendPath(c.parent, c.child), c.path);
}

TEST(Plugin, FindsAFunction) {
  void* library = LoadSO("libz.so.1");
  ASSERT_NE(library, nullptr);
  auto* version = ResolveFunction<const char*()>(library, "zlibVersion");
  ASSERT_NE(version, nullptr);
  EXPECT_EQ(version()[0], '1');
  EXPECT_EQ(ResolveFunction<void()>(library, "no_such_function"), nullptr);
  EXPECT_EQ(LoadSO("/no/such/folder", "x.so"), nullptr);
}

}  // namespace
}  // namespace vorl::fs::utils
