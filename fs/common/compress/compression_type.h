#pragma once

#include <algorithm>
#include <cstdint>

namespace vorl::fs {

// How a block is compressed. One byte wherever it is stored; the same numbers
// as FileCompressionType in the messages.
namespace CompressionType {

enum {
  OLD_LZF = 0,  // in files from before there was a choice: the same as LZF
  LZF = 1,
  LZ4 = 2,
  ZLIB = 3,
  MaxVal = ZLIB,
  OFF = 31,
};

constexpr uint8_t Rank(uint8_t type) {
  return std::max<uint8_t>(type, LZF);
}
constexpr bool Equal(uint8_t a, uint8_t b) {
  return Rank(a) == Rank(b);
}
constexpr bool LessThanEqual(uint8_t a, uint8_t b) {
  return Rank(a) <= Rank(b);
}
constexpr bool GreaterThanEqual(uint8_t a, uint8_t b) {
  return Rank(a) >= Rank(b);
}
constexpr bool GreaterThan(uint8_t a, uint8_t b) {
  return Rank(a) > Rank(b);
}

}  // namespace CompressionType

inline constexpr const char* CompressionNames[] = {"default", "lzf", "lz4", "zlib", "unknown"};

constexpr const char* CompressionName(uint32_t type) {
  return CompressionNames[std::min<uint32_t>(type, CompressionType::MaxVal + 1)];
}

}  // namespace vorl::fs
