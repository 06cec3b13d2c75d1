#pragma once

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {

// Lets a reader watch every field go by while a document is parsed.
// A field's calls answer 0, or the error that ends the parse.
struct JsonParserCallbacks {
  void* ctx;
  void (*DocStartNode)(void* ctx, Document* doc);  // may be null
  // After the field's header; `offset` is where the field begins in its input.
  uint32_t (*KvStartNode)(void* ctx, DocKeyValue* field, uint32_t offset);
  uint32_t (*KvEndNode)(void* ctx, DocKeyValue* field);
  void (*DocEndNode)(void* ctx, Document* doc);  // may be null
};

// What one size pass, write or parse of a document carries along.
struct DocumentSerializeContext {
  static constexpr uint32_t kNumParserCbs = 4;

  TimeAndUniq rowTs;
  const TimeAndUniq* parentTs = &rowTs;  // what time descriptors are relative to
  uint32_t numElementsInArray = 0;       // of the array being handled
  uint32_t depth = 0;                    // documents around the one being handled

  RowIndexInfo* rowIndexInfo = nullptr;  // built along with a write
  StringRef targetKey;                   // set: a partial parse, which keeps its errors quiet

  JsonParserCallbacks* parserCbList[kNumParserCbs] = {};
  uint32_t numParserCbs = 0;

  bool storeFullTs_ = false;
  bool fullDecode_ = true;
  bool isArrayInDocPath_ = false;  // what is being written lies inside an array
  bool hasDeletes_ = false;        // a deleted field was met
  bool measured_ = false;          // the sizes kept in the document are of this context
  bool failed_ = false;            // measuring: the document can't be written

  // For what measures: such a document has no size.
  uint64_t Fail() {
    failed_ = true;
    return 0;
  }

  DocumentSerializeContext() = default;
  DocumentSerializeContext(const DocumentSerializeContext&) = delete;
  DocumentSerializeContext& operator=(const DocumentSerializeContext&) = delete;
};

// Handles what lies below a field: one level deeper, and beside another stamp.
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
