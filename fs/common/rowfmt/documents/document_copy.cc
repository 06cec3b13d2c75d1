// Copies that need none of the original's memory, and equality.
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

template <class T>
T* AllocAndCopy(Arena* arena, const T* bytes, uint32_t count) {
  auto* copy = static_cast<T*>(arena->Allocate(count));
  if (count) memcpy(copy, bytes, count);
  return copy;
}

void CopyValue(const DocValue& from, DocValue* to, Arena* arena, uint32_t depth) {
  *to = from;
  DocValue::Storage& value = to->value;
  switch (from.type) {
    case FIELD_TYPE_UTF8:
      value.v_utf8.data = AllocAndCopy(arena, value.v_utf8.data, value.v_utf8.len);
      return;
    case FIELD_TYPE_BINARY:
      value.v_binary.data = AllocAndCopy(arena, value.v_binary.data, value.v_binary.len);
      return;
    case FIELD_TYPE_DECIMAL: {
      auto* decimal =
          new (arena->AllocateAligned(sizeof(DecimalValue))) DecimalValue(*value.v_decimal);
      decimal->data = AllocAndCopy(arena, decimal->data, decimal->len);
      value.v_decimal = decimal;
      return;
    }
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      value.v_doc = value.v_doc->CopyToArena(arena, depth + 1);
      return;
    default:
      return;
  }
}

bool SameField(const DocKeyValue* a, const DocKeyValue* b, uint32_t depth) {
  if (!a || !b) return a == b;
  if (!a->IsArrayElement() && a->CompareKey(b) != 0) return false;
  return a->GetValue() ? a->GetValue()->Equals(b->GetValue(), depth) : !b->GetValue();
}

}  // namespace

DocValue* DocValue::CopyToArena(Arena* arena, uint32_t depth) const {
  DocValue* copy = Alloc(arena);
  CopyValue(*this, copy, arena, depth);
  return copy;
}

DocKeyValue* DocKeyValue::CopyToArena(Arena* arena, uint32_t depth) const {
  DocKeyValue* copy = AllocWithValue(arena, isArrayElement_);
  copy->CopyTimes(*this);
  if (isArrayElement_) {
    *copy->arrayIndexDescriptor_ = *arrayIndexDescriptor_;
  } else {
    copy->key_ = AllocAndCopy(arena, key_, keySize_);
  }
  copy->keySize_ = keySize_;
  copy->valueSize_ = valueSize_;
  copy->orderOfField_ = orderOfField_;
  copy->hasProjectedField_ = hasProjectedField_;
  if (value_) {
    CopyValue(*value_, copy->value_, arena, depth);
  } else {
    copy->value_ = nullptr;
  }
  return copy;
}

Document* Document::CopyToArena(Arena* arena, uint32_t depth) const {
  Document* copy = Alloc(arena, isRoot_, isArray_);
  copy->CopyTimes(*this);
  copy->jsonCtx_ = jsonCtx_;
  copy->rootTimeDescriptor_ = rootTimeDescriptor_;
  copy->uncompressedDocBodySize_ = uncompressedDocBodySize_;
  copy->isFullyDecoded_ = isFullyDecoded_;
  copy->hasProjectedField_ = hasProjectedField_;
  copy->fromArrayProjection_ = fromArrayProjection_;
  if (!isFullyDecoded_) {
    PartiallyDecodedDocInfo& stored = copy->docInfo_.partial = docInfo_.partial;
    stored.buf_ = AllocAndCopy(arena, stored.buf_, stored.bufLen_);
  } else if (depth <= kMaxDocumentDepth && GetNumChild()) {
    const uint32_t count = GetNumChild();
    auto** list = static_cast<DocKeyValue**>(arena->AllocateAligned(count * sizeof(DocKeyValue*)));
    for (uint32_t i = 0; i < count; ++i) {
      const DocKeyValue* child = GetKeyValueAtIndex(i);
      list[i] = child ? child->CopyToArena(arena, depth) : nullptr;
    }
    copy->docInfo_.full = {list, count, count};
  }
  copy->sorted_ = sorted_;
  copy->names_ = names_;
  return copy;
}

bool Document::Equals(const Document* other, uint32_t depth) const {
  if (!other || isArray_ != other->isArray_) return false;
  if (depth > kMaxDocumentDepth) return true;
  if (GetNumChild() != other->GetNumChild()) return false;
  for (uint32_t i = 0; i < GetNumChild(); ++i) {
    if (!SameField(GetKeyValueAtIndex(i), other->GetKeyValueAtIndex(i), depth)) return false;
  }
  return true;
}

}  // namespace vorl::fs
