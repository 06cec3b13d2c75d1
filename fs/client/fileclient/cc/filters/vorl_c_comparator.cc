#include "fs/client/fileclient/cc/filters/vorl_c_comparator.h"

#include <cerrno>
#include <cstdio>

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::FiltersVorlCComparator;

constexpr struct {
  std::string_view text;
  CompareOpProto value;
} kCompareOps[] = {
    {"<=", LESS_OR_EQUAL}, {"<", LESS},       {">=", GREATER_OR_EQUAL},
    {">", GREATER},        {"!=", NOT_EQUAL}, {"=", EQUAL},
};

template <class Message, auto Set>
std::string Serialize(std::string_view value) {
  Message message;
  *(message.*Set)() = value;
  return message.SerializeAsString();
}

constexpr struct {
  std::string_view type;
  std::string_view name;
  uint32_t id;
  std::string (*serialize)(std::string_view value);
} kComparators[] = {
    {"binary", "BinaryComparator", 0x05f39865,
     Serialize<BinaryComparatorProto, &BinaryComparatorProto::mutable_comparable>},
    {"binaryprefix", "BinaryPrefixComparator", 0xdf087157,
     Serialize<BinaryPrefixComparatorProto, &BinaryPrefixComparatorProto::mutable_comparable>},
    {"regexstring", "RegexStringComparator", 0xe2d7ba40,
     Serialize<RegexStringComparatorProto, &RegexStringComparatorProto::mutable_pattern>},
    {"substring", "SubstringComparator", 0x0f960e99,
     Serialize<SubstringComparatorProto, &SubstringComparatorProto::mutable_substr>},
};

}  // namespace

std::string FilterId(uint32_t hashCode) {
  char text[9];
  snprintf(text, sizeof(text), "%08x", hashCode);
  return text;
}

int setCompareOp(FilterComparatorProto* proto, std::string_view text) {
  for (const auto& op : kCompareOps) {
    if (text != op.text) continue;
    GTRACE(TableFilter, DEBUG, "CompareOp: %s", CompareOpProto_Name(op.value));
    proto->set_compareop(op.value);
    return 0;
  }
  GTRACE(TableFilter, ERROR, "Invalid compare op: %s", text.substr(0, 2));
  return EINVAL;
}

int setComparatorProto(ComparatorProto* proto, std::string_view text) {
  const size_t separator = text.find(':');
  if (separator == text.npos) {
    GTRACE(TableFilter, ERROR, " %s is not a valid comparator.", text);
    GTRACE(TableFilter, ERROR, "No separator found in comparator argument");
    return EINVAL;
  }
  const std::string_view type = text.substr(0, separator), value = text.substr(separator + 1);
  for (const auto& comparator : kComparators) {
    if (type != comparator.type) continue;
    GTRACE(TableFilter, DEBUG, "%s: %s", comparator.name, value);
    proto->set_name(FilterId(comparator.id));
    proto->set_serializedcomparator(comparator.serialize(value));
    return 0;
  }
  GTRACE(TableFilter, ERROR, "Invalid comparator format");
  return EINVAL;
}

}  // namespace vorl::fs
