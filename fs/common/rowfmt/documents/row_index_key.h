#pragma once

#include <vector>

#include "fs/common/rowfmt/documents/document.h"

// The keys of a row index: the names of the fields around a field, outermost first, and then the
// field's own name, with a 0x00 between each two.
namespace vorl::fs {

// The key of a field. Empty when the field gets none: when it is an array or lies in one, or when
// it has no name and `stackOnly` isn't set.
StringRef getStackKey(Arena* arena, const std::vector<DocKeyValue*>& ancestors,
                      const DocKeyValue* field, const DocumentSerializeContext& ctx,
                      bool stackOnly);

// The key of the field at a path without indexes. In the arena, or on the heap
// (free it with delete[]) when there is none.
StringRef convertToComparable(const StringRef& path, Arena* arena = nullptr);

}  // namespace vorl::fs
