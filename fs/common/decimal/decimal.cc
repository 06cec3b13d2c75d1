/*
 * Turns big-endian two's complement bytes or an int64_t into a sign and 64-bit words, which
 * CompareTo orders and AsCStr prints. Both SetValue overloads get zeroed words from AllocateWords
 * and then fill them, so a Decimal can take a new value at any time. AsCStr keeps its text until
 * the next SetValue.
 */
#include "fs/common/decimal/decimal.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

namespace vorl::fs {
namespace {

template <class T>
int32_t Order(T a, T b) {
  return a < b ? -1 : a > b;
}

}  // namespace

// Up to two words lie in the object itself, so magnitude_ may point into it.
uint64_t* Decimal::AllocateWords(int32_t count) {
  std::fill_n(inlineVals_, kNumInlineUInt64s, 0);
  longMagnitude_.reset(count > kNumInlineUInt64s ? new uint64_t[count]() : nullptr);
  uint64_t* words = longMagnitude_ ? longMagnitude_.get() : inlineVals_;
  magnitude_ = words;
  magnitude_len_ = count;
  strVal_.clear();
  return words;
}

bool Decimal::SetValue(int64_t v) {
  scale_ = 0;
  signum_ = Order<int64_t>(v, 0);
  uint64_t* words = AllocateWords(v != 0);
  // Negating as unsigned also works for INT64_MIN, whose magnitude 2^63 doesn't fit in int64_t.
  if (v) words[0] = v < 0 ? -static_cast<uint64_t>(v) : v;
  return true;
}

bool Decimal::SetValue(const DecimalValue& v) {
  const auto* begin = reinterpret_cast<const uint8_t*>(v.data);
  const uint8_t* end = begin + v.len;
  const bool negative = begin != end && (*begin & 0x80);
  const uint8_t filler = negative ? 0xFF : 0;
  begin = std::find_if(begin, end, [&](uint8_t byte) { return byte != filler; });

  // -256 is FF 00, and its magnitude 01 00: one byte more than the filler leaves.
  const bool grows = negative && std::all_of(begin, end, [](uint8_t byte) { return byte == 0; });
  const int64_t bytes = end - begin + grows;
  const auto count = static_cast<int32_t>((bytes + 7) / 8);
  scale_ = static_cast<int32_t>(v.scale);
  signum_ = negative ? -1 : count != 0;
  uint64_t* words = AllocateWords(count);
  for (int64_t i = 0; i < end - begin; ++i) {
    const uint64_t byte = static_cast<uint8_t>(end[-1 - i] ^ filler);
    // i counts from the least significant byte, so byte 8 begins the word before the last.
    words[count - 1 - i / 8] |= byte << 8 * (i % 8);
  }
  if (negative) {
    // Adds the 1 that completes the negation. The carry goes on only from a word that wraps to 0:
    // FF and eight 00 give the words 1 and 0.
    for (int32_t i = count - 1; i >= 0 && ++words[i] == 0; --i) {
    }
  }
  return true;
}

int32_t Decimal::CompareTo(const Decimal* other, bool* inexact) const {
  if (!other) return 1;
  if (signum_ != other->signum_) return Order(signum_, other->signum_);
  if (signum_ == 0) return 0;
  if (scale_ == other->scale_ && magnitude_len_ == 1 && other->magnitude_len_ == 1) {
    return signum_ * Order(magnitude_[0], other->magnitude_[0]);
  }
  if (inexact) *inexact = true;
  // Scales may lie further apart than int32_t can hold.
  const int64_t difference = int64_t{other->scale_} - scale_;
  return static_cast<int32_t>(std::clamp<int64_t>(difference, INT32_MIN, INT32_MAX));
}

const char* Decimal::AsCStr() const {
  if (strVal_.empty()) {
    strVal_ = signum_ < 0 ? "-0x" : "0x";
    if (!magnitude_len_) strVal_ += '0';
    for (int32_t i = 0; i < magnitude_len_; ++i) {
      char word[17];
      // Only the first word may drop its leading zeros; in later ones they are digits.
      snprintf(word, sizeof(word), i ? "%016" PRIx64 : "%" PRIx64, magnitude_[i]);
      strVal_ += word;
    }
  }
  return strVal_.c_str();
}

int32_t Decimal::SPrint(char* buffer, size_t size) const {
  return snprintf(buffer, buffer ? size : 0, "%s", AsCStr());
}

}  // namespace vorl::fs
