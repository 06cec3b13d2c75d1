/*
 * Streams merged cells to a callback, one value behind its caller. Each added value pushes out the
 * one before it, and FinishColumn pushes out the last one with its mark. The start of the stream,
 * the deletes of the family and the column's name go out only when a value first needs them, so
 * the family's deletes must be complete by then.
 */
#include "fs/common/rowfmt/cells/reduce_emitter.h"

namespace vorl::fs {

void ReduceEmitter::StartColumn(StringRef name) {
  curField_ = name;
  fieldWritten_ = false;
}

void ReduceEmitter::AddDeletes(const RowColDeleteList& deletes) {
  for (const RowColTime& ts : deletes.Deletes(RowColDeleteList::DeleteTypeAll)) {
    Add({kRowColDeleteAll, ts});
  }
  for (const RowColTime& ts : deletes.Deletes(RowColDeleteList::DeleteTypeExact)) {
    Add({kRowColDeleteExact, ts});
  }
}

void ReduceEmitter::Add(const Value& value) {
  if (holdsValue_) WriteHeld(false);
  // Copies the record but not the payload, which must stay readable until the next Add or
  // FinishColumn.
  curValue_ = value;
  holdsValue_ = true;
}

void ReduceEmitter::FinishColumn() {
  if (holdsValue_) WriteHeld(true);
}

void ReduceEmitter::Finish() {
  const bool hasRowDeletes = !rowDelFoldedList_.Deletes(RowColDeleteList::DeleteTypeAll).empty();
  // Only for a row without any written value; otherwise WriteHeld has already written the family's
  // deletes.
  if (!started_ && hasRowDeletes) WriteStart(false);
}

void ReduceEmitter::WriteHeld(bool isLast) {
  holdsValue_ = false;
  if (!started_) WriteStart(true);
  if (!fieldWritten_) WriteColumnName();
  Write(curValue_, isLast);
}

void ReduceEmitter::WriteStart(bool columnsFollow) {
  started_ = true;
  uint8_t start[RowColTimeForm::kMaxStartSz];
  if (const uint8_t* end = timeForm_.WriteStart(start); end != start) Print(start, end - start);

  const auto& deletes = rowDelFoldedList_.Deletes(RowColDeleteList::DeleteTypeAll);
  for (const RowColTime& ts : deletes) {
    // With deletes at 9 and 5 and no columns, the one at 5 is marked as last. If columns follow,
    // no delete is marked, because the map token below ends the list.
    Write({kRowColDeleteAll, ts}, !columnsFollow && &ts == &deletes.back());
  }
  constexpr uint8_t kMapStart = kRowColMap | kRowColLastValue;
  if (columnsFollow) Print(&kMapStart, 1);
}

void ReduceEmitter::WriteColumnName() {
  fieldWritten_ = true;
  const auto length = static_cast<uint16_t>(curField_.size_);
  Print(&length, sizeof(length));
  Print(curField_.data_, length);
}

void ReduceEmitter::Write(const Value& value, bool isLast) {
  uint8_t token[RowColTimeForm::kMaxTokenSz];
  Print(token, timeForm_.WriteToken(token, value.type, isLast, value.rctime) - token);
  // Binary data from the parser still has its length in front, so it can follow the new token
  // unchanged.
  if (value.dataLen) Print(value.data, value.dataLen);

  if (cellTSRange_) cellTSRange_->Widen(value.rctime.cellTS_);
  const bool isDelete = value.type == kRowColDeleteAll || value.type == kRowColDeleteExact;
  if (isDelete && rowMeta_) rowMeta_->hasDeletes_ = true;
}

}  // namespace vorl::fs
