#pragma once

#include <span>

#include "fs/common/rowfmt/cells/reduce_emitter.h"

namespace vorl::fs {

class Arena;
class DocKeyValue;
class Document;

// A filter of cells. It answers true to drop the value.
using PushDownFilterCB = bool (*)(void* arg, KeyValue* value);

// A filter of documents. StartNode is called where a field begins: 0 keeps the field, any other
// answer drops it. If it is kept, StopNode is called where the field ends.
struct JsonReducerCallbacks {
  void* ctx;
  int (*StartNode)(void* ctx, DocKeyValue* field);
  int (*StopNode)(void* ctx);
};

// If set, every merge prints its documents. Set this in a debugger.
inline bool printJsonDocs = false;

// Merges versions of one column family of a row into one.
//
// Cells: the inputs come newest first. Of cells with the same timestamp the one that was entered
// last wins; if entry times aren't known, the one of the newest input. A delete applies to cells
// that were entered before it, which is found out in the same way.
//
// Documents: the inputs may come in any order, for only the stamps of the fields count. A field
// with a create stamp was set as a whole; a field without one is a change inside an older value.
class RowColReducer {
 public:
  static constexpr int64_t ReducerMinVersion = INT64_MIN;

  struct Options {
    int familyId = 0;  // for the filter
    // Older values are kept only while their column has fewer than minNumValues values.
    int64_t minCellTS = ReducerMinVersion;
    int64_t maxCellTS = INT64_MAX;  // values of this time or newer ones are ignored
    // Older values aren't written, but they count for minNumValues and maxNumValues.
    int64_t reqMinCellTS = ReducerMinVersion;
    int64_t minDelEntryTS = 0;  // drop deletes entered up to this time; 0: drop none
    int minNumValues = 0;       // the least number of values to keep of each column
    int maxNumValues = INT32_MAX;
    std::span<const StringRef> fields = {};  // only these columns, in ascending order; none: all
    bool keepDeletes = false;                // write the deletes that still matter
    bool compressTime = false;               // write compact times

    // Documents: `fields` are paths, and of the limits above only minCellTS and minDelEntryTS
    // count. A delete of exactly minDelEntryTS is kept here.
    //
    // A document that was last changed before minCellTS has expired. But it is kept if a document
    // that hasn't expired was created at most this many ms after that change.
    int64_t ttl = 0;
    bool insertionOrder = false;  // number the fields in the order of their creation
    bool isFinalReduce = false;   // for a reader: paths may pick elements of arrays
    bool readAllCFs = false;      // also keep documents without a wanted field
    // Set this if the result goes to a copy of the row that has only these `fields`. If one of them
    // no longer exists, the result then deletes it in the copy.
    bool getDeletes = false;

    // For a secondary index: an empty root, which gets the values of `fields`. The name of each is
    // the number that the index has given it, from `fieldPathIndex`.
    Document* siOldDoc = nullptr;
    std::span<const uint32_t> fieldPathIndex = {};
  };

  void InitRCReducer(const Options& options);

  // Call these after InitRCReducer. What they are given must outlive the merge.
  void SetFilterKeyValueCB(PushDownFilterCB cb, void* arg);
  void SetJsonFilterCB(const JsonReducerCallbacks* callbacks) { jsonFilterCB_ = callbacks; }
  // `range` then covers the timestamps of all that the merge has written.
  void SetTimeRange(DBTimeRange* range) { cellTSRange_ = range; }
  // If the merge reads an entry time that is newer than `entryTm`, it stores that time there.
  void SetMaxEntryTm(RowColEntryTime* entryTm) { maxEntryTm_ = entryTm; }

  // Writes the merged cell stream, or nothing if no cell is left. 0, or -1 when an input is
  // malformed: then what has been written is of no use.
  //
  // `defTS` is empty, or has one time for each input. Where the cells of that input have raw times,
  // it gives what these don't tell (see RowColParseCtx). `meta` may be null.
  int Reduce(std::span<const StringRef> bufs, std::span<const RowColTime> defTS, RowMeta* meta,
             PrinterCB cb, void* cbarg) const;

  // Merges documents (document_merge.cc). *merged is null if nothing is left. The result may share
  // fields with the inputs, or be one of them. 0 or an error code.
  //
  // ReduceJson takes serialized documents. If they don't tell their stamps, `defTS` does, as above.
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
