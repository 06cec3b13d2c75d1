#include "fs/common/compress/lz4_codec.h"

#include <lz4.h>

#include <cerrno>
#include <cstring>

namespace vorl::fs {

static_assert(LZ4_COMPRESSBOUND(CompressChunkSize) <= sizeof(CompressorScratchMem::ioBuf));

int LZ4Compressor::Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
                            uint16_t* compressedLength, uint32_t* checksum,
                            CompressorScratchMem* scratch) {
  const int size =
      LZ4_compress_default(reinterpret_cast<const char*>(input),
                           reinterpret_cast<char*>(scratch->ioBuf), length, sizeof(scratch->ioBuf));
  return PutBlock(*scratch, size, length, output, numOutput, compressedLength, checksum);
}

int LZ4Compressor::Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                              CompressorScratchMem* scratch) {
  const Piece block = GetBlock(input, numInput, scratch);
  const auto* in = reinterpret_cast<const char*>(block.data);
  auto* out = reinterpret_cast<char*>(output);
  int size = LZ4_decompress_safe(in, out, block.length, CompressChunkSize);
  if (size != CompressChunkSize) {
    // There may be other bytes behind the block, which only the partial form ignores. But that form
    // is slow: it copies the zeros at the end of a padded block one by one. And it writes nothing
    // for a match with the distance 0. Without the memset, the caller would then get what the
    // memory held before.
    memset(out, 0, CompressChunkSize);
    size = LZ4_decompress_safe_partial(in, out, block.length, CompressChunkSize, CompressChunkSize);
  }
  return size == CompressChunkSize ? wanted : -EBADE;
}

}  // namespace vorl::fs
