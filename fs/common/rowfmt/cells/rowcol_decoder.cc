/*
 * Reads a cell stream one item at a time and hands the items to callbacks. Each step works on a
 * local Input and stores the new position in the context only when it succeeds. What comes next
 * follows from the state and the last value's mark: after a marked value comes a column or the
 * end, otherwise another value. Decode repeats these steps until the end or the first fault.
 */
#include "fs/common/rowfmt/cells/rowcol_decoder.h"

namespace vorl::fs {
namespace {

template <class T>
T Load(const uint8_t* from) {
  T value;
  // Numbers stand at any address in the stream, so they are copied out instead of being read
  // through a cast pointer.
  memcpy(&value, from, sizeof(value));
  return value;
}

// The part of the stream that is still to be read. A local copy of it can stay in registers.
struct Input {
  const uint8_t* at;
  uint64_t left;

  explicit Input(const RowColParseCtx& ctx) : at(ctx.buf), left(ctx.bufLeft) {}

  // The next bytes, or null when fewer are left.
  const uint8_t* Take(uint64_t n) {
    // Compares before moving, so a length that is too large never forms a pointer past the end.
    // Taking 0 bytes works even at the end, which deletes and map tokens rely on.
    if (n > left) return nullptr;
    const uint8_t* taken = at;
    at += n;
    left -= n;
    return taken;
  }

