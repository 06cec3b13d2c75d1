/*
 * Checks the arguments of each call, finds scratch memory if the caller brought none, and passes
 * the block to the codec for its type. The codecs rely on these checks and don't repeat them for
 * the base class's helpers.
 */
#include "fs/common/compress/compressor.h"

#include <cerrno>

#include "fs/common/compress/compressor_scratch.h"
#include "fs/common/compress/lz4_codec.h"
#include "fs/common/compress/lzf.h"
#include "fs/common/compress/zlib_codec.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {

// If the two enums come apart, the build stops here.
static_assert(int{CompressionType::OLD_LZF} == FCT_OLDLZF);
static_assert(int{CompressionType::LZF} == FCT_LZF);
static_assert(int{CompressionType::LZ4} == FCT_LZ4);
static_assert(int{CompressionType::ZLIB} == FCT_ZLIB);
static_assert(int{CompressionType::OFF} == FCT_OFF);

namespace {

// Constant initialization makes codecs and table ready before any static constructor runs, so even
// those may compress.
constinit LZF lzf;
constinit LZ4Compressor lz4;
constinit ZLIBCompressor zlib;
// The type is the index, and both LZF types lead to one codec. OFF is 31, far behind the 4
// entries, so the type must be checked before the lookup.
constinit BaseCompressor* const codecs[CompressionType::MaxVal + 1] = {&lzf, &lzf, &lz4, &zlib};

}  // namespace

int Compressor::Compress(uint32_t type, const void* input, int length, const iovec* output,
                         int numOutput, uint16_t* compressedLength, uint32_t* checksum,
                         CompressorScratchMem* scratch) {
  if (type > CompressionType::MaxVal) return -EINVAL;
  if (length < 0 || length > CompressChunkSize) return -EINVAL;
  if (!scratch) scratch = CreateCompressScratchMem();
  return codecs[type]->Compress(static_cast<const uint8_t*>(input), length, output, numOutput,
                                compressedLength, checksum, scratch);
}

int Compressor::Decompress(uint32_t type, const iovec* input, int numInput, void* output,
                           int wanted, CompressorScratchMem* scratch) {
  if (type > CompressionType::MaxVal) return -EINVAL;
  // GetBlock reads the first vector without looking at the count.
  if (numInput < 1 || input[0].iov_len == 0) return -EBADE;
  if (wanted < 0 || wanted > CompressChunkSize) return -EBADE;
  if (!scratch) scratch = CreateCompressScratchMem();
  return codecs[type]->Decompress(input, numInput, static_cast<uint8_t*>(output), wanted, scratch);
}

}  // namespace vorl::fs
