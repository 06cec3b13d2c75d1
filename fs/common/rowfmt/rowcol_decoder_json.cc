#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/rowcol_decoder.h"

namespace vorl::fs {

int RowColDecoder::DecodeJsonDocFromBuffer(Arena* arena, const void* bytes, uint32_t length,
                                           bool fullDecode, const TimeAndUniq* rowTs,
                                           JsonParserCallbacks** callbacks, uint32_t numCallbacks,
                                           Document** out) {
  *out = Document::Alloc(arena, true, false);
  if (rowTs) (*out)->SetRowTs(*rowTs);
  ByteReader in(bytes, length);
  return (*out)->ParseFromRowCol(&in, callbacks, numCallbacks, fullDecode);
}

}  // namespace vorl::fs
