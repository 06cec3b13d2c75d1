/*
 * Computes the size of array element keys, writes them and parses them back. Size and writing both
 * go through AsWritten and the same choice of stamp codes, so they agree only when given the same
 * row stamp and number of elements.
 */
#include "fs/common/rowfmt/documents/array_index.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "fs/common/rowfmt/byte_cursor.h"

namespace vorl::fs {
namespace {

constexpr uint8_t kLengthFollows = 3;

// Lengths 1, 2 and 3 become codes 0, 1 and 2. Lengths 0 and 4 have no code of their own and are
// written out.
uint8_t PositionCode(uint8_t length) {
  return length >= 1 && length <= 3 ? length - 1 : kLengthFollows;
}

}  // namespace

// Answers the key that is written for this element. If the element has only a place in its array,
// the place is written as the position: in as many bytes as the array's largest place needs, and
// without a stamp.
ArrayIndexDescriptor ArrayIndexDescriptor::AsWritten(uint32_t numElements) const {
  if (!assocIndexAsAbsIndex_) return *this;
  const auto place = static_cast<uint32_t>(index_.time_);
  const uint32_t largest = std::max(place, numElements);
  ArrayIndexDescriptor key;
  key.type_ = ArrayIndexTypeAssociative;
  key.uniqSize_ = largest < 1u << 8 ? 1 : largest < 1u << 16 ? 2 : largest < 1u << 24 ? 3 : 4;
  // Place 300 among 1000 elements takes two bytes, 1 and 44; place 5 there takes 0 and 5. With
  // equal widths, comparing bytes gives the order of the places.
  for (int i = 0; i < key.uniqSize_; ++i) key.uniq_[i] = place >> 8 * (key.uniqSize_ - 1 - i);
  return key;
}

// The text needs no terminating zero, hence the copy. Text that doesn't start with a number gives
// 0, and larger numbers keep their low 32 bits.
uint32_t ArrayIndexDescriptor::IndexFromText(const char* text, uint32_t length) {
  return static_cast<uint32_t>(strtoll(std::string(text, length).c_str(), nullptr, 10));
}

uint32_t ArrayIndexDescriptor::GetRowColSerializedSize(const TimeAndUniq& row,
                                                       uint32_t numElements) const {
  if (type_ == ArrayIndexTypeAbsolute) return 1 + 4;
  const ArrayIndexDescriptor key = AsWritten(numElements);
  const bool lengthFollows = PositionCode(key.uniqSize_) == kLengthFollows;
  return 1 + StampCodes::Choose(key.index_, row).Size() + (lengthFollows ? 2 : 0) + key.uniqSize_;
}

uint8_t* ArrayIndexDescriptor::RowColSerialize(uint8_t* out, const TimeAndUniq& row,
                                               uint32_t numElements) const {
  if (type_ == ArrayIndexTypeAbsolute) {
    *out = ArrayIndexTypeAbsolute;
    return StoreUint(out + 1, index_.time_, 4);
  }
  const ArrayIndexDescriptor key = AsWritten(numElements);
  const StampCodes codes = StampCodes::Choose(key.index_, row);
  const uint8_t position = PositionCode(key.uniqSize_);
  *out++ = ArrayIndexTypeAssociative | codes.time << 1 | codes.uniq << 4 | position << 6;
  out = codes.Write(out, key.index_, row);
  if (position == kLengthFollows) {
    *out++ = 1;
    *out++ = key.uniqSize_;
  }
  memcpy(out, key.uniq_, sizeof(key.uniq_));
  return out + key.uniqSize_;
}

// Checks no input bounds: the caller must provide enough readable bytes, as DescriptorWindow does.
// A parsed key counts as a key, not a place, so AsWritten returns it unchanged.
const uint8_t* ArrayIndexDescriptor::ParseFromRowCol(const uint8_t* p, const TimeAndUniq& row) {
  *this = {};
  const uint8_t descriptor = *p++;
  type_ = static_cast<ArrayIndexType>(descriptor & 1);
  if (type_ == ArrayIndexTypeAbsolute) {
    index_.time_ = LoadUint(p, 4);
    return p + 4;
  }
  p = StampCodes{uint8_t(descriptor >> 1 & 7), uint8_t(descriptor >> 4 & 3)}.Read(p, row, &index_);
  // Right for codes 0 to 2; code 3 replaces it below.
  uint64_t length = (descriptor >> 6) + 1;
  if (descriptor >> 6 == kLengthFollows) {
    const uint8_t width = *p++;
    if (width > 4) return nullptr;
    length = LoadUint(p, width);
    p += width;
  }
  // The length may come from the input, and uniq_ holds 4 bytes.
  if (length > sizeof(uniq_)) return nullptr;
  uniqSize_ = static_cast<uint8_t>(length);
  memcpy(uniq_, p, length);
  return p + length;
}

}  // namespace vorl::fs
