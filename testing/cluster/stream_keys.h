#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The row keys of a stream, as its servers see them. This code shares nothing with the library that
// the stand-in tests. Numbers are in lower-case hex.
//
//   topic        03 'T' name
//   assignments  03 'a' 't' name ':' uniq(8) 'G' group      a field 'p' partition(3) for each one
//   messages     03 'p' partition(3) 't' name ':' uniq(8)   the partition's prefix
//                offset(16)                                 of the row's first message
//                count                                      may be missing
//
// The count is a varint. Each of its bytes is spelled as two characters from '0' to '?', the low
// half first. In a new row's key, a producer sends the greatest offset, and two zero bytes for the
// count.
namespace vorl::fs::standin {

// The parts of a row key of messages, as views into that key.
struct PartitionKey {
  std::string_view prefix, topic;
  int partition;
  uint32_t uniq;
  std::optional<int64_t> offset;  // nothing if the key ends before it is complete
  std::string_view count;         // as it is spelled

  // Returns nothing unless `key` begins with a partition's prefix.
  static std::optional<PartitionKey> Of(std::string_view key);
  // The number of messages in the row, or 0 if the key doesn't tell.
  int Count() const;
};

std::string TopicKey(std::string_view topic);
std::string AssignmentKey(std::string_view topic, uint32_t uniq, std::string_view group);
std::string AssignmentField(int partition);
std::string PartitionPrefix(std::string_view topic, int partition, uint32_t uniq);
// If `count` is 0, the key has none.
std::string MessageKey(std::string_view prefix, int64_t offset, int count = 0);
// The key with which a producer sends a new row. It is above all stored keys of the partition.
std::string AppendKey(std::string_view prefix);

}  // namespace vorl::fs::standin
