// The row format of documents: how they are measured and written.
//
//   root time descriptor      time_descriptor.h
//   document time descriptor  the root's own stamps, relative to the row's
//   body                      fields, then 0x00
//
// A field:
//
//   type          1 byte      bits 0-4 the type, bits 5-7 the operation
//   lengths                   size_descriptor.h
//   stamps                    time_descriptor.h, relative to the update stamp of
//                             the field around it; at the top, to the row's stamp
//   array index               in an array: array_index.h
//   order, name               in a document: the order number packed like a
//                             length, and the bytes of the name
//   value                     a nested document or array is a body
//
// Fields are sorted by name; the order number tells where each was inserted.
#include <cstdio>

#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/common/rowfmt/documents/gathered_writer.h"
#include "fs/common/rowfmt/documents/row_index.h"
#include "fs/common/rowfmt/documents/size_descriptor.h"

namespace vorl::fs {
namespace {

static_assert(1 + KeyValueSizeDescriptor::kMaxSize + TimeDescriptor::kMaxSize +
                  ArrayIndexDescriptor::kMaxSize + sizeof(uint64_t) <=
              GatheredWriter::kReserve);

// The width of a DATE, TIME, TIMESTAMP or INTERVAL. A negative one takes all 8 bytes.
uint32_t TimeValueWidth(uint64_t v) {
  return v < 1u << 8 ? 1 : v < 1u << 16 ? 2 : v <= UINT32_MAX ? 4 : 8;
}

bool IsStored(FIELDTYPE type) {
  return type >= FIELD_TYPE_NULL && type <= FIELD_TYPE_ARRAY;
}

// The stamp to which the stamps below a field are relative.
const TimeAndUniq& StampBelow(const DocKeyValue& field, const DocumentSerializeContext& ctx) {
  return StampAsRead(field.GetUpdateTime(), *ctx.parentTs, ctx.storeFullTs_);
}

}  // namespace

// How many bytes a value takes. For a nested document this was found out when it was measured.
inline uint64_t DocKeyValue::GetValueSize() const {
  const FIELDTYPE type = GetType();
  if (const uint32_t width = FixedWidth(type)) return width;
  switch (type) {
    case FIELD_TYPE_UTF8:
      return value_->value.v_utf8.len;
    case FIELD_TYPE_BINARY:
      return value_->value.v_binary.len;
    case FIELD_TYPE_DECIMAL:
      return DecimalSizeDescriptor::GetSerializedSize(*value_->value.v_decimal);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      return TimeValueWidth(value_->value.v_timestamp);
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      return value_->value.v_doc->bodySize_;
    default:  // NULL and BOOL
      return 0;
  }
}

uint64_t DocKeyValue::GetRowColSerializedSize(DocumentSerializeContext* ctx) {
  const FIELDTYPE type = GetType();
  if (!IsStored(type)) {
    printf("Invalid type (%u) in the json document\n", type);
    return ctx->Fail();
  }
  if (value_->IsDocument()) {
    NestedScope nested(ctx, StampBelow(*this, *ctx));
    if (nested.TooDeep() || !value_->value.v_doc->MeasureBody(ctx)) return ctx->Fail();
  }
  const uint64_t valueSize = GetValueSize();
  if (valueSize > UINT32_MAX) return ctx->Fail();
  valueSize_ = static_cast<uint32_t>(valueSize);
  if (IsDelete()) ctx->hasDeletes_ = true;
  const auto& lengths = KeyValueSizeDescriptor::Of(type, isArrayElement_);
  const uint32_t keySize = isArrayElement_ ? arrayIndexDescriptor_->GetRowColSerializedSize(
                                                 ctx->rowTs, ctx->numElementsInArray)
                                           : kOrderNumber.GetSerializedSize(orderOfField_, 0);
  return 1 + lengths.GetSerializedSize(keySize_, valueSize_) +
         TimeDescriptor::GetRowColSerializedSize(*ctx->parentTs, ctx->storeFullTs_) + keySize +
         keySize_ + valueSize;
}

int DocKeyValue::RowColSerialize(GatheredWriter* out, DocumentSerializeContext* ctx) const {
  const FIELDTYPE type = GetType();
  if (!IsStored(type)) return EINVAL;
  const auto& lengths = KeyValueSizeDescriptor::Of(type, isArrayElement_);
  const auto valueSize = static_cast<uint32_t>(GetValueSize());
  const uint32_t valueLength = type == FIELD_TYPE_BOOL ? value_->value.v_bool : valueSize;
  uint8_t* p = out->Reserve();
  *p++ = static_cast<uint8_t>(type);
  p = lengths.Serialize(p, keySize_, valueLength);
  p = TimeDescriptor::RowColSerialize(p, *ctx->parentTs, ctx->storeFullTs_);
  if (!p) return EINVAL;
  p = isArrayElement_
          ? arrayIndexDescriptor_->RowColSerialize(p, ctx->rowTs, ctx->numElementsInArray)
          : kOrderNumber.Serialize(p, orderOfField_, 0);
  out->Advance(p);
  out->Write(key_, keySize_);
  switch (type) {
    case FIELD_TYPE_UTF8:
      out->Write(value_->value.v_utf8.data, valueSize);
      return 0;
    case FIELD_TYPE_BINARY:
      out->Write(value_->value.v_binary.data, valueSize);
      return 0;
    case FIELD_TYPE_DECIMAL: {
      const DecimalValue& decimal = *value_->value.v_decimal;
      out->Advance(DecimalSizeDescriptor::Serialize(out->Reserve(), decimal));
      out->Write(decimal.data, decimal.len);
      return 0;
    }
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY: {
      NestedScope nested(ctx, StampBelow(*this, *ctx));
      return nested.TooDeep() ? EINVAL : value_->value.v_doc->WriteBody(out, ctx);
    }
    default:  // the low bytes of a number or time, none of a NULL or BOOL
      out->Advance(StoreUint(out->Reserve(), value_->value.v_int64, valueSize));
      return 0;
  }
}

void Document::InitContext(bool storeFullTs, DocumentSerializeContext* ctx) const {
  ctx->storeFullTs_ = storeFullTs;
  ctx->rowTs = GetRowTs();
  ctx->hasDeletes_ = HasDeletes();
}

uint32_t Document::GetRowColSerializedSize(bool storeFullTs) {
  DocumentSerializeContext ctx;
  InitContext(storeFullTs, &ctx);
  return GetRowColSerializedSizeWithCtx(&ctx);
}

// Whether the stored bytes of a document that was never decoded can be written as they are. They
// can't if their header lacks the row's time, for that may have been set since.
bool Document::StoredHeaderIsCurrent() const {
  return RootTimeDescriptor::HasValidTimeDescriptor(docInfo_.partial.buf_[0]);
}

uint32_t Document::GetRowColSerializedSizeWithCtx(DocumentSerializeContext* ctx) {
  const PartiallyDecodedDocInfo& stored = docInfo_.partial;
  uint64_t size;
  if (isFullyDecoded_) {
    rootTimeDescriptor_.version_ = 0;
    size = MeasureBody(ctx);
    rootTimeDescriptor_.hasDeletes_ = ctx->hasDeletes_;
  } else {
    if (StoredHeaderIsCurrent()) return stored.bufLen_;
    size = stored.bufLen_ - stored.bufOffset_;
  }
  size += rootTimeDescriptor_.GetRowColSerializedSize() +
          TimeDescriptor::GetRowColSerializedSize(ctx->rowTs, ctx->storeFullTs_);
  ctx->measured_ = !ctx->failed_ && size <= UINT32_MAX;
  return ctx->measured_ ? static_cast<uint32_t>(size) : 0;
}

// This and WriteBody are flattened, for they handle each field.
[[gnu::flatten]] uint64_t Document::MeasureBody(DocumentSerializeContext* ctx) {
  if (EnsureFullyDecoded() != 0) return ctx->Fail();
  const uint32_t numElementsOutside = ctx->numElementsInArray;
  if (isArray_) ctx->numElementsInArray = GetNumChild();
  uint64_t size = 1;
  for (uint32_t i = 0; i < GetNumChild(); ++i) {
    DocKeyValue* child = GetKeyValueAtIndex(i);
    if (!child) continue;
    if (child->isArrayElement_ != isArray_) return ctx->Fail();  // no reader accepts such a child
    size += child->GetRowColSerializedSize(ctx);
  }
  ctx->numElementsInArray = numElementsOutside;
  if (size > UINT32_MAX) return ctx->Fail();
  bodySize_ = static_cast<uint32_t>(size);
  return size;
}

int Document::RowColSerialize(ByteWriter* out, bool storeFullTs, RowIndexInfo* rowIndexInfo) {
  DocumentSerializeContext ctx;
  InitContext(storeFullTs, &ctx);
  ctx.rowIndexInfo = rowIndexInfo;
  return RowColSerializeWithCtx(out, &ctx);
}

int Document::RowColSerializeWithCtx(ByteWriter* out, DocumentSerializeContext* ctx) {
  if (ctx->rowIndexInfo) {
    if (const int err = EnsureFullyDecoded()) return err;
  }
  if (!isFullyDecoded_) return WriteStored(out, *ctx);
  if (!ctx->measured_ && GetRowColSerializedSizeWithCtx(ctx) == 0) return EINVAL;
  GatheredWriter gathered(out);
  // The header says that the body isn't compressed: CompressSerializedDoc does that later.
  if (const int err = WriteHeader(&gathered, *ctx, false)) return err;
  RowIndexInfo* const rowIndex = ctx->rowIndexInfo;
  if (rowIndex) rowIndex->Start(*this, ctx->storeFullTs_);
  const int err = WriteBody(&gathered, ctx);
  gathered.Flush();
  if (rowIndex && traceRowIndex) rowIndex->Print();
  return err;
}

int Document::WriteStored(ByteWriter* out, const DocumentSerializeContext& ctx) const {
  const PartiallyDecodedDocInfo& stored = docInfo_.partial;
  if (StoredHeaderIsCurrent()) {
    out->Write(stored.buf_, stored.bufLen_);
    return 0;
  }
  GatheredWriter gathered(out);
  if (const int err = WriteHeader(&gathered, ctx, rootTimeDescriptor_.hasCompression_)) return err;
  gathered.Write(stored.buf_ + stored.bufOffset_, stored.bufLen_ - stored.bufOffset_);
  gathered.Flush();
  return 0;
}

int Document::WriteHeader(GatheredWriter* out, const DocumentSerializeContext& ctx,
                          bool compressed) const {
  RootTimeDescriptor root = rootTimeDescriptor_;
  root.hasCompression_ = compressed;
  uint8_t* p = root.RowColSerialize(out->Reserve());
  p = TimeDescriptor::RowColSerialize(p, ctx.rowTs, ctx.storeFullTs_);
  if (!p) return EINVAL;
  out->Advance(p);
  return 0;
}

[[gnu::flatten]] int Document::WriteBody(GatheredWriter* out, DocumentSerializeContext* ctx) {
  SortChildren();
  const uint32_t start = out->Offset();
  const uint32_t numElementsOutside = ctx->numElementsInArray;
  const bool isArrayOutside = ctx->isArrayInDocPath_;
  if (isArray_) {
    ctx->numElementsInArray = GetNumChild();
    ctx->isArrayInDocPath_ = true;
  }
  int err = 0;
  RowIndexInfo* const rowIndex = isArray_ ? nullptr : ctx->rowIndexInfo;
  for (uint32_t i = 0; i < GetNumChild() && err == 0; ++i) {
    DocKeyValue* child = GetKeyValueAtIndex(i);
    if (!child) continue;
    if (rowIndex) rowIndex->PushAndSave(child, out->Offset(), *ctx);
    err = child->RowColSerialize(out, ctx);
    if (rowIndex) rowIndex->Pop();
  }
  ctx->numElementsInArray = numElementsOutside;
  ctx->isArrayInDocPath_ = isArrayOutside;
  out->Write("", 1);  // FIELD_TYPE_EOD
  // If the length differs, the document was changed after it was measured, and wrong lengths have
  // been written.
  if (err == 0 && out->Offset() - start != bodySize_) return EINVAL;
  return err;
}

}  // namespace vorl::fs
