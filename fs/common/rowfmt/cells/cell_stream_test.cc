/*
 * Pins down the bytes of cell streams by writing, reading and damaging them. RowColEncoder passes
 * its output to a callback, here mostly one that appends to a string. CellText turns bytes back
 * into text, RowColDecoder fills a ParsedRow, and RowColParseNext goes through a stream step by
 * step. The table kStreams serves twice: as exact bytes in both directions, and as material to cut
 * and change.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/common/rowfmt/cells/parsed_row.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

std::string Hex(std::string_view bytes) {
  std::string hex;
  // An unsigned type, for 0x90 in a signed char would give a negative index after the shift.
  for (const uint8_t byte : bytes) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    if (!hex.empty()) hex += ' ';
    hex += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return hex;
}

std::string Unhex(std::string_view hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 3) {
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

// ---- The bytes that servers and stored rows rely on.

struct StreamCase {
  const char* what;
  std::function<void(RowColEncoder*)> write;
  const char* bytes;
  const char* cells;
  // If not 0, the stream begins with this time in full, and times near it are stored as
  // differences from it.
  int64_t baseTS = 0;
};

// The top bit of a value's token says that it is the column's last: a value with data has 10 when
// more follow and 90 at the end. The token 84 stands once, before the first column, and isn't
// repeated before b.
const StreamCase kStreams[] = {
    {"one cell",
     [](RowColEncoder* e) {
       e->PutColumn("a", 1);
       e->PutValue(100, true);
       e->PutBinary("xy", 2);
     },
     "84 01 00 61 90 64 00 00 00 00 00 00 00 02 78 79", "a 100=xy"},
    {"a family deleted", [](RowColEncoder* e) { e->BuildRowDelete(100); },
     "81 64 00 00 00 00 00 00 00", "-100"},
    {"a column deleted",
     [](RowColEncoder* e) {
       e->PutColumn("a", 1);
       e->PutValue(100, true);
       e->PutDelete();
     },
     "84 01 00 61 81 64 00 00 00 00 00 00 00", "a -100"},
    {"no timestamp given, no data",
     [](RowColEncoder* e) {
       e->PutColumn("a", 1);
       // The default version is the greatest int64_t and is stored like any other time.
       // RowColParseNext later puts the reader's default time in its place.
       e->PutValue(kRowColDefaultVersion, true);
       e->PutBinary(nullptr, 0);
     },
     "84 01 00 61 90 FF FF FF FF FF FF FF 7F 00", "a 9223372036854775807="},
    {"two columns, three versions, a file",
     [](RowColEncoder* e) {
       e->PutColumn("a", 1);
       e->PutValue(3, false);
       e->PutDeleteExact();
       e->PutValue(2, false);
       e->PutBinary("x", 1);
       e->PutValue(1, true);
       e->PutBinary("y", 1);
       e->PutColumn("b", 1);
       e->PutValue(-1, true);
       e->PutExtFile(1, 2, 0x03040506);
     },
     "84 01 00 61 14 03 00 00 00 00 00 00 00 10 02 00 00 00 00 00 00 00 01 78 "
     "90 01 00 00 00 00 00 00 00 01 79 "
     "01 00 62 88 FF FF FF FF FF FF FF FF 01 00 00 00 02 00 00 00 06 05 04 03",
     "a !3 2=x 1=y b -1=file1.2.50595078"},
    {"compact times",
     [](RowColEncoder* e) {
       e->PutColumn("a", 1);
       // Entry and cell time equal the base, so neither takes a byte, and only the 7 is stored.
       // The next time becomes 1000 - 990 = 10, or 0A 00.
       e->PutValue({.entryTS_ = 1000, .cellTS_ = 1000, .msUniq_ = 7}, false);
       e->PutDelete();
       e->PutValue(990, true);
       e->PutBinary("x", 1);
     },
     "16 E8 03 00 00 00 00 00 00 84 01 00 61 01 11 07 90 04 0A 00 01 78", "a -1000@1000.7 990=x",
     1000},
    {"a family deleted, compact", [](RowColEncoder* e) { e->BuildRowDelete(990); },
     "16 E8 03 00 00 00 00 00 00 81 04 0A 00", "-990", 1000},
};

TEST(CellStream, BytesBothWays) {
  for (const StreamCase& c : kStreams) {
    SCOPED_TRACE(c.what);
    std::string out;
    RowColEncoder encoder;
    encoder.Init(AppendToString, &out, /*isJson=*/false, c.baseTS);
    c.write(&encoder);
    EXPECT_EQ(c.bytes, Hex(out));
    // Reads the table's bytes and not `out`, so that a fault of the writer can't hide one of the
    // reader. No base time is passed in, for the stream carries it.
    EXPECT_EQ(c.cells, CellText(Unhex(c.bytes)));
  }
}

