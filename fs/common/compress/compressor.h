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
// Any thread may call. Nothing is allocated, but for the scratch memory of a
// thread that brings none: 80 KB at its first call, until it ends.
class Compressor {
 public:
  // Answers 0 and fills `output` in order, or a negative error:
  //   -E2BIG   less than an eighth would be saved, or `output` is too small:
  //            the block is better kept as it is
  //   -EINVAL  a type that has no codec, or more than one block
  // `checksum` receives the XorCrc32 of the compressed bytes. Either result
  // may be null.
  //
  // Pad a short block with zeros to its full size before it goes through LZ4,
  // which decompresses full blocks only.
  static int Compress(uint32_t type, const void* input, int length, const iovec* output,
                      int numOutput, uint16_t* compressedLength, uint32_t* checksum,
                      CompressorScratchMem* scratch = nullptr);

  // Answers `wanted`, or a negative error: -EBADE, or for some damages another,
  // if the input is no block of this type with at least so many bytes. `output`
  // must hold a full block, whatever is wanted. An LZ4 or zlib block may have
  // other bytes behind it.
  static int Decompress(uint32_t type, const iovec* input, int numInput, void* output, int wanted,
                        CompressorScratchMem* scratch = nullptr);
};

}  // namespace vorl::fs
