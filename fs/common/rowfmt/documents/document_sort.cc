#include <algorithm>
#include <string_view>
#include <vector>

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

int32_t Sign(std::strong_ordering order) {
  return order < 0 ? -1 : order > 0;
}

int32_t CompareBytes(const void* a, uint32_t aLength, const void* b, uint32_t bLength) {
  const std::string_view second(static_cast<const char*>(b), bLength);
  return std::string_view(static_cast<const char*>(a), aLength).compare(second);
}

int32_t CompareArrayKeys(const ArrayIndexDescriptor& a, const ArrayIndexDescriptor& b) {
  if (a.type_ != b.type_) return Sign(a.type_ <=> b.type_);
  if (a.index_ != b.index_) return Sign(a.index_ <=> b.index_);
  if (!a.uniqSize_ || !b.uniqSize_) return 0;
  return CompareBytes(a.uniq_, a.uniqSize_, b.uniq_, b.uniqSize_);
}

}  // namespace

int32_t DocKeyValue::CompareKey(const DocKeyValue* other) const {
  if (isArrayElement_ != other->isArrayElement_) return isArrayElement_ ? -1 : 1;
  return isArrayElement_ ? CompareArrayKeys(*arrayIndexDescriptor_, *other->arrayIndexDescriptor_)
                         : CompareBytes(key_, keySize_, other->key_, other->keySize_);
}

// The slots of removed fields come first.
bool DocKeyValue::Comparator(const DocKeyValue* a, const DocKeyValue* b) {
  return a && b ? a->CompareKey(b) < 0 : !a && b;
}

// An array keeps the order of its elements.
void Document::SortChildren() {
  if (!sorted_ && !isArray_) {
    // Most names differ early, so most comparisons need only look at numbers.
    struct Slot {
      uint64_t prefix;
      DocKeyValue* child;

      bool operator<(const Slot& other) const {
        return prefix != other.prefix ? prefix < other.prefix
                                      : DocKeyValue::Comparator(child, other.child);
      }
    };
    DocKeyValue** const children = docInfo_.full.child_;
    std::vector<Slot> slots(GetNumChild());
    for (uint32_t i = 0; i < GetNumChild(); ++i) {
      DocKeyValue* child = children[i];
      slots[i] = {child ? NamePrefix(child->key_, child->keySize_) : 0, child};
    }
    std::sort(slots.begin(), slots.end());
    for (uint32_t i = 0; i < GetNumChild(); ++i) children[i] = slots[i].child;
  }
  sorted_ = true;
}

void Document::SortRecursive(uint32_t depth) {
  if (depth > kMaxDocumentDepth || EnsureFullyDecoded() != 0) return;
  SortChildren();
  for (uint32_t i = 0; i < GetNumChild(); ++i) {
    const DocKeyValue* child = GetKeyValueAtIndex(i);
    if (child && child->value_ && child->value_->IsDocument()) {
      child->value_->GetDocument()->SortRecursive(depth + 1);
    }
  }
}

}  // namespace vorl::fs
