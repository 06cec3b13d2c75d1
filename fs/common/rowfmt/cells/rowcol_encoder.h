#pragma once

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/cells/rowcol_time.h"

namespace vorl::fs {

class Arena;
class Document;
class RowIndexInfo;

// Writes rows. All bytes go to the caller's callback at once; the encoder keeps nothing back.
//
// Cells: for each column family call Init or Reset. Then call either BuildRowDelete, or for each
// column PutColumn, and for each version of the column PutValue and one of PutBinary, PutDelete,
// PutDeleteExact, PutExtFile. The caller has to keep to the order that a cell stream has
// (rowcol_time.h).
//
// A JSON document: call Init with isJson, SetJsonDoc, SerializeJsonDoc.
//
// A call that comes out of order, or with more bytes than fit, answers -1 and has written nothing,
// unless its comment says otherwise. All others answer 0.
class RowColEncoder {
 public:
  // Times are compact if `baseTS` is above 0. `storeFullTs` is for documents.
  void Init(PrinterCB printCB, void* printCBArg, bool isJson = false, int64_t baseTS = 0,
            bool storeFullTs = false);

  // Call this before the next family. That family's times will be raw, whatever Init was told.
  void Reset();

  // Deletes the whole family up to this version. No column may follow.
  int BuildRowDelete(int64_t version);

  // Begins a column. Answers -1 if the name is too long. If this was to be the first column, the
  // byte that starts the columns has been written all the same.
  int PutColumn(const void* name, uint64_t length);

  int PutValue(int64_t version, bool isLast) {
    return PutValue(RowColTime::OfCell(version), isLast);
  }
  int PutValue(const RowColTime& time, bool isLast) {
    if (state_ != kWritingValues) return -1;
    rctime_ = time;
    isLastValue_ = isLast;
    return 0;
  }

  int PutDelete() { return WriteValue(kRowColDeleteAll, 0, nullptr, 0); }
  int PutDeleteExact() { return WriteValue(kRowColDeleteExact, 0, nullptr, 0); }
  int PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq);
  int PutBinary(const void* bytes, uint64_t length);

  // Writes bytes that have been encoded before. May be called at any time.
  int CopyEncodedBuffer(const void* bytes, uint32_t length);

  // Forgets the document that was set.
  void SetArenaAndCreateJsonDoc(Arena*) { jsonDoc_ = nullptr; }
  void SetJsonDoc(Document* doc) { jsonDoc_ = doc; }
  uint32_t JsonDocGetSerializedSize() const;
  int SerializeJsonDoc(RowIndexInfo* rowIndexInfo) const;

 private:
  enum State : uint8_t {
    kInit,           // at the start of a family
    kWritingFields,  // between columns
    kWritingValues,  // in a column
  };

  int WriteValue(RowColValType type, int lengthSize, const void* payload, uint64_t length);
  void Print(const void* bytes, uint64_t length) {
    printCB_(printCBArg_, static_cast<const uint8_t*>(bytes), length);
  }

  PrinterCB printCB_ = nullptr;
  void* printCBArg_ = nullptr;
  RowColTimeForm timeForm_;
  RowColTime rctime_;  // the next value's time
  State state_ = kInit;
  bool isLastValue_ = false;  // whether the next value is its column's last

  bool isJson_ = false;
  bool storeFullTs_ = false;
  Document* jsonDoc_ = nullptr;
};

}  // namespace vorl::fs
