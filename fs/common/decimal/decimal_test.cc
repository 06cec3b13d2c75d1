/*
 * Checks Decimal through its public methods: reading stored bytes, ordering, printing into a short
 * buffer and taking a second value. Number builds a Decimal from a list of bytes, and the tables
 * run many such cases through AsCStr and CompareTo.
 */
#include "fs/common/decimal/decimal.h"

#include <gtest/gtest.h>

#include <vector>

namespace vorl::fs {
namespace {

// The bytes are ints so that a table can hold 0x80 as well as -5; Number narrows them to int8_t.
struct Stored {
  std::vector<int> bytes;
  uint32_t scale = 0;
};

class Number {
 public:
  explicit Number(const Stored& stored) : bytes_(stored.bytes.begin(), stored.bytes.end()) {
    const auto length = static_cast<uint32_t>(bytes_.size());
    decimal_.SetValue(DecimalValue{stored.scale, 0, length, bytes_.data()});
  }
  const Decimal& operator*() const { return decimal_; }

 private:
  std::vector<int8_t> bytes_;
  // The 7 is only a start value, which the constructor's body replaces.
  Decimal decimal_{7};
};

TEST(Decimal, ReadsBigEndianTwosComplement) {
  // FF with eight 00 needs a second word for its carry, and the cases of 17 bytes need three
  // words, more than fit inline.
  const struct {
    std::vector<int> bytes;
    const char* text;
  } kCases[] = {
      {{}, "0x0"},
      {{0x00, 0x00}, "0x0"},
      {{0x00, 0x80}, "0x80"},
      {{0x80}, "-0x80"},
      {{0xFF}, "-0x1"},
      {{0xFF, 0x00}, "-0x100"},
      {{0xFF, 0xFF, 0x01}, "-0xff"},
      {{0xFF, 0, 0, 0, 0, 0, 0, 0, 0}, "-0x10000000000000000"},
      {{0x7F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, "0x7fffffffffffffff"},
      {{1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 3}, "0x100000000000000020000000000000003"},
      {{0xFE, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
       "-0x200000000000000000000000000000000"},
  };
  for (const auto& c : kCases) EXPECT_STREQ((*Number({c.bytes})).AsCStr(), c.text);

  EXPECT_STREQ(Decimal(1).AsCStr(), "0x1");
  EXPECT_STREQ(Decimal(-255).AsCStr(), "-0xff");
  EXPECT_STREQ(Decimal(0).AsCStr(), "0x0");
  EXPECT_STREQ(Decimal(INT64_MIN).AsCStr(), "-0x8000000000000000");
}

TEST(Decimal, Compares) {
  // Nine bytes make two words, so CompareTo looks only at the scales, which are equal here, and
  // answers 0.
  const Stored kBig{{1, 0, 0, 0, 0, 0, 0, 0, 0}}, kBigger{{2, 0, 0, 0, 0, 0, 0, 0, 0}};
  // 150 needs a leading 0 byte, for its own top bit is set and would make it negative. Scale
  // 0x80000000 becomes INT32_MIN as int32_t, so the last difference is clamped.
  const struct {
    const char* what;
    Stored a, b;
    int32_t order;
    bool inexact;
  } kCases[] = {
      {"-5 and 3", {{-5}}, {{3}}, -1, false},
      {"-5 and -3", {{-5}}, {{-3}}, -1, false},
      {"5 and 3", {{5}}, {{3}}, 1, false},
      {"0 and -0.1", {{0}, 1}, {{-1}, 1}, 1, false},
      {"0 and 0.00", {{0}}, {{0}, 2}, 0, false},
      {"1.5 and 1.50", {{15}, 1}, {{0, 150}, 2}, 1, true},
      {"more than 64 bits", kBig, kBigger, 0, true},
      {"scales far apart", {{1}, 0x7FFFFFFF}, {{1}, 0x80000000}, INT32_MIN, true},
  };
  for (const auto& c : kCases) {
    bool inexact = false;
    EXPECT_EQ((*Number(c.a)).CompareTo(&*Number(c.b), &inexact), c.order) << c.what;
    EXPECT_EQ(inexact, c.inexact) << c.what;
  }
  EXPECT_EQ(Decimal(-1).CompareTo(nullptr), 1);
}

TEST(Decimal, PrintsIntoWhatThereIs) {
  const Decimal number(-255);
  // Room for four characters and the NUL, while the whole text -0xff has five.
  char text[5] = "????";
  EXPECT_EQ(number.SPrint(nullptr, 0), 5);
  EXPECT_EQ(number.SPrint(text, sizeof(text)), 5);
  EXPECT_STREQ(text, "-0xf");
}

TEST(Decimal, TakesANewValue) {
  Decimal number(DecimalValue{3, 1, 1, reinterpret_cast<const int8_t*>("\x05")});
  // This call also fills the kept text, which the next SetValue has to drop.
  EXPECT_STREQ(number.AsCStr(), "0x5");
  number.SetValue(-9);
  EXPECT_STREQ(number.AsCStr(), "-0x9");
}

}  // namespace
}  // namespace vorl::fs
