#include "fs/common/rowfmt/documents/family_split.h"

#include <cstdio>
#include <vector>

#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {
namespace {

// A field that a family stores. The field is missing from its document as long as this object
// lives, so that no other family stores it too.
class Subtree {
 public:
  Subtree() = default;
  Subtree(const Subtree&) = delete;
  ~Subtree() {
    if (field_) parent_->SetKeyValueAtIndex(slot_, field_);
  }

  void Take(Document* parent, uint32_t slot) {
    parent_ = parent;
    slot_ = slot;
    field_ = parent->GetKeyValueAtIndex(slot);
    parent->RemoveChild(slot);
  }
  DocValue* value() const { return field_ ? field_->GetValue() : nullptr; }

 private:
  Document* parent_ = nullptr;
  uint32_t slot_ = 0;
  DocKeyValue* field_ = nullptr;
};

int setUpFamilyInfo(Document* doc, SerFamInfo* family, Subtree* subtree) {
  family->action = SerAction::SetBuffer;
  if (family->jsonPath.empty()) return 0;
  JsonFieldNameParser path(family->jsonPath);
  for (;;) {
    if (const int err = doc->EnsureFullyDecoded()) return err;
    const char* name;
    uint32_t length;
    JsonFieldNameParserFieldType type;
    if (const int err = path.GetNextField(&name, &length, &type)) {
      printf("Parse failed for path=%s with err=%d\n", family->jsonPath.ToString().c_str(), err);
      return err;
    }
    const int32_t slot = doc->FindElement(name, length);
    if (slot < 0) {
      family->action = SerAction::NoAction;
      return 0;
    }
    if (type == JsonFieldTypeScalar) {
      subtree->Take(doc, static_cast<uint32_t>(slot));
      return 0;
    }
    const DocKeyValue* field = doc->GetKeyValueAtIndex(static_cast<uint32_t>(slot));
    if (field->GetType() != FIELD_TYPE_DOCUMENT) {
      family->action = SerAction::DeleteCF;
      return 0;
    }
    doc = field->GetValue()->GetDocument();
  }
}

bool HasFields(const Document& doc) {
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    if (doc.GetKeyValueAtIndex(i)) return true;
  }
  return false;
}

// The document that a family other than the default one stores. If `subtree` is null, the document
// has no field. It then deletes all that the family has stored.
Document* FamilyDocument(Arena* arena, DocValue* subtree) {
  Document* doc = Document::Alloc(arena, true, false);
  doc->SetUpdateTimeValid();
  doc->SetDeleteTimeValid();
  if (!subtree) return doc;
  doc->SetCreateTimeValid();
  DocKeyValue* field = DocKeyValue::Alloc(arena, false);
  field->SetKeyValue(kdummyKeyName, kdummyKeyLen, subtree);
  field->SetCreateTimeValid();
  field->SetUpdateTimeValid();
  doc->AppendElement(field, true);
  return doc;
}

int Serialize(Document* doc, Arena* arena, StringRef* out) {
  DocumentSerializeContext ctx;
  doc->InitContext(false, &ctx);
  const uint32_t size = doc->GetRowColSerializedSizeWithCtx(&ctx);
  if (!size) return EINVAL;
  BufferSink sink(arena->Allocate(size), size);
  ByteWriter writer(AppendBytes, &sink);
  *out = {reinterpret_cast<const char*>(sink.data), size};
  return doc->RowColSerializeWithCtx(&writer, &ctx);
}

}  // namespace

int getPerFamilySerBuffers(Arena* arena, Document* doc, std::span<SerFamInfo> families) {
  if (!doc) return EINVAL;
  if (const int err = doc->EnsureFullyDecoded()) return err;
  // Writing a document sorts it, which would move the slots from which fields have been taken.
  doc->SortRecursive();
  std::vector<Subtree> subtrees(families.size());
  for (size_t i = 0; i < families.size(); ++i) {
    if (const int err = setUpFamilyInfo(doc, &families[i], &subtrees[i])) return err;
  }
  for (size_t i = 0; i < families.size(); ++i) {
    SerFamInfo& family = families[i];
    family.serBuf = {};
    const bool isDefault = family.jsonPath.empty();
    if (isDefault ? !HasFields(*doc) : family.action == SerAction::NoAction) continue;
    Document* stored = isDefault ? doc : FamilyDocument(arena, subtrees[i].value());
    if (const int err = Serialize(stored, arena, &family.serBuf)) return err;
  }
  return 0;
}

}  // namespace vorl::fs
