#pragma once

#include <cstdint>

#include "fs/common/rowfmt/documents/time_descriptor.h"

namespace vorl::fs {

enum ArrayIndexType : uint8_t { ArrayIndexTypeAbsolute = 0, ArrayIndexTypeAssociative = 1 };

// The key of an array element.
//
// Absolute: the byte 0x00 and the index in 4 bytes.
//
// Associative: elements keep their keys when others come and go.
//
//   descriptor  1 byte    bit 0     1
//                         bits 1-3  time code of the element's stamp
//                         bits 4-5  its uniquifier code
//                         bits 6-7  position: 0, 1, 2 for 1, 2, 3 bytes; 3 when
//                                   the length follows: a width and that many bytes
//   stamp                 relative to the row's stamp
//   position              most significant byte first
struct ArrayIndexDescriptor {
  static constexpr uint32_t kMaxSize = 20;

  TimeAndUniq index_;  // the stamp; of an absolute key, time_ is the index
  ArrayIndexType type_ = ArrayIndexTypeAbsolute;

  // The element was given a place in its array, not a key: index_.time_ is the
  // place, and the key is made of it whenever the array is written.
  bool assocIndexAsAbsIndex_ = false;

  uint8_t uniqSize_ = 0;  // bytes of uniq_ in use
  uint8_t uniq_[4] = {};  // the position

  static ArrayIndexDescriptor Absolute(uint32_t index) { return {.index_ = {index, 0}}; }

  static ArrayIndexDescriptor AssociativeFromIndex(uint32_t index) {
    return {
        .index_ = {index, 0}, .type_ = ArrayIndexTypeAssociative, .assocIndexAsAbsIndex_ = true};
  }

  // Reads the index in a field path, such as the "3" of a[3].
  static uint32_t IndexFromText(const char* text, uint32_t length);

  uint32_t GetRowColSerializedSize(const TimeAndUniq& row, uint32_t numElements) const;

  // Both answer the end of what they have written or read, like RootTimeDescriptor's methods.
  // ParseFromRowCol answers null for a malformed key.
  uint8_t* RowColSerialize(uint8_t* out, const TimeAndUniq& row, uint32_t numElements) const;
  const uint8_t* ParseFromRowCol(const uint8_t* p, const TimeAndUniq& row);

 private:
  ArrayIndexDescriptor AsWritten(uint32_t numElements) const;
};

}  // namespace vorl::fs
