#pragma once

#include <vector>

#include "fs/common/rowfmt/cells/rowcol_time.h"

namespace vorl::fs {

// The deletes that apply while versions of a row are merged: those of the whole
// family, or those of one column. There are few, so it searches from the newest.
class RowColDeleteList {
 public:
  enum DeleteType {
    DeleteTypeAll,    // everything up to the cell timestamp
    DeleteTypeExact,  // just this cell timestamp
    DeleteTypeMax,
  };

  // Keeps one of the same version.
  void Add(const RowColTime& ts, DeleteType dtype);
  void Clear();

  // Newest first.
  const std::vector<RowColTime>& Deletes(DeleteType dtype) const { return delLists_[dtype]; }

  // Whether a value is deleted. A value that was put after the delete isn't.
  bool Matches(const RowColTime& ts) const;

  // Whether this list makes another delete redundant.
  bool SubsumesDelete(const RowColTime& ts, DeleteType dtype) const;

  // What has to be known of deletes that are kept.
  struct FoldLimits {
    int64_t minCellTS = INT64_MIN;     // at or below it they have expired
    int64_t minEntryTS = 0;            // so they have when entered then or before; 0: no limit
    bool supportsMultiDelAll = false;  // else only the newest delete of everything
  };

  // Writes the deletes that still matter, beside those of `excludeList` (may be
  // null), into `foldedList`.
  void Fold(const RowColDeleteList* excludeList, const FoldLimits& limits,
            RowColDeleteList* foldedList) const;

 private:
  template <class Test>
  bool AnyReaches(int64_t cellTS, DeleteType dtype, Test test) const;

  std::vector<RowColTime> delLists_[DeleteTypeMax];
};

}  // namespace vorl::fs
