/*
 * Pins down the bytes that spills are stored with, and what the readers make of good and bad
 * input. Most write tests fill a TestSpill row by row, let it write, and then compare the file,
 * the list of regions and the entry for the server. The reader tests go the other way and feed
 * hand-made hex to the parsers, often one byte below or above a limit. Many tests are tables whose
 * rows carry a name that a failure prints. Since files are adopted as they are, a changed byte in
 * an expectation means a changed format.
 */
#include <gmock/gmock.h>

#include "fs/common/manual_clock.h"
#include "fs/common/rowfmt/documents/document_testing.h"
#include "fs/common/rowfmt/documents/row_index.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/bloom_filter.h"
#include "fs/server/db/spill_readers.h"
#include "fs/server/db/spill_testing.h"

namespace vorl::fs {
namespace {

using std::to_string;
using ::testing::ElementsAre;

std::string Value(size_t length, char c = 'v') {
  return std::string(length, c);
}

// Counting from 1'000'000 gives each key seven digits, even with 600'000 rows, so the order of the
// numbers is also the sorted order of the keys.
void AddRows(TestSpill* s, int rows, size_t length = 1) {
  for (int i = 0; i < rows; ++i) s->Add(to_string(1'000'000 + i), {{1, Value(length)}});
}

// Bits count from the lowest of each byte: bit 4589 is bit 5 of byte 573, as 573 * 8 + 5 = 4589.
bool HasBit(const std::string& bloom, int bit) {
  return bloom[bit / 8] >> bit % 8 & 1;
}

// `more` has to follow `desc`, because the parser gets both as one buffer and puts the sections
// right behind the last value in use. `inlined` has room for the longest inline area that 10 bits
// can tell.
struct ParsedEntry {
  bool Parse(const StringRef& entry, int version = 2, bool sections = true) {
    return Spill::ParseKeyEntry(version, entry, &desc, sizeof desc + sizeof more, inlined,
                                sections);
  }
  // Shows the values as "2:i0+20 1:r0+33": the family, "i" for inlined or "r" for in the region,
  // the offset and the length.
  std::string Text() const {
    std::string text;
    for (const auto& v : std::span(desc.values, desc.nFam)) {
      text += (text.empty() ? "" : " ") + to_string(v.id) + (v.inlined ? ":i" : ":r") +
              to_string(v.offset) + "+" + to_string(v.length) + (v.hasRowIndex ? "x" : "");
    }
    return text;
  }

