/*
 * Checks how document bodies are compressed in chunks and read back. DocumentOf builds a document
 * whose body has a wanted size, Compress and Decompress pass it through static functions of
 * Document, and the tests compare whole strings of bytes. ComputeSizePostUncompression has to run
 * before DecompressSerializedDoc, since its result sets the size of the output buffer. Other tests
 * read compressed bytes through ParseFromRowCol, or feed in malformed, cut and altered bytes.
 */
#include "fs/common/rowfmt/documents/body_compression.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

constexpr uint32_t kTypes[] = {CompressionType::OLD_LZF, CompressionType::LZF, CompressionType::LZ4,
                               CompressionType::ZLIB};

std::string Compress(const std::string& doc, uint32_t type) {
  Arena arena;
  return Document::CompressSerializedDoc(StringRef(std::string_view(doc)), type, &arena).ToString();
}

// Empty, with *err set, if the document can't be uncompressed. All buffers are as small as they may
// be.
std::string Decompress(const std::string& doc, int* err) {
  // A heap block of exactly the input's size lets a memory checker notice a read past its end.
  const std::vector<char> copy(doc.begin(), doc.end());
  const StringRef bytes(copy.data(), copy.size());
  bool compressed = false;
  uint32_t size = 0, used = 0;
  *err = Document::ComputeSizePostUncompression(bytes, &compressed, &size);
  if (*err) return {};
  const uint32_t room = size + CompressChunkSize;
  const std::unique_ptr<uint8_t[]> out(new uint8_t[room]);
  *err = Document::DecompressSerializedDoc(bytes, out.get(), room, &used);
  if (*err) return {};
  // The size worked out beforehand must be what decompression really yields. The extra chunk of
  // room isn't part of it.
  EXPECT_EQ(used, size);
  return std::string(out.get(), out.get() + used);
}

std::string Text(uint32_t size) {
  // The numbers grow with the text, "row 0, row 55433, " and so on, so it repeats enough to
  // compress but isn't one repeated piece. The same size gives the same text on each call.
  std::string text;
  while (text.size() < size) text += "row " + std::to_string(text.size() * 7919) + ", ";
  text.resize(size);
  return text;
}

// A document with one text, whose body takes `size` bytes.
std::string DocumentOf(uint32_t size) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  DocValue* value = Add(doc, "t");
  value->SetUtf8(&arena, StringRef("", 0));
  // The number in front of a long text takes more bytes than that of a short one. So this shortens
  // the text until the body has the right size.
  std::string text = Text(size), bytes;
  while (true) {
    // The value only points at the text's bytes, so it has to be set anew after each pop_back to
    // take the new length.
    value->SetUtf8(&arena, StringRef(std::string_view(text)));
    bytes = Serialize(doc, false);
    // The 2 is the header in front of the body. Losing one byte of text can also shorten its
    // length number and take two bytes off the total, so the test is for "at most", which ends the
    // loop in that case too.
    if (bytes.size() <= size + 2) return bytes;
    text.pop_back();
  }
}

TEST(BodyCompression, KnownBytes) {
  const std::string noise =
      "\x9b\x1f\x02\xd4k5}p\xe1~q!A\xffz0^\xc2\xb9g\x11\x88Q@w\x07\xaa=J\x93n\xde\x05,"
      "\xf6\x62x\x8c";
  ASSERT_EQ(noise.size(), 38u);
  // The noise doesn't shrink, so its chunk is stored as it is: one chunk (1, 0), 0x26 = 38 bytes
  // uncompressed and again 38 stored. The first header byte changes from 0 to 0x10, which marks
  // the body as compressed.
  EXPECT_EQ(Compress(Bytes({0, 0}) + noise, CompressionType::LZ4),
            Bytes({0x10, 0, 0x5A, 0x21, 1, 0, 0x26, 0, 0x26, 0}) + noise);
  // A body of exactly two chunks has 0x2000 = 8192 as its last length: a full last chunk is
  // written with its size, not with 0.
  const std::string twoChunks = Compress(DocumentOf(2 * CompressChunkSize), CompressionType::ZLIB);
  EXPECT_EQ(twoChunks.substr(0, 8), Bytes({0x10, 0, 0x5A, 0x31, 2, 0, 0, 0x20}));
}

TEST(BodyCompression, StaysAsItIs) {
  const std::string doc = DocumentOf(300), small = DocumentOf(29);
  EXPECT_EQ(Compress(doc, CompressionType::OFF), doc);
  // No codec has the number 4, and such a type leaves the document alone instead of failing.
  EXPECT_EQ(Compress(doc, 4), doc);
  ASSERT_EQ(small.size(), 31u);
  EXPECT_EQ(Compress(small, CompressionType::LZ4), small);
  const std::string compressed = Compress(doc, CompressionType::LZ4);
  EXPECT_LT(compressed.size(), doc.size());
  // A compressed body isn't compressed again, even if another type is asked for.
  EXPECT_EQ(Compress(compressed, CompressionType::LZF), compressed);
  int err;
  EXPECT_EQ(Decompress(doc, &err), doc);
}

TEST(BodyCompression, ComesBack) {
  for (const uint32_t type : kTypes) {
    // These sizes lie around the chunk size of 8192 and its double. 20000 gives three chunks, the
    // last of 3616 bytes.
    for (const uint32_t size : {30, 8191, 8192, 8193, 20000, 16384, 300000}) {
      const std::string doc = DocumentOf(size);
      int err;
      EXPECT_EQ(Decompress(Compress(doc, type), &err), doc) << size << " type " << type;
    }
  }
}

