#include "fs/common/rowfmt/documents/row_index.h"

#include <gmock/gmock.h>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

using ::testing::ElementsAreArray;

void AddText(Document* doc, std::string_view name, uint32_t length) {
  static const std::string kText(100000, 'x');
  Add(doc, name)->SetUtf8(doc->GetArena(), StringRef(kText.data(), length));
}

std::vector<std::string> Keys(const RowIndexInfo& index) {
  std::vector<std::string> keys;
  for (const StringRef& key : index.rowIdxKeys_) keys.push_back(key.ToString());
  return keys;
}

TEST(RowIndex, HasAnEntryEvery64KiB) {
  const struct {
    const char* what;
    void (*fill)(Document* root);
    std::vector<std::string> keys;
  } kCases[] = {
      {"small", [](Document* root) { AddText(root, "a", 100); }, {}},
      {"a field at 65536",  // the header takes 2 bytes, and 7 stand in front of the text
       [](Document* root) {
         AddText(root, "a", 65536 - 9);
         AddText(root, "b", 100);
       },
       {}},
      {"a field behind 65536",
       [](Document* root) {
         AddText(root, "a", 65537 - 9);
         AddText(root, "b", 100);
       },
       {"b"}},
      {"fields of 40000 bytes",
       [](Document* root) {
         for (const char* name : {"f", "e", "d", "c", "b", "a"}) AddText(root, name, 40000);
       },
       {"c", "e"}},
      {"inside documents",
       [](Document* root) {
         AddText(root, "a", 70000);
         Document* d = AddNested(root, "d", false);
         AddText(d, "a", 70000);
         AddText(AddNested(d, "e", false), "f", 100);
         AddText(d, "g", 100);
       },
       {"d", std::string("d\0e", 3)}},
      {"not at or in an array, however large",
       [](Document* root) {
         AddText(root, "a", 70000);
         Document* b = AddNested(root, "b", true);
         AddText(b, "0", 70000);
         AddText(AddNested(b, "1", false), "x", 70000);
         AddText(root, "c", 100);
       },
       {"c"}},
  };
  for (const auto& c : kCases) {
    Arena arena;
    Document* root = Document::Alloc(&arena, true, false);
    c.fill(root);
    RowIndexInfo index;
    const std::string bytes = Serialize(root, false);
    EXPECT_EQ(Serialize(root, false, &index), bytes) << c.what;
    EXPECT_THAT(Keys(index), ElementsAreArray(c.keys)) << c.what;

    // The same for a document that hasn't been decoded yet.
    ByteReader in(bytes.data(), bytes.size());
    Document* unread = Document::Alloc(&arena, true, false);
    ASSERT_EQ(unread->ParseFromRowCol(&in, /*fullDecode=*/false), 0);
    RowIndexInfo again;
    EXPECT_EQ(Serialize(unread, false, &again), bytes) << c.what;
    EXPECT_EQ(Keys(again), c.keys) << c.what;
  }
}

std::string Stamps(const RowIndexNodeInfo& info) {
  const auto text = [](const RowTime& t) {
    return std::to_string(t.time()) + '.' + std::to_string(t.uniq());
  };
  return text(info.createtime()) + ' ' + text(info.updatetime()) + ' ' + text(info.deletetime());
}

TEST(RowIndex, HasTheStampsThatAReaderSees) {
  const struct {
    bool storeFullTs;
    std::vector<std::string> stamps;  // of a.b, then of a
  } kCases[] = {
      {false, {"5000.7 5000.7 0.0", "5000.7 5000.7 5000.7"}},
      {true, {"6000.0 6000.0 0.0", "5000.7 6000.0 5500.0"}},
  };
  for (const auto& c : kCases) {
    Arena arena;
    Document* root = Document::Alloc(&arena, true, false);
    root->SetRowTs({5000, 7});
    Document* a = AddNested(root, "a", false);
    root->GetKeyValueAtIndex(0)->SetUpdateTime({6000, 0});
    root->GetKeyValueAtIndex(0)->SetDeleteTime({5500, 0});
    AddText(a, "a", 70000);
    AddText(a, "b", 100);
    RowIndexInfo index;
    Serialize(root, c.storeFullTs, &index);
    ASSERT_EQ(index.rowIdx_.size(), 1u);
    std::vector<std::string> stamps;
    for (const RowIndexNodeInfo& info : index.rowIdx_[0].ancestorsinfo()) {
      stamps.push_back(Stamps(info));
    }
    EXPECT_THAT(stamps, ElementsAreArray(c.stamps));
  }
}

TEST(RowIndex, HeaderTravelsAlone) {
  for (const bool storeFullTs : {false, true}) {
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    doc->SetRowTs({5000, 7});
    doc->SetCreateTime({4000, 1});
    doc->SetUpdateTimeValid();
    doc->setDelete(StringRef("gone"));
    RowIndexInfo index;
    const std::string bytes = Serialize(doc, storeFullTs, &index);

    RowIndexHeader read;
    ASSERT_EQ(RowColDecoder::DecodeRowIndexHeader(bytes.data(), bytes.size(), &read), 0);
    EXPECT_EQ(read.SerializeAsString(), index.rowIdxHeader.SerializeAsString());
    EXPECT_EQ(read.baserowtime().time(), 5000u);
    EXPECT_EQ(read.baserowtime().uniq(), 7u);

    Document* bare = RowColDecoder::DecodeJsonDocFromRowIndexHeader(&arena, read);
    doc->RemoveChild(0);
    EXPECT_EQ(Serialize(bare, storeFullTs), Serialize(doc, storeFullTs));
    EXPECT_EQ(RowColDecoder::DecodeRowIndexHeader(bytes.data(), 5, &read), EINVAL);
  }
}

}  // namespace
}  // namespace vorl::fs
