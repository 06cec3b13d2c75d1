#pragma once

#include "fs/common/compress/base_compressor.h"

namespace vorl::fs {

// Blocks in liblzf's format: a row of tokens, nothing before or behind it.
//
//   000LLLLL                    L + 1 literal bytes follow
//   LLLDDDDD dddddddd           L + 2 bytes again (L from 1 to 6), from
//                               Dd + 1 bytes before
//   111DDDDD LLLLLLLL dddddddd  L + 9 bytes again
//
// A repeated part may reach into what it writes itself.
class LZF final : public BaseCompressor {
 public:
  int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
               uint16_t* compressedLength, uint32_t* checksum,
               CompressorScratchMem* scratch) override;
  int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                 CompressorScratchMem* scratch) override;
};

}  // namespace vorl::fs
