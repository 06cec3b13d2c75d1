/*
 * Checks that the rows producers write are read back unchanged, both on the path that builds no
 * document and on the one that goes through a Document. The rows come from MessageRowBytes. Text
 * flattens what was read into one string, producer, time stamp and then each message, so that a
 * whole row is compared at once. Damaged or altered rows go to ReadMessageRow, which has to answer
 * EINVAL or still find the messages.
 */
#include "fs/common/quibra/message_row_reader.h"

#include <gtest/gtest.h>

#include <functional>

#include "fs/common/quibra/message_row_testing.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

template <class Value>
std::string Text(const Value& value) {
  // Takes the length from the value, so zero bytes inside it are kept, and a null value of length
  // 0, such as a missing producer, becomes an empty string.
  return std::string(std::string_view(reinterpret_cast<const char*>(value.data), value.len));
}

std::string Text(const RowMessages& row) {
  std::string text = Text(row.producer) + "@" + std::to_string(row.timestamp);
  for (uint32_t i = 0; i < row.numMsgs; ++i) {
    text += " " + Text(row.keys[i]) + "=" + Text(row.values[i]);
  }
  return text;
}

TEST(MessageRowReader, ReadsWhatProducersWriteWithoutATree) {
  for (const uint32_t compression : {CompressionType::OFF, CompressionType::LZ4}) {
    for (const size_t count : {1, 2, 64}) {
      for (const size_t size : {0, 1, 11, 12, 255, 256, 9000, 65536}) {
        // The key's length is the remainder of 300, so it is 0 for 9000 and 136 for 65536: a large
        // value is met both with and without a key.
        const std::string key(size % 300, 'k'), value(size, 'v');
        const std::vector<RowMessage> messages(count, {key, value});
        std::string bytes = MessageRowBytes(messages, "me", compression);
        // Puts in the time stamp that a server adds.
        bytes[0] |= 1;
        // The stamp goes right behind the first byte, with its low byte first: 01 02 00 00 00 00
        // is 0x0201, the 513 expected below. The length 6 has to be given, as the literal alone
        // would end at its first zero byte.
        bytes.insert(1, std::string("\x01\x02\0\0\0\0", 6));
        std::string expected = "me@513";
        for (size_t i = 0; i < count; ++i) expected += " " + key + "=" + value;

        Arena arena;
        RowMessages row;
        ASSERT_TRUE(ReadPlainMessageRow(StringRef(bytes), &arena, &row)) << count << "x" << size;
        // Compared inside ASSERT_TRUE, so a failure prints the count and size and not the strings,
        // which exceed 4 MiB for 64 values of 65536 bytes.
        ASSERT_TRUE(expected == Text(row)) << count << "x" << size;
      }
    }
  }
}

TEST(MessageRowReader, RefusesEveryBeginningOfARow) {
  const std::string bytes = MessageRowBytes({{"key", "value"}, {"", "another"}}, "me");
  for (size_t size = 0; size < bytes.size(); ++size) {
    // The cut row gets its own allocation of just its size, so reading on into the rest of the row
    // isn't possible unnoticed under a sanitizer. The first round passes an empty row.
    const std::vector<char> cut(bytes.begin(), bytes.begin() + size);
    Arena arena;
    RowMessages row;
    EXPECT_EQ(EINVAL, ReadMessageRow(StringRef(cut.data(), size), &arena, &row)) << size;
  }
}

TEST(MessageRowReader, TakesOtherFormsThroughADocument) {
  // The lambdas in the table hold these by reference, so they have to live as long as `cases`.
  const StringRef k("m[0].k"), v("m[0].v"), p("p"), text("text");
  struct Case {
    const char* what;
    std::function<void(Document*)> change;
    const char* expected;  // null: EINVAL
  };
  // Each change is made to a row with the one message key=value. The count isn't relied on:
  // without it, or with 2 in its place, one message is still read. A producer that is missing or
  // no text reads as empty, whereas a bad list, message, key or value spoils the row.
  const Case cases[] = {
      {"no count", [](Document* row) { row->deleteField(StringRef("c")); }, "me@1 key=value"},
      {"a wrong count", [](Document* row) { row->set(StringRef("c"), int8_t{2}); },
       "me@1 key=value"},
      {"a further field", [](Document* row) { row->set(StringRef("m[0].h"), true); },
       "me@1 key=value"},
      {"no producer", [&](Document* row) { row->deleteField(p); }, "@1 key=value"},
      {"a producer that is no text", [&](Document* row) { row->set(p, true); }, "@1 key=value"},
      {"a value that is text", [&](Document* row) { row->set(v, text); }, "me@1 key=text"},
      {"no list", [](Document* row) { row->deleteField(StringRef("m")); }, nullptr},
      {"a list that is none", [](Document* row) { row->set(StringRef("m"), true); }, nullptr},
      {"a message that is none", [](Document* row) { row->set(StringRef("m[0]"), true); }, nullptr},
      {"no value", [&](Document* row) { row->deleteField(v); }, nullptr},
      {"a value that is a number", [&](Document* row) { row->set(v, int64_t{1}); }, nullptr},
      {"a key that is a number", [&](Document* row) { row->set(k, int64_t{1}); }, nullptr},
  };
  const std::string plain = MessageRowBytes({{"key", "value"}}, "me");
  for (const Case& c : cases) {
    Arena arena;
    Document* const document = Document::Alloc(&arena, true, false);
    ByteReader in(plain.data(), plain.size());
    ASSERT_EQ(0, document->ParseFromRowCol(&in, /*fullDecode=*/true));
    c.change(document);
    char bytes[256];
    BufferSink sink(bytes, sizeof bytes);
    ByteWriter out(AppendBytes, &sink);
    ASSERT_EQ(0, document->RowColSerialize(&out, false));

    RowMessages row;
    const int err = ReadMessageRow(StringRef(bytes, sink.count), &arena, &row);
    // An error is compared as its number, EINVAL being 22. It can't be mistaken for a row, whose
    // text has an "@" in it.
    EXPECT_EQ(c.expected ? c.expected : "22", err ? std::to_string(err) : Text(row)) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
