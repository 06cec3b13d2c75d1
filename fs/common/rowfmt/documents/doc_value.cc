/*
 * Holds the DocValue methods that allocate, adapt arguments or widen numbers. The setters of the
 * JsonValue interface turn their arguments into a StringValue, BinaryValue or Document and pass
 * them on to the inline setters, which store the type together with the value. Bytes aren't copied
 * on the way, although an arena is passed in.
 */
#include "fs/common/rowfmt/documents/doc_value.h"

#include <algorithm>

#include "fs/common/rowfmt/documents/json_record_base.h"

namespace vorl::fs {
namespace {

// Cuts a size to 32 bits. A size that no document can hold becomes the greatest number, which none
// can hold either: so such a document still isn't written.
uint32_t Length(uint64_t size) {
  return static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
}

}  // namespace

DocValue* DocValue::Alloc(Arena* arena) {
  return new (arena->AllocateAligned(sizeof(DocValue))) DocValue;
}

JsonValue* JsonValueAlloc(Arena* arena) {
  return DocValue::Alloc(arena);
}

void DocValue::SetUtf8(Arena* arena, const std::string& text) {
  SetUtf8(arena, StringRef(std::string_view(text)));
}

void DocValue::SetUtf8(Arena*, const StringRef& text) {
  SetUtf8(StringValue{reinterpret_cast<const uint8_t*>(text.data_), Length(text.size_)});
}

void DocValue::SetBinary(Arena*, const void* bytes, uint32_t length) {
  SetBinary(BinaryValue{static_cast<const uint8_t*>(bytes), length});
}

void DocValue::SetArray(JsonRecordBase* record) {
  SetArray(record->getDocument());
}

void DocValue::SetDocument(JsonRecordBase* record) {
  SetDocument(record->getDocument());
}

int64_t DocValue::INT64Value() const {
  switch (type) {
    case FIELD_TYPE_INT8:
      return value.v_int8;
    case FIELD_TYPE_INT16:
      return value.v_int16;
    case FIELD_TYPE_INT32:
      return value.v_int32;
    default:
      // Any type but the three narrower ones ends here, where Get asserts that it is INT64.
      return Get(FIELD_TYPE_INT64).v_int64;
  }
}

double DocValue::DoubleValue() const {
  switch (type) {
    case FIELD_TYPE_FLOAT:
      return value.v_float;
    case FIELD_TYPE_DOUBLE:
      return value.v_double;
    default:
      // Large integers are rounded to the nearest double: 2^63 - 1 becomes 2^63.
      return static_cast<double>(INT64Value());
  }
}

Document* DocValue::GetDocument() const {
  VORL_ASSERT(IsDocument());
  return value.v_doc;
}

}  // namespace vorl::fs
