/*
 * Writes a cell stream piece by piece through a callback, or passes a whole document to it. The
 * state enforces the order: a column's name, its values up to the one marked as last, then the
 * next column. A delete of the whole family can only come first. A value's time and mark are read
 * from members, so they must be set before the value is put.
 */
#include "fs/common/rowfmt/cells/rowcol_encoder.h"

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {

void RowColEncoder::Init(PrinterCB printCB, void* printCBArg, bool isJson, int64_t baseTS,
                         bool storeFullTs) {
  printCB_ = printCB;
  printCBArg_ = printCBArg;
  isJson_ = isJson;
  // Reset reads isJson_ and clears the time form and storeFullTs_, so the first is set before it
  // and the other two after it.
  Reset();
  timeForm_.baseTS = baseTS;
  storeFullTs_ = storeFullTs;
}

void RowColEncoder::Reset() {
  state_ = kInit;
  isLastValue_ = false;
  timeForm_ = {};
  storeFullTs_ = false;
  if (isJson_) jsonDoc_ = nullptr;
}

int RowColEncoder::BuildRowDelete(int64_t version) {
  if (state_ != kInit) return -1;
  uint8_t bytes[RowColTimeForm::kMaxStartSz + RowColTimeForm::kMaxTokenSz];
  uint8_t* end = timeForm_.WriteStart(bytes);
  end = timeForm_.WriteToken(end, kRowColDeleteAll, true, RowColTime::OfCell(version));
  Print(bytes, end - bytes);
  // In this state PutColumn and a second BuildRowDelete both return -1.
  state_ = kWritingValues;
  return 0;
}

int RowColEncoder::PutColumn(const void* name, uint64_t length) {
  // The column before still lacks its last value.
  if (state_ == kWritingValues) return -1;
  const auto shortLength = static_cast<uint16_t>(length);
  uint8_t head[RowColTimeForm::kMaxStartSz + 1 + sizeof(shortLength)];
  uint8_t* end = head;
  if (state_ == kInit) {
    end = timeForm_.WriteStart(end);
    *end++ = kRowColMap | kRowColLastValue;
    state_ = kWritingFields;
  }
  // A length of 65536 becomes 0 in 16 bits and is refused. A start made above is still printed,
  // because the state already counts it as written and the next PutColumn won't repeat it.
  if (shortLength != length) {
    Print(head, end - head);
    return -1;
  }
  memcpy(end, &shortLength, sizeof(shortLength));
  Print(head, end + sizeof(shortLength) - head);
  Print(name, length);
  state_ = kWritingValues;
  return 0;
}

int RowColEncoder::PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq) {
  const uint32_t file[] = {cid, cinum, uniq};
  return WriteValue(kRowColExternalFile, 0, file, sizeof(file));
}

int RowColEncoder::PutBinary(const void* bytes, uint64_t length) {
  // The smallest length that fits is used: 255 bytes need a length of one byte, 256 need two.
  if (length <= UINT8_MAX) return WriteValue(kRowColBinary8, 1, bytes, length);
  if (length <= UINT16_MAX) return WriteValue(kRowColBinary16, 2, bytes, length);
  if (length <= UINT32_MAX) return WriteValue(kRowColBinary32, 4, bytes, length);
  return -1;
}

// Calls the callback only twice: with all that stands in front of the payload, and with the
// payload. A call takes longer than copying these few bytes together.
int RowColEncoder::WriteValue(RowColValType type, int lengthSize, const void* payload,
                              uint64_t length) {
  if (state_ != kWritingValues) return -1;
  uint8_t head[RowColTimeForm::kMaxTokenSz + sizeof(length)];
  uint8_t* end = timeForm_.WriteToken(head, type, isLastValue_, rctime_);
  // Copies all 8 bytes of the length, but only the first lengthSize of them are printed, which are
  // the low ones on a little-endian machine. A length of 300 goes out as 0x2C 0x01 with two bytes,
  // and an external file prints none.
  memcpy(end, &length, sizeof(length));
  Print(head, end + lengthSize - head);
  if (length) Print(payload, length);
  // Until a value is marked as last, PutColumn refuses to begin another column.
  if (isLastValue_) state_ = kWritingFields;
  return 0;
}

int RowColEncoder::CopyEncodedBuffer(const void* bytes, uint32_t length) {
  // Leaves the state alone, so later calls don't know of a start or a column in the copied bytes.
  Print(bytes, length);
  return 0;
}

uint32_t RowColEncoder::JsonDocGetSerializedSize() const {
  // Init and Reset set jsonDoc_ to null for JSON, so a document must be set after them. The size
  // holds for SerializeJsonDoc as long as storeFullTs_ stays the same.
  return jsonDoc_->GetRowColSerializedSize(storeFullTs_);
}

int RowColEncoder::SerializeJsonDoc(RowIndexInfo* rowIndexInfo) const {
  ByteWriter writer(printCB_, printCBArg_);
  return jsonDoc_->RowColSerialize(&writer, storeFullTs_, rowIndexInfo);
}

}  // namespace vorl::fs
