#pragma once

#include <atomic>

#include "fs/common/compress/base_compressor.h"

namespace vorl::fs {

// How many blocks this process has compressed and decompressed with zlib. Only
// for people with a debugger.
extern std::atomic<uint64_t> zlibDeflateCount;
extern std::atomic<uint64_t> zlibInflateCount;

// Blocks in the zlib format, with its header and trailer.
class ZLIBCompressor final : public BaseCompressor {
 public:
  int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
               uint16_t* compressedLength, uint32_t* checksum,
               CompressorScratchMem* scratch) override;
  int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                 CompressorScratchMem* scratch) override;
};

}  // namespace vorl::fs
