/*
 * Builds and parses the row keys of a stream. Numbers have a fixed width, so byte order is numeric
 * order and a partition's rows sort by offset. PartitionKey::Of and MessageKey are each other's
 * reverse and have to agree on all widths.
 */
#include "testing/cluster/stream_keys.h"

#include <algorithm>

namespace vorl::fs::standin {
namespace {

constexpr std::string_view Digits = "0123456789abcdef";
constexpr size_t PartitionWidth = 3, UniqWidth = 8, OffsetWidth = 16;

// On failure `text` stays as it was, so the caller can still use the rest.
std::optional<uint64_t> TakeHex(std::string_view* text, size_t width) {
  if (text->size() < width) return std::nullopt;
  uint64_t number = 0;
  for (const char c : text->substr(0, width)) {
    const size_t digit = Digits.find(c);
    if (digit == Digits.npos) return std::nullopt;
    number = number << 4 | digit;
  }
  text->remove_prefix(width);
  return number;
}

// Writes the highest digit first: 10 in width 3 gives "00a". Digits beyond the width are dropped.
void AddHex(uint64_t number, size_t width, std::string* text) {
  while (width-- > 0) *text += Digits[number >> 4 * width & 15];
}

}  // namespace

std::optional<PartitionKey> PartitionKey::Of(std::string_view key) {
  if (!key.starts_with("\3p")) return std::nullopt;
  std::string_view rest = key.substr(2);
  const auto partition = TakeHex(&rest, PartitionWidth);
  const size_t colon = rest.find(':');
  // The first colon ends the name. At position 1 it would make the name empty.
  if (!partition || !rest.starts_with('t') || colon == rest.npos || colon == 1) return std::nullopt;
  const std::string_view topic = rest.substr(1, colon - 1);
  rest.remove_prefix(colon + 1);
  const auto uniq = TakeHex(&rest, UniqWidth);
  if (!uniq) return std::nullopt;
  // All that has been parsed so far, up to and including uniq.
  const std::string_view prefix = key.substr(0, key.size() - rest.size());
  std::optional<int64_t> offset = TakeHex(&rest, OffsetWidth);
  // A value of 2^63 or more doesn't fit an offset and counts as none.
  if (offset && *offset < 0) offset.reset();
  return PartitionKey{prefix, topic, static_cast<int>(*partition), static_cast<uint32_t>(*uniq),
                      offset, rest};
}

int PartitionKey::Count() const {
  int number = 0;
  // Takes 7 bits from each pair of characters, lowest first: "8<10" gives 72 + 128 = 200. Four
  // pairs are 28 bits, so the result can't turn negative. Zero bytes give 0.
  for (size_t i = 0; i < std::min<size_t>(count.size() / 2, 4); ++i) {
    number |= ((count[2 * i] & 15) | (count[2 * i + 1] & 7) << 4) << 7 * i;
  }
  return number;
}

std::string TopicKey(std::string_view topic) {
  return std::string("\3T").append(topic);
}

std::string AssignmentKey(std::string_view topic, uint32_t uniq, std::string_view group) {
  std::string key = std::string("\3at").append(topic).append(":");
  AddHex(uniq, UniqWidth, &key);
  return key.append("G").append(group);
}

std::string AssignmentField(int partition) {
  std::string name = "p";
  AddHex(partition, PartitionWidth, &name);
  return name;
}

std::string PartitionPrefix(std::string_view topic, int partition, uint32_t uniq) {
  std::string key = "\3p";
  AddHex(partition, PartitionWidth, &key);
  key.append("t").append(topic).append(":");
  AddHex(uniq, UniqWidth, &key);
  return key;
}

std::string MessageKey(std::string_view prefix, int64_t offset, int count) {
  std::string key;
  key.reserve(prefix.size() + OffsetWidth + 2);
  key = prefix;
  AddHex(offset, OffsetWidth, &key);
  // Adds nothing for a count of 0. The 8 in the second character says that more follows, so 200
  // becomes "8<" and then "10".
  for (; count > 0; count >>= 7) {
    key += static_cast<char>('0' | (count & 15));
    key += static_cast<char>('0' | (count >> 4 & 7) | (count > 127 ? 8 : 0));
  }
  return key;
}

std::string AppendKey(std::string_view prefix) {
  return MessageKey(prefix, INT64_MAX).append(2, '\0');
}

}  // namespace vorl::fs::standin
