/*
 * Tests the codecs through Compressor: round trips over torn buffers, the limit on size, bytes
 * that must not change, and input that is no valid block. The helpers Compress and Decompress
 * build the vectors around strings. ZlibStream and Lz4Block call the libraries directly, and so
 * also make blocks that Compressor would not write, such as too short or too long ones. Random
 * data comes from fixed seeds, so a failure can be repeated. Tests that feed bad blocks capture
 * standard output, since the LZF codec reports there.
 */
#include "fs/common/compress/compressor.h"

#include <gtest/gtest.h>
#include <lz4.h>
#include <unistd.h>
#include <zlib.h>

#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "fs/common/compress/compressor_scratch.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

using std::string;
using std::string_literals::operator""s;

// Type 0 ranks as 1: the two LZF types are equal in every comparison, and type 2 is above both.
static_assert(CompressionType::Equal(0, 1) && CompressionType::GreaterThanEqual(0, 1));
static_assert(CompressionType::LessThanEqual(1, 0) && !CompressionType::LessThanEqual(2, 0));
static_assert(CompressionType::GreaterThan(2, 0) && !CompressionType::GreaterThan(1, 0));

// OLD_LZF is left out because it shares the codec of LZF.
constexpr uint32_t Types[] = {CompressionType::LZF, CompressionType::LZ4, CompressionType::ZLIB};

// Makes a block of `noise` random bytes and then zeros. Its compressed size
// grows byte by byte with `noise`.
string Block(int noise, int size = CompressChunkSize) {
  // The same seed each time makes equal calls give equal blocks, and a block with more noise begin
  // with the noise of a smaller one. `noise` must not be more than `size`.
  std::mt19937 random(1);
  string block(size, '\0');
  for (int i = 0; i < noise; ++i) block[i] = static_cast<char>(random());
  return block;
}

// What either helper answers. `bytes` is empty after an error, and `checksum` stays 0 after a
// decompression.
struct Result {
  int code;
  string bytes;
  uint32_t checksum = 0;
};

// Compresses into two buffers, of which the first has `split` bytes.
Result Compress(uint32_t type, const string& input, size_t split, size_t room = CompressChunkSize) {
  // `split` must not be greater than `room`, for the difference is unsigned.
  string first(split, '\0'), second(room - split, '\0');
  const iovec output[] = {{first.data(), first.size()}, {second.data(), second.size()}};
  uint16_t length = 0;
  Result result;
  result.code = Compressor::Compress(type, input.data(), static_cast<int>(input.size()), output, 2,
                                     &length, &result.checksum);
  // The first buffer is filled before the second is touched, so joining them gives the block in
  // one piece. After an error `length` is still 0, which leaves nothing.
  result.bytes = (first + second).substr(0, length);
  return result;
}

// Decompresses copies of the input, each in heap memory of exactly its size: so
// the address sanitizer sees every byte that is read behind the end.
Result Decompress(uint32_t type, const std::vector<string>& input, int wanted = CompressChunkSize) {
  std::vector<std::unique_ptr<char[]>> copies;
  std::vector<iovec> vectors;
  for (const string& piece : input) {
    copies.emplace_back(new char[piece.size()]);
    piece.copy(copies.back().get(), piece.size());
    vectors.push_back({copies.back().get(), piece.size()});
  }
  // Has the full size whatever is wanted, since a codec may write past `wanted`.
  const std::unique_ptr<char[]> output(new char[CompressChunkSize]);
  Result result;
  result.code = Compressor::Decompress(type, vectors.data(), static_cast<int>(vectors.size()),
                                       output.get(), wanted);
  if (result.code > 0) result.bytes.assign(output.get(), result.code);
  return result;
}

string Repeat(const string& text, int times) {
  string all;
  while (times-- > 0) all += text;
  return all;
}

string ZlibStream(const string& input) {
  // compressBound is enough for any input of this size, so compress can't run out of room; it then
  // sets `length` to what it used.
  string stream(compressBound(input.size()), '\0');
  uLongf length = stream.size();
  compress(reinterpret_cast<Bytef*>(stream.data()), &length,
           reinterpret_cast<const Bytef*>(input.data()), input.size());
  stream.resize(length);
  return stream;
}

string Lz4Block(const string& input) {
  string block(LZ4_compressBound(static_cast<int>(input.size())), '\0');
  // The argument is worked out before the resize, so LZ4 still sees the whole buffer, and the
  // string is then cut to the block's length.
  block.resize(LZ4_compress_default(input.data(), block.data(), static_cast<int>(input.size()),
                                    static_cast<int>(block.size())));
  return block;
}

