#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/compress/compressor.h"
#include "fs/common/compress/compressor_scratch.h"

namespace vorl::fs {

// The base class of all codecs. Only Compressor calls them, and it has checked
// the arguments: at most one block is to be compressed or decompressed, and the
// first input vector has data.
//
// The process has one object of each codec. All state is in the scratch memory,
// so several threads may use them at once.
class BaseCompressor {
 public:
  virtual int Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
                       uint16_t* compressedLength, uint32_t* checksum,
                       CompressorScratchMem* scratch) = 0;
  virtual int Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                         CompressorScratchMem* scratch) = 0;

 protected:
  ~BaseCompressor() = default;

  // The greatest length at which a compressed block is still worth keeping: an
  // eighth less than the input.
  static constexpr int MaxCompressed(int length) { return length - (length >> 3); }

  // Every Compress ends with this. Copies the `size` compressed bytes from
  // scratch->ioBuf to `output`, and sets their length and checksum. Answers 0,
  // or -E2BIG if the bytes are too many.
  static int PutBlock(const CompressorScratchMem& scratch, int size, int length,
                      const iovec* output, int numOutput, uint16_t* compressedLength,
                      uint32_t* checksum);

  // Every Decompress begins with this. Answers the compressed block in one
  // piece, perhaps with other bytes behind it. Copies it to scratch->ioBuf only
  // if it lies in several vectors.
  struct Piece {
    const uint8_t* data;
    int length;
  };
  static Piece GetBlock(const iovec* input, int numInput, CompressorScratchMem* scratch);
};

}  // namespace vorl::fs
