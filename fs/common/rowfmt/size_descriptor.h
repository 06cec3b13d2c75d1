#pragma once

#include <cstdint>

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/doc_value.h"

// How lengths are packed in front of a field, and how a decimal is stored.
namespace vorl::fs {

// One byte for two lengths: the name's in its low bits, the value's in the high
// ones. A length that doesn't fit follows in 1, 2 or 4 bytes, the name's first:
// with m bits, up to 2^m - 5 is the length itself, 2^m - 5 + w says that w bytes
// follow. How many bits the value gets depends on the field:
//
//   0  a member of a type with a fixed width; its value length isn't stored
//   1  a BOOL member: the bit is the value
//   4  any other member
//   8  an element of an array, which has no name
struct KeyValueSizeDescriptor {
  static constexpr uint32_t kMaxSize = 9;

  static int ValueBits(FIELDTYPE type, bool isArrayElement);

  static uint32_t GetSerializedSize(int valueBits, uint32_t nameLength, uint32_t valueLength);

  // As RootTimeDescriptor's.
  static uint8_t* Serialize(uint8_t* out, int valueBits, uint32_t nameLength, uint32_t valueLength);
  static const uint8_t* Deserialize(const uint8_t* p, int valueBits, uint32_t* nameLength,
                                    uint32_t* valueLength);
};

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

  // Everything but the unscaled bytes.
  static uint8_t* Serialize(uint8_t* out, const DecimalValue& value);

  // The value refers to the input. 0 or an error code.
  static int Deserialize(ByteReader* in, DecimalValue* value);
};

}  // namespace vorl::fs
