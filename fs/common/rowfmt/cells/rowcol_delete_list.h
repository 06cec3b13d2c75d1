#pragma once

#include <vector>

#include "fs/common/rowfmt/cells/rowcol_time.h"

namespace vorl::fs {

// The deletes that apply while versions of a row are merged: those of the whole family, or those of
// one column. There are few, so the list is searched one by one, from the newest.
class RowColDeleteList {
 public:
  enum DeleteType {
    DeleteTypeAll,    // everything up to the cell timestamp
    DeleteTypeExact,  // just this cell timestamp
    DeleteTypeMax,
  };

  // Does nothing if the list has a delete of the same version.
  void Add(const RowColTime& ts, DeleteType dtype);
  void Clear();

  // Newest first.
  const std::vector<RowColTime>& Deletes(DeleteType dtype) const { return delLists_[dtype]; }

  // Whether a value is deleted. A value that was put after the delete isn't.
  bool Matches(const RowColTime& ts) const;

  // Whether this list makes another delete redundant.
  bool SubsumesDelete(const RowColTime& ts, DeleteType dtype) const;

  // Tells which deletes have to be kept.
  struct FoldLimits {
    int64_t minCellTS = INT64_MIN;     // deletes of this version or older ones have expired
    int64_t minEntryTS = 0;            // deletes entered up to this time have expired; 0: none
    bool supportsMultiDelAll = false;  // if not, only the newest DeleteTypeAll is kept
  };

  // Copies the deletes that still matter into `foldedList`, without those that `excludeList` makes
  // redundant. `excludeList` may be null.
  void Fold(const RowColDeleteList* excludeList, const FoldLimits& limits,
            RowColDeleteList* foldedList) const;

 private:
  template <class Test>
  bool AnyReaches(int64_t cellTS, DeleteType dtype, Test test) const;

  std::vector<RowColTime> delLists_[DeleteTypeMax];
};

}  // namespace vorl::fs
