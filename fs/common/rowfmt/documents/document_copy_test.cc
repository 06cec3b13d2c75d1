/*
 * Checks that CopyToArena gives a document that stands on its own, and what Equals counts as a
 * difference. Random documents are serialized, copied into a second arena, and serialized again
 * once the first arena and the input bytes are gone. Equal bytes before and after show that the
 * copy kept everything it needs.
 */
#include <gmock/gmock.h>

#include <memory>
#include <string>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

TEST(DocumentCopy, BorrowsNothing) {
  for (unsigned seed = 0; seed < 200; ++seed) {
    auto arena = std::make_unique<Arena>();
    Document* doc = RandomDocuments(arena.get(), seed).Make();
    // At least two fields remain, so a document that was changed after it was built gets copied
    // too.
    if (doc->GetNumChild() > 2) doc->RemoveChild(1);
    const std::string bytes = Serialize(doc, true), sent = Serialize(doc, false);
    auto input = std::make_unique<std::string>(bytes);
    ByteReader in(input->data(), static_cast<uint32_t>(input->size()));
    Document* unread = Document::Alloc(arena.get(), true, false);
    ASSERT_EQ(unread->ParseFromRowCol(&in, /*fullDecode=*/false), 0);

    Arena other;
    Document* copy = doc->CopyToArena(&other);
    Document* unreadCopy = unread->CopyToArena(&other);
    EXPECT_TRUE(copy->Equals(doc));
    // From here on only the copies may be used, since doc and unread lived in this arena.
    arena.reset();
    input.reset();
    EXPECT_EQ(Serialize(copy, true), bytes);
    EXPECT_EQ(Serialize(copy, false), sent);
    EXPECT_EQ(copy->AsDocValue()->GetDocument(), copy);
    EXPECT_FALSE(unreadCopy->IsFullyDecoded());
    // Decoding starts only now, so it needs the undecoded bytes to have come along with the copy.
    ASSERT_EQ(unreadCopy->EnsureFullyDecoded(), 0);
    EXPECT_EQ(Serialize(unreadCopy, true), bytes);
  }
}

// A document that is nested so deeply can't be written, but nothing may crash over it.
TEST(DocumentCopy, TooDeepStaysTooDeep) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  for (int i = 0; i < 100000; ++i) {
    Document* outer = Document::Alloc(&arena, true, false);
    AddField(outer, "a")->SetDocument(doc);
    doc = outer;
  }
  Document* copy = doc->CopyToArena(&arena);
  EXPECT_TRUE(copy->Equals(doc));
  // A size of 0 tells that the document can't be written.
  EXPECT_EQ(copy->GetRowColSerializedSize(false), 0u);
  EXPECT_EQ(Document::ValidateOrderOfField(doc), 0);
}

TEST(DocumentCopy, Equality) {
  Arena arena;
  const auto Make = [&](std::initializer_list<std::pair<const char*, double>> fields) {
    Document* doc = Document::Alloc(&arena, true, false);
    for (const auto& [name, value] : fields) Add(doc, name)->SetDouble(value);
    return doc;
  };
  Document* one = Make({{"a", 1}, {"b", 2}});
  EXPECT_TRUE(one->Equals(Make({{"a", 1}, {"b", 2}})));
  EXPECT_FALSE(one->Equals(Make({{"a", 1}, {"c", 2}})));
  EXPECT_FALSE(one->Equals(Make({{"a", 1}, {"b", 3}})));
  EXPECT_FALSE(one->Equals(Make({{"a", 1}})));
  EXPECT_FALSE(one->Equals(nullptr));
  // Both are empty, but one is a document and the other an array.
  EXPECT_FALSE(Document::Alloc(&arena, true, false)->Equals(Document::Alloc(&arena, true, true)));

  Document* turned = Make({{"b", 2}, {"a", 1}});
  EXPECT_FALSE(one->Equals(turned));
  // Equals heeds the order of fields: b, a differs from a, b until sorting. Removing index 0 then
  // drops a.
  turned->SortRecursive();
  EXPECT_TRUE(one->Equals(turned));
  turned->RemoveChild(0);
  EXPECT_FALSE(one->Equals(turned));
}

}  // namespace
}  // namespace vorl::fs
