// Reads documents: the inverse of document_write.cc. The bytes come from outside and may be
// malformed.
#include <cstdio>

#include "fs/common/rowfmt/documents/body_compression.h"
#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/common/rowfmt/documents/size_descriptor.h"

namespace vorl::fs {
namespace {

// The descriptors of a document or field are read without a check for each byte. If the input may
// end within them, they are read from a copy with zeros behind it. One check afterwards tells
// whether they were all there.
constexpr uint32_t kWindow = 1 + KeyValueSizeDescriptor::kMaxSize + TimeDescriptor::kMaxSize +
                             ArrayIndexDescriptor::kMaxSize + sizeof(uint64_t);

// Calls `parse` on a copy of the last bytes, which has zeros behind them. `parse` gets the place to
// begin at, and answers the end of what it has read, or null if the bytes are malformed.
template <class Parse>
[[gnu::noinline]] int ParseNearTheEnd(ByteReader* in, const Parse& parse) {
  uint8_t copy[kWindow] = {};
  if (in->Left()) memcpy(copy, in->buf + in->i, in->Left());
  const uint8_t* end = parse(copy);
  if (!end) return EINVAL;
  return in->Take(static_cast<uint32_t>(end - copy)) ? 0 : in->TooShort();
}

template <class Parse>
int ParseWindow(ByteReader* in, const Parse& parse) {
  if (in->Left() < kWindow) return ParseNearTheEnd(in, parse);
  const uint8_t* end = parse(in->buf + in->i);
  if (!end) return EINVAL;
  in->i = static_cast<uint32_t>(end - in->buf);
  return 0;
}

int ShowStart(const DocumentSerializeContext& ctx, DocKeyValue* field, uint32_t offset) {
  for (uint32_t i = 0; i < ctx.numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx.parserCbList[i];
    if (const uint32_t err = callbacks.KvStartNode(callbacks.ctx, field, offset)) {
      printf("Json parser startnode callback failed with error %u\n", err);
      return static_cast<int>(err);
    }
  }
  return 0;
}

int ShowEnd(const DocumentSerializeContext& ctx, DocKeyValue* field) {
  for (uint32_t i = 0; i < ctx.numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx.parserCbList[i];
    if (const uint32_t err = callbacks.KvEndNode(callbacks.ctx, field)) {
      printf("Json parser endnode callback failed with error %u\n", err);
      return static_cast<int>(err);
    }
  }
  return 0;
}

}  // namespace

const uint8_t* DocKeyValue::ParseDescriptors(const uint8_t* p, const DocumentSerializeContext& ctx,
                                             Siblings* siblings) {
  const auto type = static_cast<FIELDTYPE>(*p & 0x1F);
  value_->type = type;
  value_->opType = static_cast<OPTYPE>(*p++ >> 5);
  if (type < FIELD_TYPE_NULL || type > FIELD_TYPE_ARRAY) {
    printf("Invalid type (%u) in the json document\n", type);
    return nullptr;
  }
  const auto& lengths = KeyValueSizeDescriptor::Of(type, isArrayElement_);
  p = lengths.Deserialize(p, &keySize_, &valueSize_);
  p = TimeDescriptor::ParseFromRowCol(p, *ctx.parentTs, siblings);
  if (!p) return nullptr;
  if (isArrayElement_) return arrayIndexDescriptor_->ParseFromRowCol(p, ctx.rowTs);
  uint32_t none;
  return kOrderNumber.Deserialize(p, &orderOfField_, &none);
}

int DocKeyValue::ParseHead(ByteReader* in, const DocumentSerializeContext& ctx,
                           Siblings* siblings) {
  const auto parse = [&](const uint8_t* p) { return ParseDescriptors(p, ctx, siblings); };
  if (const int err = ParseWindow(in, parse)) return err;
  if (isArrayElement_) return 0;
  key_ = reinterpret_cast<const char*>(in->Take(keySize_));
  return key_ ? 0 : in->TooShort();
}

int DocKeyValue::ParseValue(ByteReader* in, DocumentSerializeContext* ctx) {
  auto& value = value_->value;
  switch (value_->type) {
    case FIELD_TYPE_NULL:
      if (IsDelete()) ctx->hasDeletes_ = true;
      return 0;
    case FIELD_TYPE_BOOL:
      value.v_bool = valueSize_ != 0;
      valueSize_ = 0;
      return 0;
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_FLOAT:
    case FIELD_TYPE_DOUBLE:
      return in->ReadUint(FixedWidth(value_->type), &value.v_int64);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      return valueSize_ <= sizeof(int64_t) ? in->ReadUint(valueSize_, &value.v_int64) : EINVAL;
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      value.v_utf8 = {in->Take(valueSize_), valueSize_};
      return value.v_utf8.data ? 0 : EINVAL;
    case FIELD_TYPE_DECIMAL: {
      auto* decimal = static_cast<DecimalValue*>(arena_->AllocateAligned(sizeof(DecimalValue)));
      value.v_decimal = decimal;
      return DecimalSizeDescriptor::Deserialize(in, decimal);
    }
    default: {
      NestedScope nested(ctx, GetUpdateTime());
      if (nested.TooDeep()) return EINVAL;
      value.v_doc = Document::Alloc(arena_, false, value_->IsArray());
      return value.v_doc->ParseFields(in, ctx);
    }
  }
}

int Document::ParseFromRowCol(ByteReader* in, bool fullDecode, JsonParserCallbacks** callbacks,
                              uint32_t numCallbacks) {
  DocumentSerializeContext ctx;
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
    docInfo_.partial = {in->buf, in->size, in->i};
    isFullyDecoded_ = false;
    return 0;
  }
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (callbacks.DocStartNode) callbacks.DocStartNode(callbacks.ctx, this);
  }
  const int err = ParseDocBody(in, ctx);
  for (uint32_t i = 0; i < ctx->numParserCbs; ++i) {
    const JsonParserCallbacks& callbacks = *ctx->parserCbList[i];
    if (callbacks.DocEndNode) callbacks.DocEndNode(callbacks.ctx, this);
  }
  return err;
}

