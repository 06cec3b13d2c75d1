#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"

// The comparisons in filter texts: RowFilter(>=, 'binary:row5').
namespace vorl::fs {

// The text that stands for a kind of filter or comparator in the messages.
std::string FilterId(uint32_t hashCode);

// These two functions fill in a part of a filter's message. They answer 0, or EINVAL if `text`
// isn't valid. After an error the message must not be sent.

// `text` is one of < <= = != >= >.
int setCompareOp(FilterComparatorProto* proto, std::string_view text);

// `text` is "type:value". The type is binary, binaryprefix, regexstring or substring.
int setComparatorProto(ComparatorProto* proto, std::string_view text);

}  // namespace vorl::fs