TEST(CellStream, CompactTimes) {
  // A cell time is stored as base minus time, in 2 bytes if that fits a signed number: 1000 - 1001
  // gives FF FF. For -39000 the difference is 40000, more than 32767, so it takes 4 bytes. With
  // kFar even those are too few, and the time itself is stored in 8.
  const int64_t kBase = 1000, kFar = int64_t{1} << 40;
  const struct {
    RowColTime time;
    const char* bytes;
  } kCases[] = {
      {{.entryTS_ = 0, .cellTS_ = 0}, "00"},
      {{.entryTS_ = 0, .cellTS_ = 1000}, "04 00 00"},
      {{.entryTS_ = 0, .cellTS_ = 1001}, "04 FF FF"},
      {{.entryTS_ = 0, .cellTS_ = -39000}, "08 40 9C 00 00"},
      {{.entryTS_ = 0, .cellTS_ = kFar}, "0C 00 00 00 00 00 01 00 00"},
      {{.entryTS_ = 1001, .cellTS_ = 1001, .msUniq_ = 255}, "21 FF FF FF FF FF"},
      {{.entryTS_ = 1000, .cellTS_ = 1000, .msUniq_ = 256}, "12 00 01"},
      {{.entryTS_ = kFar, .cellTS_ = INT64_MIN, .msUniq_ = 65536},
       "3F 00 00 00 00 00 01 00 00 00 00 00 00 00 00 00 80 00 00 01 00"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.bytes);
    uint8_t bytes[RowColTime::kMaxBufSz];
    const int length = c.time.Encode(kBase, bytes);
    EXPECT_EQ(c.bytes, Hex({reinterpret_cast<char*>(bytes), static_cast<size_t>(length)}));
    EXPECT_EQ(length, 1 + RowColTime::ByteSize(bytes[0]));
    RowColTime read;
    // mergeSeq_ isn't part of the bytes: the caller hands it in, and it must come out unchanged.
    read.DecodeFrom(kBase, bytes[0], bytes + 1, -3);
    EXPECT_EQ(c.time.entryTS_, read.entryTS_);
    EXPECT_EQ(c.time.cellTS_, read.cellTS_);
    EXPECT_EQ(c.time.msUniq_, read.msUniq_);
    EXPECT_EQ(-3, read.mergeSeq_);
  }
}

// ---- Writing.