  SpillKeyEntryDesc desc;
  char more[2000];
  char inlined[1023];
};

TEST(SpillFile, OneRowByteForByte) {
  TestSpill s("c");
  s.Add("k1", {{1, Value(100)}});
  s.times.Widen(1, {5, 6});
  ASSERT_EQ(0, s.Write());
  const std::string index = FromHex(
      "0001086c 00000000 1d000000 00000000 01000000"
      "000210 6b31 01000000 01000000 00000000 64000000 00000000 01000000"
      "00000000 01000000");
  const std::string entry = FromHex(
      "0a06 0807 1021 182c  18c03e  2014  280c  3039"
      "3a0e 0801 18808020 2064 2a04 0805 1006  4802");
  // The header names the two lengths that follow: 0x39 = 57 for the key index and 0x23 = 35 for
  // the entry.
  std::string file = FromHex("5350494c 39000000 00230000") + index + entry;
  file.resize(524288);
  // Compares with EXPECT_TRUE, so that a failure doesn't print half a MiB. The first 120 bytes
  // cover all that lies in front of the family: 12 + 57 + 35 = 104.
  EXPECT_TRUE(file + Value(100) == s.file) << testing::PrintToString(s.file.substr(0, 120));
  EXPECT_EQ(35, s.writer.GetSpillHeaderSmeSize());

  // Only the entry that goes to the server has the usage and the filter, not the one in the file.
  EXPECT_EQ(FromHex("0814 1000 1801 2000 2800 3000 3800"), s.entry().usage().SerializeAsString());
  ASSERT_EQ(1000, s.entry().bloom().size());
  // These are the bits that the filter test below finds for the same key at 7 bits per key.
  for (const int bit : {4589, 1955, 6937, 3919}) EXPECT_TRUE(HasBit(s.entry().bloom(), bit)) << bit;
}

// The header keeps 8 bits of the number, so spill 256 shows 0 and spill 257 shows 1. A uuid that
// is 3 bytes shorter makes the entry 3 bytes shorter: 0x67 = 103 becomes 0x64 = 100.
TEST(SpillFile, AHeaderHasTheLowBitsOfItsIndex) {
  TestSpill s("p");
  s.Add("k1", {{1, Value(100)}});
  const std::string uuid(58, 'u');
  ASSERT_EQ(0, s.Write({.spillId = 256, .uuid = StringRef(uuid)}));
  EXPECT_EQ(FromHex("5350494c 39000000 00670000"), s.file.substr(0, 12));
  ASSERT_EQ(0, s.Write({.spillId = 257, .uuid = StringRef(uuid.data(), 55)}));
  EXPECT_EQ(FromHex("5350494c 39000000 01640000"), s.file.substr(0, 12));
}

// Filters are stored in files, so hash and bit positions must not change: with others, a stored
// filter would deny keys that it holds.
TEST(BloomFilter, SetsTheseBits) {
  const uint64_t hash = BloomFilter::BloomHash("k1", 2);
  EXPECT_EQ(0xfae26e63c254742d, hash);
  EXPECT_EQ(0x488ae7e0889a7776, BloomFilter::BloomHash(&hash, 8));
  const auto bitsOf = [](const char* key, int bitsPerKey) {
    std::string bytes(1000, 0);
    BloomFilter bloom;
    bloom.Init(bytes.data(), bytes.size(), bitsPerKey);
    EXPECT_FALSE(bloom.Query(StringRef(key)));
    bloom.Add(StringRef(key));
    EXPECT_TRUE(bloom.Query(StringRef(key)));
    std::vector<int> bits;
    for (int bit = 0; bit < 8000; ++bit) {
      if (HasBit(bytes, bit)) bits.push_back(bit);
    }
    return bits;
  };
  // The bits are listed in rising order, not in the order in which they were set. The number of
  // bits for a key follows the bits per key: 7 give four, 4 give two, 0 still gives one, and 8000
  // give no more than 30.
  EXPECT_THAT(bitsOf("k1", 7), ElementsAre(1955, 3919, 4589, 6937));
  EXPECT_THAT(bitsOf("row-0001", 7), ElementsAre(1617, 3170, 5107, 7680));
  EXPECT_THAT(bitsOf("k1", 4), ElementsAre(1955, 4589));
  EXPECT_THAT(bitsOf("k1", 0), ElementsAre(4589));
  EXPECT_EQ(30, bitsOf("k1", 8000).size());
}

// Outside a sorted bucket the filter has a fixed 8000 bits, shared by the rows: 2000 rows get 4
// each, 10000 get 0 after rounding down. In a bucket a row gets 7 bits and the length varies: 2000
// * 7 / 8 = 1750 bytes, but at least 1000, and at most 524288 where 600'000 rows would need
// 525000.
TEST(SpillFile, ItsFilterGoesByItsRows) {
  const struct {
    int rows;
    bool bucket;
    uint32_t bitsPerKey, length;
  } kCases[] = {{0, false, 8000, 0}, {2000, false, 4, 0},   {10000, false, 0, 0},
                {10, true, 7, 1000}, {2000, true, 7, 1750}, {600'000, true, 7, 524288}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.rows);
    TestSpill s("p");
    AddRows(&s, c.rows);
    ASSERT_EQ(0, s.Write({.isSortedBucket = c.bucket}));
    EXPECT_EQ(c.bitsPerKey, s.entry().bloombitsperkey());
    EXPECT_EQ(c.length, s.entry().bloomlength());
    if (!c.bucket) continue;
    const uint32_t smeOffset = 12 + s.entry().keyidxlength();
    SpillMapEntry stored;
    ASSERT_TRUE(stored.ParseFromString(s.file.substr(smeOffset, s.writer.GetSpillHeaderSmeSize())));
    EXPECT_EQ(LocalCid, stored.fid().cid());
    EXPECT_EQ(smeOffset + s.writer.GetSpillHeaderSmeSize(), stored.bloomoffset());
    // The entry for the server holds no more than the first 1000 bytes of a bucket's filter, so
    // the query below needs the one in the file.
    EXPECT_EQ(s.entry().bloom(), s.file.substr(stored.bloomoffset(), 1000));
    BloomFilter bloom;
    bloom.Init(&s.file[stored.bloomoffset()], c.length, 7);
    EXPECT_TRUE(bloom.Query(s.spill.LastKey()));
  }
}

// The letters stand for the families from 1 on. The inline area holds 160 bytes: after 100 bytes,
// 70 more don't fit but 60 do. With "pushed out", family 3 comes last yet takes the first 150
// bytes, which leaves room for the 10 of family 2 but not for the 30 of family 1. With "no room to
// wait", five values of 32 bytes fill the area, so the sixth goes to the region at once, although
// its family is the first. A value of length 0 gets no place in the entry.
TEST(Spill, InlinesSmallValues) {
  const struct {
    const char* what;
    std::string families;
    std::vector<std::pair<int, int>> values;  // family and length
    const char* placed;
  } kCases[] = {
      {"up to 32 bytes", "ppg", {{1, 32}, {2, 33}, {3, 20}}, "1:i0+32 2:r0+33 3:i32+20"},
      {"in memory", "mmm", {{1, 100}, {2, 70}, {3, 60}}, "1:i0+100 2:r0+70 3:i100+60"},
      {"those in memory first, then by families",
       "ppm",
       {{2, 20}, {1, 20}, {3, 20}},
       "2:i40+20 1:i20+20 3:i0+20"},
      {"pushed out", "ppm", {{1, 30}, {2, 10}, {3, 150}}, "1:r0+30 2:i150+10 3:i0+150"},
      {"no room to wait",
       "pppppp",
       {{6, 32}, {5, 32}, {4, 32}, {3, 32}, {2, 32}, {1, 1}},
       "6:i128+32 5:i96+32 4:i64+32 3:i32+32 2:i0+32 1:r0+1"},
      {"an empty one", "pp", {{1, 0}, {2, 1}}, "2:i0+1"},
      {"family 40", Value(40, 'p') + "m", {{9, 50}, {41, 50}}, "9:r0+50 41:i0+50"},
      {"family 64", "m" + Value(63, 'p') + "m", {{65, 50}}, "65:r0+50"},
  };
  for (const auto& c : kCases) {
    for (const int version : {0, 1, 2}) {
      SCOPED_TRACE(c.what + (", version " + to_string(version)));
      TestSpill s(c.families, false, version > 0);
      TestSpill::Values values;
      // Fills each value with its family's id, so that bytes taken from another family's value
      // show.
      for (const auto& [id, length] : c.values) values.emplace_back(id, Value(length, id));
      s.Add("k", values);
      ParsedEntry parsed;
      // Fills the buffers with bytes that no case expects, so that a field the parser fails to set
      // can't look right by chance.
      memset(&parsed, 0xff, sizeof parsed);
      ASSERT_TRUE(parsed.Parse(s.spill.GetFirstEntry()->data, version));
      EXPECT_EQ(c.placed, parsed.Text());
      for (const auto& v : std::span(parsed.desc.values, parsed.desc.nFam)) {
        std::string bytes(v.length, 0);
        v.inlined ? void(memcpy(bytes.data(), parsed.inlined + v.offset, v.length))
                  : s.spill.CopyFromRegion(v, bytes.data());
        EXPECT_EQ(Value(v.length, v.id), bytes);
      }
    }
  }
}

// Rows without any value bytes don't count, not even as the first key: "a" and "c" vanish and
// "bb", "d1" and "d3" stay. Their keys have 6 bytes and their values 3 + 1 + 1 = 5. The highest
// sequence number is kept, although the lower one comes last.
TEST(Spill, CountsRowsWithValues) {
  TestSpill s("p");
  s.Add("a", {{1, ""}});
  s.Add("bb", {{1, "123"}});
  s.Add("c", {});
  for (const int seq : {9, 7}) {
    s.spill.StartRow(StringRef("d" + to_string(10 - seq)), seq);
    s.spill.AddData(1, StringRef("4"), nullptr);
    s.spill.FinishRow({.hasDeletes_ = seq == 7});
  }
  EXPECT_EQ("bb", s.spill.FirstKey().view());
  EXPECT_EQ("d3", s.spill.LastKey().view());
  EXPECT_EQ(6 + 5, s.spill.Size());
  s.spill.ccLogicalSizeDelta_ = 3 * 8192 + 1;
  ASSERT_EQ(0, s.Write());
  EXPECT_EQ(3, s.entry().usage().numrows());
  EXPECT_EQ(1, s.entry().usage().numrowswithdelete());
  EXPECT_EQ(23, s.entry().usage().numlogicalblocks());
  EXPECT_EQ(9, s.entry().maxquibraseq());
}

// In the second row, family 1 starts at 40 in its region, behind the 40 bytes of the first row.
// Spills of this version tell no time ranges, so the readers must take their families to hold any
// time.
TEST(Spill, AnEntryOfVersion0IsAMessage) {
  TestSpill s("pp", false, false);
  s.Add("a", {{1, Value(40)}});
  s.Add("b", {{1, Value(40)}, {2, "xy"}});
  EXPECT_EQ(FromHex("0a08 0801 1000 1828 2000"), s.spill.GetFirstEntry()->data.view());
  EXPECT_EQ(FromHex("0a08 0801 1028 1828 2000  0a08 0802 1000 1802 2001  1202 7879"),
            s.spill.GetLastEntry()->data.view());
  ASSERT_EQ(0, s.Write());
  EXPECT_TRUE(s.entry().has_keyidxfmtversion());
  EXPECT_EQ(0, s.entry().keyidxfmtversion());
  EXPECT_FALSE(s.entry().families(0).has_timerange());
}

// Shows each region as "offset+length", with "z" and its padding if it is compressed. The key index
// and the entry follow the header; they are left out if there is no gap between them.
std::string Layout(const TestSpill& s) {
  std::string text;
  uint64_t end = UINT64_MAX;
  bool inFront = false;
  for (const SpillWriteRegion& r : s.regions) {
    EXPECT_NE(r.canCompress, r.markCompressFailed);
    EXPECT_EQ(r.canCompress ? FCT_LZ4 : 0, r.compressorType);
    // The regions of the families come first in the list and are shown even if they touch. Once a
    // region in the first 512 KiB has been seen, one that joins the region before it is skipped.
    if (!inFront || r.offset != end) {
      text += (text.empty() ? "" : " ") + to_string(r.offset) + "+" + to_string(r.len);
      if (r.canCompress) text += "z" + to_string(r.padLen);
    }
    inFront |= r.offset < SpillFamilyDataOffset;
    end = r.offset + r.len;
  }
  return text;
}

TEST(SpillFile, Layouts) {
  const FidMsg segment = TestFid(7, 1, 1), old = TestFid(7, 2, 2), far = TestFid(8);
  // Options for a further spill in the file of an older one, given where the older one's areas
  // end. The header goes to the next multiple of 8 KiB, 102400 to 106496, and the families to the
  // next multiple of 64 KiB, 600000 to 655360. A new file is begun if the data would end behind 4
  // MiB, as 4128768 + 65537 does by one byte, or if the header would land at 512 KiB, as behind
  // 516097.
  const auto after = [&](uint32_t id, const FidMsg* file, uint32_t indexEnd, uint32_t dataEnd) {
    return SpillWriter::Options{.segFid = &segment,
                                .spillId = id,
                                .oldSpillFid = file,
                                .oldKeyIdxEnd = indexEnd,
                                .oldCFEnd = dataEnd};
  };
  // With "padding", 70000 compressed bytes take two clusters, so 131072 - 70000 = 61072 bytes stay
  // unwritten and the next family starts at 655360. With "alignment", a compressed family skips to
  // 589824 after just 40 bytes. A family of exactly 64 KiB needs no padding.
  const struct {
    const char* what;
    const char* families;
    std::vector<size_t> lengths;
    const char* layout;
    SpillWriter::Options options = {};
    // The space in front is reckoned with the largest entry: 12 + 2016 = 2028 bytes besides the
    // key index. A key of 524288 - 2028 - 57 bytes therefore just fits, and one byte more moves
    // the families to 589824. A sorted bucket also needs 1000 bytes for its filter. Without a
    // header, neither it nor the entry takes up room.
    size_t keyLength = 1;  // the key index has 55 bytes more, or 57 from 16 KiB on
    bool clientCompression = false;
  } kCases[] = {
      {"no rows", "p", {}, "0+12"},
      {"one inlined", "ppp", {50, 5, 60}, "524288+50 524338+60 0+12"},
      {"padding", "cop", {70000, 100, 40}, "524288+70000z61072 655360+100 655460+40 0+12"},
      {"alignment", "pcc", {40, 65536, 40}, "524288+40 589824+65536z0 655360+40z65496 0+12"},
      {"a family that is gone", "gg", {40, 40}, "524288+40 524328+40 0+12"},
      {"the client compresses", "cc", {40, 40}, "524288+40 524328+40 0+12", {}, 1, true},
      {"the index just fits", "p", {40}, "524288+40 0+12", {}, 524288 - 2028 - 57},
      {"it just doesn't", "p", {40}, "589824+40 0+12", {}, 524288 - 2028 - 56},
      {"600000 reserved", "p", {40}, "655360+40 0+12", {}, 600000 - 2028 - 57},
      {"room for a filter", "p", {40}, "589824+40 0+12", {.isSortedBucket = true}, 521300},
      {"no header", "p", {40}, "524288+40 0+20", {.addSpillHeader = false}, 524288 - 57},
      {"no header, a filter",
       "p",
       {40},
       "524288+40 0+20",
       {.addSpillHeader = false, .isSortedBucket = true},
       524288 - 1057},
      {"appended", "p", {40}, "655360+40 106496+12", after(2, &old, 102400, 600000)},
      {"behind no values", "p", {40}, "524288+40 8192+12", after(2, &old, 100, 0)},
      {"never spill 1", "p", {40}, "524288+40 0+12", after(1, &old, 102400, 600000)},
      {"another container", "p", {40}, "524288+40 0+12", after(2, &far, 102400, 600000)},
      {"4 MiB", "p", {65536}, "4128768+65536 8192+12", after(2, &old, 1, 4128768)},
      {"more", "p", {65537}, "524288+65537 0+12", after(2, &old, 1, 4128768)},
      {"no room in front", "p", {40}, "524288+40 0+12", after(2, &old, 516097, 600000)},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    TestSpill s(c.families);
    s.schema.clientCompression = c.clientCompression;
    TestSpill::Values values;
    for (const size_t length : c.lengths) values.emplace_back(values.size() + 1, Value(length));
    s.Add(Value(c.keyLength), values);
    ASSERT_EQ(0, s.Write(c.options));
    EXPECT_EQ(c.layout, Layout(s));
    // In a new file the key index starts at 12, or at 0 without a header; in a shared one it can't
    // start before 8192 + 12.
    EXPECT_EQ(s.entry().keyidxoffset() <= 12, s.isNewFile);
    EXPECT_EQ(s.isNewFile ? 33 : 2, s.entry().fid().cinum());
    EXPECT_FALSE(s.entry().has_maxquibraseq() || s.entry().has_uuid() || s.entry().has_basetime());

    ASSERT_EQ(values.size(), s.entry().families_size());
    auto region = s.regions.begin();
    for (const SpillMapEntry::FamilyEntry& family : s.entry().families()) {
      // A family whose values are all inlined has neither an offset nor a region, so `region`
      // moves on only for the others.
      ASSERT_EQ(c.lengths[family.id() - 1] > 32, family.has_offset());
      if (!family.has_offset()) continue;
      EXPECT_EQ(region->offset, family.offset());
      EXPECT_EQ(region++->len, family.length());
    }
  }
}

// Family 1 gets no times and is stored with the widest range from 0 on, so that no read passes
// over it. Widening family 2 by an empty range changes nothing.
TEST(SpillFile, AFamilyWithoutTimesMayHaveAny) {
  TestSpill s("pp");
  s.Add("k", {{1, "a"}, {2, "b"}});
  s.times.Widen(2, {-3, 4});
  s.times.Widen(2, {});
  ASSERT_EQ(0, s.Write());
  EXPECT_EQ(0, s.entry().families(0).timerange().mints());
  EXPECT_EQ(INT64_MAX, s.entry().families(0).timerange().maxts());
  EXPECT_EQ(-3, s.entry().families(1).timerange().mints());
  EXPECT_EQ(4, s.entry().families(1).timerange().maxts());
}

TEST(SpillFile, ValuesMayLieInABackingBucket) {
  const FidMsg segment = TestFid(9), bucket = TestFid(9, 5, 6);
  TestSpill s("c", false, true, &bucket);
  for (const int offset : {1000, 1300}) {
    s.spill.StartRow(StringRef(to_string(offset)));
    s.spill.AddDataPointer(1, offset, 20);
    s.spill.FinishRow({});
  }
  s.spill.bbLogicalSize_ = 5 * 8192;
  s.spill.bbPhysicalSize_ = 2 * 8192;
  ParsedEntry parsed;
  ASSERT_TRUE(parsed.Parse(s.spill.GetLastEntry()->data));
  // Offsets count from the first value of the family: 1300 - 1000 = 300. The family's region thus
  // starts at 1000 and has 320 bytes, including the gap between the two values.
  EXPECT_EQ("1:r300+20", parsed.Text());

  ASSERT_EQ(0, s.Write({.segFid = &segment}));
  // No region is written for the family, because its values are in the bucket already.
  EXPECT_EQ("0+12", Layout(s));
  EXPECT_EQ(1000, s.entry().families(0).offset());
  EXPECT_EQ(320, s.entry().families(0).length());
  EXPECT_EQ(25, s.entry().usage().numlogicalblocks());
  EXPECT_EQ(2, s.entry().usage().numphysicalblocks());

  // Writes the spill once more, to a file in container `cid`, and answers the containers that the
  // entry names for the spill and for its backing bucket. A local entry replaces the number of the
  // segment's container, 9, but keeps a 7. For a sorted bucket the spill's own number is replaced,
  // and the backing bucket's only if both share a container.
  const auto cids = [&](const SpillWriter::Options& options, uint32_t cid) {
    EXPECT_EQ(0, s.Write(options, TestFid(cid)));
    return std::vector{s.entry().fid().cid(), s.entry().backingbucketfid().cid()};
  };
  const SpillWriter::Options local = {.segFid = &segment, .shouldLocalizeSpillMapEntry = true};
  EXPECT_THAT(cids({.segFid = &segment}, 9), ElementsAre(9, 9));
  EXPECT_THAT(cids(local, 9), ElementsAre(LocalCid, LocalCid));
  EXPECT_THAT(cids(local, 7), ElementsAre(7, LocalCid));
  EXPECT_THAT(cids({.isSortedBucket = true}, 7), ElementsAre(LocalCid, 9));
  EXPECT_THAT(cids({.isSortedBucket = true}, 9), ElementsAre(LocalCid, LocalCid));
}

KvMsg Record(uint32_t key, const std::string& value) {
  KvMsg record;
  record.mutable_key()->set_intkey(key);
  record.set_value(value);
  return record;
}

TEST(SpillFile, ALargeEntryIsSplitOrRefused) {
  TestSpill s("p");
  AddRows(&s, 3);
  const std::string text(3000, 'u');
  // `sized` answers a uuid with which the entry in the file has `size` bytes. The entry's usage,
  // which isn't in the file, adds 16 bytes.
  ASSERT_EQ(0, s.Write());
  const size_t bare = s.writer.GetSpillHeaderSmeSize();
  // The 3 bytes are the tag of the uuid and its length, which takes two bytes from 128 on.
  const auto sized = [&](size_t size) { return StringRef(text.data(), size - bare - 3); };

  // At 999 bytes the entry still goes to the server in one piece. One byte more, and the filter
  // moves to the extension, provided that the caller allows a split.
  ASSERT_EQ(0, s.Write({.canSplitSpillMapEntry = true, .uuid = sized(999)}));
  EXPECT_EQ(nullptr, s.writer.GetSpillMapEntryExtn());
  const std::string bloom = s.entry().bloom();
  ASSERT_EQ(0, s.Write({.canSplitSpillMapEntry = true, .uuid = sized(1000)}));
  ASSERT_NE(nullptr, s.writer.GetSpillMapEntryExtn());
  EXPECT_FALSE(s.entry().has_bloom());
  SpillMapEntry whole;
  EXPECT_TRUE(FillSpillMapEntry(Record(3, s.entry().SerializeAsString()), 3, &whole));
  const KvMsg extension = Record(0x80000003, s.writer.GetSpillMapEntryExtn()->SerializeAsString());
  // The refusal leaves `whole` as it was, so the same extension can still be merged under the
  // right index.
  EXPECT_FALSE(FillSpillMapEntry(extension, 4, &whole));
  EXPECT_TRUE(FillSpillMapEntry(extension, 3, &whole));
  EXPECT_EQ(bloom, whole.bloom());

  // Without leave to split, the filter stays in the entry. The limit of 2016 bytes holds for the
  // entry in the file, and nothing is written beyond it.
  ASSERT_EQ(0, s.Write({.uuid = sized(2016)}));
  EXPECT_EQ(2016, s.writer.GetSpillHeaderSmeSize());
  EXPECT_EQ(bloom, s.entry().bloom());
  EXPECT_EQ(E2BIG, s.Write({.uuid = sized(2017)}));
  EXPECT_EQ("", s.file);
}

TEST(SpillFile, IsAtMost4GiB) {
  TestSpill s("p");
  s.spill.StartRow(StringRef("k"));
  // Gives a place and a length but no bytes, so the test needs no buffer of 4 GiB. From 512 KiB
  // on, the family would end at UINT32_MAX.
  s.spill.AddDataPointer(1, 0, UINT32_MAX - 524288);
  s.spill.FinishRow({});
  EXPECT_EQ(E2BIG, s.Write());
}

TEST(Spill, ADocumentHasItsStampsBesideIt) {
  const ManualClock clock(5000);
  Arena arena;
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->SetRowTs({4900, 2});
  doc->SetCreateTime({4890, 2});
  doc->SetUpdateTime({4900, 2});
  doc->SetDeleteTime({4900, 3});
  const std::string small = Serialize(doc, true);
  const std::string text(70000, 'x');
  for (const char* name : {"a", "b"}) Add(doc, name)->SetUtf8(&arena, StringRef(text));
  RowIndexInfo index;
  const std::string large = Serialize(doc, true, &index);
  ASSERT_EQ(1, index.rowIdx_.size());
  // Replaces the header's times by 5001, one later than the base time of 5000, to get a negative
  // difference.
  index.rowIdxHeader.Clear();
  index.rowIdxHeader.mutable_baserowtime()->set_time(5001);
  for (RowTime* time : {index.rowIdxHeader.mutable_rootinfo()->mutable_createtime(),
                        index.rowIdxHeader.mutable_rootinfo()->mutable_updatetime(),
                        index.rowIdxHeader.mutable_rootinfo()->mutable_deletetime()}) {
    time->set_time(5001);
  }

  TestSpill s("pm", true);
  s.spill.StartRow(StringRef("k"));
  s.spill.AddData(1, StringRef(small), nullptr);
  s.spill.AddData(2, StringRef(large.data(), 10), &index);
  s.spill.FinishRow({});
  ASSERT_EQ(0, s.Write());
  EXPECT_TRUE(s.entry().hasrowmetainfo());
  EXPECT_EQ(5000, s.entry().basetime());

  const std::string header = index.rowIdxHeader.SerializeAsString();
  const std::string entry = index.rowIdx_[0].SerializeAsString();
  std::string record, sections;
  PutFixed32(&record, header.size());
  record += header + Bytes({0, 1, int(entry.size()), 'b'}) + entry + FromHex("00000000 01000000");
  PutFixed32(&sections, record.size());
  // The first record holds 5000 - 4900 = 100 and 4900 - 4890 = 10. The update equals the base and
  // is left out. The deletion differs in `uniq` alone, and 2 - 3 wraps to 0xFFFFFFFF. The second
  // record holds just 5000 - 5001 = -1.
  sections += record + FromHex(
                           "16000000 0f000000"
                           "0a14 0a04 0864 1002  120c 0a02 080a 1206 10ffffffff0f"
                           "0a0d 0a0b 08ffffffffffffffffff01");
  const StringRef stored = s.spill.GetFirstEntry()->data;
  // Two values make a descriptor of 4 + 2 * 12 = 28 bytes; the inlined document and the sections
  // follow.
  EXPECT_EQ(small + sections, stored.view().substr(28));

  ParsedEntry parsed;
  ASSERT_TRUE(parsed.Parse(stored));
  EXPECT_EQ("1:i0+" + to_string(small.size()) + " 2:r0+10x", parsed.Text());
  const auto stamps = [&](int value) {
    RowMetaInfo info;
    // The parser has dropped the inline area, so the sections now start at 28. At the end of the
    // test, a size that is one byte smaller cuts off the last record, which must be noticed.
    if (!Spill::RowMetaInfoRead(&parsed.desc, 28 + sections.size(), value, 5000, &info)) {
      return std::string("none");
    }
    const RowIndexNodeInfo& root = info.rih().rootinfo();
    std::string all;
    for (const RowTime& time :
         {info.rih().baserowtime(), root.createtime(), root.updatetime(), root.deletetime()}) {
      all += to_string(time.time()) + "." + to_string(time.uniq()) + " ";
    }
    return all;
  };
  EXPECT_EQ("4900.2 4890.2 4900.2 4900.3 ", stamps(0));
  EXPECT_EQ("5001.0 5001.0 5001.0 5001.0 ", stamps(1));
  EXPECT_EQ("none", stamps(2));
  RowMetaInfo info;
  EXPECT_FALSE(Spill::RowMetaInfoRead(&parsed.desc, 27 + sections.size(), 1, 5000, &info));
}

// `room` is the size of the descriptor's buffer: one value takes 16 bytes, two take 28, and
// sections of 5 and 6 bytes raise 16 to 27. An `inlineRoom` of 0 asks for no inlined values, while
// 3 is too little for 4. With `sections` off, even a length of 0xFFFFFFFF behind the descriptor
// passes, as nobody reads it. Version 0 has the same limits, and it refuses 1024 inlined bytes,
// one more than 10 bits can tell.
TEST(SpillReaders, RefuseWhatDoesNotFit) {
  const std::string value = "01000000 00000000 05000000";
  const std::string indexed = "01000000 01000040 00000000 05000000";
  std::string many, manyV0;
  for (int i = 0; i < 64; ++i) many += value, manyV0 += "0a00";
  const struct {
    const char* what;
    std::string hex;
    bool good;
    int version = 2;
    size_t room = 772;
    size_t inlineRoom = 4;
    bool sections = true;
  } kCases[] = {
      {"the least", "01000000" + value, true, 2, 16},
      {"15 bytes", "01000000 01000000 00000000 050000", false},
      {"version 3", "01000000" + value, false, 3},
      {"unused bits", "0100f0ff" + value, true},
      {"no values", "00000000" + value, false},
      {"64 values", "40000000" + many, true},
      {"65 values", "41000000" + many + value, false, 2, 2000},
      {"a value is missing", "02000000" + value, false},
      {"no room for values", "02000000" + value + value, false, 2, 27},
      {"inlined", "01100000 01000080 01000000 03000000 61626364", true},
      {"nobody wants it", "01100000 01000080 01000000 03000000 61626364", true, 2, 16, 0},
      {"no room for it", "01100000 01000080 01000000 03000000 61626364", false, 2, 16, 3},
      {"it is cut short", "01100000 01000080 01000000 02000000 616263", false},
      {"a value beyond it", "01100000 01000080 02000000 03000000 61626364", false},
      {"a length that wraps", "01100000 01000080 02000000 ffffffff 61626364", false},
      {"both sections", indexed + "01000000 aa 02000000 bbcc", true, 2, 27},
      {"no room for them", indexed + "01000000 aa 02000000 bbcc", false, 2, 26},
      {"nobody wants them", indexed + "ffffffff aa", true, 2, 16, 4, false},
      {"no row index", indexed, false},
      {"a short row index", indexed + "02000000 aa", false},
      {"a huge row index", indexed + "fcffffff aa", false},
      {"short meta lengths", indexed + "01000000 aa 0000", false},
      {"a short meta record", indexed + "01000000 aa 02000000 bb", false},
      {"0: no message", "0a", false, 0},
      {"0: no values", "", false, 0},
      {"0: 64 values", manyV0, true, 0},
      {"0: 65 values", manyV0 + "0a00", false, 0, 2000},
      {"0: no room", "0a00 0a00", false, 0, 27},
      {"0: inlined", "0a04 1802 2001 1202 6162", true, 0},
      {"0: a value beyond it", "0a04 1803 2001 1202 6162", false, 0},
      {"0: 1024 inlined", "0a00 128008" + Value(2048, '0'), false, 0, 772, 2000},
  };
  for (const auto& c : kCases) {
    // All buffers have exactly the right size, so that the sanitizer sees every access behind their
    // ends.
    const std::string bytes = FromHex(c.hex);
    const std::vector<char> entry(bytes.begin(), bytes.end());
    std::vector<char> room(c.room), inlined(c.inlineRoom);
    EXPECT_EQ(c.good, Spill::ParseKeyEntry(c.version, {entry.data(), entry.size()},
                                           reinterpret_cast<SpillKeyEntryDesc*>(room.data()),
                                           room.size(), inlined, c.sections))
        << c.what;
  }
}

// Family 1 has the times 10 to 20, family 2 has no time range, and family 3 has 30 to 40.
SpillMapEntry ThreeFamilies() {
  SpillMapEntry sme;
  *sme.mutable_fid() = TestFid(7);
  for (const int id : {1, 2, 3}) {
    SpillMapEntry::FamilyEntry* const family = sme.add_families();
    family->set_id(id);
    if (id == 2) continue;
    family->mutable_timerange()->set_mints(10 * id);
    family->mutable_timerange()->set_maxts(10 * id + 10);
  }
  return sme;
}

// Families 0 and 2 of the list have the same id, so the result shows where the search began. A
// hint of 5 counts as 5 - 3 = 2. After a hit the hint is one behind it, and 3 wraps to 0. A search
// without a hit leaves the hint alone, and an empty list is allowed.
TEST(SpillReaders, FindAFamilyFromTheHintOn) {
  SpillMapEntry sme = ThreeFamilies();
  sme.mutable_families(2)->set_id(1);
  int hint = 5;
  EXPECT_EQ(&sme.families(2), Spill::FindFamilyEntry(sme, 1, &hint));
  EXPECT_EQ(3, hint);
  EXPECT_EQ(&sme.families(0), Spill::FindFamilyEntry(sme, 1, &hint));
  EXPECT_EQ(nullptr, Spill::FindFamilyEntry(sme, 9, &hint));
  EXPECT_EQ(nullptr, Spill::FindFamilyEntry({}, 1, &hint));
  EXPECT_EQ(1, hint);
}

// A spill can be neither overlapping nor expired: family 1 ends at 20, so a read of 0 to 9 misses
// it, but it isn't too old. Family 3 isn't in `read` and family 4 isn't in the spill, so neither
// can overlap or keep the spill from being expired.
TEST(SpillReaders, HoldASpillAgainstTheTimesOfARead) {
  const struct {
    const char* what;
    TimeConstraint::Info wanted;
    bool overlaps, expired;
  } kCases[] = {
      {"before it", {1, {0, 9}}, false, false},        {"its start", {1, {0, 10}}, true, false},
      {"its end", {1, {20, 25}}, true, false},         {"after it", {1, {21, 25}}, false, true},
      {"it doesn't tell", {2, {21, 25}}, true, false}, {"not read", {3, {30, 40}}, false, true},
      {"not in the spill", {4, {0, 99}}, false, true},
  };
  const FamilyConstraint read[] = {{4, {}}, {2, {}}, {1, {}}};
  const SpillMapEntry sme = ThreeFamilies();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // The first wish, 50 to 60, lies behind all times of family 1. It must stay unmarked even when
    // the second one overlaps, since each family is judged for itself.
    TimeConstraint times = {{{1, {50, 60}}, c.wanted}};
    EXPECT_EQ(c.expired, Spill::CheckExpired({read}, sme, times));
    EXPECT_EQ(c.overlaps, Spill::CheckOverlapAndUpdateTimeConstraint({read}, sme, &times));
    EXPECT_FALSE(times.families_[0].overlaps);
    EXPECT_EQ(c.overlaps, times.families_[1].overlaps);
    EXPECT_EQ(c.overlaps, times.families_[1].timeRange.maxts_ == INT64_MAX);
  }

  SpillMapEntry spills[] = {sme, sme};
  // An empty spill must not count: its lowered start of 1 would show in the range. Asked for this
  // spill alone, the function also has to reset the range from the call before.
  spills[0].set_isspillempty(true);
  spills[0].mutable_families(0)->mutable_timerange()->set_mints(1);
  DBTimeRange range;
  Spill::ComputeTimeRangeForSpillEntries(spills, 2, &range);
  EXPECT_EQ(std::pair(10L, 40L), std::pair(range.mints_, range.maxts_));
  Spill::ComputeTimeRangeForSpillEntries(spills, 1, &range);
  EXPECT_EQ(std::pair(INT64_MAX, INT64_MIN), std::pair(range.mints_, range.maxts_));
}

// `before` is what the entry holds when the record arrives, and the index is 3 throughout. A
// filter of no bytes is enough for an extension, because its presence counts, not its length. The
// fid of another file differs in its last part alone, so all parts have to be compared.
TEST(SpillReaders, RefuseBadRecordsOfASpillMap) {
  const std::string fid = "0a06 0807 1021 182c";
  const struct {
    const char* what;
    std::string before;  // the entry so far
    uint32_t key;
    std::string record;
    bool good = false;
  } kCases[] = {
      {"an entry", "", 3, fid + "980101", true},
      {"another spill's", "", 4, fid},
      {"no message", "", 3, fid + "0a"},
      {"no fid", "", 3, "1801"},
      {"a family without id", "", 3, fid + "3a00"},
      {"an extension", fid, 0x80000003, fid + "1200", true},
      {"of an empty spill", fid + "980101", 0x80000003, fid + "1200"},
      {"before its entry", "", 0x80000003, "0a00 1200"},
      {"that is no message", fid, 0x80000003, fid + "1200 0a"},
      {"without a fid", "0a00", 0x80000003, "1200"},
      {"of another file", fid, 0x80000003, "0a06 0807 1021 182d 1200"},
      {"without a filter", fid, 0x80000003, fid},
  };
  for (const auto& c : kCases) {
    SpillMapEntry entry;
    entry.ParseFromString(FromHex(c.before));
    EXPECT_EQ(c.good, FillSpillMapEntry(Record(c.key, FromHex(c.record)), 3, &entry)) << c.what;
    // The record of the first case says that the spill is empty, and reading it must clear that.
    EXPECT_FALSE(c.good && entry.isspillempty()) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
