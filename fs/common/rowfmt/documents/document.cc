#include "fs/common/rowfmt/documents/document.h"

#include <algorithm>

namespace vorl::fs {
DocKeyValue* DocKeyValue::Alloc(Arena* arena, bool isArrayElement) {
  return new (arena->AllocateAligned(sizeof(DocKeyValue))) DocKeyValue(arena, isArrayElement);
}

void DocKeyValue::SetArrayAbsIndexAndValue(uint32_t index, DocValue* value) {
  auto* key = new (arena_->AllocateAligned(sizeof(ArrayIndexDescriptor)))
      ArrayIndexDescriptor(ArrayIndexDescriptor::Absolute(index));
  SetArrayKeyValue(key, value);
}

void DocKeyValue::SetArrayKeyValue(ArrayIndexDescriptor* key, DocValue* value) {
  arrayIndexDescriptor_ = key;
  keySize_ = 0;
  value_ = value;
}

void DocKeyValue::SetDocument(Document* doc) {
  value_ = DocValue::Alloc(arena_);
  if (doc->IsArray()) {
    value_->SetArray(doc);
  } else {
    value_->SetDocument(doc);
  }
}

Document::Document(Arena* arena, bool isRoot, bool isArray)
    : TimeDescriptor(arena), isRoot_(isRoot), isArray_(isArray) {
  if (isArray) {
    asDocValue_.SetArray(this);
  } else {
    asDocValue_.SetDocument(this);
  }
}

Document* Document::Alloc(Arena* arena, bool isRoot, bool isArray) {
  return new (arena->AllocateAligned(sizeof(Document))) Document(arena, isRoot, isArray);
}

void Document::GrowChildList() {
  FullyDecodedDocInfo& info = docInfo_.full;
  const uint32_t room = info.numAllocChild_ ? 2 * info.numAllocChild_ : 8;
  auto** list = static_cast<DocKeyValue**>(arena_->AllocateAligned(room * sizeof(DocKeyValue*)));
  std::copy_n(info.child_, info.numChild_, list);
  info.child_ = list;
  info.numAllocChild_ = room;
}

}  // namespace vorl::fs
