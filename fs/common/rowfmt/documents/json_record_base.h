#pragma once

#include <cstdint>
#include <string>

#include "fs/common/rowfmt/documents/doc_value.h"

namespace vorl::fs {

// A record as its users outside the row formats see it. Every path is a field path such as
// a.b[3].c. New fields take their names from its bytes without copying them, so a path must live as
// long as the record, like strings and binary values.
class JsonRecordBase {
 public:
  virtual ~JsonRecordBase() = default;
  virtual int64_t getTimeStamp() = 0;
  virtual void set(const StringRef& path, const void* bytes, uint32_t length) = 0;
  virtual void set(const StringRef& path, int64_t v) = 0;
  virtual void set(const StringRef& path, bool v) = 0;
  virtual void set(const StringRef& path, const std::string& text) = 0;
  virtual void set(const StringRef& path, const StringRef& text) = 0;
  virtual void set(const StringRef& path, JsonRecordBase* record) = 0;
  void set(const StringRef& path, const char* text) = delete;  // C++ would convert it to bool
  virtual void setArray(const StringRef& path, JsonValue** values, int32_t count) = 0;
  virtual JsonValue* getValue(const StringRef& path) = 0;
  virtual const BinaryValue* getBytes(const StringRef& path) = 0;
  virtual const StringValue* getString(const StringRef& path) = 0;
  // 0 or an error code.
  virtual int getLong(const StringRef& path, int64_t* out) = 0;
  virtual int getBoolean(const StringRef& path, bool* out) = 0;
  virtual int getArraySize(const StringRef& path, int32_t* out) = 0;
  virtual JsonValue** getArray(const StringRef& path) = 0;
  virtual JsonValue** getArrayAndSize(const StringRef& path, int32_t* out) = 0;
  virtual int deleteField(const StringRef& path) = 0;
  virtual void destroy() = 0;
  virtual void print(bool detail) = 0;
  virtual Document* getDocument() = 0;  // the document that holds the record's fields
};

}  // namespace vorl::fs
