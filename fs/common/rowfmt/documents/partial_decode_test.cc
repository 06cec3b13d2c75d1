/*
 * Checks that a part of a document, read from an index entry on, gives the same fields as a reader
 * of all the bytes. Indexed makes a random document from a seed and keeps its bytes and index; the
 * tests then parse both ways and compare the serialized results. ReadFor plays the reader that
 * picks a byte range by the index. The last test changes a good read in one way after another, to
 * see which reads are refused.
 */
#include "fs/common/rowfmt/documents/partial_decode.h"

#include <gmock/gmock.h>

#include "fs/common/compress/compression_type.h"
#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/document_merge_testing.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

// Sets the stamps as if all fields had been there from the start and had changed since.
void SetStampsOfAStoredRow(Document* doc, const TimeAndUniq& created) {
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    field->SetCreateTime(created);
    // Siblings get different update times, created.time_ plus 0, 1, 2 and so on, so a stamp taken
    // from the wrong field shows.
    field->SetUpdateTime({created.time_ + i, created.uniq_});
    field->ResetDeleteTime();
    if (field->GetValue()->IsDocument()) {
      SetStampsOfAStoredRow(field->GetValue()->GetDocument(), created);
    }
  }
}

// A large document, its index, and what a reader of all its bytes gets.
struct Indexed {
  Indexed(unsigned seed, bool storeFullTs, bool isStoredRow) {
    Document* doc = RandomDocuments(&arena, seed, 2).Make();
    if (isStoredRow) SetStampsOfAStoredRow(doc, doc->GetCreateTime());
    // Only the bytes and the index are kept of doc, so each Parse makes a new document that a test
    // may change.
    bytes = Serialize(doc, storeFullTs, &index);
  }

  Document* Parse() {
    Document* doc = Document::Alloc(&arena, true, false);
    ByteReader in(bytes.data(), static_cast<uint32_t>(bytes.size()));
    EXPECT_EQ(doc->ParseFromRowCol(&in, /*fullDecode=*/true), 0);
    return doc;
  }

  Arena arena;
  RowIndexInfo index;
  std::string bytes;
};

// Removes all fields that lie before the field with this key.
void RemoveBefore(Document* doc, std::string_view key) {
  // Without a separator find answers npos, and the minimum makes end the size of the key: this is
  // the last component.
  const size_t end = std::min(key.find('\0'), key.size());
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    const std::string_view name(field->GetKey(), field->GetKeyLen());
    // For a\0c this removes the root's fields before a, then goes into a and removes those before
    // c. The field a itself stays, as the parser opens it too.
    if (name < key.substr(0, end)) doc->RemoveChild(i);
    if (name != key.substr(0, end) || end == key.size()) continue;
    // The parser marks the order of a document that it opens from the index as unknown, so the
    // expected document must do the same.
    field->setOrderOfField(DocKeyValue::kUnknownOrder);
    RemoveBefore(field->GetValue()->GetDocument(), key.substr(end + 1));
  }
}

TEST(ParseDocFromPartialRowCol, BeginsAtEveryEntry) {
  int entries = 0, nested = 0;
  for (unsigned seed = 0; seed < 300; ++seed) {
    Indexed doc(seed, seed % 2, false);
    for (size_t i = 0; i < doc.index.rowIdx_.size(); ++i, ++entries) {
      const RowIndexEntry& entry = doc.index.rowIdx_[i];
      const auto offset = static_cast<uint32_t>(entry.offset());
      ByteReader in(doc.bytes.data() + offset, static_cast<uint32_t>(doc.bytes.size() - offset),
                    true);
      const StringRef& key = doc.index.rowIdxKeys_[i];
      nested += getNumLevels(key) > 2;
      // The bytes reach to the end of the document, so no field is cut short and the target, here
      // the entry's own key, has no effect.
      Document* part = ParseDocFromPartialRowCol(&in, &doc.arena, &entry, key, key,
                                                 doc.index.rowIdxHeader, offset);
      ASSERT_TRUE(part) << seed;
      // Parsed anew for each entry, because RemoveBefore changes it.
      Document* whole = doc.Parse();
      RemoveBefore(whole, key.view());
      EXPECT_EQ(Serialize(part, true), Serialize(whole, true)) << seed << ' ' << key.ToString();
    }
  }
  // Keeps the test from passing on random documents that have hardly any entries, or hardly any in
  // nested documents.
  EXPECT_GT(entries, 50);
  EXPECT_GT(nested, 20);
}

// ---- Field by field.

