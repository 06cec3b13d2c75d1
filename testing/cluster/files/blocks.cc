// An LZF block is a row of tokens:
//
//   000LLLLL                    L + 1 literal bytes follow
//   LLLDDDDD dddddddd           repeats L + 2 bytes (L from 1 to 6) from Dd + 1 bytes before
//   111DDDDD LLLLLLLL dddddddd  repeats L + 9 bytes from there

#include "testing/cluster/files/blocks.h"

#include <lz4.h>
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "fs/proto/common.pb.h"
#include "testing/cluster/files/contents.h"

namespace vorl::fs::standin {
namespace {

// A repeat's three length bits hold length - 2, so 7 stands for 9 or more. One extra byte then
// adds up to 255, which makes 264 the longest repeat.
constexpr size_t MaxLiterals = 32, MinRepeat = 3, LongRepeat = 9, MaxRepeat = LongRepeat + 255;
static_assert(PageLen <= 1 << 13, "every distance fits into a token");
// Clients have no room for a larger window when they decompress.
constexpr int ZlibWindowBits = 13;

// Works greedily: at each place it tries the last place whose three bytes had the same hash, and
// takes the repeat if it is long enough. Bytes from `done` to `at` wait to be written as literals.
// Returns 0 as soon as the output might not fit into `room`.
size_t CompressLzf(const uint8_t* page, uint8_t* out, size_t room) {
  constexpr int HashBits = 12;
  // Zero also stands for "not seen yet". That does no harm, like a hash collision, because the
  // bytes are compared before a place is used.
  uint16_t lastSeen[1 << HashBits] = {};  // last place of three bytes with this hash
  size_t used = 0, done = 0;
  const auto putLiterals = [&](size_t end) {
    for (size_t count; (count = std::min(end - done, MaxLiterals)) > 0; done += count) {
      if (used + 1 + count > room) return false;
      out[used] = count - 1;
      memcpy(out + used + 1, page + done, count);
      used += 1 + count;
    }
    return true;
  };

  for (size_t at = 0; at + MinRepeat <= PageLen;) {
    const uint32_t three = page[at] << 16 | page[at + 1] << 8 | page[at + 2];
    uint16_t& seen = lastSeen[three * 2654435761u >> (32 - HashBits)];
    const size_t from = seen;
    seen = at;
    // A repeat must come from an earlier place. At place 0 `from` is 0 too, so nothing is
    // compared.
    const size_t most = from < at ? std::min(MaxRepeat, PageLen - at) : 0;
    size_t length = 0;
    while (length < most && page[from + length] == page[at + length]) ++length;
    if (length < MinRepeat) {
      ++at;
      continue;
    }
    // The waiting literals go out first, since the decoder fills the page strictly in order.
    if (!putLiterals(at) || used + 3 > room) return 0;
    const size_t back = at - from - 1;
    // For 5 bytes at place 300 that repeat place 20, `back` is 279, or 0x117. The token is 3 << 5
    // | 1 = 0x61, and 0x17 follows. The decoder gets 3 + 2 = 5 bytes at distance 0x117 + 1 = 280.
    out[used++] = (std::min(length, LongRepeat) - 2) << 5 | back >> 8;
    if (length >= LongRepeat) out[used++] = length - LongRepeat;
    out[used++] = back & 0xff;
    done = at += length;
  }
  return putLiterals(PageLen) ? used : 0;
}

// Checks each token against the input left and the room left in the page before it copies. An
// empty block fails, because the page isn't full at the end.
bool DecompressLzf(const uint8_t* in, const uint8_t* end, uint8_t* page) {
  size_t filled = 0;
  while (in < end) {
    const uint8_t token = *in++;
    const size_t left = end - in;
    if (token < MaxLiterals) {
      const size_t count = token + 1;
      if (count > left || count > PageLen - filled) return false;
      memcpy(page + filled, in, count);
      in += count;
      filled += count;
      continue;
    }
    size_t length = (token >> 5) + 2;
    if (left < (length == LongRepeat ? 2 : 1)) return false;
    if (length == LongRepeat) length += *in++;
    const size_t distance = ((token & 31) << 8 | *in++) + 1;
    // A larger distance would reach before the page's start.
    if (distance > filled || length > PageLen - filled) return false;
    // Copy byte by byte: a token may repeat bytes that it has just written itself.
    for (; length > 0; --length, ++filled) page[filled] = page[filled - distance];
  }
  return filled == PageLen;
}

size_t CompressZlib(const uint8_t* page, uint8_t* out, size_t room) {
  z_stream stream = {};
  if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, ZlibWindowBits, 6, Z_DEFAULT_STRATEGY) !=
      Z_OK) {
    return 0;
  }
  stream.next_in = const_cast<uint8_t*>(page);
  stream.avail_in = PageLen;
  stream.next_out = out;
  stream.avail_out = room;
  // With too little room deflate() stops before Z_STREAM_END, and the result is 0. The total is
  // read before deflateEnd() frees the state.
  const size_t used = deflate(&stream, Z_FINISH) == Z_STREAM_END ? stream.total_out : 0;
  deflateEnd(&stream);
  return used;
}

