/*
 * Checks the number coding byte by byte, and the FixedIOVWriter that takes the coded bytes into
 * chunks of one size. Numbers are written and read back, also cut off or in odd forms; the writer
 * is tried with tiny chunks, so that values are split, and with chunks from a ChunkPool, which
 * must come back in the same order.
 */
#include "fs/server/common/coding.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "fs/server/common/chunk_pool.h"

namespace vorl::fs {
namespace {

using std::string_view_literals::operator""sv;

std::string Bytes(FixedIOVWriter* writer) {
  std::string bytes;
  for (int i = 0; i < writer->NVecsUsed(); ++i) {
    const iovec& chunk = writer->vecs()[i];
    bytes.append(static_cast<const char*>(chunk.iov_base), chunk.iov_len);
  }
  return bytes;
}

TEST(Coding, VarintsReadAsWritten) {
  struct Case {
    uint32_t value;
    std::string_view bytes;
  };
  // The lowest 7 bits come first: 128 has none of them set, which gives 0x80, and then 1.
  // UINT32_MAX fills four bytes with 28 bits and leaves 4 bits, 0x0F, for the fifth. The sv suffix
  // keeps the zero byte, at which a plain C string would end.
  const Case kCases[] = {
      {0, "\x00"sv},
      {127, "\x7F"sv},
      {128, "\x80\x01"sv},
      {(1 << 14) - 1, "\xFF\x7F"sv},
      {1 << 14, "\x80\x80\x01"sv},
      {1 << 21, "\x80\x80\x80\x01"sv},
      {1 << 28, "\x80\x80\x80\x80\x01"sv},
      {UINT32_MAX, "\xFF\xFF\xFF\xFF\x0F"sv},
  };
  for (const Case& c : kCases) {
    char buffer[MaxVarint32];
    EXPECT_EQ(std::string_view(buffer, EncodeVarint32(buffer, c.value) - buffer), c.bytes);

    uint32_t value = 7;
    const char* end = c.bytes.data() + c.bytes.size();
    EXPECT_EQ(GetVarint32Ptr(c.bytes.data(), end, &value), end);
    EXPECT_EQ(value, c.value);
    EXPECT_EQ(GetVarint32Ptr(c.bytes.data(), &value), end);
    // Without its last byte, what is left of a number is empty or ends with a high bit set, so the
    // reader reaches the limit first.
    EXPECT_EQ(GetVarint32Ptr(c.bytes.data(), end - 1, &value), nullptr) << "cut: " << c.value;
  }
}

TEST(Coding, OddVarints) {
  struct Case {
    const char* what;
    std::string_view bytes;
    bool read;
    uint32_t value;
  };
  // In the first case 0x71 is shifted by 28, and of its bits only the lowest stays within 32:
  // 0x10000000, plus 1 from the first byte. In the second the fifth byte still has its high bit
  // set, so the reader gives up before the sixth.
  const Case kCases[] = {
      {"a fifth byte counts with 4 bits", "\x81\x80\x80\x80\x71"sv, true, 0x10000001},
      {"six bytes", "\x80\x80\x80\x80\x80\x01"sv, false, 0},
      {"longer than needed", "\x81\x80\x00"sv, true, 1},
      {"nothing", ""sv, false, 0},
  };
  for (const Case& c : kCases) {
    uint32_t value = 0;
    EXPECT_EQ(GetVarint32Ptr(c.bytes.data(), c.bytes.data() + c.bytes.size(), &value),
              c.read ? c.bytes.data() + c.bytes.size() : nullptr)
        << c.what;
    // A failed read leaves the value as it was, here 0.
    EXPECT_EQ(value, c.value) << c.what;
  }
}

TEST(Coding, PutsSplitValuesAcrossChunks) {
  FixedIOVWriter writer;
  // The 2 + 4 + 2 bytes fill chunks of 3, 3 and 2, so the Fixed32 has one byte in the first chunk
  // and three in the second.
  writer.Init(3);
  PutFixed16(&writer, 0x0201);
  PutFixed32(&writer, 0x06050403);
  PutVarint32(&writer, 128);
  EXPECT_EQ(Bytes(&writer), "\x01\x02\x03\x04\x05\x06\x80\x01"sv);
  EXPECT_EQ(writer.NVecsUsed(), 3);

  std::string text = "x";
  PutFixed32(&text, 0x04030201);
  EXPECT_EQ(text, "x\x01\x02\x03\x04");
  EXPECT_EQ(DecodeFixed32(text.data() + 1), 0x04030201u);
}

TEST(FixedIOVWriter, GrowsByWholeChunks) {
  FixedIOVWriter writer;
  writer.Init(8);
  EXPECT_EQ(writer.CurrentOffset(), 0u);
  std::string written;
  for (int i = 0; writer.NVecsUsed() <= 2 * FixedIOVWriter::kNumInlineVecs; ++i) {
    // Lengths run from 0 to 19, so pieces may be empty, fit into a chunk of 8 or run across
    // several.
    const std::string piece(i % 20, 'a' + i % 26);
    writer.CopyIn(StringRef(piece));
    written += piece;
    ASSERT_EQ(writer.CurrentOffset(), written.size());
  }
  writer.CopyIn(StringRef());
  EXPECT_EQ(Bytes(&writer), written);

  writer.ReleaseMem();
  EXPECT_EQ(writer.NVecsUsed(), 0);
  // The writer can be used again after ReleaseMem without another Init.
  PutFixed16(&writer, 1);
  EXPECT_EQ(writer.CurrentOffset(), 2u);
}

TEST(FixedIOVWriter, UsesAPoolsChunksAgain) {
  constexpr size_t Chunk = 12 << 20;  // the pool's slabs hold two such chunks each
  ChunkPool pool(Chunk);
  // The one byte more needs a third chunk. A slab of 32 MiB has only 8 MiB left after two chunks,
  // so the third lies in a second slab.
  const std::string bytes(2 * Chunk + 1, 'x');
  const auto chunksOf = [&](FixedIOVWriter* writer) {
    writer->Init(&pool);
    writer->CopyIn(StringRef(bytes));
    std::vector<void*> chunks;
    for (int i = 0; i < writer->NVecsUsed(); ++i) chunks.push_back(writer->vecs()[i].iov_base);
    return chunks;
  };
  // Declared after the pool, so they are destroyed before it unmaps its slabs.
  FixedIOVWriter first, second;
  const std::vector<void*> chunks = chunksOf(&first);
  EXPECT_EQ(3, chunks.size());
  first.ReleaseMem();
  // The pool's free list is last in, first out, and GiveBack fills it from the back, so the chunks
  // come in their former order.
  EXPECT_EQ(chunks, chunksOf(&second));
  // `second` still holds the earlier chunks, so none of them may be handed out here.
  for (void* chunk : chunksOf(&first))
    EXPECT_EQ(0, std::count(chunks.begin(), chunks.end(), chunk));
}

}  // namespace
}  // namespace vorl::fs
