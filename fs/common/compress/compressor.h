#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/compress/compression_type.h"

namespace vorl::fs {

// File data and table rows are compressed in blocks of at most this size.
constexpr int CompressChunkSize = 8192;

struct CompressorScratchMem;

// Compresses and decompresses blocks. Every block goes through here.
//
// Any thread may call these functions. If a caller passes no scratch memory,
// its thread gets 80 KB at the first call, and keeps them until it ends.
// Nothing else is allocated.
class Compressor {
 public:
  // Answers 0 and fills the vectors of `output` one after the other, or answers
  // a negative error:
  //
  //   -E2BIG   less than an eighth would be saved, or `output` is too small:
  //            the block is better kept as it is
  //   -EINVAL  a type that has no codec, or more than one block
  //
  // `checksum` receives the XorCrc32 of the compressed bytes. It may be null,
  // as may `compressedLength`.
  //
  // Pad a short block with zeros to its full size before it goes through LZ4,
  // which decompresses full blocks only.
  static int Compress(uint32_t type, const void* input, int length, const iovec* output,
                      int numOutput, uint16_t* compressedLength, uint32_t* checksum,
                      CompressorScratchMem* scratch = nullptr);

  // Decompresses a block of which the caller needs the first `wanted` bytes.
  // Answers `wanted`. If the input is no block of this type, or a shorter one,
  // answers a negative error, in most cases -EBADE. `output` must have room for
  // a full block, however few bytes are wanted. Behind an LZ4 or zlib block,
  // the input may have other bytes.
  static int Decompress(uint32_t type, const iovec* input, int numInput, void* output, int wanted,
                        CompressorScratchMem* scratch = nullptr);
};

}  // namespace vorl::fs
