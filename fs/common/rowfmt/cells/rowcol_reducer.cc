/*
 * Merges sorted cell streams side by side: each input is a parser that stands at its next item.
 * Open reads the family deletes of every input and stops at its first column. Then, column by
 * column, MergeColumn collects the deletes of the inputs that have the column, takes their values
 * newest first, holds them against deletes, filter and limits, and hands what is left to the
 * emitter. The deletes have to be complete before the first value is judged, because an older
 * input may hold one that was entered later.
 */
#include "fs/common/rowfmt/cells/rowcol_reducer.h"

#include <memory_resource>

#include "fs/common/clock.h"

namespace vorl::fs {
namespace {

std::string_view ColumnName(const RowColParseCtx& input) {
  return {reinterpret_cast<const char*>(input.field.name), input.field.nameLen};
}

std::string_view Payload(const RowColParseCtx& input) {
  return {reinterpret_cast<const char*>(input.value.data), input.value.dataLen};
}

bool AtColumn(const RowColParseCtx& input) {
  return input.state == RowColParseCtx::kFoundField;
}

bool AtValue(const RowColParseCtx& input) {
  return input.state == RowColParseCtx::kFoundValue;
}

bool AtDelete(const RowColParseCtx& input) {
  return AtValue(input) &&
         (input.value.type == kRowColDeleteAll || input.value.type == kRowColDeleteExact);
}

// Goes on to the next value of the column, the next column or the end. 0 or -1.
int Advance(RowColParseCtx* input) {
  do {
    if (RowColParseNext(input) != 0) return -1;
  } while (input->state == RowColParseCtx::kFoundBaseTS);
  // A map can't begin within a column.
  return AtValue(*input) && input->value.type == kRowColMap ? -1 : 0;
}

int SkipColumn(RowColParseCtx* input) {
  do {
    if (Advance(input) != 0) return -1;
  } while (AtValue(*input));
  return 0;
}

// Whether `candidate` wins. Both inputs stand at a value with the same cell timestamp.
bool WinsTie(const RowColParseCtx& candidate, const RowColParseCtx& best) {
  const RowColTime &a = candidate.rctime, &b = best.rctime;
  // If the entry times are equal, mergeSeq_ isn't asked and the data decide: of x, y and w, all
  // entered at 100, y wins in whatever order they come.
  if (a.HasEntryTS() && b.HasEntryTS()) {
    if (const int order = a.CmpEntryTS(b)) return order > 0;
  } else if (a.mergeSeq_ != b.mergeSeq_) {
    return a.mergeSeq_ > b.mergeSeq_;
  }
  return Payload(candidate) >= Payload(best);
}

}  // namespace

// One run of Reduce. Lives on Reduce's stack.
class CellMerge {
 public:
  explicit CellMerge(const RowColReducer& reducer) : r_(reducer), options_(reducer.options_) {}

  int Run(std::span<const StringRef> bufs, std::span<const RowColTime> defTS, RowMeta* meta,
          PrinterCB cb, void* cbarg);

 private:
  int Open(std::span<const StringRef> bufs, std::span<const RowColTime> defTS);
  int ReadFamilyDeletes(RowColParseCtx* input);
  int MergeAllColumns();
  int MergeProjectedColumns();
  int MergeColumn();
  int ReadColumnDeletes(RowColParseCtx* input);
  int SkipDeletedValues(RowColParseCtx* input);
  int FindNewestValue(RowColParseCtx** newest);
  bool FilterDrops(const RowColParseCtx& input) const;
  void EmitIfWanted(const RowColParseCtx& input);
  void UpdateMaxEntryTm(const RowColTime& time);

  RowColDeleteList::FoldLimits FoldLimits() const {
    return {options_.minCellTS, options_.minDelEntryTS, options_.compressTime};
  }

  const RowColReducer& r_;
  const RowColReducer::Options& options_;
  ReduceEmitter* emitter_ = nullptr;

  // Enough for the usual few inputs; more go to the heap.
  std::byte room_[2048];
  // Must stand before the vectors: they take memory from it and have to be destroyed first.
  std::pmr::monotonic_buffer_resource memory_{room_, sizeof(room_)};
  std::pmr::vector<RowColParseCtx> inputs_{&memory_};
  std::pmr::vector<RowColParseCtx*> column_{&memory_};  // the inputs that have the current column

