#pragma once

#include "fs/common/rowfmt/documents/row_index.h"

// Makes documents of parts of their bytes. To get a few fields of a large document, a reader
// needn't read it from the start: it may begin at any entry of the row index (row_index.h), so it
// takes the last one that isn't behind those fields.
namespace vorl::fs {

// One read of a part of a document. All that this record refers to belongs to the caller.
struct PartialReadInfo {
  StringRef buf = {};                       // the bytes that were read
  uint32_t readOffset = 0;                  // where these bytes begin in the document
  const RowIndexEntry* startRIE = nullptr;  // the index entry of this offset; null at offset 0
  StringRef startKey = {};                  // the key of that entry
  const RowIndexHeader* rowIdxHdr = nullptr;
  bool skipRead = false;  // this read has the same bytes as the one before, and `buf` isn't set
};

// The number of levels down to the field with this key: the root, the documents around the field,
// and the field itself.
uint32_t getNumLevels(const StringRef& key);

// Makes a document of the fields from the reader's position on, with the documents around them. The
// root is like that of the whole document, only without the fields before and behind. A field whose
// bytes aren't all there is left out. But if it is a document and the target lies in it, it gets
// the fields that are there.
//
// At offset 0 the reader stands before the header of the document, and `entry` is null. Answers
// null when the bytes are malformed, or don't fit the entry and its key.
Document* ParseDocFromPartialRowCol(ByteReader* in, Arena* arena, const RowIndexEntry* entry,
                                    const StringRef& entryKey, const StringRef& targetKey,
                                    const RowIndexHeader& header, uint32_t readOffset);

}  // namespace vorl::fs
