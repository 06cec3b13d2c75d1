#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "fs/common/arena.h"

// A row of messages: up to 64 of one partition, as a document in a stream's default family.
//
//   {"m": [{"k": key, "v": value}, ...], "c": how many, "p": the producer's client id}
//
// "k" is missing for an empty key. These are the bytes that a Document with those fields, set
// in that order, writes (rowfmt/documents/document_write.cc):
//
//   00 15                          no time yet; the root has all three stamps
//   04 01 05 01 "c" count          each field: type, lengths, stamps, order, name, value
//   11 len 05 00 "m"
//     10 len 05 01 place           for each message: an associative key in place of the name
//       0f len 05 00 "k" key
//       0f len 05 order "v" value  order: 01 behind a key, else 00
//       00
//     00
//   03 len 05 02 "p" client id
//   00
//
// `len` is a KeyValueSizeDescriptor. A server puts its time into the first bytes. All behind the
// root's stamps may be compressed (body_compression.h).
namespace vorl::fs {

struct RowMessage {
  std::string_view key;
  std::string_view value;
};

// The payload of one put: rows back to back, each its key and then its document.
//
// Large keys and values aren't copied, and must stay until the payload has been sent.
class MessageRowWriter {
 public:
  static constexpr size_t LeastUncopied = 2048;

  struct Row {
    uint32_t documentLength;
    uint32_t crc;  // of key and document
  };

  // Both texts must outlive the writer. `compression` is a CompressionType.
  MessageRowWriter(std::string_view rowKey, std::string_view producer, uint32_t compression)
      : rowKey_(rowKey), producer_(producer), compression_(compression) {}

  // 1 to 64 messages, of less than 2 GiB together.
  Row Add(std::span<const RowMessage> messages);

  std::span<const iovec> payload() const { return pieces_; }

 private:
  void Write(std::span<const RowMessage> messages, size_t leastUncopied, Arena* arena);

  const std::string_view rowKey_;
  const std::string_view producer_;
  const uint32_t compression_;
  Arena arena_{ArenaDbg::TagQuibra};
  std::vector<iovec> pieces_;
};

}  // namespace vorl::fs
