#pragma once

#include <optional>
#include <string>
#include <string_view>

// Patterns of topic names. The consumer never evaluates one: the table servers match it
// against the keys of the topics' records.
namespace vorl::fs {

class FilterMsg;

struct RegexSubscription {
  // Of a stream's path, ":" and a pattern. Nothing, and a line in the log, if it isn't that.
  static std::optional<RegexSubscription> ParseAndValidate(std::string_view path);

  std::string regexFullPath;  // normalised
  std::string streamName;
  std::string regexTopicNameWithPrefix;
};

// The pattern for whole row keys.
std::string AnchoredKeyPattern(std::string_view topicPattern);

// Passes the keys that match the one pattern, and not the other unless that is empty.
FilterMsg RegexFilter(std::string_view regexToUse, std::string_view regexBlacklist = {});

}  // namespace vorl::fs
