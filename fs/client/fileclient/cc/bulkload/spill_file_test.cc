// Gives the library's spill files to the stand-in's reader. The two share no code.

#include <gmock/gmock.h>

#include <random>
#include <set>

#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/rowfmt/documents/row_index.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/spill_testing.h"
#include "testing/cluster/tables/spill_reader.h"

namespace vorl::fs {
namespace {

standin::Schema SchemaOf(const TestSpill& s, bool json) {
  standin::Schema schema;
  schema.attr.set_json(json);
  for (const uint32_t id : s.schema.ids) {
    SchemaFamily* const family = schema.families.emplace_back().mutable_schfamily();
    *family = *s.schema.FindFamily(id);
    family->set_id(id);
  }
  return schema;
}

SpillMapEntry AsSent(const TestSpill& s) {
  SpillMapEntry sent = s.entry();
  sent.set_smesize(s.writer.GetSpillHeaderSmeSize());
  return sent;
}

std::string CellOf(size_t length, char c) {
  std::string stream;
  RowColEncoder encoder;
  encoder.Init(AppendToString, &stream);
  encoder.PutColumn("q", 1);
  encoder.PutValue(5, true);
  encoder.PutBinary(std::string(length, c).data(), length);
  return stream;
}

TEST(SpillFiles, RandomOnesAreReadBack) {
  std::mt19937 random(1);
  for (int round = 0; round < 40; ++round) {
    SCOPED_TRACE(round);
    const bool json = round % 4 == 3, bucket = round % 5 == 4;
    std::string kinds(round % 8 == 1 ? 64 : 1 + random() % 6, ' ');
    for (char& kind : kinds) kind = "pmco"[random() % 4];
    std::set<std::string> keys;
    for (int left = 1 + random() % (json || kinds.size() > 6 ? 40 : 1000); left > 0; --left) {
      std::string key(random() % (round % 3 ? 8 : 900), 0);
      for (char& c : key) c = "\x00\x01\x7f\xfe\xff"[random() % 5];
      keys.insert(key);
    }

    TestSpill s(kinds, json);
    Arena arena;
    RandomDocuments documents(&arena, round);
    std::vector<TestSpill::Values> rows;
    for (const std::string& key : keys) {
      std::vector<uint32_t> ids = s.schema.ids;
      std::shuffle(ids.begin(), ids.end(), random);
      if (random() % 2) ids.resize(1 + random() % ids.size());
      s.spill.StartRow(StringRef(key));
      rows.emplace_back();
      for (const int id : ids) {
        RowIndexInfo index;
        const size_t length = random() % 300 ? random() % 60 : random() % 200'000;
        const std::string value =
            json ? Serialize(documents.Make(), true, &index) : CellOf(length, random());
        s.spill.AddData(id, StringRef(value), json && random() % 2 ? &index : nullptr);
        rows.back().emplace_back(id, value);
      }
      s.spill.FinishRow({});
    }
    ASSERT_EQ(0, s.Write({.isSortedBucket = bucket}));

    const standin::Schema schema = SchemaOf(s, json);
    const standin::SpillReader reader(s.file, schema);
    if (!bucket) reader.CheckEntry(AsSent(s));
    ASSERT_EQ(keys.size(), reader.rows().size());
    auto key = keys.begin();
    auto values = rows.begin();
    for (const standin::RowWrite& row : reader.rows()) {
      ASSERT_EQ(*key++, row.key);
      TestSpill::Values read;
      for (const standin::FamilyBytes& value : row.families)
        read.emplace_back(value.id, value.bytes);
      ASSERT_TRUE(*values++ == read);
    }
  }
}

std::string Fixed(uint32_t number) {
  std::string bytes;
  PutFixed32(&bytes, number);
  return bytes;
}
std::string Sized(const std::string& bytes) {
  return Fixed(bytes.size()) + bytes;
}

// Builds a block by hand. It has a key for each letter, all with this short value, and restarts at
// 0 only.
std::string Block(std::string_view keys, const std::string& value, int restarts = 1) {
  std::string block;
  for (const char key : keys) block += Bytes({0, 1, static_cast<int>(value.size()), key}) + value;
  return block + std::string(4 * restarts, 0) + Fixed(restarts);
}

// The parts of a valid file, and the import request for it. It has two data blocks, with ten rows
// and with two. In the first row, the value of family 1 lies in its region, and those of 2 and 3
// are inlined.
struct Offer {
  static constexpr size_t KeyLength = 900;
  static constexpr size_t Desc = 4 + KeyLength;  // where the first row's descriptor lies in `data`

