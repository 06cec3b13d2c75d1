#pragma once

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_delete_list.h"

namespace vorl::fs {

// What a merge tells about the row that it wrote.
struct RowMeta {
  bool hasCompressedTimes_ = false;  // the row's times are compact
  // Cells: whether any delete was written. Documents: whether the row was deleted, and no later
  // version has created it again.
  bool hasDeletes_ = false;
  // Set only if Options::getDeletes is: whether the result has deleted fields.
  bool replHasDeletes_ = false;
};

// Writes the cell stream of a merge. Payloads go from the inputs straight to the callback. Each
// value is held back until the next one comes, for the last value of a column is marked. A column
// without values isn't written at all.
class ReduceEmitter {
 public:
  // `cellTSRange` and `rowMeta` may be null.
  ReduceEmitter(PrinterCB cb, void* cbarg, RowColTimeForm timeForm, DBTimeRange* cellTSRange,
                RowMeta* rowMeta)
      : cb_(cb), cbarg_(cbarg), timeForm_(timeForm), cellTSRange_(cellTSRange), rowMeta_(rowMeta) {}

  // The caller puts the deletes of the whole family here. They are written before the first column.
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
  bool fieldWritten_ = false;  // the column's name has been written
  bool holdsValue_ = false;
  Value curValue_;
};

}  // namespace vorl::fs
