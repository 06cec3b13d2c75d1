#include "fs/common/rowfmt/documents/row_index_key.h"

#include <gmock/gmock.h>

#include <memory>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

TEST(RowIndexKey, IsThePathOfTheField) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  DocKeyValue *a = AddField(doc, "a"), *b = AddField(doc, "b"), *c = AddField(doc, "c");
  const StringRef path("a.b.c");
  const std::unique_ptr<const char[]> heap(convertToComparable(path).data_);
  DocumentSerializeContext ctx;
  const StringRef key = getStackKey(&arena, {a, b}, c, ctx, false);
  EXPECT_EQ(key.ToString(), Bytes({'a', 0, 'b', 0, 'c'}));
  EXPECT_EQ(key, convertToComparable(path, &arena));
  EXPECT_EQ(key, StringRef(heap.get(), 5));
  EXPECT_EQ(getStackKey(&arena, {}, c, ctx, false).ToString(), "c");

  DocKeyValue* unnamed = AddField(doc, "");
  EXPECT_TRUE(getStackKey(&arena, {a}, unnamed, ctx, false).empty());
  EXPECT_EQ(getStackKey(&arena, {a}, unnamed, ctx, true).size_, 2u);
  a->SetDocument(Document::Alloc(&arena, false, true));
  EXPECT_TRUE(getStackKey(&arena, {}, a, ctx, false).empty());
  ctx.isArrayInDocPath_ = true;
  EXPECT_TRUE(getStackKey(&arena, {a, b}, c, ctx, false).empty());
}

}  // namespace
}  // namespace vorl::fs
