#pragma once

#include "fs/common/rowfmt/documents/row_index.h"

// Documents made of parts of their bytes. A reader who wants a few fields of a
// large document reads from the last entry of its row index that isn't behind
// them (row_index.h), or from the start.
namespace vorl::fs {

// One such read. Borrowed.
struct PartialReadInfo {
  StringRef buf = {};                       // what was read
  uint32_t readOffset = 0;                  // where it begins in the document
  const RowIndexEntry* startRIE = nullptr;  // the entry that it begins at; none at 0
  StringRef startKey = {};                  // its key
  const RowIndexHeader* rowIdxHdr = nullptr;
  bool skipRead = false;  // the bytes are those of the read before: `buf` isn't set
};

// Of the field with this key: the root, the documents around it, and itself.
uint32_t getNumLevels(const StringRef& key);

// The fields from the reader's position on, in the documents that they lie in: a
// root like that of the whole document, less what lies before and behind. A field
// that isn't there to its end is left out. But if it is a document and the target
// lies in it, then it gets the fields that are there.
//
// At offset 0 the reader stands before the header of the document, and the entry is
// null. Null when the bytes are malformed, or don't fit the entry and its key.
Document* ParseDocFromPartialRowCol(ByteReader* in, Arena* arena, const RowIndexEntry* entry,
                                    const StringRef& entryKey, const StringRef& targetKey,
                                    const RowIndexHeader& header, uint32_t readOffset);

}  // namespace vorl::fs
