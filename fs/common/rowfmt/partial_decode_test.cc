#include "fs/common/rowfmt/partial_decode.h"

#include <gmock/gmock.h>

#include "fs/common/rowfmt/document_testing.h"

namespace vorl::fs {
namespace {

// A large document, its index, and what a reader of all its bytes gets.
struct Indexed {
  explicit Indexed(unsigned seed, bool storeFullTs) {
    RandomDocuments random(&arena, seed, 2);
    bytes = Serialize(random.Make(), storeFullTs, &index);
  }

  Document* Parse() {
    Document* doc = Document::Alloc(&arena, true, false);
    ByteReader in(bytes.data(), static_cast<uint32_t>(bytes.size()));
    EXPECT_EQ(doc->ParseFromRowCol(&in, nullptr, 0, true), 0);
    return doc;
  }

  Arena arena;
  RowIndexInfo index;
  std::string bytes;
};

// Removes what lies before the field with this key.
void RemoveBefore(Document* doc, std::string_view key) {
  const size_t end = std::min(key.find('\0'), key.size());
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    const std::string_view name(field->GetKey(), field->GetKeyLen());
    if (name < key.substr(0, end)) doc->RemoveChild(i);
    if (name != key.substr(0, end) || end == key.size()) continue;
    field->setOrderOfField(DocKeyValue::kUnknownOrder);
    RemoveBefore(field->GetValue()->GetDocument(), key.substr(end + 1));
  }
}

TEST(ParseDocFromPartialRowCol, BeginsAtEveryEntry) {
  int entries = 0, nested = 0;
  for (unsigned seed = 0; seed < 300; ++seed) {
    Indexed doc(seed, seed % 2);
    for (size_t i = 0; i < doc.index.rowIdx_.size(); ++i, ++entries) {
      const RowIndexEntry& entry = doc.index.rowIdx_[i];
      const auto offset = static_cast<uint32_t>(entry.offset());
      ByteReader in(doc.bytes.data() + offset, static_cast<uint32_t>(doc.bytes.size() - offset),
                    true);
      const StringRef& key = doc.index.rowIdxKeys_[i];
      nested += getNumLevels(key) > 2;
      Document* part = ParseDocFromPartialRowCol(&in, &doc.arena, entry, key, key,
                                                 doc.index.rowIdxHeader, offset);
      ASSERT_TRUE(part) << seed;
      Document* whole = doc.Parse();
      RemoveBefore(whole, key.view());
      EXPECT_EQ(Serialize(part, true), Serialize(whole, true)) << seed << ' ' << key.ToString();
    }
  }
  printf("%d %d\n", entries, nested);
}

}  // namespace
}  // namespace vorl::fs