  explicit Offer(bool json = false, bool bucket = false) {
    TestSpill s("pcp", json);
    small = json ? std::string("\x00\x14\x00", 3) : CellOf(1, 'x');
    const std::string large = json ? small + std::string(40, 0) : CellOf(40, 'y');
    s.Add(start, {{1, large}, {2, small}, {3, small}});
    for (char c = 'd'; c <= 'x'; c += 2) s.Add(std::string(KeyLength, c), {{1, large}, {2, large}});
    for (const int id : s.schema.ids) s.times.Widen(id, {5, 5});
    EXPECT_EQ(0, s.Write({.isSortedBucket = bucket}));

    schema = SchemaOf(s, json);
    sent = AsSent(s);
    const size_t indexEnd = 12 + sent.keyidxlength();
    index = s.file.substr(12, sent.ldbidxlength());
    data = s.file.substr(12 + index.size(), sent.keyidxlength() - index.size());
    entry.ParseFromString(s.file.substr(indexEnd, sent.smesize()));
    filter = s.file.substr(indexEnd + sent.smesize(), sent.bloomlength());
    regions = s.file.substr(SpillFamilyDataOffset);
  }

  void SetKeyIndex(const std::string& indexBlock, const std::string& dataBlock) {
    index = indexBlock;
    data = dataBlock + Block("", "");
    entry.set_ldbidxlength(index.size());
    entry.set_keyidxlength(index.size() + data.size());
  }

  // Replaces the rows by one whose only value is inlined, with `sections` behind it.
  void OneRow(const std::string& sections, bool hasRowIndex = false, int spareInline = 0) {
    const std::string block = Block("k", Fixed(1 | (small.size() + spareInline) << 10) +
                                             Fixed(0x80000003 | hasRowIndex << 30) + Fixed(0) +
                                             Sized(small) + std::string(spareInline, 0) + sections);
    SetKeyIndex(Block("l", Fixed(0) + Fixed(block.size())), block);
    entry.mutable_families()->DeleteSubrange(0, 2);
    regions.clear();
    start = end = "k";
    sent.Clear();
  }

  // Why the reader refuses the file; empty if it accepts it.
  std::string Verdict() const {
    const std::string stored = entry.SerializeAsString();
    const SpillHeader header = {.keyIndexLength = static_cast<uint32_t>(index.size() + data.size()),
                                .smeSize = static_cast<uint16_t>(stored.size())};
    std::string file(reinterpret_cast<const char*>(&header), sizeof header);
    file += index + data + stored + filter;
    file.resize(SpillFamilyDataOffset);
    file += regions;
    if (patch) patch(file);
    try {
      const standin::SpillReader reader(file, schema);
      reader.CheckKeys(start, end);
      if (filter.empty() && sent.has_fid()) reader.CheckEntry(sent);
    } catch (const standin::SpillBreach& breach) {
      return breach.what();
    }
    return "";
  }

  char& Value(int number, int byte) { return data[Desc + 4 + 12 * number + byte]; }
  // The byte that lies `back` bytes before the end of the first data block.
  char& BlockEnd(int back) { return data[DecodeFixed32(&index[8]) - back]; }
  char& SecondRow(int byte) { return data[Desc + data[3] + byte]; }
  SpillMapEntry::FamilyEntry& Family(int number) { return *entry.mutable_families(number); }

