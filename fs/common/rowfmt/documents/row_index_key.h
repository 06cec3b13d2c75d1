#pragma once

#include <vector>

#include "fs/common/rowfmt/documents/document.h"

// The keys of a row index: the names of the fields around a field, outermost
// first, and its own, with a 0x00 between each two.
namespace vorl::fs {

// Empty when the field gets no key: it lies in an array or is one, or has no name
// (which `stackOnly` lets pass).
StringRef getStackKey(Arena* arena, const std::vector<DocKeyValue*>& ancestors,
                      const DocKeyValue* field, const DocumentSerializeContext& ctx,
                      bool stackOnly);

// The key of the field at a path without indexes. In the arena, or on the heap
// (free it with delete[]) when there is none.
StringRef convertToComparable(const StringRef& path, Arena* arena = nullptr);

}  // namespace vorl::fs
