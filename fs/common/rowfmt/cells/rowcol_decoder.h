#pragma once

#include <span>

#include "fs/common/rowfmt/cells/rowcol_time.h"

namespace vorl::fs {

class Arena;
class Document;
class RowIndexHeader;
struct FamilyConstraint;
struct JsonParserCallbacks;
struct PartialReadInfo;
struct TimeAndUniq;

// Where a reader stands in a cell stream. It points into the stream and copies
// nothing of it.
//
//   RowColParseCtx ctx(bytes, length);
//   while (RowColParseNext(&ctx) == 0 && ctx.state != RowColParseCtx::kFinished) ...
struct RowColParseCtx {
  enum State : uint8_t {
    kInit,
    kFoundBaseTS,
    kFoundField,  // `field` is the column that begins here
    kFoundValue,  // `value` and `rctime` are the next value or delete
    kFinished,
  };

  struct Field {
    const uint8_t* name = nullptr;
    uint32_t nameLen = 0;
  };
  struct Value {
    RowColValType type = kRowColMap;
    bool isLast = false;
    uint8_t binOffset = 0;          // size of the length in front of binary data
    const uint8_t* data = nullptr;  // the payload, with the length in front of binary data
    uint64_t dataLen = 0;
  };

  // Raw times don't tell everything. `defaultTS` gives the rest, and its cell timestamp stands in
  // for kRowColDefaultVersion.
  RowColParseCtx(const void* bytes, uint64_t length,
                 const RowColTime& defaultTS = RowColTime::OfCell(kRowColDefaultVersion))
      : buf(static_cast<const uint8_t*>(bytes)),
        bufLeft(length),
        defaultCellTS(defaultTS.cellTS_),
        rctime(defaultTS) {}

  State state = kInit;
  const uint8_t* buf;  // what hasn't been read yet
  uint64_t bufLeft;
  int64_t defaultCellTS;
  int64_t baseTS = 0;  // above 0: times are compact
  RowColTime rctime;
  Field field;
  Value value;
};

// Goes one step forward. 0, or -1 when the stream is malformed or has ended before.
int RowColParseNext(RowColParseCtx* ctx);

// Reads whole streams.
class RowColDecoder {
 public:
  // Called in the order of the stream; `arg` is what Decode got as `cbarg`. GetExtFile and
  // GetJsonDoc may be null, but then a stream that needs them can't be read.
  struct TokenCallbacks {
    void (*StartColumn)(void* arg, const uint8_t* name, uint32_t length);
    // Called for the deletes of a whole family too, which have no column.
    void (*StartValue)(void* arg, const RowColTime* time, bool isLast);
    void (*GetDelete)(void* arg);
    void (*GetExtFile)(void* arg, uint32_t cid, uint32_t cinum, uint32_t uniq);
    void (*GetBinary)(void* arg, const uint8_t* bytes, uint32_t length);
    void (*GetDeleteExact)(void* arg);
    int (*GetJsonDoc)(void* arg, const uint8_t* bytes, uint64_t length);
  };

  void Init(const TokenCallbacks* callbacks, bool isJson) {
    cbs_ = callbacks;
    isJson_ = isJson;
  }

  // 0, or -1 when the stream is malformed; the callbacks have got what came before the fault. A
  // JSON document goes to GetJsonDoc as it is.
  int Decode(const void* bytes, uint64_t length, void* cbarg) const;

  // Reads a document, which then refers to the bytes (rowcol_decoder_json.cc). If the document
  // doesn't tell its row's version, it gets `rowTs`, which may be null. 0 or an error code; then
  // *out is of no use. See Document::ParseFromRowCol.
  static int DecodeJsonDocFromBuffer(Arena* arena, const void* bytes, uint32_t length,
                                     bool fullDecode, const TimeAndUniq* rowTs,
                                     JsonParserCallbacks** callbacks, uint32_t numCallbacks,
                                     Document** out);

  // DecodeRowIndexHeader reads just the stamps of a serialized document.
  // DecodeJsonDocFromRowIndexHeader makes a document that has these stamps and no fields
  // (rowcol_decoder_json.cc).
  static int DecodeRowIndexHeader(const void* bytes, uint32_t length, RowIndexHeader* out);
  static Document* DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& header);

  // Makes a document of the wanted fields of a large one, from one read for each of them
  // (partial_decode.cc). *out is null if the document has none of them.
  static int DecodePartialJsonDocFromBuffer(Arena* arena, const FamilyConstraint& wanted,
                                            std::span<const PartialReadInfo> reads,
                                            const TimeAndUniq* rowTs, bool insertionOrder,
                                            Document** out);

 private:
  int DeliverValue(const RowColParseCtx& ctx, void* cbarg) const;

  const TokenCallbacks* cbs_ = nullptr;
  bool isJson_ = false;
};

}  // namespace vorl::fs
