#include "fs/common/rowfmt/documents/size_descriptor.h"

namespace vorl::fs {
namespace {

uint8_t WidthCode(uint32_t v) {
  return v < 1u << 8 ? 1 : v < 1u << 16 ? 2 : 3;
}
constexpr uint8_t kWidth[4] = {0, 1, 2, 4};

constexpr uint32_t kLengthFollows = 15;

}  // namespace

uint8_t* KeyValueSizeDescriptor::SerializeLong(uint8_t* out, uint32_t nameLength,
                                               uint32_t valueLength) const {
  const uint32_t nameWidth = Width(nameLength, nameLimit_);
  const uint32_t valueWidth = Width(valueLength, valueLimit_);
  const uint32_t name = nameWidth ? nameLimit_ + nameWidth : nameLength;
  const uint32_t value = valueWidth ? valueLimit_ + valueWidth : valueLength;
  *out++ = static_cast<uint8_t>(name | value << nameBits_);
  out = StoreUint(out, nameLength, nameWidth);
  return StoreUint(out, valueLength, valueWidth);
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
