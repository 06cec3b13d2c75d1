#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/compress/compressor.h"
#include "fs/common/compress/compressor_scratch.h"

namespace vorl::fs {

// A codec behind Compressor, which has checked the arguments: at most one
// block is compressed, at most one is wanted, the first input vector has data.
//
// One object of each for the process. All state is in the scratch memory.
class BaseCompressor {
 public:
  virtual int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
                       uint16_t* compressedLength, uint32_t* checksum,
                       CompressorScratchMem* scratch) = 0;
  virtual int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                         CompressorScratchMem* scratch) = 0;

 protected:
  ~BaseCompressor() = default;

  // The longest result that is worth its while: an eighth less than the input.
  static constexpr int MaxCompressed(int length) { return length - (length >> 3); }

  // The end of each compression: hands out the `size` bytes in scratch->ioBuf,
  // if they are few enough, and tells their length and checksum.
  static int PutBlock(const CompressorScratchMem& scratch, int size, int length,
                      const iovec* output, int numOutput, uint16_t* compressedLength,
                      uint32_t* checksum);

  // The start of each decompression: the block in one piece, and perhaps bytes
  // behind it. Copies to scratch->ioBuf only what is torn.
  struct Piece {
    const uint8_t* data;
    int length;
  };
  static Piece GetBlock(const iovec* input, int numInput, CompressorScratchMem* scratch);
};

}  // namespace vorl::fs
