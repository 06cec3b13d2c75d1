/*
 * Serializes rows of messages straight into the bytes of a document, without building a Document
 * first. Add handles one row: Write adds up all lengths, allocates a buffer of that size and fills
 * it through a Cursor, and Add then computes the checksum over the row's pieces. Large keys and
 * values stay where they are and become pieces of their own, unless the row is compressed, which
 * needs it in one stretch. The lengths of the first pass have to match what the Cursor writes, for
 * the Cursor doesn't check for the buffer's end.
 */
#include "fs/common/quibra/message_row.h"

#include <algorithm>

#include "fs/common/compress/compression_type.h"
#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/size_descriptor.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr uint8_t FieldStamps = TimeDescriptor::CreateTime | TimeDescriptor::UpdateTime;
constexpr uint8_t RootStamps = FieldStamps | TimeDescriptor::DeleteTime;

constexpr KeyValueSizeDescriptor NumberLengths(0), FieldLengths(4), ElementLengths(8);

// The length of a field's type and stamps, and of its order and name or an element's key.
constexpr uint32_t HeadLength = 4;
// One byte of lengths and one for the count itself.
constexpr uint32_t CountFieldLength = HeadLength + 2;
// Room behind each buffer, for lengths are stored with writes of 8 bytes.
constexpr size_t Slack = sizeof(uint64_t);

uint32_t FieldLength(uint32_t valueLength) {
  return HeadLength + FieldLengths.GetSerializedSize(1, valueLength) + valueLength;
}

// The length of a message's document behind its head, with the end byte. Write needs it twice: to
// add up the lengths and to store them.
uint32_t BodyLength(const RowMessage& message) {
  const uint32_t key = message.key.empty() ? 0 : FieldLength(message.key.size());
  return key + FieldLength(message.value.size()) + 1;
}

// Fills one buffer. Lists the buffer's parts in `pieces`, and between them the values that aren't
// copied.
class Cursor {
 public:
  Cursor(uint8_t* buffer, size_t leastUncopied, std::vector<iovec>* pieces)
      : start_(buffer), at_(buffer), leastUncopied_(leastUncopied), pieces_(pieces) {}

  void Byte(uint8_t byte) { *at_++ = byte; }
  void Copy(std::string_view bytes) { at_ = std::copy_n(Unsigned(bytes), bytes.size(), at_); }
  // A large value ends the current piece and gets one that points at the caller's bytes. A message
  // with a key of 3000 bytes and a value of 100 thus makes three pieces: all up to the key, the
  // key, and the rest.
  void Value(std::string_view bytes) {
    if (bytes.size() < leastUncopied_) return Copy(bytes);
    EndPiece();
    pieces_->push_back({const_cast<char*>(bytes.data()), bytes.size()});
  }
  void Field(FIELDTYPE type, uint8_t order, char name, uint32_t valueLength) {
    Head(type, type == FIELD_TYPE_INT8 ? NumberLengths : FieldLengths, 1, valueLength, order, name);
  }
  void Element(uint8_t place, uint32_t bodyLength) {
    Head(FIELD_TYPE_DOCUMENT, ElementLengths, 0, bodyLength, ArrayIndexTypeAssociative, place);
  }
  void EndPiece() {
    pieces_->push_back({start_, static_cast<size_t>(at_ - start_)});
    start_ = at_;
  }

 private:
  static const uint8_t* Unsigned(std::string_view bytes) {
    return reinterpret_cast<const uint8_t*>(bytes.data());
  }
  void Head(FIELDTYPE type, const KeyValueSizeDescriptor& lengths, uint32_t nameLength,
            uint32_t valueLength, uint8_t first, uint8_t second) {
    uint8_t* p = at_;
    *p = type;
    // The lengths are stored before the three bytes behind them, since a write of 8 bytes may
    // spill over these. The other order would destroy them.
    p = lengths.Serialize(p + 1, nameLength, valueLength);
    p[0] = FieldStamps;
    p[1] = first;
    p[2] = second;
    at_ = p + 3;
  }

  // Where the piece begins that isn't listed in pieces_ yet.
  uint8_t* start_;
  uint8_t* at_;
  const size_t leastUncopied_;
  std::vector<iovec>* const pieces_;
};

}  // namespace

