/*
 * Pins down the bytes that MessageRowWriter makes. One test compares them with a literal, another
 * compares random rows with what ThroughDocument gets by serializing a Document of the same
 * messages, and the last looks at the pieces of the payload. Checksum computes independently what
 * the writer reports as a row's crc.
 */
#include "fs/common/quibra/message_row.h"

#include <gtest/gtest.h>

#include <random>

#include "fs/common/quibra/message_row_testing.h"
#include "fs/common/rowfmt/documents/family_split.h"

namespace vorl::fs {
namespace {

using namespace std::string_literals;

// Builds the reference row. An empty key sets no "k", since the writer leaves that field out as
// well. The fields are set in the order m, c, p, yet the row holds them as c, m, p, so the order
// of these calls doesn't show in the bytes.
std::string ThroughDocument(const std::vector<RowMessage>& messages, const std::string& producer,
                            uint32_t compression) {
  Arena arena;
  std::vector<JsonValue*> elements;
  for (const auto& [key, value] : messages) {
    Document* element = Document::Alloc(&arena, false, false);
    if (!key.empty()) element->set(StringRef("k"), key.data(), key.size());
    element->set(StringRef("v"), value.data(), value.size());
    elements.push_back(element->AsDocValue());
  }
  Document* doc = Document::Alloc(&arena, true, false);
  doc->setArray(StringRef("m"), elements.data(), elements.size());
  // The tests here use at most 64 messages, which fits an int8_t.
  doc->set(StringRef("c"), static_cast<int8_t>(messages.size()));
  doc->set(StringRef("p"), producer);
  SerFamInfo family = {1, {}};
  EXPECT_EQ(getPerFamilySerBuffers(&arena, doc, {&family, 1}), 0);
  return Document::CompressSerializedDoc(family.serBuf, compression, &arena).ToString();
}

// Xors the bytes as 32-bit words, low byte first, with a short last word filled up by zeros: 01 02
// 03 04 05 gives 0x04030201 ^ 0x05 = 0x04030204. A byte's effect thus depends on its place modulo
// 4.
uint32_t Checksum(const std::string& row) {
  uint32_t sum = 0;
  for (size_t i = 0; i < row.size(); ++i)
    sum ^= uint32_t{static_cast<uint8_t>(row[i])} << i % 4 * 8;
  return sum;
}

TEST(MessageRow, HasTheseBytes) {
  // The literal is split before "c" because c is a hex digit and would be drawn into the escape in
  // front of it. The suffix s keeps the zero bytes, the first of which would otherwise end the
  // string.
  EXPECT_EQ(MessageRowBytes({{"K", "VV"}, {"", ""}}, "me"),
            "\x00\x15"
            "\x04\x01\x05\x01"
            "c\x02"
            "\x11\xc1\x1f\x05\x00m"
            "\x10\x0e\x05\x01\x00"
            "\x0f\x11\x05\x00kK"
            "\x0f\x21\x05\x01vVV\x00"
            "\x10\x06\x05\x01\x01"
            "\x0f\x01\x05\x00v\x00"
            "\x00"
            "\x03\x21\x05\x02pme\x00"s);
}

TEST(MessageRow, IsWhatADocumentWrites) {
  std::mt19937 random(1);
  std::string text(70'000, 'x');
  for (size_t i = 0; i < text.size(); i += 1 + random() % 9) text[i] = random();
  // Sizes around those at which a length gets wider, be it the length of a field or of the message
  // around it.
  const auto piece = [&](bool mayBeHuge) {
    constexpr size_t Steps[] = {0, 11, 251, 255, MessageRowWriter::LeastUncopied, 65535};
    const size_t step = Steps[random() % (mayBeHuge ? 6 : 5)] + 3;
    // The length is up to 23 below `step`, and min keeps it from dropping under zero: a step of 3
    // gives 0 to 3, one of 258 gives 235 to 258. The farthest end, 99 + 65538, still lies inside
    // the text, so no piece is cut short.
    return std::string_view(text).substr(random() % 100,
                                         step - random() % std::min<size_t>(step + 1, 24));
  };
  for (int round = 0; round < 600; ++round) {
    const uint32_t compression = round % 3 ? CompressionType::OFF : CompressionType::LZ4;
    // Key lengths of 33 to 36 start the document at each of the four places within a checksum
    // word.
    const std::string rowKey(33 + round % 4, 'r'), producer(piece(false));
    MessageRowWriter writer(rowKey, producer, compression);
    std::string expected;
    // Both rows go to the same writer, so the second also shows whether anything is left over from
    // the first. Every twentieth round makes it a row of 64 messages.
    for (const size_t count : {size_t{1}, round % 20 ? 1 + random() % 5 : 64}) {
      std::vector<RowMessage> messages(count);
      for (RowMessage& message : messages) {
        message = {random() % 2 ? piece(false) : "", piece(count == 1)};
      }
      const std::string document = ThroughDocument(messages, producer, compression);
      const MessageRowWriter::Row row = writer.Add(messages);
      ASSERT_EQ(row.documentLength, document.size()) << round;
      ASSERT_EQ(row.crc, Checksum(rowKey + document)) << round;
      expected += rowKey + document;
    }
    // Read only after both calls of Add. The payload may point at large values, so `text`, which
    // holds them, has to outlive the writer's use.
    ASSERT_TRUE(Joined(writer.payload()) == expected) << round;
  }
}

TEST(MessageRow, LeavesLargeValuesWhereTheyLie) {
  const std::string value(10'000, 'v');
  const RowMessage message = {"key", value};
  MessageRowWriter writer("row", "me", CompressionType::OFF);
  writer.Add({&message, 1});
  // The three pieces are the bytes before the value, the value itself and the bytes behind it. As
  // the middle one is the caller's own memory, the value must stay in place until the payload has
  // been used.
  ASSERT_EQ(writer.payload().size(), 3u);
  EXPECT_EQ(writer.payload()[1].iov_base, value.data());
}

}  // namespace
}  // namespace vorl::fs