  int64_t baseTS_ = 0;
  RowColDeleteList rowDeletes_;
  RowColDeleteList columnDeletes_;
  // The column deletes to write. Values are matched against columnDeletes_, which stays unfolded.
  RowColDeleteList folded_;
  int numValues_ = 0;  // how many values the current column has so far
};

int CellMerge::Run(std::span<const StringRef> bufs, std::span<const RowColTime> defTS,
                   RowMeta* meta, PrinterCB cb, void* cbarg) {
  if (Open(bufs, defTS) != 0) return -1;

  RowColTimeForm timeForm;
  if (options_.compressTime) {
    // Whole seconds: 1709631687081 gives 1709631687000.
    if (baseTS_ <= 0) baseTS_ = static_cast<int64_t>(Clock::Get().WallTime().tv_sec) * 1000;
    timeForm.baseTS = baseTS_;
  }
  if (meta) meta->hasCompressedTimes_ = options_.compressTime;

  ReduceEmitter emitter(cb, cbarg, timeForm, r_.cellTSRange_, meta);
  emitter_ = &emitter;
  // Family deletes stand before the first column of a stream. Open has found them all by now.
  if (options_.keepDeletes) rowDeletes_.Fold(nullptr, FoldLimits(), emitter.RowDeletes());
  if ((options_.fields.empty() ? MergeAllColumns() : MergeProjectedColumns()) != 0) return -1;
  emitter.Finish();
  return 0;
}

// Brings every input to its first column.
int CellMerge::Open(std::span<const StringRef> bufs, std::span<const RowColTime> defTS) {
  // column_ points into inputs_, so its elements must not move.
  inputs_.reserve(bufs.size());
  column_.reserve(bufs.size());
  for (size_t i = 0; i < bufs.size(); ++i) {
    RowColTime defaultTS = RowColTime::OfCell(kRowColDefaultVersion);
    if (i < defTS.size() && defTS[i].isInitialized_) defaultTS = defTS[i];
    // Where entry times are missing, greater means newer: the inputs get 0, -1, -2 and so on.
    defaultTS.mergeSeq_ = -static_cast<int32_t>(i);
    // An input's default entry time goes before its own base, but the base of an earlier input
    // goes before both.
    if (baseTS_ <= 0) baseTS_ = defaultTS.entryTS_;
    RowColParseCtx& input = inputs_.emplace_back(bufs[i].data_, bufs[i].size_, defaultTS);
    if (ReadFamilyDeletes(&input) != 0) return -1;
    if (baseTS_ <= 0) baseTS_ = input.baseTS;
  }
  return 0;
}

// Here `continue` leads to the loop's condition, so a base time or a map is passed over. A value
// other than a delete of all versions can't stand here and fails the merge.
int CellMerge::ReadFamilyDeletes(RowColParseCtx* input) {
  do {
    if (RowColParseNext(input) != 0) return -1;
    if (!AtValue(*input) || input->value.type == kRowColMap) continue;
    if (input->value.type != kRowColDeleteAll) return -1;
    UpdateMaxEntryTm(input->rctime);
    rowDeletes_.Add(input->rctime, RowColDeleteList::DeleteTypeAll);
  } while (!AtColumn(*input) && input->state != RowColParseCtx::kFinished);
  return 0;
}

// Finds the smallest name that the inputs stand at. With inputs at b, a and a, the list holds b,
// is emptied when a turns up, and ends with both a's. MergeColumn takes these past the column, so
// the next round finds a greater name, provided that names ascend within an input.
int CellMerge::MergeAllColumns() {
  for (;;) {
    column_.clear();
    for (RowColParseCtx& input : inputs_) {
      if (!AtColumn(input)) continue;
      const int order = column_.empty() ? 0 : ColumnName(input).compare(ColumnName(*column_[0]));
      if (order < 0) column_.clear();
      if (order <= 0) column_.push_back(&input);
    }
    if (column_.empty()) return 0;
    if (MergeColumn() != 0) return -1;
  }
}

// Doesn't go back in an input, which is why the fields must ascend. For a and c, an input with a,
// b and d gives a, skips b and waits at d.
int CellMerge::MergeProjectedColumns() {
  for (const StringRef& field : options_.fields) {
    column_.clear();
    for (RowColParseCtx& input : inputs_) {
      while (AtColumn(input) && ColumnName(input) < field.view()) {
        if (SkipColumn(&input) != 0) return -1;
      }
      if (AtColumn(input) && ColumnName(input) == field.view()) column_.push_back(&input);
    }
    if (!column_.empty() && MergeColumn() != 0) return -1;
  }
  return 0;
}

int CellMerge::MergeColumn() {
  // Needs the name now: once the deletes are read, an input with nothing else here stands at its
  // next column.
  emitter_->StartColumn(StringRef(ColumnName(*column_[0])));
  columnDeletes_.Clear();
  numValues_ = 0;
  for (RowColParseCtx* input : column_) {
    if (ReadColumnDeletes(input) != 0) return -1;
  }
  // Deletes that the family's cover aren't written again: without entry times, a family delete of
  // 9 makes a column's 8 needless, but not its 10.
  if (options_.keepDeletes) {
    columnDeletes_.Fold(&rowDeletes_, FoldLimits(), &folded_);
    emitter_->AddDeletes(folded_);
  }
  for (;;) {
    RowColParseCtx* newest;
    if (FindNewestValue(&newest) != 0) return -1;
    if (!newest) break;
    // The filter comes before the limits, so what it drops doesn't count. The loop runs on when
    // the limits are reached, for the inputs have to get past the column.
    if (!FilterDrops(*newest)) EmitIfWanted(*newest);
    if (Advance(newest) != 0) return -1;
  }
  emitter_->FinishColumn();
  return 0;
}

int CellMerge::ReadColumnDeletes(RowColParseCtx* input) {
  if (Advance(input) != 0) return -1;
  while (AtDelete(*input)) {
    const RowColTime& ts = input->rctime;
    UpdateMaxEntryTm(ts);
    // An exact delete from maxCellTS on is ignored, as a value of that time is. A delete of all
    // versions isn't, since it reaches older values too.
    if (input->value.type == kRowColDeleteAll) {
      columnDeletes_.Add(ts, RowColDeleteList::DeleteTypeAll);
    } else if (ts.cellTS_ < options_.maxCellTS) {
      columnDeletes_.Add(ts, RowColDeleteList::DeleteTypeExact);
    }
    if (Advance(input) != 0) return -1;
  }
  return 0;
}

int CellMerge::SkipDeletedValues(RowColParseCtx* input) {
  while (AtValue(*input)) {
    if (!AtDelete(*input)) {
      UpdateMaxEntryTm(input->rctime);
      if (!rowDeletes_.Matches(input->rctime) && !columnDeletes_.Matches(input->rctime)) return 0;
    }
    if (Advance(input) != 0) return -1;
  }
  return 0;
}

// Finds the newest value that is left in the column; *newest is null if there is none. If several
// have the same timestamp, drops all but one.
int CellMerge::FindNewestValue(RowColParseCtx** newest) {
  *newest = nullptr;
  for (RowColParseCtx* input : column_) {
    // Comes before the comparison, or a deleted value could win a tie and push out one that lives.
    if (SkipDeletedValues(input) != 0) return -1;
    if (!AtValue(*input)) continue;
    const int64_t cellTS = input->rctime.cellTS_;
    if (!*newest || cellTS > (*newest)->rctime.cellTS_) {
      *newest = input;
    } else if (cellTS == (*newest)->rctime.cellTS_) {
      // The loser can go even if a later input has a newer value, for it would lose the same tie
      // afterwards.
      RowColParseCtx* loser = input;
      if (WinsTie(*input, **newest)) std::swap(loser, *newest);
      if (Advance(loser) != 0) return -1;
    }
  }
  return 0;
}

bool CellMerge::FilterDrops(const RowColParseCtx& input) const {
  if (!r_.filterKeyValueCB_) return false;
  KeyValue keyValue{.familyId_ = options_.familyId,
                    .qualifier_ = StringRef(ColumnName(input)),
                    .value_ = StringRef(Payload(input).substr(input.value.binOffset)),
                    .version_ = input.rctime.cellTS_};
  return r_.filterKeyValueCB_(r_.filterKeyValueArg_, &keyValue);
}

// Counts a value before it looks at reqMinCellTS, so one that isn't written takes up a place all
// the same. With minCellTS 4 and minNumValues 1, a column with 3 and 2 keeps 3, as it has nothing
// yet, and drops 2.
void CellMerge::EmitIfWanted(const RowColParseCtx& input) {
  const int64_t cellTS = input.rctime.cellTS_;
  if (cellTS >= options_.maxCellTS || numValues_ >= options_.maxNumValues) return;
  if (cellTS < options_.minCellTS && numValues_ >= options_.minNumValues) return;
  ++numValues_;
  if (cellTS >= options_.reqMinCellTS) emitter_->AddValue(input.value, input.rctime);
}

// Without an entry time, a cell counts as entered at its own timestamp, with uniquifier 0.
void CellMerge::UpdateMaxEntryTm(const RowColTime& time) {
  RowColEntryTime* max = r_.maxEntryTm_;
  if (!max) return;
  const RowColEntryTime entry = time.HasEntryTS() ? RowColEntryTime{time.entryTS_, time.msUniq_}
                                                  : RowColEntryTime{time.cellTS_, 0};
  if (entry > *max) *max = entry;
}

// Also forgets callbacks and pointers that were set earlier. The names in `fields` aren't copied
// and must outlive the merge.
void RowColReducer::InitRCReducer(const Options& options) {
  *this = RowColReducer();
  options_ = options;
}

void RowColReducer::SetFilterKeyValueCB(PushDownFilterCB cb, void* arg) {
  filterKeyValueCB_ = cb;
  filterKeyValueArg_ = arg;
}

int RowColReducer::Reduce(std::span<const StringRef> bufs, std::span<const RowColTime> defTS,
                          RowMeta* meta, PrinterCB cb, void* cbarg) const {
  return CellMerge(*this).Run(bufs, defTS, meta, cb, cbarg);
}

}  // namespace vorl::fs