// uncompress2() sets `taken` to the input it used, so bytes behind the end of the stream make the
// block invalid.
bool DecompressZlib(const uint8_t* in, size_t size, uint8_t* page) {
  uLongf filled = PageLen;
  uLong taken = size;
  return uncompress2(page, &filled, in, &taken) == Z_OK && filled == PageLen && taken == size;
}

}  // namespace

uint32_t BlockChecksum(std::string_view bytes, uint64_t position) {
  static_assert(std::endian::native == std::endian::little);
  using Lanes = uint64_t __attribute__((vector_size(16)));
  Lanes wide[2] = {};
  size_t at = 0;
  for (; at + sizeof wide <= bytes.size(); at += sizeof wide) {
    Lanes first, second;
    memcpy(&first, bytes.data() + at, sizeof first);
    memcpy(&second, bytes.data() + at + sizeof first, sizeof second);
    wide[0] ^= first;
    wide[1] ^= second;
  }
  // Folding 32 bytes down to 4 keeps each byte's place modulo 4, as every lane starts at a
  // multiple of 4. The loop for the rest relies on `at` being such a multiple too.
  const uint64_t folded = wide[0][0] ^ wide[0][1] ^ wide[1][0] ^ wide[1][1];
  uint32_t sum = folded ^ folded >> 32;
  for (; at < bytes.size(); ++at) sum ^= uint32_t{static_cast<uint8_t>(bytes[at])} << at % 4 * 8;
  // The sum so far counts places from the start of `bytes`. A single byte 0x01 at position 5 gives
  // 1, which turns by 8 bits into 0x100: byte 5 % 4 = 1 of the word.
  return std::rotl(sum, position % 4 * 8);
}

size_t CompressPage(uint32_t type, const char* page, char* out, size_t room) {
  const auto* from = reinterpret_cast<const uint8_t*>(page);
  auto* to = reinterpret_cast<uint8_t*>(out);
  // Types below FCT_LZF are treated as LZF as well, here and in DecompressPage(), so the two must
  // stay alike.
  if (type <= FCT_LZF) return CompressLzf(from, to, room);
  if (type == FCT_LZ4) return LZ4_compress_default(page, out, PageLen, room);
  return type == FCT_ZLIB ? CompressZlib(from, to, room) : 0;
}

// A malformed LZ4 block gives a negative length, which never equals PageLen. Unknown types are
// refused.
bool DecompressPage(uint32_t type, std::string_view block, char* page) {
  const auto* from = reinterpret_cast<const uint8_t*>(block.data());
  auto* to = reinterpret_cast<uint8_t*>(page);
  if (type <= FCT_LZF) return DecompressLzf(from, from + block.size(), to);
  if (type == FCT_LZ4)
    return LZ4_decompress_safe(block.data(), page, block.size(), PageLen) == PageLen;
  return type == FCT_ZLIB && DecompressZlib(from, block.size(), to);
}

}  // namespace vorl::fs::standin
