#pragma once

#include <optional>
#include <string>
#include <string_view>

// Patterns of topic names. The consumer never evaluates one: the table servers match it
// against the keys of the topics' records.
namespace vorl::fs {

class FilterMsg;

struct RegexSubscription {
  // Reads a stream's path, ":" and a pattern. If `path` is something else, there is no answer, and
  // a line in the log.
  static std::optional<RegexSubscription> ParseAndValidate(std::string_view path);

  std::string regexFullPath;  // normalised
  std::string streamName;
  std::string regexTopicNameWithPrefix;
};

// Turns a pattern for topic names into one for whole row keys.
std::string AnchoredKeyPattern(std::string_view topicPattern);

// Makes a filter for keys that match `regexToUse`, and don't match `regexBlacklist` unless that is
// empty.
FilterMsg RegexFilter(std::string_view regexToUse, std::string_view regexBlacklist = {});

}  // namespace vorl::fs
