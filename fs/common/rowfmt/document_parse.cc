// Reading documents: the inverse of document_write.cc, over bytes of strangers.
#include <cstdio>

#include "fs/common/rowfmt/document_context.h"
#include "fs/common/rowfmt/size_descriptor.h"

namespace vorl::fs {
namespace {

// The descriptors in front of a document or field are read without asking for
// each byte: where the input ends within their greatest length, from a copy
// with zeros behind it. Whether they were all there is checked once, after.
class DescriptorWindow {
 public:
  // With enough input left, the window points straight into the reader's buffer; otherwise the
  // rest is copied in front of zeros. The reader itself doesn't move until Consume.
  explicit DescriptorWindow(ByteReader* in) : in_(in), begin_(in->buf + in->i) {
    if (in->Left() >= sizeof(copy_)) return;
    memset(copy_, 0, sizeof(copy_));
    if (in->Left()) memcpy(copy_, begin_, in->Left());
    begin_ = copy_;
  }
  const uint8_t* begin() const { return begin_; }

  // Moves the reader behind what was read; false when that was more than there is.
  bool Consume(const uint8_t* end) { return in_->Take(static_cast<uint32_t>(end - begin_)); }

 private:
  ByteReader* const in_;
  // May point at copy_, so pointers into the window are good only as long as the window lives.
  const uint8_t* begin_;
  uint8_t copy_[1 + KeyValueSizeDescriptor::kMaxSize + TimeDescriptor::kMaxSize +
                ArrayIndexDescriptor::kMaxSize + sizeof(uint64_t)];
};

}  // namespace

// Reads everything in front of the value: the type byte, the sizes, the times, then the array key
// or the order of the field, and last the name. Each descriptor starts where the one before ended,
// so the order is fixed by the format.
int DocKeyValue::ParseHead(ByteReader* in, const DocumentSerializeContext& ctx) {
  DescriptorWindow window(in);
  const uint8_t* p = window.begin();
  // The low 5 bits are the type, the high 3 the operation: 0x26 gives type 6 and operation 1.
  value_->type = static_cast<FIELDTYPE>(*p & 0x1F);
  value_->opType = static_cast<OPTYPE>(*p++ >> 5);
  // This has to come before the value is read, since ParseValue takes every type that it doesn't
  // list for a nested document.
  if (value_->type < FIELD_TYPE_NULL || value_->type > FIELD_TYPE_ARRAY) {
    printf("Invalid type (%u) in the json document\n", value_->type);
    return EINVAL;
  }
  const int valueBits = KeyValueSizeDescriptor::ValueBits(value_->type, isArrayElement_);
  p = KeyValueSizeDescriptor::Deserialize(p, valueBits, &keySize_, &valueSize_);
  // Times of a field are relative to its parent's, while the key of an array element, below, is
  // relative to the row's stamp.
  p = TimeDescriptor::ParseFromRowCol(p, *ctx.parentTs);
  if (!p) return EINVAL;
  if (isArrayElement_) {
    p = arrayIndexDescriptor_->ParseFromRowCol(p, ctx.rowTs);
    if (!p) return EINVAL;
  } else {
    // The order is stored like a size, with no bits for a value; the second result is therefore
    // dropped.
    uint32_t none;
    p = KeyValueSizeDescriptor::Deserialize(p, 0, &orderOfField_, &none);
  }
  // Until this succeeds, the sizes may have been read from the zeros behind the input and must not
  // be used.
  if (!window.Consume(p)) return in->TooShort();
  if (isArrayElement_) return 0;
  // The name isn't copied: key_ points into the input, which must outlive this object.
  key_ = reinterpret_cast<const char*>(in->Take(keySize_));
  return key_ ? 0 : in->TooShort();
}

// Start callbacks run between head and value, so they see the key and the sizes but no value yet.
// An error from a callback ends the parse. If the value fails, the end callbacks are not called,
// though the start callbacks were.
int DocKeyValue::ParseFromRowCol(ByteReader* in, DocumentSerializeContext* ctx) {
  // Taken before ParseHead moves the reader, so callbacks get the position of the type byte.
  const uint32_t offset = in->i;
  if (const int err = ParseHead(in, *ctx)) return err;
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (const uint32_t err = callbacks.KvStartNode(callbacks.ctx, this, offset)) {
      printf("Json parser startnode callback failed with error %u\n", err);
      return static_cast<int>(err);
    }
  }
  if (const int err = ParseValue(in, ctx)) return err;
  // Nested fields share this context, so a delete at any depth reaches the root, where
  // ParseDocBody stores the flag.
  if (IsDelete()) ctx->hasDeletes_ = true;
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (const uint32_t err = callbacks.KvEndNode(callbacks.ctx, this)) {
      printf("Json parser endnode callback failed with error %u\n", err);
      return static_cast<int>(err);
    }
  }
  return 0;
}

