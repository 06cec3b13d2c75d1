/*
 * Checks tables, handles and shortened keys against expected bytes. Table builds a table with
 * blocks of 8192 bytes, takes its two regions from an LDBTableWriter and joins their chunks into
 * the strings index and data, which the tests then compare or decode. The last test expects keys
 * out of order to end the process.
 */
#include <gmock/gmock.h>

#include "fs/server/common/coding.h"
#include "fs/server/db/spill_testing.h"

namespace vorl::fs {
namespace {

using Entries = std::vector<std::pair<std::string, std::string>>;

struct Table {
  explicit Table(const Entries& entries) {
    LDBTableBuilder builder(8192);
    for (const auto& [key, value] : entries) builder.Add(StringRef(key), StringRef(value));
    const uint64_t length = builder.Finish();
    EXPECT_EQ(entries.size(), builder.NumEntries());

    LDBTableWriter writer;
    const FidMsg fid;
    BlockHandle place;
    writer.Init(&builder, &fid, 12, &place);
    for (std::string* part : {&index, &data}) {
      SpillWriteRegion r;
      writer.GetNextWriteRegion(&r);
      // In the first round index is still empty, so the region begins at 12; in the second the
      // data must follow right behind the index.
      EXPECT_EQ(12 + index.size(), r.offset);
      EXPECT_EQ(part == &data, r.writeDone);
      for (const iovec& chunk : std::span(r.iovs, r.numIov)) {
        part->append(static_cast<const char*>(chunk.iov_base), chunk.iov_len);
      }
      EXPECT_EQ(part->size(), r.len);
    }
    EXPECT_EQ(length, index.size() + data.size());
    EXPECT_EQ(12, place.offset_);
    EXPECT_EQ(index.size(), place.size_);
  }

  std::string index, data;
};

// Makes entries with long keys. Each key differs from the one before in its
// first byte, by 2.
Entries LongKeys(int count, size_t length) {
  Entries entries;
  for (int i = 0; i < count; ++i) entries.emplace_back(std::string(length, 2 * i), "0123456789");
  return entries;
}

TEST(KeyIndex, AnEmptyOneIsTwoEmptyBlocks) {
  const Table table({});
  // An empty block holds just restart 0 and the number 1. The index has no entry, as
  // MoveToNextBlock skips a block without entries.
  EXPECT_EQ(FromHex("00000000 01000000"), table.index);
  EXPECT_EQ(FromHex("00000000 01000000"), table.data);
}

TEST(KeyIndex, KeysShareTheirStartButForEveryFifth) {
  const Table table({{"", "0"},
                     {"abc", ""},
                     {"abd", "2"},
                     {"abd0123456789", "3"},
                     {"abd0123456789\xff", "4"},
                     {"abe", "5"},
                     {"abf", "6"}});
  // The first five entries take 4 + 6 + 5 + 14 + 5 = 34 = 0x22 bytes, and there the second restart
  // begins. Its key, abe, is written whole although it shares ab.
  EXPECT_EQ(FromHex("000001 30  000300 616263  020101 64 32  030a01 30313233343536373839 33"
                    "0d0101 ff 34  000301 616265 35  020101 66 36  00000000 22000000 02000000"
                    "00000000 01000000"),
            table.data);
  // 46 bytes of entries, two restarts and their number make 58 = 0x3a. The last key, abf, has
  // become b.
  EXPECT_EQ(FromHex("000108 62 00000000 3a000000  00000000 01000000"), table.index);
}

// 414 bytes are 400 of key, 10 of value and 4 of lengths, since 400 takes two bytes as a Varint32.
// With 19 entries the block would have 7886 bytes, with 20 it has 8300 = 0x206c.
TEST(KeyIndex, ABlockEndsAt8KiBAndTenEntries) {
  // The first block has 20 entries of 414 bytes and 4 restarts, the second has
  // 5 and 1.
  EXPECT_EQ(FromHex("000108 27 00000000 6c200000  000108 31 6c200000 1e080000  00000000 01000000"),
            Table(LongKeys(25, 400)).index);
  // The only block has 9 entries of 2014 bytes and 2 restarts.
  EXPECT_EQ(FromHex("000108 11 00000000 da460000  00000000 01000000"),
            Table(LongKeys(9, 2000)).index);
  // The last entry fills its block: no empty one follows but the trailer.
  EXPECT_EQ(8300 + 8, Table(LongKeys(20, 400)).data.size());
}

TEST(KeyIndex, ABlockHasAsManyRestartsAsItNeeds) {
  const std::string data = Table(LongKeys(81, 1)).data;
  // The trailer's 8 bytes follow the number, so it begins 12 before the end.
  const char* const count = &data[data.size() - 12];
  ASSERT_EQ(17, DecodeFixed32(count));
  for (int i = 0; i < 17; ++i) EXPECT_EQ(i * 5 * 14, DecodeFixed32(count - 4 * (17 - i)));
}

TEST(KeyIndex, KeysOfTheIndexAreShort) {
  // The literal with AB is split, as A and B would otherwise count as hex digits of the escape.
  const struct {
    std::string key;
    const char* limit;  // null: there is none
    const char* shortened;
  } kCases[] = {
      {"abcx", "abe", "abd"},
      {"abcx", "abd", "abcx"},
      {"ab", "abc", "ab"},
      {"a\x7fx", "a\x81", "a\x80"},
      {"a\xfex", "a\xff", "a\xfex"},
      {"\xff"
       "AB",
       nullptr,
       "\xff"
       "B"},
      {"\xff\xff", nullptr, "\xff\xff"},
      {"", nullptr, ""},
  };
  for (const auto& c : kCases) {
    std::string key = c.key;
    c.limit ? FindShortestSeparator(&key, StringRef(c.limit)) : FindShortSuccessor(&key);
    EXPECT_EQ(c.shortened, key) << c.key;
  }
}

TEST(KeyIndex, AHandleComesBack) {
  std::string bytes;
  BlockHandle{0x01020304, 5}.EncodeTo(&bytes);
  EXPECT_EQ(FromHex("04030201 05000000"), bytes);
  BlockHandle handle;
  handle.DecodeFrom(StringRef(bytes));
  EXPECT_EQ(0x01020304, handle.offset_);
  EXPECT_EQ(5, handle.size_);
}

TEST(KeyIndex, IsNeverBuiltOfKeysOutOfOrder) {
  EXPECT_DEATH(Table({{"a", ""}, {"a", ""}}), "Follows");
  EXPECT_DEATH(Table({{"\x80", ""}, {"\x7f", ""}}), "Follows");
  // Twenty entries fill the first block, so the repeated key meets the check between blocks, not
  // the one within a block.
  Entries entries = LongKeys(20, 400);
  entries.push_back(entries.back());
  // The braces are needed: Table(entries) as a statement would declare a variable named entries.
  EXPECT_DEATH(Table{entries}, "Compare");
}

}  // namespace
}  // namespace vorl::fs
