#include "fs/client/fileclient/cc/config/vorltablemapping.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

TEST(VorlTableMappingRules, MapsNames) {
  struct Case {
    const char* what;
    const char* value;
    int rules;  // how many there are, without that for "*"
    const char* table;
    const char* path;
  };
  const char example[] = "^t_.*:/tables/,^x$:/apps/xtable,*:/user/default";
  const Case kCases[] = {
      {"a folder", example, 2, "t_orders", "/tables/t_orders"},
      {"a table", example, 2, "x", "/apps/xtable"},
      {"any other table", example, 2, "other", "/user/default/other"},
      {"no rules", "", 0, "t", ""},
      {"no rule matches", "^a:/a/", 1, "ba", ""},
      {"not anchored", "a:/p1/", 1, "xay", "/p1/xay"},
      {"the first match decides", "^a.*:/p1/,^ab.*:/p2/", 2, "abc", "/p1/abc"},
      {"a pattern that an earlier one matches", "a:/p1/,xa:/p2/", 1, "xa", "/p1/xa"},
      {"only a default", "*:/d/", 0, "t", "/d/t"},
      {"the last default holds", "*:/d1/,*:/d2/", 0, "t", "/d2/t"},
      {"not a regular expression", "(:/p1/,a:/p2/", 1, "a(", "/p2/a("},
      {"no path", "a,a:,*,b:/p/", 1, "a", ""},
      {"no pattern", ":/p/,,b:/p/", 1, "a", ""},
      {"a path with colons", "a:vorlfs://host:7222/p/", 1, "a", "vorlfs://host:7222/p/a"},
  };
  for (const Case& c : kCases) {
    const VorlTableMappingRules rules(c.value);
    EXPECT_EQ(rules.getTablePath(c.table), c.path) << c.what;
    EXPECT_EQ(rules.dumpAllRules(), c.rules) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
