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
// A chunk that is as long as its bytes are uncompressed isn't compressed. Any other is one block of
// the codec, which always compresses a full chunk: a shorter one is filled up with zeros first.
namespace vorl::fs {

// The descriptor in front of the chunks.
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

  // Reads the descriptor and checks that all chunks are there. Leaves `in` at the first one.
  int Deserialize(ByteReader* in);

  uint32_t CompressedLength(uint32_t chunk) const;
  uint32_t UncompressedLength(uint32_t chunk) const {
    return chunk + 1 < numChunks ? chunkSize : lastLength;
  }
  uint32_t TotalUncompressedSize() const {
    return numChunks ? (numChunks - 1) * chunkSize + lastLength : 0;
  }
  // How much room Decompress needs. This may be more than the uncompressed size, for a codec writes
  // whole blocks.
  uint32_t OutputSize() const {
    return chunkSize > CompressChunkSize ? TotalUncompressedSize() : numChunks * chunkSize;
  }

 private:
  int CheckChunk(uint32_t i, uint32_t bytesLeft) const;
};

struct RowColCompressor {
  // Writes the descriptor and the chunks. `out` must have room for the body and its descriptor.
  // Returns the bytes used.
  static uint32_t Compress(const uint8_t* body, uint32_t size, uint32_t compressionType,
                           uint8_t* out);

  // Uncompresses a body; `in` is at its descriptor. `out` needs room for OutputSize bytes. 0 or an
  // error code; then `out` holds nothing of use.
  static int Decompress(ByteReader* in, uint8_t* out, uint32_t outSize, uint32_t* used);
};

}  // namespace vorl::fs
