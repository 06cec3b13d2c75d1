#pragma once

#include <cstdint>
#include <string_view>

#include "fs/common/rowfmt/documents/json_record.h"

// Documents of JSON tables. A document is one row: its id is the key, and each family holds
// the fields below its path that no family further down holds.
//
// Records and arrays that are handed out lie in the caller's arena; an array has an entry
// for each input. Mistakes of arguments and formats are told on standard output too.
// Scanner::jsonScanNext reads a range.
namespace vorl::fs {

class FilterMsg;
class Inode;
class RowConstraint;

inline constexpr char kJsonDefaultCF[] = "default";

// One family's piece of a document, serialized. Borrowed.
struct PerCFRowCol {
  int32_t cfid;
  StringRef cfRowCol;
};

struct JsonCoDec {
  // Gives a record without a document the one that these pieces make, which points into
  // them. EINVAL for a piece of a family that the table doesn't know.
  static int decode(Arena* arena, Inode* table, PerCFRowCol* const* pRowCol, int numRowCols,
                    JsonRecord* retJsonRec);
};

// Where a field is stored.
struct FieldInFamily {
  int cfId;
  StringRef cfName;   // the family's path, or "default"
  StringRef cfField;  // the field's path in the family's piece
};
// The answer may point into `path`.
int GetFamilyNameAndId(Arena* arena, Inode* table, const StringRef& path, FieldInFamily* field);

// For a scan that wants only these fields.
int getJsonRowConstraint(RowConstraint* constraint, Arena* arena, Inode* table,
                         const StringRef* fields, int nFields);

// Sees no puts that are still buffered. `jsonRecOut` is all null at first, and stays so for
// a missing document. Answers the code of the request, else that of the last document.
//
// The records point into `ids`, and into further arenas at the end of the chain that `arena`
// begins: the caller frees those, with apiCommonFreeArenas(arena->getNext()).
int jsonGet(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut,
            JsonRecord** jsonRecOut, const StringRef* fields = nullptr, int nFields = 0,
            bool isChangelog = false);

// Results of jsonPut, and the places of their records. Calls come one at a time, on any
// thread, perhaps before jsonPut returns. The one that completes the count may free the arena.
using cbJsonFunc = void (*)(void* ctx, int* errors, int* indexes, int count);

// Buffers the documents. Whatever it answers, each record gets exactly one result; until then
// its key and the arena must stay. Families for which a document has nothing stay as they are.
int jsonPut(Arena* arena, Inode* table, JsonRecord* const* jsonRecs, int numRecs, cbJsonFunc cb,
            void* ctx);

// Returns once they are gone.
int jsonDelete(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut);

// Record by record, each if its stored document passes its filter; `filters`, or any of them,
// may be null. They answer the code of the last record. A delete needs a document too.
struct PutDoubts {
  // One that wasn't executed may have been made all the same: its reply was lost, and the one
  // that came is to its repetition.
  bool replyLost = false;
  // One has failed with EINVAL for no other reason than that its tablet was busy to the last.
  bool wasBusy = false;
};
int jsonCheckAndPut(Arena* arena, Inode* table, FilterMsg* const* filters,
                    JsonRecord* const* jsonRecs, int numRecs, int** retErrors, bool** putExecuted,
                    bool isChangelog = false, PutDoubts* doubts = nullptr);
int jsonCheckAndDelete(Arena* arena, Inode* table, FilterMsg* const* filters,
                       JsonRecord* const* jsonRecs, int numRecs, int** retErrors,
                       bool** deleteExecuted, bool isChangelog = false);

// For both of their files.

template <class T>
T* NewZeroedArray(Arena* arena, int count) {
  T* const array = static_cast<T*>(arena->AllocateAligned(count * sizeof(T)));
  for (int i = 0; i < count; ++i) array[i] = T();
  return array;
}

}  // namespace vorl::fs
