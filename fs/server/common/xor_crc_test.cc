/*
 * Compares the checksum with fixed values and with a sum made byte by byte. Plain gives the
 * expected sums for the last test, which runs ComputeUnalign and CopyAt over the same ranges of
 * one buffer.
 */
#include "fs/server/common/xor_crc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
#include <vector>

namespace vorl::fs {
namespace {

// Computes the checksum byte by byte, as it is defined.
uint32_t Plain(const uint8_t* buffer, size_t offset, size_t length) {
  uint32_t sum = 0;
  // The byte at offset 5, for example, is the second of its word and is shifted by 8 bits.
  for (size_t p = offset; p < offset + length; ++p) sum ^= uint32_t{buffer[p]} << (p % 4 * 8);
  return sum;
}

TEST(XorCrc32, PlacesBytesByTheirOffset) {
  const uint8_t bytes[] = {9, 1, 9, 1, 2, 3, 4, 5};
  EXPECT_EQ(XorCrc32::ComputeUnalign(bytes + 3, 0, 4), 0x04030201u);
  EXPECT_EQ(XorCrc32::ComputeUnalign(bytes, 1, 1), 0x00000100u);
  // The 1 lies at offset 3, the top byte of the first word, and 2 to 5 fill the next word.
  EXPECT_EQ(XorCrc32::ComputeUnalign(bytes, 3, 5), 0x01000000u ^ 0x05040302u);
  EXPECT_EQ(XorCrc32::ComputeUnalign(bytes, 3, 0), 0u);
  // 2^40 is a multiple of 4, so the sum is the same as at position 3.
  EXPECT_EQ(XorCrc32::ComputeAt(bytes + 3, (uint64_t{1} << 40) + 3, 5), 0x01000000u ^ 0x05040302u);
}

// Servers refuse a row with another checksum, so these values must stay.
TEST(XorCrc32, KnownRows) {
  // In "abcde" the e begins a second word and falls on the a: 0x61 ^ 0x65 = 0x04.
  const struct {
    std::string_view row;
    uint32_t crc;
  } kCases[] = {{"k", 0x6B}, {"abc", 0x00636261}, {"abcde", 0x64636204}};
  for (const auto& c : kCases) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(c.row.data());
    EXPECT_EQ(XorCrc32::ComputeUnalign(bytes, 0, c.row.size()), c.crc) << c.row;
  }
}

TEST(XorCrc32, AgreesWithThePlainFormAtEveryOffsetAndLength) {
  std::vector<uint8_t> bytes(300), copy;
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * i * 31 + i * 7 + 5);
  for (size_t offset = 0; offset < 20; ++offset) {
    // A length of 300 takes four rounds of 64 bytes in Sum, two of 16 and a tail of 12.
    for (size_t length = 0; offset + length <= bytes.size(); ++length) {
      ASSERT_EQ(XorCrc32::ComputeUnalign(bytes.data(), offset, length),
                Plain(bytes.data(), offset, length))
          << offset << '+' << length;
      // The extra byte stays 0 unless CopyAt writes too far.
      copy.assign(length + 1, 0);
      ASSERT_EQ(XorCrc32::CopyAt(copy.data(), bytes.data() + offset, offset, length),
                Plain(bytes.data(), offset, length))
          << offset << '+' << length;
      ASSERT_TRUE(std::equal(copy.begin(), copy.end() - 1, bytes.begin() + offset) &&
                  copy.back() == 0);
    }
  }
}

}  // namespace
}  // namespace vorl::fs
