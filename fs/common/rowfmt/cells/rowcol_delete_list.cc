/*
 * Keeps deletes sorted from the newest version down and searches them until one is too old to
 * reach the cell. A value that is reached is deleted only if the delete was entered later, by
 * entry time if both have one, otherwise by merge number. Fold walks the same order to drop
 * expired and redundant deletes.
 */
#include "fs/common/rowfmt/cells/rowcol_delete_list.h"

namespace vorl::fs {
namespace {

bool BothEntered(const RowColTime& a, const RowColTime& b) {
  return a.HasEntryTS() && b.HasEntryTS();
}

bool EnteredAfter(const RowColTime& del, const RowColTime& value) {
  if (BothEntered(del, value)) return del.CmpEntryTS(value) > 0;
  // Newer inputs of a merge have greater numbers.
  return del.mergeSeq_ > value.mergeSeq_;
}

}  // namespace

void RowColDeleteList::Add(const RowColTime& ts, DeleteType dtype) {
  std::vector<RowColTime>& list = delLists_[dtype];
  auto at = list.begin();
  for (; at != list.end(); ++at) {
    const int order = at->CmpVersion(ts);
    if (order == 0) return;
    // With 9, 7 and 3 in the list, a 5 stops at the 3 and goes in before it. AnyReaches and Fold
    // stop early and need this order.
    if (order < 0) break;
  }
  list.insert(at, ts);
}

void RowColDeleteList::Clear() {
  for (std::vector<RowColTime>& list : delLists_) list.clear();
}

// Whether `test` holds for a delete that covers this cell timestamp.
template <class Test>
bool RowColDeleteList::AnyReaches(int64_t cellTS, DeleteType dtype, Test test) const {
  for (const RowColTime& del : delLists_[dtype]) {
    // For a cell at 5 and deletes at 9, 5 and 3, the search ends at 3. An exact search also passes
    // over 9 and tests only 5.
    if (del.cellTS_ < cellTS) break;
    if (dtype == DeleteTypeExact && del.cellTS_ != cellTS) continue;
    if (test(del)) return true;
  }
  return false;
}

bool RowColDeleteList::Matches(const RowColTime& ts) const {
  const auto enteredAfter = [&](const RowColTime& del) { return EnteredAfter(del, ts); };
  return AnyReaches(ts.cellTS_, DeleteTypeAll, enteredAfter) ||
         AnyReaches(ts.cellTS_, DeleteTypeExact, enteredAfter);
}

bool RowColDeleteList::SubsumesDelete(const RowColTime& ts, DeleteType dtype) const {
  const auto notBefore = [&](const RowColTime& del) {
    // Unless both have entry times, the cell timestamps alone decide. An equal entry time is
    // enough here, unlike in Matches.
    return !BothEntered(del, ts) || del.CmpEntryTS(ts) >= 0;
  };
  return AnyReaches(ts.cellTS_, DeleteTypeAll, notBefore) ||
         (dtype == DeleteTypeExact && AnyReaches(ts.cellTS_, DeleteTypeExact, notBefore));
}

void RowColDeleteList::Fold(const RowColDeleteList* excludeList, const FoldLimits& limits,
                            RowColDeleteList* foldedList) const {
  // Cleared first, so `foldedList` must be neither this list nor `excludeList`.
  foldedList->Clear();
  // DeleteTypeAll goes first, so that exact deletes are checked against those already kept.
  // Without limits or entry times, deletes of all up to 9 and 5 and an exact one at 7 leave just
  // the 9.
  for (const DeleteType dtype : {DeleteTypeAll, DeleteTypeExact}) {
    for (const RowColTime& ts : delLists_[dtype]) {
      if (ts.cellTS_ <= limits.minCellTS) break;
      // This can't end the loop as the check above does, because the list isn't sorted by entry
      // time. Under such a limit, a delete without an entry time counts as expired.
      const bool expired =
          limits.minEntryTS != 0 && (!ts.HasEntryTS() || ts.entryTS_ <= limits.minEntryTS);
      if (expired || (excludeList && excludeList->SubsumesDelete(ts, dtype)) ||
          foldedList->SubsumesDelete(ts, dtype)) {
        continue;
      }
      foldedList->delLists_[dtype].push_back(ts);
      if (dtype == DeleteTypeAll && !limits.supportsMultiDelAll) break;
    }
  }
}

}  // namespace vorl::fs
