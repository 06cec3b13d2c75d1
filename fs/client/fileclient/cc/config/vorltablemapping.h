#pragma once

#include <regex.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vorl::fs {

// Turns short names of tables into paths. The rules are one text:
//
//   pattern:path,pattern:path,...
//
// A pattern is an extended regular expression, which may match anywhere in the name. The first rule
// that matches decides. If its path ends in "/", that is the folder of the table, else it is the
// table itself. The path of the pattern "*" is the folder of all tables that no rule matches.
class VorlTableMappingRules {
 public:
  explicit VorlTableMappingRules(std::string_view mappingRulesValue);

  // Empty if no rule applies.
  std::string getTablePath(const std::string& tableName) const;
  // Logs all rules except that for "*", and answers their number.
  int dumpAllRules() const;

 private:
  struct FreePattern {
    void operator()(regex_t* pattern) const;
  };
  struct Rule {
    bool matches(const std::string& path) const;

    std::unique_ptr<regex_t, FreePattern> pattern;
    std::string glob;  // the pattern's text
    std::string uri;
  };

  void AddRule(std::string_view text);
  bool IsDuplicate(const Rule& added) const;

  std::vector<Rule> rules;
  std::string defaultTablePath;
};

}  // namespace vorl::fs
