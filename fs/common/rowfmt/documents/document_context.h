#pragma once

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {

// Callbacks that see every field while a document is parsed. The two for fields answer 0, or an
// error that ends the parse.
struct JsonParserCallbacks {
  void* ctx;
  void (*DocStartNode)(void* ctx, Document* doc);  // may be null
  // Called when the field's header has been read; `offset` is where the field begins in its input.
  uint32_t (*KvStartNode)(void* ctx, DocKeyValue* field, uint32_t offset);
  uint32_t (*KvEndNode)(void* ctx, DocKeyValue* field);
  void (*DocEndNode)(void* ctx, Document* doc);  // may be null
};

// The state of one size pass, write or parse of a document.
struct DocumentSerializeContext {
  static constexpr uint32_t kNumParserCbs = 4;

  TimeAndUniq rowTs;
  const TimeAndUniq* parentTs = &rowTs;  // what time descriptors are relative to
  uint32_t numElementsInArray = 0;       // length of the array that is being handled
  uint32_t depth = 0;                    // documents around the one being handled

  RowIndexInfo* rowIndexInfo = nullptr;  // built along with a write
  StringRef targetKey;                   // set in a partial parse, which doesn't print its errors

  JsonParserCallbacks* parserCbList[kNumParserCbs] = {};
  uint32_t numParserCbs = 0;

  bool storeFullTs_ = false;
  bool fullDecode_ = true;
  bool isArrayInDocPath_ = false;  // what is being written lies inside an array
  bool hasDeletes_ = false;        // a deleted field was met
  bool measured_ = false;          // the document has been measured with this context
  bool failed_ = false;            // measuring: the document can't be written

  // For functions that measure: answers the size 0 for a document that can't be written.
  uint64_t Fail() {
    failed_ = true;
    return 0;
  }

  DocumentSerializeContext() = default;
  DocumentSerializeContext(const DocumentSerializeContext&) = delete;
  DocumentSerializeContext& operator=(const DocumentSerializeContext&) = delete;
};

// Sets the context up for what lies below a field: one level deeper, and with stamps that are
// relative to `parentTs`. The destructor sets it back.
class NestedScope {
 public:
  NestedScope(DocumentSerializeContext* ctx, const TimeAndUniq& parentTs)
      : ctx_(ctx), parentTs_(ctx->parentTs) {
    ctx->parentTs = &parentTs;
    ++ctx->depth;
  }
  ~NestedScope() {
    ctx_->parentTs = parentTs_;
    --ctx_->depth;
  }
  NestedScope(const NestedScope&) = delete;
  NestedScope& operator=(const NestedScope&) = delete;

  bool TooDeep() const { return ctx_->depth > kMaxDocumentDepth; }

 private:
  DocumentSerializeContext* const ctx_;
  const TimeAndUniq* const parentTs_;
};

}  // namespace vorl::fs
