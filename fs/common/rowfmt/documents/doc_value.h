#pragma once

#include <cstdint>
#include <string>

#include "fs/common/arena.h"
#include "fs/common/assert.h"
#include "fs/common/decimal/decimal.h"
#include "fs/common/string_ref.h"

// One value of a document: its types, and the interface through which callers
// outside the row formats use it.
namespace vorl::fs {

class Document;
class JsonRecordBase;

// Stored in 5 bits of a field's first byte.
enum FIELDTYPE : uint32_t {
  FIELD_TYPE_EOD = 0,  // ends a body; also a value that hasn't been set
  FIELD_TYPE_NULL = 1,
  FIELD_TYPE_BOOL = 2,
  FIELD_TYPE_UTF8 = 3,
  FIELD_TYPE_INT8 = 4,
  FIELD_TYPE_INT16 = 5,
  FIELD_TYPE_INT32 = 6,
  FIELD_TYPE_INT64 = 7,
  FIELD_TYPE_FLOAT = 8,
  FIELD_TYPE_DOUBLE = 9,
  FIELD_TYPE_DECIMAL = 10,
  FIELD_TYPE_DATE = 11,       // days since 1970-01-01
  FIELD_TYPE_TIME = 12,       // milliseconds since midnight
  FIELD_TYPE_TIMESTAMP = 13,  // milliseconds since 1970-01-01 00:00:00 UTC
  FIELD_TYPE_INTERVAL = 14,
  FIELD_TYPE_BINARY = 15,
  FIELD_TYPE_DOCUMENT = 16,
  FIELD_TYPE_ARRAY = 17,
};

// How many bytes a value takes whose type is stored as it lies in memory; 0 for all other types.
inline uint32_t FixedWidth(FIELDTYPE type) {
  constexpr uint8_t kWidths[] = {0, 0, 0, 0, 1, 2, 4, 8, 4, 8};
  return type < sizeof(kWidths) ? kWidths[type] : 0;
}

// What an update does with a value.
enum OPTYPE : uint32_t {
  OP_NONE = 0,
  OP_SET_OR_REPLACE = 1,
  OP_SET = 2,
  OP_DELETE = 3,
  OP_APPEND = 4,
  OP_INCREMENT = 5,
  OP_MERGE = 6,
};

struct StringValue {
  const uint8_t* data;
  uint32_t len;
};

struct BinaryValue {
  const uint8_t* data;
  uint32_t len;
};

// A value as the users of documents see it. Each getter is for values of its own type only, so call
// GetType first.
class JsonValue {
 public:
  FIELDTYPE type = FIELD_TYPE_EOD;

  virtual ~JsonValue() = default;
  virtual void Init() = 0;
  virtual bool IsArray() const = 0;
  virtual bool IsDocument() const = 0;  // an array too
  virtual FIELDTYPE GetType() const = 0;
  virtual void SetInt64(int64_t v) = 0;
  // Strings and bytes aren't copied: they must live as long as the value does.
  virtual void SetUtf8(Arena* arena, const std::string& text) = 0;
  virtual void SetUtf8(Arena* arena, const StringRef& text) = 0;
  virtual void SetBinary(Arena* arena, const void* bytes, uint32_t length) = 0;
  virtual void SetArray(JsonRecordBase* record) = 0;
  virtual void SetDocument(JsonRecordBase* record) = 0;
  virtual void SetBool(bool v) = 0;
  virtual int64_t INT64Value() const = 0;  // for a value of any integer type
  virtual bool BoolValue() const = 0;
  virtual void GetStringValue(StringValue* out) const = 0;
  virtual void GetBinaryValue(BinaryValue* out) const = 0;  // for strings, too
  virtual Document* GetDocument() const = 0;
};

// The value of a field. Lives in an arena.
class DocValue final : public JsonValue {
 public:
  union Storage {
    bool v_bool;
    int8_t v_int8;
    int16_t v_int16;
    int32_t v_int32;
    int64_t v_int64;
    float v_float;
    double v_double;
    int64_t v_date;
    int64_t v_time;
    int64_t v_timestamp;
    int64_t v_interval;
    StringValue v_utf8;
    BinaryValue v_binary;
    const DecimalValue* v_decimal;
    Document* v_doc;
  };

  OPTYPE opType = OP_NONE;
  Storage value = {.v_utf8 = {nullptr, 0}};

  static DocValue* Alloc(Arena* arena);

