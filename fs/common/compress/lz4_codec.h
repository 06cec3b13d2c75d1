#pragma once

#include "fs/common/compress/base_compressor.h"

namespace vorl::fs {

// LZ4 blocks, always of a full CompressChunkSize when decompressed.
class LZ4Compressor final : public BaseCompressor {
 public:
  int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
               uint16_t* compressedLength, uint32_t* checksum,
               CompressorScratchMem* scratch) override;
  int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                 CompressorScratchMem* scratch) override;
};

}  // namespace vorl::fs
