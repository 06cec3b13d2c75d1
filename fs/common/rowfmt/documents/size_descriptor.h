#pragma once

#include <cstdint>

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/documents/doc_value.h"

// How lengths are packed in front of a field, and how a decimal is stored.
namespace vorl::fs {

// One byte for two lengths: the name's in its low bits, the value's in the high
// ones. A length that doesn't fit follows in 1, 2 or 4 bytes, the name's first:
// with m bits, up to 2^m - 5 is the length itself, 2^m - 5 + w says that w bytes
// follow.
class KeyValueSizeDescriptor {
 public:
  static constexpr uint32_t kMaxSize = 9;

  // `valueBits` is how many bits the value's length gets: none for a type of fixed width, whose
  // length isn't stored; 1 for a BOOL, where the bit is the value; all 8 in an array, where there
  // are no names.
  constexpr explicit KeyValueSizeDescriptor(int valueBits)
      : nameBits_(8 - valueBits),
        nameLimit_(valueBits == 8 ? 0 : (1 << nameBits_) - 5),
        valueLimit_(valueBits <= 1 ? 255 : (1 << valueBits) - 5) {}

  static const KeyValueSizeDescriptor& Of(FIELDTYPE type, bool isArrayElement);

  uint32_t GetSerializedSize(uint32_t nameLength, uint32_t valueLength) const {
    if (FitsInByte(nameLength, valueLength)) return 1;
    return 1 + Width(nameLength, nameLimit_) + Width(valueLength, valueLimit_);
  }

  // Both answer the end of what they have written or read, like RootTimeDescriptor's methods.
  uint8_t* Serialize(uint8_t* out, uint32_t nameLength, uint32_t valueLength) const {
    if (!FitsInByte(nameLength, valueLength)) return SerializeLong(out, nameLength, valueLength);
    *out = static_cast<uint8_t>(nameLength | valueLength << nameBits_);
    return out + 1;
  }

  const uint8_t* Deserialize(const uint8_t* p, uint32_t* nameLength, uint32_t* valueLength) const {
    const uint32_t packed = *p++;
    p = Length(p, packed & ((1u << nameBits_) - 1), nameLimit_, nameLength);
    return Length(p, packed >> nameBits_, valueLimit_, valueLength);
  }

 private:
  bool FitsInByte(uint32_t nameLength, uint32_t valueLength) const {
    return nameLength <= nameLimit_ && valueLength <= valueLimit_;
  }
  uint8_t* SerializeLong(uint8_t* out, uint32_t nameLength, uint32_t valueLength) const;
  static uint32_t Width(uint32_t length, uint32_t limit) {
    return length <= limit ? 0 : length < 1u << 8 ? 1 : length < 1u << 16 ? 2 : 4;
  }
  static const uint8_t* Length(const uint8_t* p, uint32_t code, uint32_t limit, uint32_t* length) {
    *length = code;
    if (code <= limit) [[likely]] {
      return p;
    }
    *length = static_cast<uint32_t>(LoadUint(p, code - limit));
    return p + (code - limit);
  }

  uint8_t nameBits_;
  uint8_t nameLimit_;
  uint8_t valueLimit_;
};

// An order number is packed like the length of a name.
inline constexpr KeyValueSizeDescriptor kOrderNumber(0);

inline const KeyValueSizeDescriptor& KeyValueSizeDescriptor::Of(FIELDTYPE type,
                                                                bool isArrayElement) {
  static constexpr KeyValueSizeDescriptor kNumber(0), kBool(1), kOther(4), kElement(8);
  static constexpr KeyValueSizeDescriptor kMembers[] = {
      kOther,  kNumber, kBool,  kOther, kNumber, kNumber, kNumber, kNumber, kNumber,
      kNumber, kOther,  kOther, kOther, kOther,  kOther,  kOther,  kOther,  kOther,
  };
  return isArrayElement ? kElement : kMembers[type];
}

// A decimal number:
//
//   widths     1 byte     bits 0-1 of the precision, bits 2-3 of the scale
//                         (0, 1, 2, 3: 0, 1, 2, 4 bytes), bits 4-7 the length,
//                         15 when it follows
//   length     4 bytes    only when it is 15 or more
//   precision, scale      as the widths say
//   unscaled   length     big-endian two's complement
struct DecimalSizeDescriptor {
  static constexpr uint32_t kMaxSize = 13;  // without the unscaled bytes

  static uint64_t GetSerializedSize(const DecimalValue& value);

  // Writes all but the unscaled bytes.
  static uint8_t* Serialize(uint8_t* out, const DecimalValue& value);

  // The value refers to the input. 0 or an error code.
  static int Deserialize(ByteReader* in, DecimalValue* value);
};

}  // namespace vorl::fs
