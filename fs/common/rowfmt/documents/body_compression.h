#pragma once

#include <cstdint>

#include "fs/common/compress/compression_type.h"
#include "fs/common/compress/compressor.h"
#include "fs/common/rowfmt/byte_cursor.h"

// Compressed bodies of documents. The header of the document stays readable, with
// the bit RootTimeDescriptor::kHasCompression in its first byte. Behind it:
//
//   magic        1 byte      'Z'
//   flags        1 byte      bits 4-7 the compression type, bits 0-2 the size of a
//                            chunk in units of 8192 bytes
//   numChunks    2 bytes
//   lastLength   2 bytes     of the last chunk uncompressed; all others are full
//   lengths      2 bytes each, of the chunks as they follow
//   chunks
//
// A chunk that is as long as what it holds is not compressed. Any other is one
// block of the codec, made of a full chunk: behind a short one stand zeros.
namespace vorl::fs {

// Chunks as their descriptor tells them.
struct RowColCompressionDesc {
  uint32_t compressionType;
  uint32_t chunkSize;
  uint32_t numChunks;
  uint32_t lastLength;
  const uint8_t* lengths;  // in the input

  static constexpr bool IsValidCompressionType(uint32_t type) {
    return type <= CompressionType::MaxVal;
  }
  static constexpr uint32_t ComputeSerializedSize(uint32_t bodySize) {
    return 6 + 2 * (bodySize / CompressChunkSize + (bodySize % CompressChunkSize != 0));
  }

  // Also finds out whether all chunks are there. Moves to the first one.
  int Deserialize(ByteReader* in);

  uint32_t CompressedLength(uint32_t chunk) const;
  uint32_t UncompressedLength(uint32_t chunk) const {
    return chunk + 1 < numChunks ? chunkSize : lastLength;
  }
  uint32_t TotalUncompressedSize() const {
    return numChunks ? (numChunks - 1) * chunkSize + lastLength : 0;
  }
  // What the chunks need to be uncompressed: a codec writes whole blocks.
  uint32_t OutputSize() const {
    return chunkSize > CompressChunkSize ? TotalUncompressedSize() : numChunks * chunkSize;
  }

 private:
  int CheckChunk(uint32_t i, uint32_t bytesLeft) const;
};

struct RowColCompressor {
  // `out` has room for the body and its descriptor. Returns the bytes used.
  static uint32_t Compress(const uint8_t* body, uint32_t size, uint32_t compressionType,
                           uint8_t* out);

  // From the descriptor on. `out` needs room for OutputSize bytes. 0 or an error
  // code; then it holds nothing of use.
  static int Decompress(ByteReader* in, uint8_t* out, uint32_t outSize, uint32_t* used);
};

}  // namespace vorl::fs
