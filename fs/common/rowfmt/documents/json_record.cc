/*
 * Passes calls on to the document once the path is known to name something; otherwise setters do
 * nothing, and getters answer null or EINVAL without touching the output. Only deleteField has a
 * rule of its own for such paths. Arrays are answered as a new list of pointers in the user's
 * arena, and a record that is set into another is linked to its document, so that it can be found
 * again from the value.
 */
#include "fs/common/rowfmt/documents/json_record.h"

namespace vorl::fs {
namespace {

bool IsValid(const StringRef& path) {
  return path.data_ && path.size_;
}

}  // namespace

JsonRecord* JsonRecord::GetJsonRecordfromValue(JsonValue* value, Arena* arena) {
  if (value->GetType() != FIELD_TYPE_DOCUMENT) return nullptr;
  Document* doc = value->GetDocument();
  // A record made below isn't linked with SetJsonCtx, which is why the next call doesn't find it.
  if (doc->GetJsonCtx() || !arena) return doc->GetJsonCtx();
  auto* record = new (arena->AllocateAligned(sizeof(JsonRecord)))
      JsonRecord(nullptr, 0, arena, /*isRoot=*/false, /*isArray=*/false, /*createDocument=*/false);
  record->setDocument(doc);
  return record;
}

void JsonRecord::set(const StringRef& path, const void* bytes, uint32_t length) {
  if (IsValid(path)) jsonDoc_->set(path, bytes, length);
}

void JsonRecord::set(const StringRef& path, int64_t v) {
  if (IsValid(path)) jsonDoc_->set(path, v);
}

void JsonRecord::set(const StringRef& path, bool v) {
  if (IsValid(path)) jsonDoc_->set(path, v);
}

void JsonRecord::set(const StringRef& path, const std::string& text) {
  if (IsValid(path)) jsonDoc_->set(path, text);
}

void JsonRecord::set(const StringRef& path, const StringRef& text) {
  if (IsValid(path)) jsonDoc_->set(path, text);
}

void JsonRecord::set(const StringRef& path, JsonRecordBase* record) {
  if (!IsValid(path)) return;
  Document* doc = record->getDocument();
  // This link lets GetJsonRecordfromValue answer the same record later. The cast holds only for a
  // JsonRecord, and its document must be set already.
  doc->SetJsonCtx(static_cast<JsonRecord*>(record));
  jsonDoc_->set(path, doc);
}

void JsonRecord::setArray(const StringRef& path, JsonValue** values, int32_t count) {
  if (IsValid(path)) jsonDoc_->setArray(path, values, count);
}

JsonValue* JsonRecord::getValue(const StringRef& path) {
  return IsValid(path) ? jsonDoc_->getValue(path) : nullptr;
}

const BinaryValue* JsonRecord::getBytes(const StringRef& path) {
  return IsValid(path) ? jsonDoc_->getBytes(path) : nullptr;
}

const StringValue* JsonRecord::getString(const StringRef& path) {
  return IsValid(path) ? jsonDoc_->getString(path) : nullptr;
}

int JsonRecord::getLong(const StringRef& path, int64_t* out) {
  return IsValid(path) ? jsonDoc_->getLong(path, out) : EINVAL;
}

int JsonRecord::getBoolean(const StringRef& path, bool* out) {
  return IsValid(path) ? jsonDoc_->getBoolean(path, out) : EINVAL;
}

int JsonRecord::getArraySize(const StringRef& path, int32_t* out) {
  return IsValid(path) ? jsonDoc_->getArraySize(path, out) : EINVAL;
}

JsonValue** JsonRecord::getArray(const StringRef& path) {
  int32_t count;
  return getArrayAndSize(path, &count);
}

JsonValue** JsonRecord::getArrayAndSize(const StringRef& path, int32_t* out) {
  const Document* array = IsValid(path) ? jsonDoc_->getArrayDoc(path) : nullptr;
  if (!array) return nullptr;
  const uint32_t count = array->GetNumChild();
  *out = static_cast<int32_t>(count);
  // An empty array gets this far with a count of 0, so its null result rests on what the arena
  // answers for zero bytes.
  auto** values = static_cast<JsonValue**>(userArena_->AllocateAligned(count * sizeof(JsonValue*)));
  for (uint32_t i = 0; i < count; ++i) {
    const DocKeyValue* element = array->GetKeyValueAtIndex(i);
    // A removed element keeps its place as null, so values[i] is still the element [i] of the
    // path.
    values[i] = element ? element->GetValue() : nullptr;
  }
  return values;
}

int JsonRecord::deleteField(const StringRef& path) {
  // Not IsValid, for only {null, 0} may delete the whole record. An empty path with a pointer,
  // such as "", goes to the document instead.
  if (path.data_ || path.size_) return jsonDoc_->deleteField(path);
  jsonDoc_->SetDeleteTimeValid();
  return 0;
}

}  // namespace vorl::fs