TEST(RowColEncoder, LengthsOfData) {
  // Keeps the bytes in front of the data, and counts all bytes.
  struct Output {
    std::string head;
    uint64_t length = 0;
  };
  const PrinterCB count = [](void* arg, const uint8_t* bytes, uint64_t length) {
    auto* out = static_cast<Output*>(arg);
    // Only the first piece is kept as the head, so token, time and length must come in one piece,
    // apart from the data.
    if (out->head.empty()) AppendToString(&out->head, bytes, length);
    out->length += length;
  };
  // The lengths lie on both sides of each limit: the length field has 1, 2 or 4 bytes, and 2^32 no
  // longer fits.
  const struct {
    uint64_t length;
    const char* head;  // token, time, length
    int code = 0;
  } kCases[] = {
      {255, "90 00 00 00 00 00 00 00 00 FF"},
      {256, "91 00 00 00 00 00 00 00 00 00 01"},
      {65535, "91 00 00 00 00 00 00 00 00 FF FF"},
      {65536, "92 00 00 00 00 00 00 00 00 00 00 01 00"},
      {4294967295, "92 00 00 00 00 00 00 00 00 FF FF FF FF"},
      {4294967296, "", -1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.length);
    Output out;
    RowColEncoder encoder;
    encoder.Init(count, &out);
    encoder.PutColumn("", 0);
    encoder.PutValue(0, true);
    out = {};
    EXPECT_EQ(c.code, encoder.PutBinary("", c.length));  // nobody looks at the data
    EXPECT_EQ(c.head, Hex(out.head));
    EXPECT_EQ(c.code ? 0 : c.length + out.head.size(), out.length);
  }
}

