/*
 * Gives tests a producer's row as one string: MessageRowBytes has a MessageRowWriter write a
 * single row, and Joined copies the pieces of its payload together in order.
 */
#pragma once

#include <string>
#include <vector>

#include "fs/common/compress/compression_type.h"
#include "fs/common/quibra/message_row.h"

namespace vorl::fs {

inline std::string Joined(std::span<const iovec> pieces) {
  std::string bytes;
  for (const iovec& piece : pieces) bytes.append(static_cast<char*>(piece.iov_base), piece.iov_len);
  return bytes;
}

// The document of one row, as a producer sends it.
inline std::string MessageRowBytes(const std::vector<RowMessage>& messages,
                                   std::string_view producer,
                                   uint32_t compression = CompressionType::OFF) {
  // With an empty row key the payload is the document alone.
  MessageRowWriter writer({}, producer, compression);
  writer.Add(messages);
  return Joined(writer.payload());
}

}  // namespace vorl::fs
