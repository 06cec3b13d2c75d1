#include "fs/common/rowfmt/documents/family_split.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

// Makes a document with a number at each path: "a.x b" puts 1 at a.x and 2 at b.
Document* DocumentWith(Arena* arena, const std::string& paths) {
  Document* doc = Document::Alloc(arena, true, false);
  int64_t value = 0;
  for (size_t at = 0, end; at < paths.size(); at = end + 1) {
    end = std::min(paths.find(' ', at), paths.size());
    const std::string_view path = std::string_view(paths).substr(at, end - at);
    doc->set(StringRef::CopyMem(StringRef(path), arena), ++value);
  }
  return doc;
}

// The fields of a serialized document, with their numbers: "a{x1}b2".
std::string Fields(const Document& doc) {
  std::string out;
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    const DocKeyValue* field = doc.GetKeyValueAtIndex(i);
    out += std::string(field->GetKey(), field->GetKeyLen());
    const DocValue* value = field->GetValue();
    out += value->IsDocument() ? "{" + Fields(*value->GetDocument()) + "}"
                               : std::to_string(value->INT64Value());
  }
  return out;
}

std::string Fields(const StringRef& bytes) {
  if (bytes.empty()) return "-";
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  ByteReader in(bytes.data_, static_cast<uint32_t>(bytes.size_));
  EXPECT_EQ(doc->ParseFromRowCol(&in, /*fullDecode=*/true), 0);
  return Fields(*doc);
}

TEST(FamilySplit, Buffers) {
  const struct {
    const char* what;
    const char* doc;
    std::vector<const char*> families;
    std::vector<const char*> buffers;  // "-": none
  } kCases[] = {
      {"the default family alone", "b a.x", {""}, {"a{x2}b1"}},
      {"a subtree apart", "a.x b", {"", "a"}, {"b2", "v{x1}"}},
      {"fields out of order", "c b.y b.x a", {"", "c", "b.y"}, {"a4b{x3}", "v1", "v2"}},
      {"a value apart", "a.x a.y b", {"", "a.y"}, {"a{x1}b3", "v2"}},
      {"nothing for one family", "a.x b", {"", "c", "a.c"}, {"a{x1}b2", "-", "-"}},
      {"nothing left for the default family", "a.x", {"", "a"}, {"-", "v{x1}"}},
      {"a number where the subtree would be in", "a b", {"", "a.b"}, {"a1b2", ""}},
      {"an array there", "a[0]", {"a.b"}, {""}},
      {"the inner family first", "a.b.x a.y", {"a.b", "a", ""}, {"v{x1}", "v{y2}", "-"}},
      {"the outer family first", "a.b.x a.y", {"a", "a.b", ""}, {"v{b{x1}y2}", "-", "-"}},
  };
  for (const auto& [what, paths, names, buffers] : kCases) {
    Arena arena;
    Document* doc = DocumentWith(&arena, paths);
    std::vector<SerFamInfo> families;
    for (const char* name : names) {
      families.push_back({static_cast<uint32_t>(families.size()), StringRef(name)});
    }
    // This writes a second document, for writing sorts a document, and `doc` must come unsorted.
    const std::string before = Serialize(DocumentWith(&arena, paths), false);
    // The first put must not change the document, so the second one gives the same buffers.
    for (int put = 1; put <= 2; ++put) {
      ASSERT_EQ(getPerFamilySerBuffers(&arena, doc, families), 0);
      for (size_t i = 0; i < families.size(); ++i) {
        EXPECT_EQ(Fields(families[i].serBuf), buffers[i]) << what << ", " << names[i];
      }
      EXPECT_EQ(Serialize(doc, false), before) << what;
    }
  }
}

TEST(FamilySplit, KnownBytes) {
  Arena arena;
  SerFamInfo family = {7, StringRef("a")};
  ASSERT_EQ(getPerFamilySerBuffers(&arena, DocumentWith(&arena, "a.x"), {&family, 1}), 0);
  EXPECT_EQ(family.serBuf.ToString(), Bytes({0,   0x15, 0x10, 0xC1, 0x0E, 5, 0, 'v', 7, 1, 5, 0,
                                             'x', 1,    0,    0,    0,    0, 0, 0,   0, 0, 0}));
  EXPECT_EQ(family.clientCompressionType, uint32_t{CompressionType::OFF});

  family.jsonPath = StringRef("a.x.y");
  ASSERT_EQ(getPerFamilySerBuffers(&arena, DocumentWith(&arena, "a.x"), {&family, 1}), 0);
  EXPECT_EQ(family.action, SerAction::DeleteCF);
  EXPECT_EQ(family.serBuf.ToString(), Bytes({0, 0x14, 0}));

  Document* doc = DocumentWith(&arena, "b a.x");
  SerFamInfo all = {1, StringRef("", 0)};
  ASSERT_EQ(getPerFamilySerBuffers(&arena, doc, {&all, 1}), 0);
  EXPECT_EQ(all.serBuf.ToString(), Serialize(doc, false));
}

// A caller may fetch a document and put it into another one. Its fields haven't been decoded then.
TEST(FamilySplit, LooksIntoDocumentsThatNobodyReadYet) {
  Arena arena;
  const std::string stored = Serialize(DocumentWith(&arena, "b.x c"), false);
  for (const size_t length : {stored.size(), stored.size() - 1}) {
    Document* unread = Document::Alloc(&arena, true, false);
    ByteReader in(stored.data(), static_cast<uint32_t>(length));
    ASSERT_EQ(unread->ParseFromRowCol(&in, /*fullDecode=*/false), 0);
    Document* doc = Document::Alloc(&arena, true, false);
    doc->set(StringRef("a"), unread);
    SerFamInfo families[] = {{1, StringRef("", 0)}, {2, StringRef("a.b")}};
    const bool isWhole = length == stored.size();
    EXPECT_EQ(getPerFamilySerBuffers(&arena, doc, families), isWhole ? 0 : EINVAL);
    if (!isWhole) continue;
    EXPECT_EQ(Fields(families[0].serBuf), "a{c2}");
    EXPECT_EQ(Fields(families[1].serBuf), "v{x1}");
  }
}

TEST(FamilySplit, AFailureLeavesTheDocumentWhole) {
  Arena arena;
  Document* doc = DocumentWith(&arena, "a.x b");
  SerFamInfo families[] = {{1, StringRef("a")}, {2, StringRef("b]")}, {3, StringRef("", 0)}};
  EXPECT_EQ(getPerFamilySerBuffers(&arena, doc, families), EINVAL);
  EXPECT_EQ(Fields(*doc), "a{x1}b2");

  families[1].jsonPath = StringRef("c");
  Add(doc, "unset");  // a field without a value, so the document can't be written
  EXPECT_EQ(getPerFamilySerBuffers(&arena, doc, families), EINVAL);
  EXPECT_EQ(Fields(*doc->getValue(StringRef("a"))->GetDocument()), "x1");
  EXPECT_EQ(getPerFamilySerBuffers(&arena, nullptr, families), EINVAL);
}

}  // namespace
}  // namespace vorl::fs