TEST(BodyCompression, DocumentsAreReadFromCompressedBodies) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    Arena arena;
    Document* doc = RandomDocuments(&arena, seed).Make();
    const std::string bytes = Serialize(doc, true);
    const std::string compressed = Compress(bytes, kTypes[seed % 4]);
    // Without a full decode the body is kept as it was read, so writing it gives the compressed
    // bytes again. EnsureFullyDecoded then replaces them with fields, which are written
    // uncompressed.
    for (const bool fullDecode : {true, false}) {
      Document* parsed = Document::Alloc(&arena, true, false);
      ByteReader in(compressed.data(), static_cast<uint32_t>(compressed.size()));
      ASSERT_EQ(parsed->ParseFromRowCol(&in, fullDecode), 0);
      EXPECT_EQ(Serialize(parsed, true), fullDecode ? bytes : compressed);
      ASSERT_EQ(parsed->EnsureFullyDecoded(), 0);
      EXPECT_EQ(Serialize(parsed, true), bytes);
    }
  }
}

TEST(BodyCompression, ANewHeaderTellsOfTheOldBody) {
  const std::string doc = DocumentOf(300);
  const std::string compressed = Compress(doc, CompressionType::LZ4);
  Arena arena;
  Document* unread = Document::Alloc(&arena, true, false);
  ByteReader in(compressed.data(), static_cast<uint32_t>(compressed.size()));
  ASSERT_EQ(unread->ParseFromRowCol(&in, /*fullDecode=*/false), 0);
  // The new timestamp makes the header grow from 2 to 8 bytes while the body stays unread. The
  // mark for a compressed body must be carried over, or Decompress would return the chunks as they
  // are. 500 is 0x01F4, stored as F4 01.
  unread->SetRowTs({500, 0});
  int err;
  const std::string uncompressed = Decompress(Serialize(unread, false), &err);
  EXPECT_EQ(uncompressed.substr(0, 8), Bytes({1, 0xF4, 1, 0, 0, 0, 0, 0}));
  EXPECT_EQ(uncompressed.substr(8), doc.substr(2));
}

TEST(BodyCompression, Malformed) {
  // Puts a header with the compression mark in front. After it come 0x5A, a byte with the codec in
  // its upper half and the chunk size in its lower, the count of chunks, the last chunk's
  // uncompressed length and the stored length of each chunk. These numbers take two bytes each,
  // low byte first.
  const auto Descriptor = [](std::initializer_list<int> bytes) {
    return Bytes({0x10, 0}) + Bytes(bytes);
  };
  const struct {
    const char* what;
    std::string bytes;
  } kCases[] = {
      {"nothing", Descriptor({})},
      {"another magic", Descriptor({0x5B, 0x21, 0, 0, 0, 0})},
      {"a type without a codec", Descriptor({0x5A, 0x41, 0, 0, 0, 0})},
      {"no chunk size", Descriptor({0x5A, 0x20, 0, 0, 0, 0})},
      {"no count", Descriptor({0x5A, 0x21, 0})},
      {"no last length", Descriptor({0x5A, 0x21, 0, 0, 0})},
      {"a last length above the chunk size", Descriptor({0x5A, 0x21, 1, 0, 1, 0x20, 1, 0, 0})},
      {"a length short", Descriptor({0x5A, 0x21, 2, 0, 1, 0, 1, 0, 1})},
      {"longer than uncompressed", Descriptor({0x5A, 0x21, 1, 0, 1, 0, 2, 0, 0, 0})},
      {"a compressed length of 0", Descriptor({0x5A, 0x21, 1, 0, 1, 0, 0, 0, 0})},
      {"a compressed chunk that no codec takes", Descriptor({0x5A, 0x22, 1, 0, 3, 0, 1, 0, 0, 0})},
      {"a chunk short", Descriptor({0x5A, 0x21, 1, 0, 2, 0, 2, 0, 0})},
  };
  for (const auto& [what, bytes] : kCases) {
    int err;
    Decompress(bytes, &err);
    EXPECT_EQ(err, EINVAL) << what;
    Arena arena;
    Document* parsed = Document::Alloc(&arena, true, false);
    ByteReader in(bytes.data(), static_cast<uint32_t>(bytes.size()));
    EXPECT_EQ(parsed->ParseFromRowCol(&in, /*fullDecode=*/false), EINVAL) << what;
  }

  // Larger chunks are fine as long as they aren't compressed.
  int err;
  const std::string body = Bytes({0});
  // The stored length equals the uncompressed one, so no codec is needed. The mark is gone from
  // the header of the result.
  EXPECT_EQ(Decompress(Descriptor({0x5A, 0x27, 1, 0, 1, 0, 1, 0}) + body, &err), Bytes({0, 0, 0}));
}

TEST(BodyCompression, DamagedBytesAreNoCrash) {
  for (const uint32_t type : kTypes) {
    const std::string doc = Compress(DocumentOf(8300), type);
    int err;
    // Goes byte by byte through the header, the descriptor and the start of the first chunk, then
    // in steps of 11 to save time. Each cut must fail.
    for (uint32_t i = 0; i < doc.size(); i += i < 40 ? 1 : 11) {
      EXPECT_EQ(Decompress(doc.substr(0, i), &err), "");
      // 1 flips the lowest bit and -1 flips all eight. Altered bytes may still decode, so the
      // result isn't compared.
      for (const char flip : {1, -1}) {
        std::string damaged = doc;
        damaged[i] ^= flip;
        Decompress(damaged, &err);
      }
    }
  }
}

}  // namespace
}  // namespace vorl::fs
