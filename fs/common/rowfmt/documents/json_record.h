#pragma once

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {

// A row of a JSON table, or a record of a stream: its key and its document.
//
// Lives in the arena of its user, like all that it returns. The key isn't copied. If the record is
// made without a document, call setDocument before anything else.
//
// An empty path names nothing: what is set there is dropped, and nothing is found.
class JsonRecord final : public JsonRecordBase {
 public:
  JsonRecord(const char* key, uint32_t keyLength, Arena* arena, bool isRoot, bool isArray,
             bool createDocument)
      : rowkey_(key, keyLength),
        jsonDoc_(createDocument ? Document::Alloc(arena, isRoot, isArray) : nullptr),
        userArena_(arena) {}

  const StringRef& getKey() const { return rowkey_; }
  Document* getDocument() override { return jsonDoc_; }
  void setDocument(Document* doc) { jsonDoc_ = doc; }

  // The record of a DOCUMENT value: the one that was set there, or else a new one in `arena` at
  // each call. Null for other values, and if a new one is needed but `arena` is null.
  static JsonRecord* GetJsonRecordfromValue(JsonValue* value, Arena* arena);

  using JsonRecordBase::set;
  void set(const StringRef& path, const void* bytes, uint32_t length) override;
  void set(const StringRef& path, int64_t v) override;
  void set(const StringRef& path, bool v) override;
  void set(const StringRef& path, const std::string& text) override;
  void set(const StringRef& path, const StringRef& text) override;
  void set(const StringRef& path, JsonRecordBase* record) override;  // a JsonRecord
  void setArray(const StringRef& path, JsonValue** values, int32_t count) override;
  JsonValue* getValue(const StringRef& path) override;
  const BinaryValue* getBytes(const StringRef& path) override;
  const StringValue* getString(const StringRef& path) override;
  int getLong(const StringRef& path, int64_t* out) override;
  int getBoolean(const StringRef& path, bool* out) override;
  int getArraySize(const StringRef& path, int32_t* out) override;

  // The values of an array, with null for a removed one. Null when it is empty.
  JsonValue** getArray(const StringRef& path) override;
  JsonValue** getArrayAndSize(const StringRef& path, int32_t* out) override;

  // A path of {null, 0} deletes the whole record.
  int deleteField(const StringRef& path) override;

  int64_t getTimeStamp() override { return jsonDoc_->getTimeStamp(); }
  void destroy() override { jsonDoc_->destroy(); }
  void print(bool detail) override { jsonDoc_->print(detail); }

 private:
  StringRef rowkey_;
  Document* jsonDoc_;
  Arena* userArena_;
};

}  // namespace vorl::fs
