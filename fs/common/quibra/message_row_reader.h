#pragma once

#include <cstdint>

#include "fs/common/rowfmt/documents/doc_value.h"
#include "fs/common/string_ref.h"

// Reads the rows that message_row.h draws, from bytes of strangers.
namespace vorl::fs {

// Views into the row's bytes and into the arena.
struct RowMessages {
  int64_t timestamp = 0;
  StringValue producer = {nullptr, 0};  // null: the row names none
  uint32_t numMsgs = 0;
  BinaryValue* keys = nullptr;  // empty for a message without one
  BinaryValue* values = nullptr;
};

// The bytes of the family at the root. 0, or EINVAL for what is no row of messages.
int ReadMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages);

// Its two ways. The first builds no tree, and gives up on all but the form that producers write.
bool ReadPlainMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages);
int ReadMessageDocument(Document* root, Arena* arena, RowMessages* messages);

}  // namespace vorl::fs
