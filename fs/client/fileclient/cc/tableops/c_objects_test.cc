#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/bulkload/bulk_load_row.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tables/page_sink.h"
#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"

namespace vorl::fs {
namespace {

using namespace std::string_literals;

std::string Token(uint8_t type, bool isLast, uint8_t ts) {
  return std::string{static_cast<char>(type | isLast << 7), static_cast<char>(ts)} +
         std::string(7, '\0');
}
std::string Value(bool isLast, uint8_t ts, const std::string& bytes) {
  return Token(kRowColBinary8, isLast, ts) + static_cast<char>(bytes.size()) + bytes;
}
std::string Column(const std::string& name) {
  return std::string{static_cast<char>(name.size()), '\0'} + name;
}
const std::string Map = "\x84";

struct Encoded {
  explicit Encoded(VorlCPut* put, BulkLoadRow* bulk = nullptr) {
    PageSink sink;
    sink.AddBytes("key", 3);
    RowColEncoder encoder;
    encoder.Init(PageSink::Print, &sink);
    err = put->encodeRow(bulk ? nullptr : &row, bulk, &encoder, 3, sink.count(), false);
    bytes = sink.Copy(3, sink.size());
  }
  int err;
  CompressedRow row;
  std::string bytes;
};

std::string CellsOf(const VorlCResult& result) {
  std::string text;
  VorlCCell cell;
  for (uint32_t i = 0; result.getCellAt(i, &cell) == 0; ++i) {
    text += std::to_string(cell.familyId) + ":" + std::string(cell.qualifier) + "=" +
            std::string(cell.value) + "@" + std::to_string(cell.ts) + " ";
  }
  return text;
}

TEST(CPut, WritesEachColumnOnceAndInOrder) {
  struct Cell {
    const char* qualifier;
    int64_t ts;
    const char* value = "";
    bool deleteColumn = true;
  };
  constexpr uint8_t All = kRowColDeleteAll, Exact = kRowColDeleteExact;
  const struct {
    const char* what;
    char type;
    std::vector<Cell> cells;
    std::string bytes;
  } cases[] = {
      {"one cell", 1, {{"q", 5, "v"}}, "\x84\x01\x00q\x90\x05\0\0\0\0\0\0\0\x01v"s},
      {"names as unsigned bytes",
       0,
       {{"\xff", 1}, {"b", 1}, {"ab", 1}, {"a", 1}, {"", 1}},
       Map + Column("") + Value(true, 1, "") + Column("a") + Value(true, 1, "") + Column("ab") +
           Value(true, 1, "") + Column("b") + Value(true, 1, "") + Column("\xff") +
           Value(true, 1, "")},
      {"the newest first",
       2,
       {{"q", 5, "x"}, {"q", 9, "y"}, {"q", 5, "z"}},
       Map + Column("q") + Value(false, 9, "y") + Value(false, 5, "x") + Value(true, 5, "z")},
      {"two deletes of a column",
       24,
       {{"q", 5}, {"r", 1}, {"q", 9}},
       Map + Column("q") + Token(All, false, 9) + Token(All, true, 5) + Column("r") +
           Token(All, true, 1)},
      {"exact deletes last",
       28,
       {{"q", 9}, {"q", 2, "", false}, {"q", 5}},
       Map + Column("q") + Token(All, false, 2) + Token(Exact, false, 9) + Token(Exact, true, 5)},
      {"a buffered exact delete", 29, {{"q", 9}}, Map + Column("q") + Token(Exact, true, 9)},
      {"the family", 24, {{"", 7}}, Token(All, true, 7)},
      {"the family twice", 24, {{"", 3}, {"", 7}}, Token(All, false, 7) + Token(All, true, 3)},
      {"the family and a column",
       24,
       {{"q", 9}, {"", 7}},
       Token(All, false, 7) + Map + Column("q") + Token(All, true, 9)},
  };
  for (const auto& c : cases) {
    VorlCPut put;
    put.type = c.type;
    put.rc.addFamily("f").id = 4;
    for (const Cell& cell : c.cells) {
      put.rc.addCell("f", cell.qualifier, cell.value, cell.ts, cell.deleteColumn);
    }
    put.rc.Sort();
    const Encoded encoded(&put);
    EXPECT_EQ(0, encoded.err) << c.what;
    EXPECT_EQ(c.bytes, encoded.bytes) << c.what;
    EXPECT_EQ(c.bytes.size(), encoded.row.families(0).length()) << c.what;
  }
}

TEST(CPut, KeepsTheOrderOfManyEqualCells) {
  VorlCColumnFamily family;
  family.copyValues = true;
  for (int i = 0; i < 100; ++i) family.addColVal(i % 2 ? "a" : "b", std::to_string(i), 1);
  family.SortCells();
  for (int i = 0; i < 50; ++i) EXPECT_EQ(std::to_string(2 * i + 1), family.kvs[i].value());
}

TEST(CPut, RefusesANameThatIsTooLong) {
  const std::string name(65536, 'q');
  for (const char type : {1, 24, 28}) {
    VorlCPut put;
    put.type = type;
    put.rc.addFamilyById(1).addColVal(name);
    EXPECT_EQ(-1, Encoded(&put).err) << int{type};
  }
}

TEST(CPut, DescribesItsFamiliesInTheOrderOfTheirIds) {
  VorlCPut put;
  put.setRow("k", 1);
  put.rc.addCell("g", "q", "vv", 3);
  put.rc.addCell("g", "r", "", kRowColDefaultVersion);
  put.rc.addCell("g", "s", "", 8);
  VorlCKeyValue& counter = put.rc.addFamily("f").addColVal("n");
  counter.longValue = 0x0102;
  counter.longValueSet = true;
  put.rc.addFamily("g").id = 7;
  put.rc.addFamily("f").id = 2;
  put.rc.Sort();
  EXPECT_EQ(1 + (2 + 1 + 8) + 2 * (1 + 8) + (8 + 1 + 8), put.getRowSize());
  EXPECT_EQ(4, put.getNumCells());
  EXPECT_EQ(&put.rc.addFamily("g").kvs[0], put.getKeyValue(1));
  EXPECT_EQ(nullptr, put.getKeyValue(4));

  BulkLoadRow bulk;
  const Encoded plain(&put), loaded(&put, &bulk);
  EXPECT_EQ(plain.bytes, loaded.bytes);
  EXPECT_EQ("\x08\x02\x01\0\0\0\0\0\0"s, plain.bytes.substr(13, 9));
  ASSERT_EQ(2, bulk.nFam);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(i ? 7 : 2, plain.row.families(i).id());
    EXPECT_EQ(i ? 7 : 2, bulk.famInfos[i].id);
    EXPECT_EQ(i ? 42u : 22u, plain.row.families(i).length());
    EXPECT_EQ(i ? 42 : 22, bulk.famInfos[i].len);
  }
  EXPECT_EQ(INT64_MIN, bulk.famInfos[0].timeRange.maxts_);
  EXPECT_EQ(3, bulk.famInfos[1].timeRange.mints_);
  EXPECT_EQ(8, bulk.famInfos[1].timeRange.maxts_);

