#pragma once

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_delete_list.h"

namespace vorl::fs {

// What a merge tells about the row that it wrote.
struct RowMeta {
  bool hasCompressedTimes_ = false;  // its times are compact
  bool hasDeletes_ = false;          // a document: is nothing but a delete
  bool replHasDeletes_ = false;      // fields of a copy had to be deleted
};

// Writes the cell stream of a merge. Payloads go from the inputs straight to the
// callback. One value is held back, to know which is the last of its column; a
// column with nothing to write leaves no trace.
class ReduceEmitter {
 public:
  // `cellTSRange` and `rowMeta` may be null.
  ReduceEmitter(PrinterCB cb, void* cbarg, RowColTimeForm timeForm, DBTimeRange* cellTSRange,
                RowMeta* rowMeta)
      : cb_(cb), cbarg_(cbarg), timeForm_(timeForm), cellTSRange_(cellTSRange), rowMeta_(rowMeta) {}

  // The deletes of the whole family, which go before everything else.
  RowColDeleteList* RowDeletes() { return &rowDelFoldedList_; }

  void StartColumn(StringRef name);
  void AddDeletes(const RowColDeleteList& deletes);
  void AddValue(const RowColParseCtx::Value& value, const RowColTime& time) {
    Add({value.type, time, value.data, value.dataLen});
  }
  void FinishColumn();
  void Finish();

 private:
  struct Value {
    RowColValType type;
    RowColTime rctime;
    const uint8_t* data = nullptr;
    uint64_t dataLen = 0;
  };

  void Add(const Value& value);
  void WriteHeld(bool isLast);
  void WriteStart(bool columnsFollow);
  void WriteColumnName();
  void Write(const Value& value, bool isLast);
  void Print(const void* bytes, uint64_t length) {
    cb_(cbarg_, static_cast<const uint8_t*>(bytes), length);
  }

  const PrinterCB cb_;
  void* const cbarg_;
  const RowColTimeForm timeForm_;
  DBTimeRange* const cellTSRange_;
  RowMeta* const rowMeta_;

  RowColDeleteList rowDelFoldedList_;
  bool started_ = false;  // something has been written
  StringRef curField_;
  bool fieldWritten_ = false;  // its name has been written
  bool holdsValue_ = false;
  Value curValue_;
};

}  // namespace vorl::fs
