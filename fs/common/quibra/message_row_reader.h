#pragma once

#include <cstdint>

#include "fs/common/rowfmt/documents/doc_value.h"
#include "fs/common/string_ref.h"

// Reads the rows that message_row.h describes. Their bytes come from outside and may be malformed.
namespace vorl::fs {

// The messages of a row. They point into the row's bytes and into the arena.
struct RowMessages {
  int64_t timestamp = 0;
  StringValue producer = {nullptr, 0};  // null if the row names no producer
  uint32_t numMsgs = 0;
  BinaryValue* keys = nullptr;  // a message without a key has an empty one
  BinaryValue* values = nullptr;
};

// Reads a row, of which `bytes` is the default family. 0, or EINVAL if this is no row of messages.
int ReadMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages);

// ReadMessageRow has these two ways, and tries the first one first. ReadPlainMessageRow builds no
// document; it answers false unless the row has just the form that producers write.
// ReadMessageDocument reads a document that has been built from the row.
bool ReadPlainMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages);
int ReadMessageDocument(Document* root, Arena* arena, RowMessages* messages);

}  // namespace vorl::fs
