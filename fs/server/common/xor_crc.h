#pragma once

#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// The checksum of file blocks, compressed blocks and table requests: the XOR
// of a stream's little-endian 32-bit words, the last one filled up with zeros.
//
// The words are cut at multiples of 4 in the stream, wherever the bytes lie in
// memory. So a stream may be summed in pieces: tell each where it starts and
// XOR the results.
class XorCrc32 {
 public:
  // Of the bytes at `buffer + offset`, which start at `offset` in the stream.
  static uint32_t ComputeUnalign(const void* buffer, uint64_t offset, size_t length) {
    return ComputeAt(static_cast<const uint8_t*>(buffer) + offset, offset, length);
  }

  // Of the bytes at `data`, which start at `position` in the stream.
  static uint32_t ComputeAt(const void* data, uint64_t position, size_t length);

  // The same while copying them. Each byte is read once, so the sum is of what `to` gets,
  // even if somebody is changing `data`.
  static uint32_t CopyAt(void* to, const void* data, uint64_t position, size_t length);
};

}  // namespace vorl::fs