void MessageRowWriter::Write(std::span<const RowMessage> messages, size_t leastUncopied,
                             Arena* arena) {
  // Each length stands ahead of what it measures, so all are known before the first byte is
  // written. The 1 is the array's end byte.
  uint32_t arrayLength = 1;
  size_t uncopied = 0;
  for (const RowMessage& message : messages) {
    __builtin_prefetch(message.value.data());
    const uint32_t body = BodyLength(message);
    arrayLength += HeadLength + ElementLengths.GetSerializedSize(0, body) + body;
    // This must be the same test as in Cursor::Value, or the buffer gets the wrong size.
    if (message.key.size() >= leastUncopied) uncopied += message.key.size();
    if (message.value.size() >= leastUncopied) uncopied += message.value.size();
  }
  const size_t length = rowKey_.size() + 2 + CountFieldLength + FieldLength(arrayLength) +
                        FieldLength(producer_.size()) + 1;

  Cursor out(static_cast<uint8_t*>(arena->Allocate(length - uncopied + Slack)), leastUncopied,
             &pieces_);
  out.Copy(rowKey_);
  out.Byte(0);
  out.Byte(RootStamps);
  // The order number tells when a field was set, not where it lies: "c" is number 1 but comes
  // before "m", number 0, for fields are sorted by name.
  out.Field(FIELD_TYPE_INT8, 1, 'c', 0);
  out.Byte(messages.size());
  out.Field(FIELD_TYPE_ARRAY, 0, 'm', arrayLength);
  uint8_t place = 0;
  for (const RowMessage& message : messages) {
    out.Element(place++, BodyLength(message));
    if (!message.key.empty()) {
      out.Field(FIELD_TYPE_BINARY, 0, 'k', message.key.size());
      out.Value(message.key);
    }
    out.Field(FIELD_TYPE_BINARY, !message.key.empty(), 'v', message.value.size());
    out.Value(message.value);
    out.Byte(FIELD_TYPE_EOD);
  }
  out.Byte(FIELD_TYPE_EOD);
  out.Field(FIELD_TYPE_UTF8, 2, 'p', producer_.size());
  out.Copy(producer_);
  out.Byte(FIELD_TYPE_EOD);
  out.EndPiece();
}

// Rows pile up in pieces_, so an earlier result of payload() is no longer valid after this call.
// The pieces point into arena_ or at the caller's bytes.
MessageRowWriter::Row MessageRowWriter::Add(std::span<const RowMessage> messages) {
  const size_t first = pieces_.size();
  if (compression_ == CompressionType::OFF) {
    Write(messages, LeastUncopied, &arena_);
  } else {
    Arena scratch(ArenaDbg::TagQuibra);
    // With SIZE_MAX nothing is left uncopied, so the row is a single piece.
    Write(messages, SIZE_MAX, &scratch);
    const iovec whole = pieces_.back();
    const StringRef plain(static_cast<const char*>(whole.iov_base) + rowKey_.size(),
                          whole.iov_len - rowKey_.size());
    // The row key stays uncompressed in front of the document.
    const StringRef packed = Document::CompressSerializedDoc(plain, compression_, &scratch);
    const size_t length = rowKey_.size() + packed.size_;
    char* const row = static_cast<char*>(arena_.Allocate(length));
    std::copy_n(packed.data_, packed.size_, std::copy(rowKey_.begin(), rowKey_.end(), row));
    // Replaces the piece that points into `scratch`, whose memory ends with this block.
    pieces_.back() = {row, length};
  }

  uint64_t length = 0;
  uint32_t crc = 0;
  for (const iovec& piece : payload().subspan(first)) {
    // The offset counts from the row's start, not the payload's. Pieces of 60, 3000 and 50 bytes
    // are taken at 0, 60 and 3060; with a row key of 10 bytes the document's length is 3100.
    crc ^= XorCrc32::ComputeAt(piece.iov_base, length, piece.iov_len);
    length += piece.iov_len;
  }
  return {static_cast<uint32_t>(length - rowKey_.size()), crc};
}

}  // namespace vorl::fs
