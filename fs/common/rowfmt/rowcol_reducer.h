#pragma once

#include <span>

#include "fs/common/rowfmt/reduce_emitter.h"

namespace vorl::fs {

// True drops the value.
using PushDownFilterCB = bool (*)(void* arg, KeyValue* value);

// Merges versions of one column family of a row into one.
//
// The inputs come newest first. Of cells with the same timestamp the one that
// was entered last wins, or the one of the newest input when entry times aren't
// known; deletes apply to what was entered before them, by the same measure.
class RowColReducer {
 public:
  static constexpr int64_t ReducerMinVersion = INT64_MIN;

  struct Options {
    int familyId = 0;                          // for the filter
    int64_t minCellTS = ReducerMinVersion;     // older values make up minNumValues, no more
    int64_t maxCellTS = INT64_MAX;             // values from here on don't exist
    int64_t reqMinCellTS = ReducerMinVersion;  // older values count, but aren't written
    int64_t minDelEntryTS = 0;                 // forget deletes entered up to here; 0: none
    int minNumValues = 0;                      // of each column
    int maxNumValues = INT32_MAX;
    std::span<const StringRef> fields = {};  // only these columns, in ascending order; none: all
    bool keepDeletes = false;                // write those that still matter
    bool compressTime = false;               // write compact times
  };

  void InitRCReducer(const Options& options);

  // After InitRCReducer; what they are given outlives the merge.
  void SetFilterKeyValueCB(PushDownFilterCB cb, void* arg);
  void SetTimeRange(DBTimeRange* range) { cellTSRange_ = range; }          // of all that is written
  void SetMaxEntryTm(RowColEntryTime* entryTm) { maxEntryTm_ = entryTm; }  // of all that is read

  // Writes the merged cell stream; nothing when nothing is left. 0, or -1 when
  // an input is malformed: what has been written by then is worth nothing.
  //
  // `defTS` is empty or has a time for each input: what its raw times don't tell.
  // `meta` may be null.
  int Reduce(std::span<const StringRef> bufs, std::span<const RowColTime> defTS, RowMeta* meta,
             PrinterCB cb, void* cbarg) const;

 private:
  friend class CellMerge;

  Options options_;
  PushDownFilterCB filterKeyValueCB_ = nullptr;
  void* filterKeyValueArg_ = nullptr;
  DBTimeRange* cellTSRange_ = nullptr;
  RowColEntryTime* maxEntryTm_ = nullptr;
};

}  // namespace vorl::fs