  std::string small, index, data, filter, regions;
  SpillMapEntry entry, sent;
  std::string start = std::string(KeyLength, 'b'), end = std::string(KeyLength, 'x');
  standin::Schema schema;
  void (*patch)(std::string& file) = nullptr;
};

TEST(SpillFiles, TheReaderRefusesOneWithAFieldChanged) {
#define CHANGE(statement) [](Offer& o) { statement; }
#define PATCH(statement) CHANGE(o.patch = [](std::string& file) { statement; })
  enum Kind { Cells, Documents, Bucket };
  const struct {
    const char* breach;
    void (*change)(Offer&);
    Kind kind = Cells;
  } kCases[] = {
      {"magic", PATCH(file[3] = 'l')},
      {"unused byte", PATCH(file[11] = 1)},
      {"longer than its place", PATCH(file[10] = 8)},
      {"ends within its header", PATCH(file[7] = 1)},
      {"entry doesn't parse", PATCH(--file[9])},
      {"between the file's areas", PATCH(file[400'000] = 1)},
      {"between the file's areas", CHANGE(o.regions[60'000] = 1)},
      {"between the file's areas", CHANGE(o.regions += 'x')},
      {"ends within a region", CHANGE(o.regions.pop_back())},

      {"where the key index is", CHANGE(o.entry.set_keyidxoffset(0))},
      {"where the key index is", CHANGE(o.entry.set_keyidxlength(o.data.size()))},
      {"another version", CHANGE(o.entry.set_keyidxfmtversion(0))},
      {"only a request brings", CHANGE(o.entry.mutable_usage())},
      {"another file", CHANGE(o.entry.mutable_backingbucketfid())},
      {"need row meta info", CHANGE(o.entry.set_hasrowmetainfo(true))},
      {"need row meta info", CHANGE(o.entry.clear_basetime()), Documents},
      {"isn't the table's", CHANGE(o.Family(2).set_id(4))},
      {"a family twice", CHANGE(o.Family(2).set_id(1))},
      {"isn't in the entry", CHANGE(o.entry.mutable_families()->RemoveLast())},
      {"no time range", CHANGE(o.Family(0).mutable_timerange()->set_mints(6))},
      {"outside its family's time", CHANGE(o.regions[5] = 6)},
      {"outside its family's time", CHANGE(o.regions.replace(5, 8, FromHex("ffffffffffffff7f")))},
      {"lacks its place", CHANGE(o.Family(2).set_offset(0))},
      {"where it belongs", CHANGE(o.Family(0).set_offset(524289))},
      {"where it belongs", CHANGE(o.schema.families[1].mutable_schfamily()->clear_compression())},
      {"longer than its values", CHANGE(o.Family(0).set_length(o.Family(0).length() + 1))},

      {"shorter than an empty one", CHANGE(o.entry.set_ldbidxlength(7))},
      {"runs past the key index", CHANGE(o.index[22] = 1)},
      {"don't follow each other", CHANGE(++o.index[16])},
      {"reaches into the next", CHANGE(o.index[3] = 'w')},
      {"below a key of its block", CHANGE(o.index[3] = 't')},
      {"end with an empty block", CHANGE(o.data.back() = 1)},
      {"count of restarts", CHANGE(o.BlockEnd(4) = 0)},
      {"every fifth entry", CHANGE(++o.BlockEnd(8))},
      {"shares more than it can", CHANGE(o.data[0] = 1)},
      {"don't rise", CHANGE(o.SecondRow(4) = 'a')},
      {"runs past its block", CHANGE(o.data[2] = 0x7f)},
      {"more than five bytes", CHANGE(o.data.replace(0, 5, 5, '\x80'))},
      {"too few restarts", CHANGE(o.SetKeyIndex(Block("abcdef", ""), ""))},
      {"too many restarts", CHANGE(o.SetKeyIndex(Block("a", "", 2), ""))},
      {"behind its start", CHANGE(o.SetKeyIndex(Fixed(1) + Fixed(1), ""))},
      {"hasn't eight bytes", CHANGE(o.SetKeyIndex(Block("a", Fixed(0)), ""))},
      {"data block is empty",
       CHANGE(o.SetKeyIndex(Block("a", Fixed(0) + Fixed(8)), Block("", "")))},
      {"of the entry has no value", CHANGE(o.SetKeyIndex(Block("", ""), ""))},
      {"has no rows",
       CHANGE(o.OneRow(""); o.SetKeyIndex(Block("", ""), ""); o.entry.clear_families())},

      {"no value, or too many", CHANGE(o.data[Offer::Desc] = 0)},
      {"no value, or too many", CHANGE(o.data[Offer::Desc] = 65)},
      {"inline area is too long", CHANGE(o.data[Offer::Desc + 2] = 4)},
      {"unused bits", CHANGE(o.data[Offer::Desc + 3] = 1)},
      {"cut short", CHANGE(o.Value(0, 3) = 0x40)},
      {"row has a family twice", CHANGE(o.Value(2, 0) = 2)},
      {"a value is empty", CHANGE(o.Value(0, 8) = 0)},
      {"outside its region", CHANGE(o.Value(0, 10) = 1)},
      {"region don't follow", CHANGE(o.Value(0, 4) = 1)},
      {"outside the inline area", CHANGE(++o.Value(2, 4))},
      {"overlap", CHANGE(--o.Value(2, 4))},
      {"inline area is longer", CHANGE(o.OneRow("", false, 1))},
      {"longer than its sections", CHANGE(o.OneRow("x"))},
      {"row index is cut short", CHANGE(o.OneRow(Sized(Fixed(1)), true))},
      {"index's header doesn't", CHANGE(o.OneRow(Sized(Sized("\xff") + Block("a", "")), true))},
      {"of a row index doesn't", CHANGE(o.OneRow(Sized(Sized("") + Block("a", "\xff")), true))},
      {"don't rise", CHANGE(o.OneRow(Sized(Sized("") + Block("ba", "")), true))},
      {"meta info doesn't parse", CHANGE(o.OneRow(Sized("\xff"))), Documents},
      {"no cell stream", CHANGE(o.regions[0] = 0)},
      {"no document", CHANGE(o.regions.replace(0, 43, 43, '\xff')), Documents},
      {"another base time", CHANGE(o.entry.set_basetime(o.entry.basetime() + 1)), Documents},
      {"other stamps", CHANGE(o.regions[1] ^= 0x04), Documents},

      {"doesn't follow the entry", CHANGE(o.entry.set_bloomoffset(12)), Bucket},
      {"file's bloom filter", CHANGE(o.filter.assign(1000, 0)), Bucket},
      {"StartKey", CHANGE(o.start.pop_back())},
      {"EndKey", CHANGE(o.end += '\0')},
      {"SmeSize", CHANGE(o.sent.clear_smesize())},
      {"NumRows", CHANGE(o.sent.mutable_usage()->set_numrows(11))},
      {"another length", CHANGE(o.sent.mutable_bloom()->pop_back())},
      {"BloomBitsPerKey", CHANGE(o.sent.set_bloombitsperkey(7))},
      {"in the bloom filter",
       CHANGE(auto& bits = *o.sent.mutable_bloom(); bits[bits.find_first_not_of('\0')] = 0)},
      {"isn't the file's", CHANGE(o.sent.set_uuid("u"))},
  };
  const Offer good[] = {Offer(), Offer(true), Offer(false, true)};
  for (const Offer& offer : good) ASSERT_EQ("", offer.Verdict());
  Offer indexed = good[Cells];
  indexed.OneRow(Sized(Sized("") + Block("ab", "")), true);
  ASSERT_EQ("", indexed.Verdict());
  for (const auto& c : kCases) {
    Offer offer = good[c.kind];
    c.change(offer);
    EXPECT_THAT(offer.Verdict(), testing::HasSubstr(c.breach)) << "row " << &c - kCases;
  }
}

}  // namespace
}  // namespace vorl::fs