  void Init() override { type = FIELD_TYPE_EOD; }
  bool IsArray() const override { return type == FIELD_TYPE_ARRAY; }
  bool IsDocument() const override { return type == FIELD_TYPE_DOCUMENT || IsArray(); }
  bool IsNumber() const { return type >= FIELD_TYPE_INT8 && type <= FIELD_TYPE_DOUBLE; }
  bool IsReal() const { return type == FIELD_TYPE_FLOAT || type == FIELD_TYPE_DOUBLE; }
  FIELDTYPE GetType() const override { return type; }

  void SetNull() { type = FIELD_TYPE_NULL; }
  void SetBool(bool v) override { Set(FIELD_TYPE_BOOL).v_bool = v; }
  void SetInt8(int8_t v) { Set(FIELD_TYPE_INT8).v_int8 = v; }
  void SetInt16(int16_t v) { Set(FIELD_TYPE_INT16).v_int16 = v; }
  void SetInt32(int32_t v) { Set(FIELD_TYPE_INT32).v_int32 = v; }
  void SetInt64(int64_t v) override { Set(FIELD_TYPE_INT64).v_int64 = v; }
  void SetFloat(float v) { Set(FIELD_TYPE_FLOAT).v_float = v; }
  void SetDouble(double v) { Set(FIELD_TYPE_DOUBLE).v_double = v; }
  void SetDecimal(const DecimalValue* v) { Set(FIELD_TYPE_DECIMAL).v_decimal = v; }
  void SetDate(int64_t days) { Set(FIELD_TYPE_DATE).v_date = days; }
  void SetTime(int64_t ms) { Set(FIELD_TYPE_TIME).v_time = ms; }
  void SetTimestamp(int64_t ms) { Set(FIELD_TYPE_TIMESTAMP).v_timestamp = ms; }
  void SetTimeStamp(uint64_t ms) { SetTimestamp(static_cast<int64_t>(ms)); }
  void SetInterval(int64_t v) { Set(FIELD_TYPE_INTERVAL).v_interval = v; }
  void SetUtf8(const StringValue& v) { Set(FIELD_TYPE_UTF8).v_utf8 = v; }
  void SetUtf8(Arena* arena, const std::string& text) override;
  void SetUtf8(Arena* arena, const StringRef& text) override;
  void SetBinary(const BinaryValue& v) { Set(FIELD_TYPE_BINARY).v_binary = v; }
  void SetBinary(Arena* arena, const void* bytes, uint32_t length) override;
  void SetDocument(Document* doc) { Set(FIELD_TYPE_DOCUMENT).v_doc = doc; }
  void SetDocument(JsonRecordBase* record) override;
  void SetArray(Document* doc) { Set(FIELD_TYPE_ARRAY).v_doc = doc; }
  void SetArray(JsonRecordBase* record) override;

  int64_t INT64Value() const override;
  double DoubleValue() const;  // for a value of any number type but DECIMAL
  bool BoolValue() const override { return Get(FIELD_TYPE_BOOL).v_bool; }
  int64_t DateValue() const { return Get(FIELD_TYPE_DATE).v_date; }
  int64_t TimeValue() const { return Get(FIELD_TYPE_TIME).v_time; }
  int64_t TimestampValue() const { return Get(FIELD_TYPE_TIMESTAMP).v_timestamp; }
  void GetStringValue(StringValue* out) const override { *out = Get(FIELD_TYPE_UTF8).v_utf8; }
  void GetBinaryValue(BinaryValue* out) const override {
    *out = type == FIELD_TYPE_UTF8 ? BinaryValue{value.v_utf8.data, value.v_utf8.len}
                                   : Get(FIELD_TYPE_BINARY).v_binary;
  }
  Document* GetDocument() const override;

  // doc_value_compare.cc
  bool IsComparable() const;
  bool IsComparableTo(const DocValue* other) const;
  int32_t CompareTo(const DocValue* other) const;
  int32_t CompareNumber(const DocValue* other) const;
  int32_t CompareDecimal(const DocValue* other) const;
  bool Equals(const DocValue* other, uint32_t depth = 0) const;

  // document_copy.cc
  DocValue* CopyToArena(Arena* arena, uint32_t depth = 0) const;

 private:
  Storage& Set(FIELDTYPE newType) {
    type = newType;
    return value;
  }
  const Storage& Get(FIELDTYPE expected) const {
    VORL_ASSERT(type == expected);
    return value;
  }
};

// Makes a value that isn't set yet, for users of the interface.
JsonValue* JsonValueAlloc(Arena* arena);

}  // namespace vorl::fs
