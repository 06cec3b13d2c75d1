#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace vorl::fs {

// A decimal number as documents store it: unscaled * 10^-scale. The unscaled
// number is big-endian two's complement of any length.
struct DecimalValue {
  uint32_t scale;
  uint32_t precision;  // digits, as the writer counted them
  uint32_t len;
  const int8_t* data;
};

// The same number as sign and magnitude, to compare and print it.
class Decimal {
 public:
  explicit Decimal(int64_t v) { SetValue(v); }
  explicit Decimal(const DecimalValue& v) { SetValue(v); }
  Decimal(const Decimal&) = delete;
  Decimal& operator=(const Decimal&) = delete;

  bool SetValue(int64_t v);
  bool SetValue(const DecimalValue& v);

  // Negative, 0 or positive. Exact for numbers of one scale whose magnitudes fit
  // in 64 bits, and for different signs. All others are ordered by scale, the
  // larger one first, and *inexact is set: stored data is sorted that way.
  int32_t CompareTo(const Decimal* other, bool* inexact = nullptr) const;

  // Prints the unscaled number in hexadecimal, such as -0xff. The text is cut to the buffer and
  // ends with a NUL; returns the length of the whole text. Without a buffer this only measures.
  int32_t SPrint(char* buffer, size_t size) const;
  const char* AsCStr() const;

 private:
  static constexpr int32_t kNumInlineUInt64s = 2;

  uint64_t* AllocateWords(int32_t count);

  int32_t scale_;
  int32_t signum_;
  int32_t magnitude_len_;      // words; 0 for zero
  const uint64_t* magnitude_;  // the most significant word first, and not 0
  uint64_t inlineVals_[kNumInlineUInt64s];
  std::unique_ptr<uint64_t[]> longMagnitude_;
  mutable std::string strVal_;
};

}  // namespace vorl::fs