// The paths of all fields that aren't in an array.
void AddPaths(const Document& doc, const std::string& before, std::vector<std::string>* paths) {
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    const DocKeyValue* field = doc.GetKeyValueAtIndex(i);
    paths->push_back(before + std::string(field->GetKey(), field->GetKeyLen()));
    if (field->GetType() != FIELD_TYPE_DOCUMENT) continue;
    // The sum is a new string that lives through the call, so `before` stays valid while the
    // vector grows.
    AddPaths(*field->GetValue()->GetDocument(), paths->back() + '.', paths);
  }
}

// The bytes that a reader fetches if it has the index and wants one field: from the last entry that
// isn't behind the field to the first one that is.
PartialReadInfo ReadFor(const Indexed& doc, const std::string& path) {
  std::string key = path;
  std::replace(key.begin(), key.end(), '.', '\0');
  PartialReadInfo read = {.rowIdxHdr = &doc.index.rowIdxHeader};
  size_t end = doc.bytes.size();
  for (size_t i = 0; i < doc.index.rowIdx_.size(); ++i) {
    const RowIndexEntry& entry = doc.index.rowIdx_[i];
    const StringRef& entryKey = doc.index.rowIdxKeys_[i];
    // For the field d and entries at b, d\0x and f, the read begins at b, goes past d\0x, which
    // lies inside d, and ends at f. If all entries are behind the field, it begins at offset 0
    // without an entry.
    if (entryKey.view() <= key) {
      read.startRIE = &entry;
      read.startKey = entryKey;
      read.readOffset = static_cast<uint32_t>(entry.offset());
    } else if (!entryKey.view().starts_with(key + '\0')) {
      end = entry.offset();
      break;
    }
  }
  read.buf = {doc.bytes.data() + read.readOffset, end - read.readOffset};
  return read;
}

void ForgetOrder(Document* doc) {
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    field->setOrderOfField(0);
    if (field->GetValue()->IsDocument()) ForgetOrder(field->GetValue()->GetDocument());
  }
}

// Serializes a document without its fields' order numbers, for parts of a document don't know all
// of them.
std::string SerializeIfAny(Document* doc) {
  if (!doc) return "(nothing)";
  ForgetOrder(doc);
  return Serialize(doc, true);
}

TEST(DecodePartialJsonDocFromBuffer, GetsWhatAReaderOfAllGets) {
  for (unsigned seed = 0; seed < 300; ++seed) {
    Indexed doc(seed, seed % 2, true);
    Document* whole = doc.Parse();
    std::vector<std::string> paths;
    AddPaths(*whole, "", &paths);
    // The seed fixes the order, so a failure can be repeated. The first few paths are then a
    // random choice, which may hold a document together with a field in it.
    std::shuffle(paths.begin(), paths.end(), std::mt19937(seed));
    for (size_t wanted = 1; wanted < 6 && wanted <= paths.size(); ++wanted) {
      const std::vector<StringRef> fields(paths.begin(), paths.begin() + wanted);
      std::vector<PartialReadInfo> reads;
      for (size_t i = 0; i < wanted; ++i) reads.push_back(ReadFor(doc, paths[i]));
      Document *some, *expected;
      ASSERT_EQ(RowColDecoder::DecodePartialJsonDocFromBuffer(&doc.arena, {0, fields}, reads,
                                                              nullptr, true, &some),
                0);
      // Runs a reducer with the same fields over the whole document, to get what a reader of all
      // bytes gets.
      RowColReducer reducer;
      reducer.InitRCReducer({.fields = fields, .insertionOrder = true});
      ASSERT_EQ(reducer.Reduce(&doc.arena, {&whole, 1}, nullptr, &expected), 0);
      EXPECT_EQ(SerializeIfAny(some), SerializeIfAny(expected)) << seed;
    }
  }
}

TEST(DecodePartialJsonDocFromBuffer, FindsNothingBelowAScalar) {
  Arena arena;
  RowIndexInfo index;
  Document* stored =
      VersionText::Read("+1~3 a+3-2=5 y+1=" + std::string(70000, 'y') + " z+1=1", &arena);
  const std::string bytes = Serialize(stored, true, &index);
  const StringRef kFields[] = {StringRef("a.b"), StringRef("z")};
  // One read from offset 0 serves two fields. The field a is the number 5, so a.b finds nothing,
  // but this is no error and z is still there.
  const PartialReadInfo read = {.buf = StringRef(bytes), .rowIdxHdr = &index.rowIdxHeader};
  Document* some;
  ASSERT_EQ(RowColDecoder::DecodePartialJsonDocFromBuffer(&arena, {0, kFields}, {&read, 1}, nullptr,
                                                          true, &some),
            0);
  EXPECT_EQ(VersionText::Write(some), "+1~3 z+1=1");
}

