#pragma once

#include "fs/common/compress/base_compressor.h"

namespace vorl::fs {

// Blocks in liblzf's format: a row of tokens, nothing before or behind it.
//
//   000LLLLL                    L + 1 literal bytes follow
//   LLLDDDDD dddddddd           repeats L + 2 bytes (L from 1 to 6), which
//                               begin Dd + 1 bytes before this place
//   111DDDDD LLLLLLLL dddddddd  repeats L + 9 bytes in the same way
//
// The repeated bytes may overlap those that the token itself produces.
class LZF final : public BaseCompressor {
 public:
  int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
               uint16_t* compressedLength, uint32_t* checksum,
               CompressorScratchMem* scratch) override;
  int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                 CompressorScratchMem* scratch) override;
};

}  // namespace vorl::fs
