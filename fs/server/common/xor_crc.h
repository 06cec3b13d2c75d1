#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// The checksum of file blocks, compressed blocks and table requests: the XOR of a stream's
// little-endian 32-bit words, the last one filled up with zeros.
//
// The words begin at multiples of 4 in the stream, wherever the bytes lie in memory. So a stream
// may be summed in pieces: pass each piece with its position in the stream, and XOR the results.
class XorCrc32 {
 public:
  // Answers the checksum of the bytes at `buffer + offset`, which start at `offset` in the stream.
  static uint32_t ComputeUnalign(const void* buffer, uint64_t offset, size_t length) {
    return ComputeAt(static_cast<const uint8_t*>(buffer) + offset, offset, length);
  }

  // Answers the checksum of the bytes at `data`, which start at `position` in the stream.
  static uint32_t ComputeAt(const void* data, uint64_t position, size_t length);

  // Like ComputeAt, but also copies the bytes to `to`. Reads each byte only once, so that the
  // checksum belongs to the copy, even if another thread changes `data` meanwhile.
  static uint32_t CopyAt(void* to, const void* data, uint64_t position, size_t length);
};

}  // namespace vorl::fs
