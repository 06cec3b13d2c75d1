#include "fs/common/rowfmt/documents/row_index_key.h"

#include <algorithm>

#include "fs/common/rowfmt/documents/document_context.h"

namespace vorl::fs {

StringRef getStackKey(Arena* arena, const std::vector<DocKeyValue*>& ancestors,
                      const DocKeyValue* field, const DocumentSerializeContext& ctx,
                      bool stackOnly) {
  if (ctx.isArrayInDocPath_ || field->GetType() == FIELD_TYPE_ARRAY) return {};
  if (!field->GetKeyLen() && !stackOnly) return {};
  uint64_t size = field->GetKeyLen();
  for (const DocKeyValue* ancestor : ancestors) size += ancestor->GetKeyLen() + 1;
  char* const key = static_cast<char*>(arena->Allocate(size));
  char* end = key;
  for (const DocKeyValue* ancestor : ancestors) {
    end = std::copy_n(ancestor->GetKey(), ancestor->GetKeyLen(), end);
    *end++ = '\0';
  }
  std::copy_n(field->GetKey(), field->GetKeyLen(), end);
  return {key, size};
}

StringRef convertToComparable(const StringRef& path, Arena* arena) {
  const StringRef key = StringRef::CopyMem(path, arena);
  char* const begin = const_cast<char*>(key.data_);
  std::replace(begin, begin + key.size_, '.', '\0');
  return key;
}

}  // namespace vorl::fs
