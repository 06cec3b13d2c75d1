#include "fs/common/compress/lzf.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace vorl::fs {
namespace {

constexpr int MaxLiterals = 32;  // in one token
constexpr int MaxRepeat = 264;   // in one token
constexpr int MinRepeat = 3;
constexpr int LengthInToken = 7;  // if a token has this length, the next byte holds the rest
constexpr int MaxNVec = 3;        // blocks come in fewer pieces

// There is room for a block that can't be shrunk, and for the bytes that
// CopyLiterals writes too much.
static_assert(sizeof(CompressorScratchMem::ioBuf) >
              CompressChunkSize + CompressChunkSize / MaxLiterals + MaxLiterals);

// Copies `count` bytes, or with `roomForMore` always MaxLiterals: a fixed
// length is the fastest, and the next token overwrites the bytes that are too
// many.
void CopyLiterals(uint8_t* out, const uint8_t* from, int count, bool roomForMore) {
  if (roomForMore) {
    memcpy(out, from, MaxLiterals);
  } else {
    memcpy(out, from, count);
  }
}

uint8_t* PutLiterals(uint8_t* out, const uint8_t* from, int count, const uint8_t* end) {
  *out++ = static_cast<uint8_t>(count - 1);
  CopyLiterals(out, from, count, end - from >= MaxLiterals);
  return out + count;
}

uint8_t* PutRepeat(uint8_t* out, int length, int distance) {
  const int high = (distance - 1) >> 8;
  const int rest = length - 2 - LengthInToken;
  if (rest < 0) {
    *out++ = static_cast<uint8_t>((length - 2) << 5 | high);
  } else {
    *out++ = static_cast<uint8_t>(LengthInToken << 5 | high);
    *out++ = static_cast<uint8_t>(rest);
  }
  *out++ = static_cast<uint8_t>(distance - 1);
  return out;
}

uint32_t Three(const uint8_t* p) {
  return p[0] << 16 | p[1] << 8 | p[2];
}

uint16_t& Slot(uint16_t* table, uint32_t three) {
  return table[((three >> 11) - three) & 0x1FFF];
}

// Answers the compressed length, or 0 as soon as it exceeds `limit`.
int CompressBlock(const uint8_t* in, int length, uint8_t* out, int limit, uint16_t* table) {
  const uint8_t* const end = in + length;
  const uint8_t* literals = in;  // the first byte that no token holds yet
  const uint8_t* p = in;
  uint8_t* op = out;
  while (end - p >= MinRepeat + 2) {
    const uint32_t three = Three(p);
    uint16_t& slot = Slot(table, three);
    const uint8_t* earlier = in + slot;
    slot = static_cast<uint16_t>(p - in);
    if (earlier < p && Three(earlier) == three) {
      if (p > literals) op = PutLiterals(op, literals, static_cast<int>(p - literals), end);
      // The last two bytes are always literals.
      const int longest = static_cast<int>(std::min<ptrdiff_t>(MaxRepeat, end - p - 2));
      int repeat = MinRepeat;
      while (repeat < longest && earlier[repeat] == p[repeat]) ++repeat;
      op = PutRepeat(op, repeat, static_cast<int>(p - earlier));
      p += repeat;
      literals = p;
      Slot(table, Three(p - 1)) = static_cast<uint16_t>(p - 1 - in);
    } else if (++p - literals == MaxLiterals) {
      op = PutLiterals(op, literals, MaxLiterals, end);
      literals = p;
      if (op - out > limit) return 0;
    }
  }
  while (literals < end) {
    const int count = static_cast<int>(std::min<ptrdiff_t>(MaxLiterals, end - literals));
    op = PutLiterals(op, literals, count, end);
    literals += count;
  }
  return op - out > limit ? 0 : static_cast<int>(op - out);
}

// Writes the `length` bytes again that begin `distance` before `out`. May write
// more bytes than that, but none from `end` on.
void Repeat(uint8_t* out, int distance, int length, const uint8_t* end) {
  const uint8_t* from = out - distance;
  if (distance >= 8 && end - out >= length + 7) {
    for (int i = 0; i < length; i += 8) memcpy(out + i, from + i, 8);
  } else {
    for (int i = 0; i < length; ++i) out[i] = from[i];
  }
}

// Answers the number of bytes that it has decompressed. Stops before the first
// token that would exceed `limit`. Answers 0 if the input is damaged.
int DecompressBlock(const uint8_t* in, int inLength, uint8_t* out, int limit) {
  const uint8_t* const inEnd = in + inLength;
  const uint8_t* const end = out + limit;
  uint8_t* op = out;
  while (in < inEnd) {
    const int token = *in++;
    if (token < MaxLiterals) {
      const int count = token + 1;
      if (count > end - op) break;
      if (count > inEnd - in) return 0;
      CopyLiterals(op, in, count, inEnd - in >= MaxLiterals && end - op >= MaxLiterals);
      in += count;
      op += count;
    } else {
      int length = (token >> 5) + 2;
      if (length == LengthInToken + 2) {
        if (in == inEnd) return 0;
        length += *in++;
      }
      if (in == inEnd) return 0;
      const int distance = ((token & 31) << 8 | *in++) + 1;
      if (length > end - op) break;
      if (distance > op - out) return 0;
      Repeat(op, distance, length, end);
      op += length;
    }
  }
  return static_cast<int>(op - out);
}

}  // namespace

int LZF::Compress(const uint8_t* input, int length, const iovec* output, int numOutput,
                  uint16_t* compressedLength, uint32_t* checksum, CompressorScratchMem* scratch) {
  std::fill(std::begin(scratch->lzfTable), std::end(scratch->lzfTable), 0);
  const int size =
      CompressBlock(input, length, scratch->ioBuf, MaxCompressed(length), scratch->lzfTable);
  return PutBlock(*scratch, size, length, output, numOutput, compressedLength, checksum);
}

int LZF::Decompress(const iovec* input, int numInput, uint8_t* output, int wanted,
                    CompressorScratchMem* scratch) {
  if (numInput >= MaxNVec) return -EBADE;
  const Piece block = GetBlock(input, numInput, scratch);
  if (block.length >= CompressChunkSize) return -EBADE;
  // The last wanted byte may lie in the middle of a token, so the limit leaves
  // room for its rest.
  const int limit = std::min(wanted + MaxRepeat, CompressChunkSize);
  const int size = DecompressBlock(block.data, block.length, output, limit);
  if (size == 0) return -E2BIG;
  if (size >= wanted) return wanted;
  printf("inflate EBADE: ret:%d outLen:%d\n", size, wanted);
  return -EBADE;
}

}  // namespace vorl::fs
