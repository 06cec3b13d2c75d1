#pragma once

#include <functional>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"

// The comparisons within filters. What is stored stands left of the operator.
namespace vorl::fs {
class Arena;
class Document;
class DocValue;
}  // namespace vorl::fs

namespace vorl::fs::standin {

inline constexpr char NullComparator[] = "8543f5eb";

using BytesTest = std::function<bool(std::string_view stored)>;
using ValueTest = std::function<bool(const DocValue& stored)>;

// Null for a comparison that can't be made.
BytesTest MakeBytesTest(const FilterComparatorProto& comparison);
ValueTest MakeValueTest(const FilterComparatorProto& comparison);

// Null if the bytes are anything but one document. It borrows them.
Document* ParseDocument(std::string_view bytes, bool withBody, Arena* arena);

}  // namespace vorl::fs::standin
