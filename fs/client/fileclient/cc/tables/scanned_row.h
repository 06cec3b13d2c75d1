#pragma once

#include <cstdint>

#include "fs/common/rowfmt/documents/doc_value.h"
#include "fs/common/string_ref.h"

namespace vorl::fs {

// A row of a scan. All that it points to belongs to the reply that brought it.
struct ScannedRow {
  StringRef key() const { return {data, keyLength}; }

  uint64_t keyLength = 0;
  uint64_t rowLength = 0;  // of all families
  char* data = nullptr;    // the key, then the families
  int32_t* fIds = nullptr;
  int32_t* fLengths = nullptr;
  int32_t families = 0;
  int32_t err = 0;  // the error of its decompression, or of the decoder

  // Only the decoder and the consumer of a stream use the next members.
  StringRef topic;
  int32_t feedId = 0;
  int64_t seq = 0;
  int64_t timestamp = 0;
  JsonValue* producerJson = nullptr;
  int32_t numMsgs = 0;
  BinaryValue* keyBinaryValues = nullptr;
  BinaryValue* valueBinaryValues = nullptr;
  int32_t idx = 0;
};

}  // namespace vorl::fs