int DocKeyValue::ParseValue(ByteReader* in, DocumentSerializeContext* ctx) {
  auto& value = value_->value;
  switch (value_->type) {
    case FIELD_TYPE_NULL:
      return 0;
    case FIELD_TYPE_BOOL:
      // A bool has no bytes of its own: its value is what the head gave as the size. The size is
      // then cleared, as nothing follows.
      value.v_bool = valueSize_ != 0;
      valueSize_ = 0;
      return 0;
    case FIELD_TYPE_INT8:
      return in->Read(&value, 1);
    case FIELD_TYPE_INT16:
      return in->Read(&value, 2);
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_FLOAT:
      return in->Read(&value, 4);
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_DOUBLE:
      return in->Read(&value, 8);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      // The size comes from the input; the limit keeps Read from writing more than 8 bytes into
      // the value.
      return valueSize_ <= sizeof(int64_t) ? in->Read(&value, valueSize_) : EINVAL;
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      // Like the key, the text stays in the input and is only pointed to.
      value.v_utf8 = {in->Take(valueSize_), valueSize_};
      return value.v_utf8.data ? 0 : EINVAL;
    case FIELD_TYPE_DECIMAL: {
      auto* decimal = static_cast<DecimalValue*>(arena_->AllocateAligned(sizeof(DecimalValue)));
      value.v_decimal = decimal;
      return DecimalSizeDescriptor::Deserialize(in, decimal);
    }
    default:
      return ParseNested(in, ctx);
  }
}

int DocKeyValue::ParseNested(ByteReader* in, DocumentSerializeContext* ctx) {
  // The input decides how deep documents nest, and each level recurses through ParseDocBody and
  // ParseFromRowCol back to here. The scope lasts until the body is read, and its check bounds
  // that recursion.
  NestedScope nested(ctx, *this);
  if (nested.TooDeep()) return EINVAL;
  // A nested document has no header, so its body is parsed directly.
  value_->value.v_doc = Document::Alloc(arena_, false, value_->IsArray());
  return value_->value.v_doc->ParseDocBody(in, ctx);
}

int Document::ParseFromRowCol(ByteReader* in, JsonParserCallbacks** callbacks,
                              uint32_t numCallbacks, bool fullDecode) {
  DocumentSerializeContext ctx;
  // The list in the context has a fixed length, so the count is checked before anything is copied.
  // Only pointers are copied; the callbacks must stay alive during the parse.
  if (numCallbacks > ctx.kNumParserCbs) return EINVAL;
  InitContext(false, &ctx);
  for (uint32_t i = 0; i < numCallbacks; ++i) ctx.parserCbList[i] = callbacks[i];
  ctx.numParserCbs = numCallbacks;
  ctx.fullDecode_ = fullDecode;
  return ParseFromRowColWithCtx(in, &ctx);
}

