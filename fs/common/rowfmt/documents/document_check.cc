// Checks that callers may assert for a document that was put together from others.
#include <algorithm>
#include <vector>

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

template <class Visit>
void VisitAll(const Document& doc, const Visit& visit, uint32_t depth = 0) {
  if (depth > kMaxDocumentDepth) return;
  visit(doc);
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    const DocKeyValue* child = doc.GetKeyValueAtIndex(i);
    if (child && child->GetValue() && child->GetValue()->IsDocument()) {
      VisitAll(*child->GetValue()->GetDocument(), visit, depth + 1);
    }
  }
}

// Order numbers come from the network: they are compared, never used as sizes.
bool HasEqualOrders(const Document& doc) {
  std::vector<uint32_t> orders;
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    if (const DocKeyValue* child = doc.GetKeyValueAtIndex(i)) {
      orders.push_back(child->getOrderOfField());
    }
  }
  std::sort(orders.begin(), orders.end());
  return std::adjacent_find(orders.begin(), orders.end()) != orders.end();
}

}  // namespace

int Document::ValidateOrderOfField(const Document* root) {
  int equal = 0;
  if (root) {
    VisitAll(*root, [&](const Document& doc) { equal |= !doc.IsArray() && HasEqualOrders(doc); });
  }
  return equal;
}

int Document::ValidateNoAbsIndex() const {
  VisitAll(*this, [](const Document& doc) {
    for (uint32_t i = 0; doc.IsArray() && i < doc.GetNumChild(); ++i) {
      const DocKeyValue* child = doc.GetKeyValueAtIndex(i);
      if (!child) continue;
      VORL_ASSERT(child->IsArrayElement());
      VORL_ASSERT(child->GetArrayIndexDescriptor()->type_ == ArrayIndexTypeAssociative);
    }
  });
  return 0;
}

}  // namespace vorl::fs
