/*
 * Checks and builds the names of topics, prints names for the log and hashes them as table keys.
 * CheckFullPathIsValid() cuts a full name at its separator and leaves the part behind it to
 * CheckTopicNameIsValid(), so both agree on what a topic may be called. The checks allocate
 * nothing: the parts they give are views that live no longer than the caller's text.
 */
#include "fs/client/quibra/cc/types.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/trace.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {
namespace {

constexpr size_t LongestTopic = 255;

bool IsTopicCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-' || c == '.';
}

}  // namespace

int CheckTopicNameIsValid(std::string_view topicName, bool* isRegex) {
  if (isRegex) *isRegex = false;
  if (topicName.empty() || topicName.size() > LongestTopic) return EINVAL;
  if (topicName == "." || topicName == "..") return EINVAL;
  if (std::all_of(topicName.begin(), topicName.end(), IsTopicCharacter)) return 0;
  if (!isRegex) return EINVAL;
  *isRegex = true;
  return 0;
}

int CheckFullPathIsValid(std::string_view fullPath, std::string_view* streamPath,
                         std::string_view* topic, bool* isRegex) {
  if (isRegex) *isRegex = false;
  if (!fullPath.starts_with('/')) return EINVAL;
  const size_t lastSlash = fullPath.rfind('/');
  // The search starts at the last slash, so "/a:b/s:t" gives "/a:b/s" and "t", while "/s:a/b" has
  // no separator and fails. A pattern may hold further colons: "/s:a:b" gives the topic "a:b".
  const size_t separator = fullPath.find(':', lastSlash);
  if (separator == std::string_view::npos || separator == lastSlash + 1) return EINVAL;
  if (const int err = CheckTopicNameIsValid(fullPath.substr(separator + 1), isRegex)) return err;
  if (streamPath) *streamPath = fullPath.substr(0, separator);
  if (topic) *topic = fullPath.substr(separator + 1);
  return 0;
}

std::string FullTopicName(std::string_view streamPath, std::string_view topic) {
  std::string name;
  name.reserve(streamPath.size() + 1 + topic.size());
  name.append(streamPath).append(1, ':').append(topic);
  return name;
}

std::string PrintableName(std::string_view name) {
  char text[64];
  return DumpPrintableString(name.data(), name.size(), text, sizeof text);
}

size_t QuibraStrRefHashFunction::operator()(std::string_view key) const {
  return MurmurHash64A(key.data(), key.size(), 0x7fffffff);
}

}  // namespace vorl::fs
