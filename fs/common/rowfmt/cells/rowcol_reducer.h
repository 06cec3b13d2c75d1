#pragma once

#include <span>

#include "fs/common/rowfmt/cells/reduce_emitter.h"

namespace vorl::fs {

class Arena;
class DocKeyValue;
class Document;

// True drops the value.
using PushDownFilterCB = bool (*)(void* arg, KeyValue* value);

// What a filter of documents is told: where each field begins and, unless it
// answered that with other than 0, which drops the field, where it ends.
struct JsonReducerCallbacks {
  void* ctx;
  int (*StartNode)(void* ctx, DocKeyValue* field);
  int (*StopNode)(void* ctx);
};

// Prints the documents of every merge. For a debugger to set.
inline bool printJsonDocs = false;

// Merges versions of one column family of a row into one.
//
// Cells: the inputs come newest first. Of cells with the same timestamp the one
// that was entered last wins, or the one of the newest input when entry times
// aren't known; deletes apply to what was entered before them, by the same measure.
//
// Documents: the stamps of every field tell alone, in whatever order the inputs
// come. A field with a create stamp was set as a whole; one without is a change
// inside what was there.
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

    // Documents: `fields` are paths, and of the limits above only minCellTS and
    // minDelEntryTS count.
    //
    // A document that was last changed before minCellTS has expired; but it lives
    // on with a living one that was created at most this many ms later.
    int64_t ttl = 0;
    bool insertionOrder = false;  // number the fields as they were created
    bool isFinalReduce = false;   // for a reader: paths may pick elements of arrays
    bool readAllCFs = false;      // for a reader who also wants documents without a field
    bool getDeletes = false;      // for a copy that has just `fields`: deletes those that are gone

    // For a secondary index: what it has of the row goes to this empty root, under
    // the numbers that the index gives to `fields`.
    Document* siOldDoc = nullptr;
    std::span<const uint32_t> fieldPathIndex = {};
  };

  void InitRCReducer(const Options& options);

  // After InitRCReducer; what they are given outlives the merge.
  void SetFilterKeyValueCB(PushDownFilterCB cb, void* arg);
  void SetJsonFilterCB(const JsonReducerCallbacks* callbacks) { jsonFilterCB_ = callbacks; }
  void SetTimeRange(DBTimeRange* range) { cellTSRange_ = range; }          // of all that is written
  void SetMaxEntryTm(RowColEntryTime* entryTm) { maxEntryTm_ = entryTm; }  // of all that is read

  // Writes the merged cell stream; nothing when nothing is left. 0, or -1 when
  // an input is malformed: what has been written by then is worth nothing.
  //
  // `defTS` is empty or has a time for each input: what its raw times don't tell.
  // `meta` may be null.
  int Reduce(std::span<const StringRef> bufs, std::span<const RowColTime> defTS, RowMeta* meta,
             PrinterCB cb, void* cbarg) const;

  // document_merge.cc: documents. Null in *merged when nothing is left. The result
  // may share fields with the inputs, or be one of them. 0 or an error code.
  //
  // ReduceJson reads the inputs first: their stamps may be in `defTS`, as above.
  int Reduce(Arena* arena, std::span<Document* const> docs, RowMeta* meta, Document** merged) const;
  int ReduceJson(Arena* arena, std::span<const StringRef> bufs, std::span<const RowColTime> defTS,
                 Document** merged) const;

 private:
  friend class CellMerge;
  friend class DocumentMerge;

  Options options_;
  PushDownFilterCB filterKeyValueCB_ = nullptr;
  void* filterKeyValueArg_ = nullptr;
  const JsonReducerCallbacks* jsonFilterCB_ = nullptr;
  DBTimeRange* cellTSRange_ = nullptr;
  RowColEntryTime* maxEntryTm_ = nullptr;
};

}  // namespace vorl::fs
