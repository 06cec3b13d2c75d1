#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"

// The comparisons in filter texts: RowFilter(>=, 'binary:row5').
namespace vorl::fs {

// How the kind of a filter or a comparator stands in its message.
std::string FilterId(uint32_t hashCode);

// Both answer 0, or EINVAL when the text means nothing; then the message isn't fit to
// be sent.

// One of < <= = != >= >.
int setCompareOp(FilterComparatorProto* proto, std::string_view text);

// "type:value", the type being binary, binaryprefix, regexstring or substring.
int setComparatorProto(ComparatorProto* proto, std::string_view text);

}  // namespace vorl::fs
