/*
 * Checks the order number validation and the printed form of documents built with the testing
 * helpers. One test compares the detailed text character by character, so a change to a format
 * string in the printing code must be made here too. Another tries many buffer sizes against a
 * document too long for them.
 */
#include <gmock/gmock.h>

#include <memory>
#include <string>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

TEST(DocumentCheck, EqualOrderNumbers) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  Document* inner = AddNested(AddNested(doc, "a", true), "0", false);
  AddField(inner, "x")->setOrderOfField(UINT32_MAX);
  EXPECT_EQ(Document::ValidateOrderOfField(doc), 0);
  AddField(inner, "y")->setOrderOfField(UINT32_MAX);
  // The equal numbers sit two levels below the root, so this passes only if the check goes down
  // through arrays and objects.
  EXPECT_EQ(Document::ValidateOrderOfField(doc), 1);
  EXPECT_EQ(Document::ValidateOrderOfField(nullptr), 0);
}

TEST(DocumentText, Text) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  doc->SetRowTs({0x1F, 2});
  Add(doc, "a")->SetInt32(-5);
  Document* list = AddNested(doc, "list", true);
  ArrayIndexDescriptor* key = AddField(list, "0")->GetArrayIndexDescriptor();
  *key = {.index_ = {0x20, 1}, .type_ = ArrayIndexTypeAssociative, .uniqSize_ = 2, .uniq_ = {1, 2}};
  // Only the length, 6, may show up in the text.
  list->GetKeyValueAtIndex(0)->GetValue()->SetUtf8(&arena, StringRef("secret"));
  char text[2000];
  uint32_t length = 0;
  doc->ToString(text, sizeof(text), &length, true);
  EXPECT_STREQ(
      text,
      "hasDeletes 0, rowts:1f.2, ct:0.0, ut:0.0: dt:0.0, numchild 2 :  { \n"
      "ct:1.0, ut:1.0, dt:0.0, type 6, keysize 1, valuesize 0, order 0, key:a, value: -5 , \n"
      "ct:1.0, ut:1.0, dt:0.0, type 17, keysize 4, valuesize 0, order 1, key:list, "
      "numchild 1 :  { \n"
      "ct:1.0, ut:1.0, dt:0.0, type 3, keysize 0, valuesize 0, arrayindex type:1, "
      "time:20.1 uniqsize:2, uniq 201 value:strsize 6,  } }\n");
  EXPECT_EQ(length, strlen(text));
}

TEST(DocumentText, StaysInItsBuffer) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  const std::string name(3000, 'n');
  for (int i = 0; i < 3; ++i) Add(doc, name)->SetDouble(1e300);
  for (uint32_t size = 0; size < 8000; size += 13) {
    // Allocated at the exact size, so that a memory checker can notice a write past the end.
    const std::unique_ptr<char[]> buffer(new char[size]);
    uint32_t length = 0;
    doc->ToString(buffer.get(), size, &length, true);
    // The 512 is kRoomToBegin and must change with it. The sizes tried on either side are 507 and
    // 520.
    EXPECT_EQ(length == 0, size < 512);
    EXPECT_LE(length, size);
  }
}

}  // namespace
}  // namespace vorl::fs
