#include "fs/common/rowfmt/documents/projection.h"

#include <algorithm>

#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {

int Projection::Add(const StringRef& path, bool intoArrays) {
  JsonFieldNameParser parser(path);
  Projection* node = this;
  uint32_t depth = 0;
  JsonFieldNameParserFieldType type = JsonFieldTypeDoc;
  do {
    const bool isElement = type == JsonFieldTypeArray;
    const char* text;
    uint32_t length;
    if (parser.GetNextField(&text, &length, &type) || ++depth > kMaxDocumentDepth) return EINVAL;
    if (isElement && (!intoArrays || parser.isEntireArray())) break;
    const std::string_view wanted(text, length);
    const auto known = std::find_if(node->below.begin(), node->below.end(), [&](auto& field) {
      return field.name == wanted && field.isElement == isElement;
    });
    if (known == node->below.end()) {
      node = &node->below.emplace_back(Projection{wanted, isElement, {}});
    } else {
      node = &*known;
      if (node->below.empty()) return 0;
    }
  } while (type != JsonFieldTypeScalar);
  node->below.clear();
  return 0;
}

}  // namespace vorl::fs