  bulk.nFam = 63;
  EXPECT_EQ(EINVAL, Encoded(&put, &bulk).err);
}

TEST(CPut, HasASizeBeyond32Bits) {
  VorlCPut put;
  VorlCColumnFamily& family = put.rc.addFamilyById(1);
  for (int i = 0; i < 2; ++i) family.addColVal("", {"never read", size_t{1} << 31});
  EXPECT_EQ((int64_t{1} << 32) + 16, put.getRowSize());
}

TEST(CPut, CallsBackALongChainWhosePutsAreDeletedOnTheWay) {
  static int called;
  VorlCPut* first = nullptr;
  for (int i = 200'000; i-- > 0;) {
    auto* const put = new VorlCPut;
    put->timestamp = i;
    put->setCallBackParam(put);
    put->setCallBackMethod([](int status, void* arg) {
      const std::unique_ptr<VorlCPut> done(static_cast<VorlCPut*>(arg));
      if (status == EIO && done->timestamp == called) ++called;
    });
    put->setNext(std::exchange(first, put));
  }
  first->callBack(EIO);
  EXPECT_EQ(200'000, called);
}

TEST(CRowConstraint, TellsOnlyWhatWasAskedFor) {
  VorlCRowConstraint rc;
  rc.addColumn("f", "q").id = 3;
  rc.addColumn("f", "q");
  rc.addColumn("g", "").id = 5;
  RowConstraint message, expected;
  expected.add_qualifiers()->set_family(3);
  expected.mutable_qualifiers(0)->add_qualifiers("q");
  expected.add_qualifiers()->set_family(5);
  rc.encodeRowConstraintMsg(&message, false, false);
  EXPECT_EQ(expected.SerializeAsString(), message.SerializeAsString());

  rc.setMaxVersions = true;
  expected.set_maxversions(rc.numVersions = 4);
  expected.set_mintimestamp(rc.minStamp = 0);
  expected.set_maxtimestamp(rc.maxStamp = 9);
  message.Clear();
  rc.encodeRowConstraintMsg(&message, false, false);
  EXPECT_EQ(expected.SerializeAsString(), message.SerializeAsString());
}

TEST(CRowConstraint, NamesEachColumnOnce) {
  VorlCRowConstraint rc;
  rc.addFamily("f").copyValues = true;
  for (int i = 0; i < 200; ++i) rc.addColumn("f", "name " + std::to_string(i % 50));
  EXPECT_EQ(50u, rc.CountCells());
}

const std::string First = Map + Column("q") + Value(false, 9, "new") + Value(true, 5, "old");
const std::string Second = Map + Column("r") + Value(true, 1, "x");

TEST(CResult, PointsIntoTheReplyOfAGet) {
  std::string payload = "other" + First + Second;
  GetResponse::Row row;
  row.set_offset(5);
  for (const std::string& bytes : {First, ""s, Second}) {
    row.add_values()->set_length(bytes.size());
    row.mutable_values()->rbegin()->set_id(row.values_size());
  }
  const iovec iov = {payload.data(), payload.size()};
  VorlCGet get;
  ASSERT_EQ(0, get.setResult(&iov, row, false, nullptr));
  EXPECT_EQ("1:q=new@9 1:q=old@5 3:r=x@1 ", CellsOf(*get.result));

  const VorlColumnFamily& second = *get.result->columnFamilies[1];
  VorlCCell view, copy;
  copy.doesCopyMem = true;
  EXPECT_EQ(ENOENT, second.getCell("q", &view));
  EXPECT_EQ(ERANGE, second.getCellAt(1, &view));
  EXPECT_EQ(0, second.getCell("r", &view));
  EXPECT_EQ(0, second.getCell("r", &copy));
  payload.back() = 'y';
  EXPECT_EQ("y", view.value);
  EXPECT_EQ("x", copy.value);
}

TEST(CResult, FindsTheFirstCellOfAColumnWhateverTheOrder) {
  const std::string bytes = "abbc\xff";
  for (const std::vector<uint32_t>& order : {std::vector<uint32_t>{0, 1, 3, 4}, {4, 1, 0, 3}}) {
    ParsedRow row;
    row.Clear(bytes.data());
    for (const uint32_t offset : order) {
      row.vcolinfo.push_back({offset, 1, 2});
      for (const int64_t ts : {9, 5}) row.vvalinfo.push_back({.ts = ts});
    }
    const VorlCRowcolColumnFamily family(row);
    VorlCCell cell;
    for (const char* name : {"a", "b", "c", "\xff"}) {
      EXPECT_EQ(0, family.getCell(name, &cell));
      EXPECT_TRUE(cell.qualifier == name && cell.ts == 9) << name;
    }
    for (const char* name : {"", "aa", "bb", "d", "\xff\xff"}) {
      EXPECT_EQ(ENOENT, family.getCell(name, &cell)) << name;
    }
  }
}

TEST(CResult, OwnsAScannedRowUpToAFamilyThatIsDamaged) {
  for (const int cut : {0, 1}) {
    std::string bytes = "key" + First + Second;
    int32_t ids[] = {1, 2};
    int32_t lengths[] = {static_cast<int>(First.size()), static_cast<int>(Second.size()) - cut};
    ScannedRow row;
    row.keyLength = 3;
    row.rowLength = lengths[0] + lengths[1];
    row.data = bytes.data();
    row.fIds = ids;
    row.fLengths = lengths;
    row.families = 2;
    ParsedRow scratch;
    VorlCResult result;
    EXPECT_EQ(cut ? -EINVAL : 0, result.parseScannedRow(row, scratch, false));
    bytes.assign(bytes.size(), '?');
    EXPECT_EQ("key", result.rowKey);
    EXPECT_EQ("1:q=new@9 1:q=old@5 "s + (cut ? "" : "2:r=x@1 "), CellsOf(result));
  }
}

TEST(CResult, OfAnAppendHasTheNewValuesAndTheirTime) {
  VorlCPut put;
  put.rc.addCell("f", "a", "1");
  put.rc.addCell("f", "b", "2");
  put.rc.addFamily("f").id = 1;
  AppendResponse reply;
  reply.set_timestamp(77);
  reply.add_newvalues("x1");
  reply.add_newvalues("y2");
  put.processResponse(&reply);
  EXPECT_EQ(nullptr, put.result);

  put.setNeedResult(true);
  put.processResponse(&reply);
  reply.mutable_newvalues(0)->assign("??");
  put.rc.columnFamilies.clear();
  EXPECT_EQ("1:a=x1@77 1:b=y2@77 ", CellsOf(*put.result));
}

}  // namespace
}  // namespace vorl::fs
