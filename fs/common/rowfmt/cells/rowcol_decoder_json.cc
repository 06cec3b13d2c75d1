/*
 * Connects the decoder's static functions to the parser of Document. Bytes are wrapped in a reader
 * and documents come from the caller's arena, while the parser's error code is passed on
 * unchanged.
 */
#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {

int RowColDecoder::DecodeJsonDocFromBuffer(Arena* arena, const void* bytes, uint32_t length,
                                           bool fullDecode, const TimeAndUniq* rowTs,
                                           JsonParserCallbacks** callbacks, uint32_t numCallbacks,
                                           Document** out) {
  *out = Document::Alloc(arena, true, false);
  // Must come before parsing: it is only a fallback, and a version found in the bytes has to win
  // over it.
  if (rowTs) (*out)->SetRowTs(*rowTs);
  ByteReader in(bytes, length);
  return (*out)->ParseFromRowCol(&in, fullDecode, callbacks, numCallbacks);
}

int RowColDecoder::DecodeRowIndexHeader(const void* bytes, uint32_t length, RowIndexHeader* out) {
  ByteReader in(bytes, length);
  return Document::ParseRowIndexHeaderFromRowCol(&in, out);
}

Document* RowColDecoder::DecodeJsonDocFromRowIndexHeader(Arena* arena,
                                                         const RowIndexHeader& header) {
  // Takes no bytes at all, since everything the document gets comes from the header.
  Document* doc = Document::Alloc(arena, true, false);
  doc->ParseFromRowIndexHeader(header);
  return doc;
}

}  // namespace vorl::fs