TEST(DecodePartialJsonDocFromBuffer, RefusesReadsThatDontFit) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  doc->SetRowTs({5000, 0});
  doc->SetCreateTimeValid();
  doc->SetUpdateTimeValid();
  // The 70000 bytes of a.a come first, and the only index entry lies behind them at a.b, where the
  // good read starts.
  Document* a = AddNested(doc, "a", false);
  Add(a, "a")->SetUtf8(&arena, StringRef::CopyMem(StringRef(std::string(70000, 'x')), &arena));
  Add(a, "b")->SetInt64(7);
  RowIndexInfo index;
  const std::string bytes = Serialize(doc, true, &index);
  ASSERT_EQ(index.rowIdx_.size(), 1u);
  const auto offset = static_cast<uint32_t>(index.rowIdx_[0].offset());
  const StringRef all(bytes), fromB(bytes.data() + offset, bytes.size() - offset);
  // The same field twice, so a case may have up to two reads.
  const StringRef kFields[] = {StringRef("a.b"), StringRef("a.b")};
  const PartialReadInfo good = {fromB, offset, &index.rowIdx_[0], index.rowIdxKeys_[0],
                                &index.rowIdxHeader};
  const std::string compressed =
      Document::CompressSerializedDoc(all, CompressionType::LZ4, &arena).ToString();

  const auto with = [&](const auto& change) {
    PartialReadInfo read = good;
    change(&read);
    return read;
  };
  // Has no ancestors, while the key a\0b needs two.
  const RowIndexEntry kNoStamps;
  const struct {
    const char* what;
    std::vector<PartialReadInfo> reads;
    int err;
  } kCases[] = {
      {"from the entry", {good}, 0},
      {"twice the same bytes",
       {good, with([](auto* r) {
          r->buf = {};
          r->skipRead = true;
        })},
       0},
      {"later in the same bytes",
       {{.buf = all, .rowIdxHdr = &index.rowIdxHeader}, with([](auto* r) {
          // The bytes begin at offset 0 this time, so the position in them is the entry's offset
          // itself, behind all of a.a.
          r->buf = {};
          r->skipRead = true;
        })},
       0},
      {"more reads than fields", {good, good, good}, EINVAL},
      {"no read before", {with([](auto* r) { r->skipRead = true; })}, EINVAL},
      {"behind the bytes",
       {good, with([](auto* r) {
          // Position 100 lies behind the end, as the bytes from a.b on are fewer than that.
          r->readOffset += 100;
          r->skipRead = true;
        })},
       EINVAL},
      {"no header", {with([](auto* r) { r->rowIdxHdr = nullptr; })}, EINVAL},
      {"no entry", {with([](auto* r) { r->startRIE = nullptr; })}, EINVAL},
      {"no stamps for a level", {with([&](auto* r) { r->startRIE = &kNoStamps; })}, EINVAL},
      {"the key of another level", {with([](auto* r) { r->startKey = {"a\0b\0c", 5}; })}, EINVAL},
      {"compressed", {{.buf = StringRef(compressed), .rowIdxHdr = &index.rowIdxHeader}}, EINVAL},
      {"a damaged field", {with([](auto* r) { r->buf = {"\x1f\0\0\0\0\0\0", 7}; })}, EINVAL},
      {"nothing", {with([](auto* r) { r->buf = {}; })}, 0},
  };
  for (const auto& c : kCases) {
    Document* out;
    // Differs from the 5000 in the document, so the check of GetRowTs shows that the caller's time
    // wins.
    const TimeAndUniq row = {6000, 0};
    EXPECT_EQ(RowColDecoder::DecodePartialJsonDocFromBuffer(&arena, {0, kFields}, c.reads, &row,
                                                            false, &out),
              c.err)
        << c.what;
    // Input without bytes is no error: the part has only the empty document a, and the reduce
    // leaves nothing of it.
    if (c.err || !c.reads[0].buf.size_) {
      EXPECT_EQ(out, nullptr) << c.what;
      continue;
    }
    ASSERT_TRUE(out) << c.what;
    EXPECT_EQ(out->GetRowTs(), row);
    int64_t b = 0;
    EXPECT_EQ(out->getLong(StringRef("a.b"), &b), 0) << c.what;
    EXPECT_EQ(b, 7) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
