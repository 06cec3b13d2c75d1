#include "fs/common/rowfmt/size_descriptor.h"

namespace vorl::fs {
namespace {

// One of the two lengths, in `bits` bits of the descriptor byte.
struct LengthPart {
  uint32_t inlineLimit;

  explicit LengthPart(int bits) : inlineLimit((1u << bits) - 5) {}

  uint32_t Width(uint32_t length) const {
    return length <= inlineLimit ? 0 : length < 1u << 8 ? 1 : length < 1u << 16 ? 2 : 4;
  }
  uint32_t Code(uint32_t length) const {
    const uint32_t width = Width(length);
    return width ? inlineLimit + width : length;
  }
  const uint8_t* Read(const uint8_t* p, uint32_t code, uint32_t* length) const {
    const uint32_t width = code > inlineLimit ? code - inlineLimit : 0;
    *length = width ? static_cast<uint32_t>(LoadUint(p, width)) : code;
    return p + width;
  }
};

uint8_t WidthCode(uint32_t v) {
  return v < 1u << 8 ? 1 : v < 1u << 16 ? 2 : 3;
}
constexpr uint8_t kWidth[4] = {0, 1, 2, 4};

constexpr uint32_t kLengthFollows = 15;

}  // namespace

int KeyValueSizeDescriptor::ValueBits(FIELDTYPE type, bool isArrayElement) {
  if (isArrayElement) return 8;
  switch (type) {
    case FIELD_TYPE_NULL:
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_FLOAT:
    case FIELD_TYPE_DOUBLE:
      return 0;
    case FIELD_TYPE_BOOL:
      return 1;
    default:
      return 4;
  }
}

uint32_t KeyValueSizeDescriptor::GetSerializedSize(int valueBits, uint32_t nameLength,
                                                   uint32_t valueLength) {
  const uint32_t nameWidth = valueBits < 8 ? LengthPart(8 - valueBits).Width(nameLength) : 0;
  return 1 + nameWidth + (valueBits > 1 ? LengthPart(valueBits).Width(valueLength) : 0);
}

uint8_t* KeyValueSizeDescriptor::Serialize(uint8_t* out, int valueBits, uint32_t nameLength,
                                           uint32_t valueLength) {
  uint8_t* end = out + 1;
  uint32_t packed = 0;
  if (valueBits < 8) {
    const LengthPart name(8 - valueBits);
    packed = name.Code(nameLength);
    end = StoreUint(end, nameLength, name.Width(nameLength));
  }
  if (valueBits == 1) {
    packed |= valueLength << 7;
  } else if (valueBits > 1) {
    const LengthPart value(valueBits);
    packed |= value.Code(valueLength) << (8 - valueBits);
    end = StoreUint(end, valueLength, value.Width(valueLength));
  }
  *out = static_cast<uint8_t>(packed);
  return end;
}

const uint8_t* KeyValueSizeDescriptor::Deserialize(const uint8_t* p, int valueBits,
                                                   uint32_t* nameLength, uint32_t* valueLength) {
  const uint32_t packed = *p++;
  const int nameBits = 8 - valueBits;
  const uint32_t valueCode = packed >> nameBits;
  *nameLength = 0;
  *valueLength = valueCode;
  if (nameBits) {
    p = LengthPart(nameBits).Read(p, packed & ((1u << nameBits) - 1), nameLength);
  }
  return valueBits > 1 ? LengthPart(valueBits).Read(p, valueCode, valueLength) : p;
}

uint64_t DecimalSizeDescriptor::GetSerializedSize(const DecimalValue& value) {
  return uint64_t{1} + (value.len >= kLengthFollows ? 4 : 0) + kWidth[WidthCode(value.precision)] +
         kWidth[WidthCode(value.scale)] + value.len;
}

uint8_t* DecimalSizeDescriptor::Serialize(uint8_t* out, const DecimalValue& value) {
  const uint8_t precision = WidthCode(value.precision), scale = WidthCode(value.scale);
  const uint32_t length = value.len < kLengthFollows ? value.len : kLengthFollows;
  *out++ = precision | scale << 2 | length << 4;
  if (length == kLengthFollows) out = StoreUint(out, value.len, 4);
  out = StoreUint(out, value.precision, kWidth[precision]);
  return StoreUint(out, value.scale, kWidth[scale]);
}

int DecimalSizeDescriptor::Deserialize(ByteReader* in, DecimalValue* value) {
  *value = {};
  uint8_t widths = 0;
  if (in->Read(&widths, 1) != 0) return in->TooShort();
  value->len = widths >> 4;
  if (value->len == kLengthFollows && in->Read(&value->len, 4) != 0) return in->TooShort();
  if (in->Read(&value->precision, kWidth[widths & 3]) != 0 ||
      in->Read(&value->scale, kWidth[widths >> 2 & 3]) != 0) {
    return in->TooShort();
  }
  value->data = reinterpret_cast<const int8_t*>(in->Take(value->len));
  return value->data ? 0 : in->TooShort();
}

}  // namespace vorl::fs
