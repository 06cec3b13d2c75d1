#include "fs/client/fileclient/cc/config/vorltablemapping.h"

#include "fs/common/take_token.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {
constexpr auto ThisFile = TraceFile::ConfigVorltablemapping;
}

void VorlTableMappingRules::FreePattern::operator()(regex_t* pattern) const {
  regfree(pattern);
  delete pattern;
}

bool VorlTableMappingRules::Rule::matches(const std::string& path) const {
  return regexec(pattern.get(), path.c_str(), 0, nullptr, 0) == 0;
}

VorlTableMappingRules::VorlTableMappingRules(std::string_view mappingRulesValue) {
  while (!mappingRulesValue.empty()) AddRule(TakeToken(&mappingRulesValue, ','));
}

void VorlTableMappingRules::AddRule(std::string_view text) {
  Rule rule;
  rule.glob = TakeToken(&text, ':');
  rule.uri = text;
  if (rule.glob.empty() || rule.uri.empty()) {
    GTRACE(LibHdfsFCClusterConf, ERROR, "Mapping rule '%s:%s' is incomplete, ignoring", rule.glob,
           rule.uri);
    return;
  }
  if (rule.glob == "*") {
    defaultTablePath = rule.uri;
    return;
  }
  if (IsDuplicate(rule)) return;

  auto pattern = std::make_unique<regex_t>();
  if (regcomp(pattern.get(), rule.glob.c_str(), REG_EXTENDED | REG_NOSUB) != 0) {
    GTRACE(LibHdfsFCClusterConf, ERROR, "Error compiling regeular expression for %s", rule.glob);
    return;
  }
  rule.pattern.reset(pattern.release());
  rules.push_back(std::move(rule));
}

bool VorlTableMappingRules::IsDuplicate(const Rule& added) const {
  bool found = false;
  for (const Rule& rule : rules) {
    if (!rule.matches(added.glob)) continue;
    GTRACE(LibHdfsFCClusterConf, ERROR,
           "Duplicate mapping %s found, ignoring. Original rule '%s:%s'", added.glob, rule.glob,
           rule.uri);
    found = true;
  }
  return found;
}

std::string VorlTableMappingRules::getTablePath(const std::string& tableName) const {
  for (const Rule& rule : rules) {
    if (rule.matches(tableName)) return rule.uri.ends_with('/') ? rule.uri + tableName : rule.uri;
  }
  if (defaultTablePath.empty()) return {};
  return defaultTablePath + (defaultTablePath.ends_with('/') ? "" : "/") + tableName;
}

int VorlTableMappingRules::dumpAllRules() const {
  for (const Rule& rule : rules) {
    GTRACE(LibHdfsFCClusterConf, DEBUG, "MappingRule: %s:%s", rule.glob, rule.uri);
  }
  return static_cast<int>(rules.size());
}

}  // namespace vorl::fs
