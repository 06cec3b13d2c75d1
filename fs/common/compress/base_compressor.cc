/*
 * Carries compressed blocks between the caller's vectors and the scratch memory. PutBlock spreads
 * a finished block from ioBuf over the output; GetBlock gathers one for decompression, or points
 * into the first vector without a copy. A gathered piece lies in ioBuf, so it lasts only until the
 * scratch memory is used again.
 */
#include "fs/common/compress/base_compressor.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "fs/server/common/xor_crc.h"

namespace vorl::fs {

int BaseCompressor::PutBlock(const CompressorScratchMem& scratch, int size, int length,
                             const iovec* output, int numOutput, uint16_t* compressedLength,
                             uint32_t* checksum) {
  // Of 8192 bytes, at most 7168 may remain. For an empty input the limit is 0, so any size is
  // refused.
  if (size == 0 || size > MaxCompressed(length)) return -E2BIG;
  size_t done = 0;
  for (int i = 0; i < numOutput && done < static_cast<size_t>(size); ++i) {
    const size_t bytes = std::min(output[i].iov_len, size - done);
    // An empty vector may have a null pointer, which memcpy must not get even for 0 bytes.
    if (bytes > 0) memcpy(output[i].iov_base, scratch.ioBuf + done, bytes);
    done += bytes;
  }
  if (done < static_cast<size_t>(size)) return -E2BIG;
  if (compressedLength) *compressedLength = static_cast<uint16_t>(size);
  if (checksum) *checksum = XorCrc32::ComputeUnalign(scratch.ioBuf, 0, size);
  return 0;
}

BaseCompressor::Piece BaseCompressor::GetBlock(const iovec* input, int numInput,
                                               CompressorScratchMem* scratch) {
  // No compressed block is longer than that, so all of it lies in the first
  // vector.
  if (numInput == 1 || input[0].iov_len > MaxCompressed(CompressChunkSize)) {
    // The length is cut to INT_MAX because iov_len is wider than int.
    return {static_cast<const uint8_t*>(input[0].iov_base),
            static_cast<int>(std::min<size_t>(input[0].iov_len, INT_MAX))};
  }
  size_t done = 0;
  for (int i = 0; i < numInput && done < CompressChunkSize; ++i) {
    const size_t bytes = std::min(input[i].iov_len, CompressChunkSize - done);
    if (bytes > 0) memcpy(scratch->ioBuf + done, input[i].iov_base, bytes);
    done += bytes;
  }
  return {scratch->ioBuf, static_cast<int>(done)};
}

}  // namespace vorl::fs