TEST(Compressor, RoundTripsOverEverySplit) {
  const string block = Block(700);
  for (uint32_t type : Types) {
    // A split of 0 also tries an empty first output vector, which is allowed.
    const Result whole = Compress(type, block, 0);
    ASSERT_EQ(whole.code, 0) << CompressionName(type);
    EXPECT_EQ(whole.checksum, XorCrc32::ComputeUnalign(whole.bytes.data(), 0, whole.bytes.size()));
    // Begins at 1 because Decompress refuses an empty first vector. No split reaches the 7169
    // bytes at which GetBlock would take the first vector alone, so each one makes it join the
    // pieces.
    for (size_t split = 1; split < whole.bytes.size(); ++split) {
      const Result torn = Compress(type, block, split);
      ASSERT_EQ(torn.bytes, whole.bytes) << CompressionName(type) << ' ' << split;
      ASSERT_EQ(torn.checksum, whole.checksum);
      const Result back =
          Decompress(type, {whole.bytes.substr(0, split), whole.bytes.substr(split)});
      ASSERT_EQ(back.bytes, block) << CompressionName(type) << ' ' << split;
    }
  }
}

TEST(Compressor, KeepsOnlyBlocksThatShrinkByAnEighth) {
  for (uint32_t type : Types) {
    size_t longest = 0;
    // The limit is 8192 - 8192 / 8 = 7168. The range of noise leads the compressed size across it
    // in small steps, so the longest block kept must have exactly 7168 bytes: less would mean that
    // a codec gives up too early, more that it keeps too much.
    for (int noise = 6850; noise < 7250; ++noise) {
      const Result result = Compress(type, Block(noise), 0);
      ASSERT_TRUE(result.code == 0 || result.code == -E2BIG) << result.code;
      if (result.code == 0) longest = std::max(longest, result.bytes.size());
    }
    EXPECT_EQ(longest, 7168u) << CompressionName(type);
  }
}

TEST(Compressor, RefusesWhatItCannotCompress) {
  const string block = Block(100);
  for (uint32_t type : Types) {
    const size_t size = Compress(type, block, 0).bytes.size();
    // Room for exactly the compressed size is enough, also when it is torn after 50 bytes.
    EXPECT_EQ(Compress(type, block, 50, size).code, 0);
    EXPECT_EQ(Compress(type, block, 50, size - 1).code, -E2BIG) << "one byte of room too few";
    // No input allows no output, so PutBlock would refuse any size here.
    EXPECT_EQ(Compress(type, "", 0).code, -E2BIG);
    EXPECT_EQ(Compress(type, Block(0, CompressChunkSize + 1), 0).code, -EINVAL);
  }
  // One type far beyond the codec table, and then the first one behind its end.
  EXPECT_EQ(Compress(CompressionType::OFF, block, 0).code, -EINVAL);
  EXPECT_EQ(Compress(CompressionType::MaxVal + 1, block, 0).code, -EINVAL);
  // The name's index is min(31, 4) = 4, the last entry.
  EXPECT_STREQ(CompressionName(CompressionType::OFF), "unknown");
}

// Files hold blocks in this format, so these bytes must stay as they are.
TEST(Compressor, LzfKeepsItsBytes) {
  struct Case {
    string plain;
    string compressed;
  };
  const Case kCases[] = {
      {string(CompressChunkSize, '\0'), "\0\0"s + Repeat("\xE0\xFF\0"s, 31) + "\x60\0\x01\0\0"s},
      {"the cat sat on the mat, the cat sat on the hat, and nobody knows where the cat sat before",
       "\x08the cat s \x03\x02on @\x0E\x03mat,`\x08\xE0\x06\x17\0h@\x17\x15"
       "and nobody knows where\xE0\x04.\x05"
       "before"s},
  };
  for (const Case& c : kCases) {
    // Compares the bytes themselves: a compressor that chose other repeats could still pass a
    // round trip, but would fail here.
    EXPECT_EQ(Compress(CompressionType::LZF, c.plain, 0).bytes, c.compressed);
    EXPECT_EQ(Compress(CompressionType::OLD_LZF, c.plain, 0).bytes, c.compressed);
    EXPECT_EQ(Decompress(CompressionType::LZF, {c.compressed}, c.plain.size()).bytes, c.plain);
  }
}

// The first two bytes of a zlib stream tell its parameters: here a window of 8
// KiB and the default level.
TEST(Compressor, ZlibKeepsItsParameters) {
  EXPECT_EQ(Compress(CompressionType::ZLIB, Block(0), 0).bytes.substr(0, 2), "\x58\x85");
}