int Document::ParseDocHeader(ByteReader* in, DocumentSerializeContext* ctx) {
  const int err = ParseWindow(in, [&](const uint8_t* p) {
    p = rootTimeDescriptor_.ParseFromRowCol(p);
    Siblings none;
    return TimeDescriptor::ParseFromRowCol(p, GetRowTs(), &none);
  });
  if (err) return err;
  ctx->rowTs = GetRowTs();
  ctx->parentTs = &ctx->rowTs;
  sorted_ = true;
  if (!rootTimeDescriptor_.hasCompression_) return 0;
  RowColCompressionDesc chunks;
  ByteReader body = *in;
  const int malformed = chunks.Deserialize(&body);
  uncompressedDocBodySize_ = malformed ? 0 : chunks.TotalUncompressedSize();
  return malformed;
}

int Document::ParseDocBody(ByteReader* in, DocumentSerializeContext* ctx) {
  return rootTimeDescriptor_.hasCompression_ ? ParseCompressedBody(in, ctx) : ParseFields(in, ctx);
}

int Document::ParseField(ByteReader* in, DocumentSerializeContext* ctx, Siblings* siblings) {
  const uint32_t offset = in->i;
  DocKeyValue* child = DocKeyValue::AllocWithValue(arena_, isArray_);
  int err = child->ParseHead(in, *ctx, siblings);
  if (!err) err = ShowStart(*ctx, child, offset);
  if (!err) err = child->ParseValue(in, ctx);
  if (!err) err = ShowEnd(*ctx, child);
  if (!err) AppendSlot(child);
  return err;
}

// Flattened, for calls would take a quarter of the time that a small field needs.
[[gnu::flatten]] int Document::ParseFields(ByteReader* in, DocumentSerializeContext* ctx) {
  if (isRoot_) ctx->hasDeletes_ = false;
  const bool hasOthers = GetNumChild() > 0;  // whether it has fields of the row's other families
  // Sets the bits of all names: finding out which ones the document has would take too long.
  names_ = ~uint64_t{0};
  const bool quiet = !ctx->targetKey.empty();
  Siblings siblings;
  while (in->Left() && in->buf[in->i] != FIELD_TYPE_EOD) {
    const uint8_t type = in->buf[in->i];
    if (const int err = ParseField(in, ctx, &siblings)) {
      if (!quiet) printf("Failed to parse the child type %d\n", type);
      return err;
    }
    if (!in->Left()) {
      if (!quiet) puts("Failed to parse the doc as peek failed");
      return in->TooShort();
    }
  }
  if (!in->Take(1)) {
    if (!quiet) puts("Failed to parse the doc as read failed");
    return in->TooShort();
  }
  sorted_ = !hasOthers;
  if (isRoot_) SetHasDeletes(ctx->hasDeletes_);
  return 0;
}

int Document::EnsureFullyDecoded() {
  if (isFullyDecoded_) return 0;
  const PartiallyDecodedDocInfo stored = docInfo_.partial;
  DocumentSerializeContext ctx;
  InitContext(false, &ctx);
  ByteReader in(stored.buf_, stored.bufLen_);
  in.i = stored.bufOffset_;
  docInfo_.full = {nullptr, 0, 0};
  const int err = ParseDocBody(&in, &ctx);
  if (err) {
    docInfo_.partial = stored;
  } else {
    isFullyDecoded_ = true;
  }
  return err;
}

Document* Document::ParseDocumentHeader(Arena* arena, const Document& source) {
  Document* doc = Alloc(arena, true, false);
  doc->CopyTimes(source);
  doc->SetRowTs(source.GetRowTs());
  doc->SetHasDeletes(source.HasDeletes());
  doc->sorted_ = source.sorted_;
  return doc;
}

}  // namespace vorl::fs