int Document::ParseFromRowColWithCtx(ByteReader* in, DocumentSerializeContext* ctx) {
  if (const int err = ParseDocHeader(in, ctx)) return err;
  if (!ctx->fullDecode_) {
    // Only the place of the body is kept, so the buffer must stay alive and unchanged until
    // EnsureFullyDecoded has run. No callback is called on this path.
    docInfo_.partial = {in->buf, in->size, in->i};
    isFullyDecoded_ = false;
    return 0;
  }
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (callbacks.DocStartNode) callbacks.DocStartNode(callbacks.ctx, this);
  }
  const int err = ParseDocBody(in, ctx);
  // Unlike those of fields, these end callbacks also run when the body failed.
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (callbacks.DocEndNode) callbacks.DocEndNode(callbacks.ctx, this);
  }
  return err;
}

int Document::ParseDocHeader(ByteReader* in, DocumentSerializeContext* ctx) {
  DescriptorWindow window(in);
  const uint8_t* p = rootTimeDescriptor_.ParseFromRowCol(window.begin());
  // The row's stamp comes from the root descriptor and must be in the context before the
  // document's own times are read, as they are relative to it. parentTs points into the context
  // itself, so a plain copy of the context would still refer to the old one.
  ctx->rowTs = GetRowTs();
  ctx->parentTs = &ctx->rowTs;
  ctx->hasDeletesInHeader_ = HasDeletes();
  p = TimeDescriptor::ParseFromRowCol(p, ctx->rowTs);
  if (!p) return EINVAL;
  if (!window.Consume(p)) return in->TooShort();
  sorted_ = true;
  return 0;
}

int Document::ParseDocBody(ByteReader* in, DocumentSerializeContext* ctx) {
  if (rootTimeDescriptor_.hasCompression_) return EINVAL;  // body_compression reads these
  // Only the root may clear this; a nested body would wipe out deletes found before it.
  if (isRoot_) ctx->hasDeletes_ = false;
  const bool quiet = !ctx->targetKey.empty();
  while (in->Left() && in->buf[in->i] != FIELD_TYPE_EOD) {
    DocKeyValue* child = DocKeyValue::AllocWithValue(arena_, isArray_);
    // Kept for the message, because the reader has moved on by the time the child fails.
    const uint8_t type = in->buf[in->i];
    if (const int err = child->ParseFromRowCol(in, ctx)) {
      if (!quiet) printf("Failed to parse the child type %d\n", type);
      return err;
    }
    AppendElement(child, false);
    // After a child there must be at least one more byte, the next type or the end mark.
    if (!in->Left()) {
      if (!quiet) puts("Failed to parse the doc as peek failed");
      return in->TooShort();
    }
  }
  // Takes the end mark. This fails only for a body without a single byte, as the loop catches the
  // other cases.
  if (!in->Take(1)) {
    if (!quiet) puts("Failed to parse the doc as read failed");
    return in->TooShort();
  }
  sorted_ = true;
  if (isRoot_) SetHasDeletes(ctx->hasDeletes_);
  return 0;
}

int Document::EnsureFullyDecoded() {
  if (isFullyDecoded_) return 0;
  // The stored place and the list of fields share docInfo_, so the place is copied out before the
  // list is reset.
  const PartiallyDecodedDocInfo stored = docInfo_.partial;
  DocumentSerializeContext ctx;
  InitContext(false, &ctx);
  ByteReader in(stored.buf_, stored.bufLen_);
  // The stored position is behind the header, which isn't read again.
  in.i = stored.bufOffset_;
  docInfo_.full = {nullptr, 0, 0};
  const int err = ParseDocBody(&in, &ctx);
  if (err) {
    // Drops the fields read so far and restores the old state, so a later call starts over from
    // the same place.
    docInfo_.partial = stored;
  } else {
    isFullyDecoded_ = true;
  }
  return err;
}

// Reads no bytes: makes a root document with the times, row stamp and flags of `source`, but none
// of its fields.
Document* Document::ParseDocumentHeader(Arena* arena, const Document& source) {
  Document* doc = Alloc(arena, true, false);
  // The cast assigns just the time descriptor and leaves the rest as Alloc made it.
  static_cast<TimeDescriptor&>(*doc) = source;
  doc->SetRowTs(source.GetRowTs());
  doc->SetHasDeletes(source.HasDeletes());
  doc->sorted_ = source.sorted_;
  return doc;
}

}  // namespace vorl::fs