TEST(RowColEncoder, CallsInTheWrongOrderWriteNothing) {
  using E = RowColEncoder;
  // One byte more than a 16-bit length can hold. Its case runs after a finished column, for at the
  // start of a stream even a refused name leaves the token 84 in the output, as the next test
  // shows.
  const std::string longName(65536, 'n');
  const auto column = [](E* e) { return e->PutColumn("a", 1); };
  const auto last = [](E* e) { return e->PutValue(1, true) || e->PutBinary("x", 1); };
  const auto rowDelete = [](E* e) { return e->BuildRowDelete(1); };
  const auto value = [](E* e) { return e->PutValue(1, true); };
  const auto binary = [](E* e) { return e->PutBinary("x", 1); };
  const struct {
    const char* what;
    std::vector<std::function<int(E*)>> before;
    std::function<int(E*)> call;
  } kCases[] = {
      {"value without a column", {}, value},
      {"data without a column", {}, binary},
      {"column in a column", {column}, column},
      {"column after a row's delete", {rowDelete}, column},
      {"row's delete after a column", {column, last}, rowDelete},
      {"value after the last one", {column, last}, value},
      {"data after the last one", {column, last}, binary},
      {"delete after the last one", {column, last}, [](E* e) { return e->PutDelete(); }},
      {"file after the last one", {column, last}, [](E* e) { return e->PutExtFile(1, 2, 3); }},
      {"long name", {column, last}, [&](E* e) { return e->PutColumn(longName.data(), 65536); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    std::string out;
    E encoder;
    encoder.Init(AppendToString, &out);
    for (const auto& call : c.before) EXPECT_EQ(0, call(&encoder));
    const size_t written = out.size();
    EXPECT_EQ(-1, c.call(&encoder));
    EXPECT_EQ(written, out.size());
  }
}

TEST(RowColEncoder, GoesOnAfterALongNameAndStartsAnewForAFamily) {
  const std::string name(65536, 'n');
  std::string out;
  RowColEncoder encoder;
  encoder.Init(AppendToString, &out);
  EXPECT_EQ(-1, encoder.PutColumn(name.data(), 65536));
  EXPECT_EQ("84", Hex(out));
  // The refused call has written the 84 already, so this one must not write it again.
  EXPECT_EQ(0, encoder.PutColumn(name.data(), 65535));
  EXPECT_EQ("84 FF FF 6E", Hex(out.substr(0, 4)));
  // After Reset the next column starts with 84 again, even behind copied bytes. EncodeCellDeletes
  // relies on this when it puts family deletes before columns.
  encoder.Reset();
  out.clear();
  EXPECT_EQ(0, encoder.CopyEncodedBuffer("zz", 2));
  EXPECT_EQ(0, encoder.PutColumn("a", 1));
  EXPECT_EQ("7A 7A 84 01 00 61", Hex(out));
}

TEST(RowColEncoder, WritesDocuments) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  std::string out, expected;
  RowColEncoder encoder;
  encoder.Init(AppendToString, &out, /*isJson=*/true);
  encoder.SetJsonDoc(doc);
  EXPECT_EQ(0, encoder.SerializeJsonDoc(nullptr));
  // The document's own output is the yardstick: the encoder must pass on the same bytes and count
  // them.
  ByteWriter writer(AppendToString, &expected);
  EXPECT_EQ(0, doc->RowColSerialize(&writer, false));
  EXPECT_EQ(Hex(expected), Hex(out));
  EXPECT_EQ(out.size(), encoder.JsonDocGetSerializedSize());
}

// ---- Reading.

TEST(RowColDecoder, Damage) {
  // Cells before the damage are still delivered, so the text shows how far the reader got. In
  // "compact time cut", 3F asks for 20 bytes, as in the last case of CompactTimes, and only 3 are
  // there.
  const struct {
    const char* what;
    const char* bytes;
    const char* cells;
  } kCases[] = {
      {"nothing", "", "(malformed)"},
      {"not ended", "84 01 00 61 10 64 00 00 00 00 00 00 00 01 78", "a 100=x (malformed)"},
      {"column without a value", "84 01 00 61", "a (malformed)"},
      {"name cut", "84 02 00 61", "(malformed)"},
      {"unknown type", "84 01 00 61 93 64 00 00 00 00 00 00 00 01 78", "a (malformed)"},
      {"base time 0", "16 00 00 00 00 00 00 00 00 81 00", "(malformed)"},
      {"negative base time", "16 00 00 00 00 00 00 00 80 81 00", "(malformed)"},
      {"compact time cut", "16 E8 03 00 00 00 00 00 00 81 3F 00 00 00", "(malformed)"},
      {"data longer than all there is", "84 01 00 61 92 64 00 00 00 00 00 00 00 FF FF FF FF 78",
       "a (malformed)"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(c.cells, CellText(Unhex(c.bytes)));
  }
}

// Readers of a parsed row find its values by the columns' counts. So these must match the values,
// even if the stream was malformed.
int DecodeIntoRow(const std::string& stream) {
  ParsedRow row;
  // The row holds offsets from this address, so the stream must stay in place while the row is
  // read.
  row.Clear(stream.data());
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow, false);
  const int code = decoder.Decode(stream.data(), stream.size(), &row);
  size_t versions = 0;
  for (const ParsedRow::Colinfo& column : row.vcolinfo) versions += column.versions;
  EXPECT_EQ(row.vvalinfo.size(), versions);
  return code;
}

TEST(RowColDecoder, EveryPrefixAndEveryChangedByte) {
  for (const StreamCase& c : kStreams) {
    SCOPED_TRACE(c.what);
    const std::string good = Unhex(c.bytes);
    for (size_t at = 0; at < good.size(); ++at) {
      // The text doesn't matter here: the readers must come to an end on such input, and
      // DecodeIntoRow checks the counts.
      CellText(good.substr(0, at));
      DecodeIntoRow(good.substr(0, at));
      std::string bad = good;
      for (int i = 0; i < 256; ++i) {
        // Goes through all 256 values, since the byte wraps around; the last one is the good byte
        // again.
        ++bad[at];
        CellText(bad);
        DecodeIntoRow(bad);
      }
    }
  }
}

TEST(RowColDecoder, HandsOverDocumentsWhole) {
  RowColDecoder::TokenCallbacks callbacks = {};
  // Returning the length shows two things: the callback got all 3 bytes at once, and Decode passes
  // its result on.
  callbacks.GetJsonDoc = [](void*, const uint8_t*, uint64_t length) {
    return static_cast<int>(length);
  };
  RowColDecoder decoder;
  decoder.Init(&callbacks, true);
  EXPECT_EQ(3, decoder.Decode("abc", 3, nullptr));
  decoder.Init(&RowColToParsedRow, true);
  EXPECT_EQ(-1, decoder.Decode("abc", 3, nullptr));
}

TEST(RowColParseNext, PutsTheDefaultTimeInPlaceOfNone) {
  const std::string stream = CellStream("a 9223372036854775807=x 5=y");
  RowColParseCtx ctx(stream.data(), stream.size(),
                     {.entryTS_ = 70, .cellTS_ = 60, .msUniq_ = 3, .mergeSeq_ = -2});
  // The third call delivers the first value, and the fourth the second one. The fifth finds the
  // end, and the sixth fails.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(0, RowColParseNext(&ctx));
  EXPECT_EQ(60, ctx.rctime.cellTS_);
  EXPECT_EQ(70, ctx.rctime.entryTS_);
  EXPECT_EQ(3, ctx.rctime.msUniq_);
  EXPECT_EQ(-2, ctx.rctime.mergeSeq_);
  ASSERT_EQ(0, RowColParseNext(&ctx));
  EXPECT_EQ(5, ctx.rctime.cellTS_);
  ASSERT_EQ(0, RowColParseNext(&ctx));
  EXPECT_EQ(RowColParseCtx::kFinished, ctx.state);
  EXPECT_EQ(-1, RowColParseNext(&ctx));
}

// "[a] 3=x 1=y" for a column a with two values.
std::string Layout(const ParsedRow& row) {
  const auto text = [&](uint32_t offset, uint32_t length) {
    return std::string(row.baseAddr + offset, row.baseAddr + offset + length);
  };
  std::string layout;
  // The values of all columns lie in one list, so a column's values are found only by adding up
  // the versions before it. `at` throws if a count is too high.
  size_t next = 0;
  for (const ParsedRow::Colinfo& column : row.vcolinfo) {
    layout += "[" + text(column.coff, column.clen) + "]";
    for (int i = 0; i < column.versions; ++i) {
      const ParsedRow::Valinfo& value = row.vvalinfo.at(next++);
      layout += value.isDelete ? " -" : value.isDeleteExact ? " !" : " ";
      layout += std::to_string(value.ts);
      if (value.vallen) layout += "=" + text(value.valoff, value.vallen);
    }
  }
  return layout;
}

TEST(ParsedRow, ValuesLineUpWithTheirColumns) {
  const struct {
    const char* what;
    std::vector<std::string> families;
    const char* layout;
  } kCases[] = {
      {"versions and columns", {"a 3=x 1=y b !2"}, "[a] 3=x 1=y[b] !2"},
      {"two deletes in one column", {"a -3 -2 4=x"}, "[a] -3 -2 4=x"},
      {"family deletes before columns", {"-3 -2 a 4=x 3=y"}, "[] -3[] -2[a] 4=x 3=y"},
      {"family delete after another family", {"a 4=x", "-3", "b 1=y"}, "[a] 4=x[] -3[b] 1=y"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    std::string bytes;
    for (const std::string& family : c.families) bytes += CellStream(family);
    ParsedRow row;
    row.Clear(bytes.data());
    RowColDecoder decoder;
    decoder.Init(&RowColToParsedRow, false);
    size_t offset = 0;
    // Each family is decoded by a call of its own, but into one row, whose offsets count from the
    // start of `bytes`. So Decode must start afresh each time and append to the row.
    for (const std::string& family : c.families) {
      const size_t length = CellStream(family).size();
      EXPECT_EQ(0, decoder.Decode(bytes.data() + offset, length, &row));
      offset += length;
    }
    EXPECT_EQ(c.layout, Layout(row));
  }
}

TEST(ParsedRow, HasNoRoomForFiles) {
  // Column a has been read when the file is refused, and DecodeIntoRow checks that the counts
  // match even then.
  EXPECT_EQ(-1, DecodeIntoRow(Unhex("84 01 00 61 88 03 00 00 00 00 00 00 00 "
                                    "01 00 00 00 02 00 00 00 03 00 00 00")));
}

}  // namespace
}  // namespace vorl::fs
