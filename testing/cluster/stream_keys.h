#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The row keys of a stream, as its servers see them. Nothing here is shared with the library
// that it checks. Numbers are in lower-case hex.
//
//   a topic     03 'T' name
//   a group's   03 'a' 't' name ':' uniq(8) 'G' group        with a field 'p' partition(3) each
//   messages    03 'p' partition(3) 't' name ':' uniq(8)     the partition's prefix
//               offset(16)                                   of the row's first message
//               count                                        may be missing
//
// The count is a varint, each of whose bytes is spelled as two characters from '0' to '?',
// the low half first. A producer sends the greatest offset, and two zero bytes for a count.
namespace vorl::fs::standin {

// Views into a key.
struct PartitionKey {
  std::string_view prefix, topic;
  int partition;
  uint32_t uniq;
  std::optional<int64_t> offset;  // nothing if the key ends before it is complete
  std::string_view count;         // as it is spelled

  // Nothing unless `key` begins with a partition's prefix.
  static std::optional<PartitionKey> Of(std::string_view key);
  // 0 if the key doesn't tell.
  int Count() const;
};

std::string TopicKey(std::string_view topic);
std::string AssignmentKey(std::string_view topic, uint32_t uniq, std::string_view group);
std::string AssignmentField(int partition);
std::string PartitionPrefix(std::string_view topic, int partition, uint32_t uniq);
// Without a count if that is 0.
std::string MessageKey(std::string_view prefix, int64_t offset, int count = 0);
// What a producer sends. No key of the partition is greater.
std::string AppendKey(std::string_view prefix);

}  // namespace vorl::fs::standin
