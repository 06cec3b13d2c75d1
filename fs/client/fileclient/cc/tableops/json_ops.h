#pragma once

#include <cstdint>
#include <string_view>

#include "fs/common/rowfmt/documents/json_record.h"

// Documents of JSON tables. A document is one row: its ID is the row's key. Each family holds the
// fields below its path, except those that another family further down holds.
//
// Records and arrays that these functions answer lie in the caller's arena. An array has one entry
// for each input. Wrong arguments and formats are also reported on standard output. To read a range
// of documents, use Scanner::jsonScanNext.
namespace vorl::fs {

class FilterMsg;
class Inode;
class RowConstraint;

inline constexpr char kJsonDefaultCF[] = "default";

// What one family holds of a document, serialized. The bytes are borrowed.
struct PerCFRowCol {
  int32_t cfid;
  StringRef cfRowCol;
};

struct JsonCoDec {
  // Makes a document of these pieces and gives it to `retJsonRec`, which must not have one yet. The
  // document points into the pieces. Answers EINVAL if the table doesn't know the family of a
  // piece.
  static int decode(Arena* arena, Inode* table, PerCFRowCol* const* pRowCol, int numRowCols,
                    JsonRecord* retJsonRec);
};

// Where a field is stored.
struct FieldInFamily {
  int cfId;
  StringRef cfName;   // the family's path, or "default"
  StringRef cfField;  // the field's path in the family's piece
};
// Finds the family that holds the field `path`. The answer may point into `path`.
int GetFamilyNameAndId(Arena* arena, Inode* table, const StringRef& path, FieldInFamily* field);

// Fills the constraint of a scan that reads only these fields.
int getJsonRowConstraint(RowConstraint* constraint, Arena* arena, Inode* table,
                         const StringRef* fields, int nFields);

// Reads documents. Doesn't see puts that are still buffered. `jsonRecOut` must hold only nulls; the
// entry of a missing document stays null. Answers the error of the request, or else the code of the
// last document.
//
// The records point into `ids`, and into arenas that are added at the end of the chain of `arena`.
// The caller frees those with apiCommonFreeArenas(arena->getNext()).
int jsonGet(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut,
            JsonRecord** jsonRecOut, const StringRef* fields = nullptr, int nFields = 0,
            bool isChangelog = false);

// Gets results of jsonPut: `errors[i]` is that of record `indexes[i]`. The function is called
// several times, but only once at a time, on any thread, and perhaps before jsonPut returns. The
// call that brings the last result may free the arena.
using cbJsonFunc = void (*)(void* ctx, int* errors, int* indexes, int count);

// Buffers the documents. Whatever it answers, `cb` gets exactly one result for each record. Until
// then, the record's key and the arena must stay. If a document has nothing for a family, the
// family keeps what it holds of the old one.
int jsonPut(Arena* arena, Inode* table, JsonRecord* const* jsonRecs, int numRecs, cbJsonFunc cb,
            void* ctx);

// Deletes documents, and waits until the servers have done so.
int jsonDelete(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut);

// What may be in doubt after jsonCheckAndPut.
struct PutDoubts {
  // A put that counts as not executed may have been made nevertheless: the reply to its first
  // request was lost, and the answer is that to a repetition.
  bool replyLost = false;
  // A put has failed with EINVAL only because its tablet was still busy at the last attempt.
  bool wasBusy = false;
};
// These write or delete one record after the other, each only if the stored document passes the
// record's filter. `filters`, or an entry of it, may be null: then there is no condition. They
// answer the code of the last record. For a delete, too, each record needs a document.
int jsonCheckAndPut(Arena* arena, Inode* table, FilterMsg* const* filters,
                    JsonRecord* const* jsonRecs, int numRecs, int** retErrors, bool** putExecuted,
                    bool isChangelog = false, PutDoubts* doubts = nullptr);
int jsonCheckAndDelete(Arena* arena, Inode* table, FilterMsg* const* filters,
                       JsonRecord* const* jsonRecs, int numRecs, int** retErrors,
                       bool** deleteExecuted, bool isChangelog = false);

// Used by json_read.cc and json_write.cc.

template <class T>
T* NewZeroedArray(Arena* arena, int count) {
  T* const array = static_cast<T*>(arena->AllocateAligned(count * sizeof(T)));
  for (int i = 0; i < count; ++i) array[i] = T();
  return array;
}

}  // namespace vorl::fs