TEST(Compressor, AnswersBadBlocksWithAnError) {
  constexpr auto LZF = CompressionType::LZF;
  constexpr auto LZ4 = CompressionType::LZ4;
  constexpr auto ZLIB = CompressionType::ZLIB;
  const string block = Block(700);
  const string zlib = ZlibStream(block);
  const string lz4 = Lz4Block(block);

  // `code` is the expected answer: `wanted` if the block is good, else the error.
  struct Case {
    const char* what;
    uint32_t type;
    std::vector<string> input;
    int wanted;
    int code;
  };
  // Compressor itself refuses the first five cases, before any codec runs. Among the zlib cases,
  // -3 and -5 have the values of Z_DATA_ERROR and Z_BUF_ERROR, and a cut stream or one that wants
  // a dictionary gets -3 too. In the last case the first vector has 7169 bytes, one more than the
  // 7168 of the longest block worth keeping. GetBlock therefore never looks at the second, and the
  // stream lacks its end.
  const Case kCases[] = {
      {"type without a codec", CompressionType::OFF, {"\0a"s}, 1, -EINVAL},
      {"no vectors", LZF, {}, 1, -EBADE},
      {"empty first vector", ZLIB, {"", zlib}, 8192, -EBADE},
      {"more than a block wanted", LZ4, {lz4}, 8193, -EBADE},
      {"less than nothing wanted", LZ4, {lz4}, -1, -EBADE},

      {"LZF: a literal", LZF, {"\0a"s}, 1, 1},
      {"LZF: repeat at the start", LZF, {"\x20\0"s}, 1, -E2BIG},
      {"LZF: repeat from before the start", LZF, {"\0a\x20\x01"s}, 1, -E2BIG},
      {"LZF: ends in its literals",
       LZF,
       {"\x05"
        "abc"s},
       3,
       -E2BIG},
      {"LZF: ends before the length", LZF, {"\0a\xE0"s}, 1, -E2BIG},
      {"LZF: ends before the distance", LZF, {"\0a\x20"s}, 1, -E2BIG},
      {"LZF: too short", LZF, {"\0a"s}, 2, -EBADE},
      {"LZF: longer than any block", LZF, {string(8192, '\0')}, 1, -EBADE},
      {"LZF: in three pieces", LZF, {"\0"s, "a"s, "\0a"s}, 1, -EBADE},

      {"LZ4: bytes behind the block", LZ4, {lz4 + "more"}, 8192, 8192},
      {"LZ4: fewer bytes wanted", LZ4, {lz4}, 5, 5},
      {"LZ4: repeat from before the start",
       LZ4,
       {"\x1F"
        "a\x02\0\xFF\xFF"s},
       8192,
       -EBADE},
      {"LZ4: cut", LZ4, {lz4.substr(0, lz4.size() - 1)}, 8192, -EBADE},
      {"LZ4: not a full block", LZ4, {Lz4Block(string(8191, '\0'))}, 8191, -EBADE},

      {"zlib: bytes behind the stream", ZLIB, {zlib + "more"}, 8192, 8192},
      {"zlib: cut", ZLIB, {zlib.substr(0, zlib.size() - 1)}, 8192, -3},
      {"zlib: no stream", ZLIB, {"no stream"}, 8192, -3},
      {"zlib: wants a dictionary", ZLIB, {"\x78\xBB\0\0\0\x01"s}, 8192, -3},
      {"zlib: wrong sum", ZLIB, {zlib.substr(0, zlib.size() - 1) + "x"}, 8192, -3},
      {"zlib: more than a block", ZLIB, {ZlibStream(string(8193, '\0'))}, 8192, -5},
      {"zlib: too short", ZLIB, {ZlibStream("abc")}, 4, -EBADE},
      {"zlib: a first vector that must hold all",
       ZLIB,
       {ZlibStream(Block(8000)).substr(0, 7169), ZlibStream(Block(8000)).substr(7169)},
       8192,
       -3},
  };
  testing::internal::CaptureStdout();
  for (const Case& c : kCases) {
    EXPECT_EQ(Decompress(c.type, c.input, c.wanted).code, c.code) << c.what;
  }
  // Just one case prints: the LZF block that is too short. It yields 1 byte where 2 are wanted.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "inflate EBADE: ret:1 outLen:2\n");
}

TEST(Compressor, LzfWritesAtMostOneTokenMoreThanWanted) {
  const string compressed = Compress(CompressionType::LZF, string(CompressChunkSize, 'x'), 0).bytes;
  // iovec has no const pointer, though the input is only read.
  const iovec input = {const_cast<char*>(compressed.data()), compressed.size()};
  string output(CompressChunkSize, '-');
  EXPECT_EQ(Compressor::Decompress(CompressionType::LZF, &input, 1, output.data(), 4096), 4096);
  EXPECT_EQ(output.substr(0, 4096), string(4096, 'x'));
  // A repeat makes at most 264 bytes, and the one that reaches 4096 may be written whole. From
  // 4360 on, the output must still hold its dashes.
  EXPECT_EQ(output.substr(4096 + 264), string(CompressChunkSize - 4096 - 264, '-'));
}