  int Done(RowColParseCtx* ctx, RowColParseCtx::State state) const {
    ctx->buf = at;
    ctx->bufLeft = left;
    ctx->state = state;
    return 0;
  }
};

int ReadTime(Input* in, RowColParseCtx* ctx) {
  // Raw times are 8 bytes and set only the cell timestamp. The other parts of rctime stay as the
  // context's constructor set them.
  if (ctx->baseTS <= 0) {
    const uint8_t* bytes = in->Take(sizeof(int64_t));
    if (!bytes) return -1;
    const auto cellTS = Load<int64_t>(bytes);
    ctx->rctime.cellTS_ = cellTS == kRowColDefaultVersion ? ctx->defaultCellTS : cellTS;
    return 0;
  }
  const uint8_t* descriptor = in->Take(1);
  if (!descriptor) return -1;
  // The descriptor byte tells how many bytes of the compact time follow it.
  const uint8_t* fields = in->Take(RowColTime::ByteSize(*descriptor));
  if (!fields) return -1;
  ctx->rctime.DecodeFrom(ctx->baseTS, *descriptor, fields, ctx->rctime.mergeSeq_);
  return 0;
}

int ReadBaseTS(Input in, RowColParseCtx* ctx) {
  const uint8_t* bytes = in.Take(sizeof(int64_t));
  if (!bytes) return -1;
  ctx->baseTS = Load<int64_t>(bytes);
  // Zero or less would make ReadTime take the times that follow for raw ones, so such a base is
  // refused.
  if (ctx->baseTS <= 0) return -1;
  return in.Done(ctx, RowColParseCtx::kFoundBaseTS);
}

// Reads a length and that many bytes.
template <class Length>
int ReadBinary(Input* in, RowColParseCtx::Value* value) {
  value->data = in->Take(sizeof(Length));
  if (!value->data) return -1;
  const auto length = Load<Length>(value->data);
  value->binOffset = sizeof(Length);
  // Added in 64 bits: a length of 0xFFFFFFFF plus its own 4 bytes would wrap to 3 in 32 bits. For
  // "abc" with a one-byte length, dataLen is 4 and binOffset is 1.
  value->dataLen = uint64_t{sizeof(Length)} + length;
  return in->Take(length) ? 0 : -1;
}

int ReadPayload(Input* in, RowColParseCtx::Value* value) {
  switch (value->type) {
    case kRowColBinary8:
      return ReadBinary<uint8_t>(in, value);
    case kRowColBinary16:
      return ReadBinary<uint16_t>(in, value);
    case kRowColBinary32:
      return ReadBinary<uint32_t>(in, value);
    case kRowColDeleteAll:
    case kRowColDeleteExact:
    case kRowColMap:
      value->dataLen = 0;
      break;
    case kRowColExternalFile:
      // Three numbers of 4 bytes each, which DeliverValue loads from offsets 0, 4 and 8.
      value->dataLen = 3 * sizeof(uint32_t);
      break;
    default:
      return -1;
  }
  value->binOffset = 0;
  value->data = in->Take(value->dataLen);
  return value->data ? 0 : -1;
}

int ReadValue(RowColParseCtx* ctx) {
  Input in(*ctx);
  const uint8_t* token = in.Take(1);
  if (!token) return -1;
  ctx->value.type = static_cast<RowColValType>(*token & ~kRowColLastValue);
  ctx->value.isLast = *token & kRowColLastValue;
  // A base time has neither a time nor a payload of its own, so it branches off before both are
  // read. It gets a copy of the input that already stands behind the token.
  if (ctx->value.type == kRowColBaseTS) return ReadBaseTS(in, ctx);
  if (ctx->value.type != kRowColMap && ReadTime(&in, ctx) != 0) return -1;
  if (ReadPayload(&in, &ctx->value) != 0) return -1;
  return in.Done(ctx, RowColParseCtx::kFoundValue);
}

int ReadField(RowColParseCtx* ctx) {
  Input in(*ctx);
  const uint8_t* length = in.Take(sizeof(uint16_t));
  if (!length) return -1;
  ctx->field.nameLen = Load<uint16_t>(length);
  ctx->field.name = in.Take(ctx->field.nameLen);
  if (!ctx->field.name) return -1;
  return in.Done(ctx, RowColParseCtx::kFoundField);
}

// Inline, because Decode spends its time here.
[[gnu::always_inline]] inline int ParseNext(RowColParseCtx* ctx) {
  if (ctx->state == RowColParseCtx::kFinished) return -1;
  // A map token is marked as last, so the first column's name is read after it. A family with only
  // deletes ends at its marked delete, where no bytes are left. An empty stream fails here, since
  // ReadValue finds no token.
  if (ctx->state != RowColParseCtx::kFoundValue || !ctx->value.isLast) return ReadValue(ctx);
  if (ctx->bufLeft > 0) return ReadField(ctx);
  ctx->state = RowColParseCtx::kFinished;
  return 0;
}

}  // namespace

int RowColParseNext(RowColParseCtx* ctx) {
  return ParseNext(ctx);
}

int RowColDecoder::Decode(const void* bytes, uint64_t length, void* cbarg) const {
  if (isJson_) {
    if (!cbs_->GetJsonDoc) return -1;
    return cbs_->GetJsonDoc(cbarg, static_cast<const uint8_t*>(bytes), length);
  }
  RowColParseCtx ctx(bytes, length);
  while (ParseNext(&ctx) == 0) {
    switch (ctx.state) {
      case RowColParseCtx::kFoundField:
        cbs_->StartColumn(cbarg, ctx.field.name, ctx.field.nameLen);
        break;
      case RowColParseCtx::kFoundValue:
        if (DeliverValue(ctx, cbarg) != 0) return -1;
        break;
      case RowColParseCtx::kFinished:
        return 0;
      // A base time changes only how later times are read, so no callback hears of it.
      default:
        break;
    }
  }
  return -1;
}

int RowColDecoder::DeliverValue(const RowColParseCtx& ctx, void* cbarg) const {
  const RowColParseCtx::Value& value = ctx.value;
  if (value.type == kRowColMap) return 0;
  // Checked before StartValue, so that the callbacks don't get a value that is begun but never
  // delivered.
  if (value.type == kRowColExternalFile && !cbs_->GetExtFile) return -1;
  cbs_->StartValue(cbarg, &ctx.rctime, value.isLast);
  switch (value.type) {
    case kRowColDeleteAll:
      cbs_->GetDelete(cbarg);
      break;
    case kRowColDeleteExact:
      cbs_->GetDeleteExact(cbarg);
      break;
    case kRowColExternalFile:
      cbs_->GetExtFile(cbarg, Load<uint32_t>(value.data), Load<uint32_t>(value.data + 4),
                       Load<uint32_t>(value.data + 8));
      break;
    default:
      // Skips the length in front of the data. The rest fits 32 bits, because no stored length is
      // wider than that.
      cbs_->GetBinary(cbarg, value.data + value.binOffset,
                      static_cast<uint32_t>(value.dataLen - value.binOffset));
  }
  return 0;
}

}  // namespace vorl::fs
