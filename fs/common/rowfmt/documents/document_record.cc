// Document as a JsonRecordBase: typed values at field paths.
#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {
namespace {

// Null unless the value at the path is of this type. No value is converted.
DocValue* Typed(Document* doc, const StringRef& path, FIELDTYPE type) {
  DocValue* value = doc->getValue(path);
  return value && value->GetType() == type ? value : nullptr;
}

}  // namespace

void Document::set(const StringRef& path, DocValue* value) {
  JsonFieldNameParser parser(path);
  createOrInsertElement(&parser, value);
}

void Document::set(const StringRef& path, const void* bytes, uint32_t length) {
  if (DocValue* value = NewValueAt(path)) value->SetBinary(GetArena(), bytes, length);
}

void Document::set(const StringRef& path, int64_t v) {
  if (DocValue* value = NewValueAt(path)) value->SetInt64(v);
}

void Document::set(const StringRef& path, int8_t v) {
  if (DocValue* value = NewValueAt(path)) value->SetInt8(v);
}

void Document::set(const StringRef& path, bool v) {
  if (DocValue* value = NewValueAt(path)) value->SetBool(v);
}

void Document::set(const StringRef& path, const std::string& text) {
  set(path, StringRef(std::string_view(text)));
}

void Document::set(const StringRef& path, const StringRef& text) {
  if (DocValue* value = NewValueAt(path)) value->SetUtf8(GetArena(), text);
}

void Document::set(const StringRef& path, JsonRecordBase* record) {
  set(path, record->getDocument());
}

void Document::set(const StringRef& path, Document* doc) {
  set(path, doc->AsDocValue());
}

// Each element gets its place as its key, and keeps this key in later updates.
void Document::setArray(const StringRef& path, JsonValue** values, int32_t count) {
  const bool isRoot = path.size_ == 1 && path.data_[0] == '\0';
  Document* array = Alloc(GetArena(), isRoot, true);
  for (int32_t i = 0; i < count; ++i) {
    if (!values[i]) continue;  // a removed element, as getArray lists it
    if (values[i]->IsDocument()) values[i]->GetDocument()->SetRoot(false);
    auto* key = new (GetArena()->AllocateAligned(sizeof(ArrayIndexDescriptor)))
        ArrayIndexDescriptor(ArrayIndexDescriptor::AssociativeFromIndex(i));
    DocKeyValue* element = DocKeyValue::Alloc(GetArena(), true);
    element->SetArrayKeyValue(key, static_cast<DocValue*>(values[i]));
    element->SetCreateTimeValid();
    element->SetUpdateTimeValid();
    array->AppendElement(element, false);
  }
  set(path, array);
}

DocValue* Document::getValue(const StringRef& path) {
  return GetValueAtPath(path.data_, static_cast<uint32_t>(path.size_));
}

const BinaryValue* Document::getBytes(const StringRef& path) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_BINARY);
  return value ? &value->value.v_binary : nullptr;
}

const StringValue* Document::getString(const StringRef& path) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_UTF8);
  return value ? &value->value.v_utf8 : nullptr;
}

int Document::getLong(const StringRef& path, int64_t* out) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_INT64);
  if (!value) return EINVAL;
  *out = value->value.v_int64;
  return 0;
}

int Document::getInt8(const StringRef& path, int8_t* out) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_INT8);
  if (!value) return EINVAL;
  *out = value->value.v_int8;
  return 0;
}

int Document::getBoolean(const StringRef& path, bool* out) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_BOOL);
  if (!value) return EINVAL;
  *out = value->value.v_bool;
  return 0;
}

int Document::getArraySize(const StringRef& path, int32_t* out) {
  const Document* array = getArrayDoc(path);
  if (!array) return EINVAL;
  *out = static_cast<int32_t>(array->GetNumChild());
  return 0;
}

Document* Document::getArrayDoc(const StringRef& path) {
  const DocValue* value = Typed(this, path, FIELD_TYPE_ARRAY);
  return value ? value->GetDocument() : nullptr;
}

int Document::deleteField(const StringRef& path) {
  JsonFieldNameParser parser(path);
  return DeleteElement(&parser);
}

}  // namespace vorl::fs
