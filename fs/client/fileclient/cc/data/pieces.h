#pragma once

#include <algorithm>
#include <cstdint>

// Where a file's bytes lie. With a chunk size S:
//
//   file offset   0       64 KiB         S             2 S
//                 |primary|   chunk 0    |   chunk 1   |   chunk 2 ...
//   in the fid    0       64 KiB         0             0
//
// Each part has a fid of its own. With chunk size 0 all lies in the primary one.
namespace vorl::fs {

// A page: the unit of memory, of compression and of checksums.
constexpr uint32_t BlockSize = 8192;
constexpr uint32_t PrimaryPartSize = 65536;

// A chunk has whole pages, or a page could lie in two fids.
constexpr bool IsValidChunkSize(uint64_t chunkSize) {
  return chunkSize % BlockSize == 0;
}

constexpr bool IsInPrimaryFid(uint64_t offset, uint64_t chunkSize) {
  return offset < PrimaryPartSize || chunkSize == 0;
}

constexpr uint64_t PagesTouched(uint64_t offset, uint64_t length) {
  return length == 0 ? 0 : (offset % BlockSize + length - 1) / BlockSize + 1;
}

// The bytes of a range that lie in its k-th page.
constexpr uint32_t ShareOfPage(uint64_t offset, uint64_t length, uint64_t k) {
  const uint64_t head = offset % BlockSize;
  return std::min(head + length, (k + 1) * BlockSize) - std::max(head, k * BlockSize);
}

// Bytes of a file that lie in one fid.
struct Piece {
  uint64_t offset;  // in the file
  uint64_t offsetInFid;
  uint64_t length;

  constexpr uint64_t end() const { return offset + length; }
};

// As much of a range as lies in the fid of its first byte.
constexpr Piece FirstPiece(uint64_t offset, uint64_t length, uint64_t chunkSize) {
  if (chunkSize == 0) return {offset, offset, length};
  if (offset < PrimaryPartSize) return {offset, offset, std::min(length, PrimaryPartSize - offset)};
  const uint64_t inChunk = offset % chunkSize;
  return {offset, inChunk, std::min(length, chunkSize - inChunk)};
}

}  // namespace vorl::fs
