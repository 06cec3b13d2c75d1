#pragma once

#include <string_view>
#include <vector>

#include "fs/common/string_ref.h"

namespace vorl::fs {

// What is wanted of a document: a tree of the fields at some paths.
//
// The names point into the paths, which have to stay.
struct Projection {
  std::string_view name;          // the field's name, or an element's index
  bool isElement = false;         // of an array
  std::vector<Projection> below;  // what is wanted inside the field; none: all of it

  // Adds a path. Call this on the root of the tree, whose children are the fields of the document.
  // Without `intoArrays` a path ends at the first array in it. 0, or EINVAL for a malformed path.
  int Add(const StringRef& path, bool intoArrays);
};

}  // namespace vorl::fs