TEST(Compressor, Lz4LeavesNothingOfWhatTheOutputHeld) {
  // One literal, then a match at distance 0 to the end of the block.
  std::string block = std::string(
                          "\x1f"
                          "a\0\0",
                          4) +
                      std::string(33, '\xff') + '\0' + std::string(16, 'b');
  const iovec input = {block.data(), block.size()};
  // The block has no 'S', so one in the result is left from before. At distance 0 a match would
  // copy output bytes onto themselves and so keep them. Both an error and a fully overwritten
  // output are right.
  std::string output(CompressChunkSize, 'S');
  const int result =
      Compressor::Decompress(CompressionType::LZ4, &input, 1, output.data(), CompressChunkSize);
  EXPECT_TRUE(result < 0 || output.find('S') == std::string::npos);
}

TEST(Compressor, SurvivesDamagedBlocks) {
  std::mt19937 random(11);
  testing::internal::CaptureStdout();
  for (uint32_t type : Types) {
    const string good = Compress(type, Block(700), 0).bytes;
    int failed = 0;
    for (int round = 0; round < 5000; ++round) {
      // Every fourth round also cuts the block, to at least 1 byte, so that there is something to
      // change and to split.
      string bad = good.substr(0, round % 4 ? good.size() : 1 + random() % good.size());
      for (int changes = 1 + random() % 4; changes > 0; --changes) {
        bad[random() % bad.size()] = static_cast<char>(random());
      }
      const int wanted = 1 + random() % CompressChunkSize;
      // At least 1, since the first vector must not be empty; the second may be.
      const size_t split = 1 + random() % bad.size();
      const int code = Decompress(type, {bad.substr(0, split), bad.substr(split)}, wanted).code;
      // LZF and LZ4 blocks carry no checksum, so damage may go unnoticed. The content is therefore
      // not compared, but a success must still answer exactly `wanted`.
      ASSERT_TRUE(code == wanted || code < 0) << code;
      failed += code < 0;
    }
    // Shows that the damage does reach the error paths and isn't mostly harmless.
    EXPECT_GT(failed, 1000);
  }
  testing::internal::GetCapturedStdout();
}

// Exit handlers run when the thread's own objects have already been destroyed.
TEST(CompressorScratchMemDeathTest, IsThereForExitHandlers) {
  const auto compress = [] {
    const std::string block(CompressChunkSize, 'b');
    std::string packed(CompressChunkSize, ' ');
    const iovec out = {packed.data(), packed.size()};
    uint16_t length;
    uint32_t crc;
    // An exit handler must not call exit again, so a failure leaves by _exit, and its code 1 fails
    // the test.
    if (Compressor::Compress(CompressionType::LZF, block.data(), block.size(), &out, 1, &length,
                             &crc) != 0)
      _exit(1);
  };
  // The first call makes the thread's scratch memory. exit() destroys the main thread's
  // thread_local objects before it runs the handler, so the second call has to do without them.
  EXPECT_EXIT((compress(), atexit(compress), exit(0)), testing::ExitedWithCode(0), "");
}

TEST(CompressorScratchMem, IsEnoughForZlib) {
  // Memory of its own rather than the thread's, so that the test can reach the arena afterwards.
  const auto scratch = std::make_unique<CompressorScratchMem>();
  const string block = Block(700);
  string compressed(CompressChunkSize, '\0');
  const iovec output = {compressed.data(), compressed.size()};
  // -4 here says that a new version of zlib needs a larger arena.
  EXPECT_EQ(Compressor::Compress(CompressionType::ZLIB, block.data(), CompressChunkSize, &output, 1,
                                 nullptr, nullptr, scratch.get()),
            0);

  MemInfo& arena = scratch->zlib.mi;
  // Init makes the whole arena free again after the compression. The first request then takes all
  // 71680 bytes, and a single byte more is refused.
  arena.Init(scratch->zlib.scratch, sizeof(scratch->zlib.scratch));
  EXPECT_NE(MemInfo::DumbAlloc(&arena, 71680, 1), nullptr);
  EXPECT_EQ(MemInfo::DumbAlloc(&arena, 1, 1), nullptr);
  EXPECT_EQ(MemInfo::DumbAlloc(&arena, 0xFFFFFFFF, 0xFFFFFFFF), nullptr);
}

}  // namespace
}  // namespace vorl::fs
