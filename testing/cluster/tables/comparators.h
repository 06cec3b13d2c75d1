#pragma once

#include <functional>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"

// The comparisons within filters. The stored bytes or value stand left of the operator.
namespace vorl::fs {
class Arena;
class Document;
class DocValue;
}  // namespace vorl::fs

namespace vorl::fs::standin {

inline constexpr char NullComparator[] = "8543f5eb";

using BytesTest = std::function<bool(std::string_view stored)>;
using ValueTest = std::function<bool(const DocValue& stored)>;

// These return null for a comparison that can't be made.
BytesTest MakeBytesTest(const FilterComparatorProto& comparison);
ValueTest MakeValueTest(const FilterComparatorProto& comparison);

// Returns null if the bytes are anything but one document. The document borrows the bytes.
Document* ParseDocument(std::string_view bytes, bool withBody, Arena* arena);

}  // namespace vorl::fs::standin
