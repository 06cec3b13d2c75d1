#include "fs/common/compress/zlib_codec.h"

#include <zlib.h>

#include <cerrno>

namespace vorl::fs {

std::atomic<uint64_t> zlibDeflateCount;
std::atomic<uint64_t> zlibInflateCount;

namespace {

// Servers read streams that are made with these values, and the arena of
// ZLIBScratchMem has just the memory that zlib needs for them.
constexpr int Level = 6;
constexpr int WindowBits = 13;
constexpr int MemLevel = 6;

z_stream NewStream(ZLIBScratchMem* memory) {
  memory->mi.Init(memory->scratch, sizeof(memory->scratch));
  z_stream stream = {};
  stream.zalloc = MemInfo::DumbAlloc;
  stream.zfree = MemInfo::DumbFree;
  stream.opaque = &memory->mi;
  return stream;
}

// Answers the error for a stream whose end inflate hasn't reached.
int InflateError(int code, const z_stream& stream) {
  if (code == Z_NEED_DICT) return Z_DATA_ERROR;
  // If input is left, the stream holds more than a block. If none is left, the
  // stream is cut off.
  if (code == Z_BUF_ERROR && stream.avail_in == 0) return Z_DATA_ERROR;
  return code;
}

}  // namespace

int ZLIBCompressor::Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
                             uint16_t* compressedLength, uint32_t* checksum,
                             CompressorScratchMem* scratch) {
  z_stream stream = NewStream(&scratch->zlib);
  int code = deflateInit2(&stream, Level, Z_DEFLATED, WindowBits, MemLevel, Z_DEFAULT_STRATEGY);
  if (code != Z_OK) return code;
  stream.next_in = const_cast<uint8_t*>(input);
  stream.avail_in = length;
  stream.next_out = scratch->ioBuf;
  stream.avail_out = sizeof(scratch->ioBuf);
  code = deflate(&stream, Z_FINISH);
  const int endCode = deflateEnd(&stream);
  if (code != Z_STREAM_END) return code == Z_OK ? Z_BUF_ERROR : code;
  if (endCode != Z_OK) return endCode;
  scratch->zlib.mi.DeInit();

  const int error = PutBlock(*scratch, static_cast<int>(stream.total_out), length, output,
                             numOutput, compressedLength, checksum);
  if (error == 0) zlibDeflateCount.fetch_add(1, std::memory_order_relaxed);
  return error;
}

int ZLIBCompressor::Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                               CompressorScratchMem* scratch) {
  const Piece block = GetBlock(input, numInput, scratch);
  z_stream stream = NewStream(&scratch->zlib);
  int code = inflateInit(&stream);
  if (code != Z_OK) return code;
  stream.next_in = const_cast<uint8_t*>(block.data);
  stream.avail_in = block.length;
  stream.next_out = output;
  stream.avail_out = CompressChunkSize;
  code = inflate(&stream, Z_FINISH);
  const int endCode = inflateEnd(&stream);
  if (code != Z_STREAM_END) return InflateError(code, stream);
  if (endCode != Z_OK) return endCode;
  scratch->zlib.mi.DeInit();

  if (stream.total_out < static_cast<uLong>(wanted)) return -EBADE;
  zlibInflateCount.fetch_add(1, std::memory_order_relaxed);
  return wanted;
}

}  // namespace vorl::fs
