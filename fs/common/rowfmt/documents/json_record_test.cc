/*
 * Checks a JsonRecord against a real document: what paths that name nothing do, how arrays treat
 * removed elements, how nested records are found again, and when a delete covers the whole record.
 * Each test has its own arena, which holds the documents and values. Some outputs are preset to 5
 * or 7, so that a call which must not write them is caught.
 */
#include "fs/common/rowfmt/documents/json_record.h"

#include <gmock/gmock.h>

namespace vorl::fs {
namespace {

TEST(JsonRecord, PathsThatNameNothing) {
  Arena arena;
  JsonRecord record("key", 3, &arena, true, false, true);
  // The last one has a length but no bytes, so a check of the size alone would let it through.
  for (const StringRef& path : {StringRef("", 0), StringRef(nullptr, 0), StringRef(nullptr, 4)}) {
    record.set(path, int64_t{1});
    record.setArray(path, nullptr, 0);
    int64_t number = 5;
    EXPECT_EQ(record.getLong(path, &number), EINVAL);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(record.getValue(path), nullptr);
    EXPECT_EQ(record.getArray(path), nullptr);
  }
  EXPECT_EQ(record.getDocument()->GetNumChild(), 0u);
  EXPECT_EQ(record.getKey().ToString(), "key");
}

TEST(JsonRecord, Arrays) {
  Arena arena;
  JsonRecord record(nullptr, 0, &arena, true, false, true);
  JsonValue* values[3];
  for (JsonValue*& value : values) {
    value = JsonValueAlloc(&arena);
    value->SetBool(true);
  }
  const StringRef path("a.list");
  record.setArray(path, values, 3);
  ASSERT_EQ(record.deleteField(StringRef("a.list[1]")), 0);
  int32_t count = 0;
  JsonValue** found = record.getArrayAndSize(path, &count);
  ASSERT_EQ(count, 3);
  EXPECT_THAT(std::vector(found, found + 3), testing::ElementsAre(values[0], nullptr, values[2]));
  // The null in the list is skipped and takes no place, so values[2] moves from index 2 to index
  // 1.
  record.setArray(StringRef("again"), found, 3);
  EXPECT_EQ(record.getArray(StringRef("again"))[1], values[2]);

  record.setArray(StringRef("none"), values, 0);
  EXPECT_EQ(record.getArrayAndSize(StringRef("none"), &count), nullptr);
  EXPECT_EQ(count, 0);
  // The field a is a document and no array, so the count must stay as it was, unlike for the empty
  // array above.
  count = 7;
  EXPECT_EQ(record.getArrayAndSize(StringRef("a"), &count), nullptr);
  EXPECT_EQ(count, 7);
}

TEST(JsonRecord, RecordsInRecords) {
  Arena arena;
  JsonRecord record(nullptr, 0, &arena, true, false, true),
      inner(nullptr, 0, &arena, false, false, true);
  inner.set(StringRef("n"), int64_t{3});
  record.set(StringRef("in"), &inner);
  // Needs no arena, as set has linked inner to its document.
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(record.getValue(StringRef("in")), nullptr), &inner);

  // The document at made comes from the path alone and has no record, so one must be created,
  // which takes an arena.
  record.set(StringRef("made.by.path"), true);
  JsonValue* made = record.getValue(StringRef("made"));
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(made, nullptr), nullptr);
  bool flag = false;
  EXPECT_EQ(
      JsonRecord::GetJsonRecordfromValue(made, &arena)->getBoolean(StringRef("by.path"), &flag), 0);
  EXPECT_TRUE(flag);
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(record.getValue(StringRef("in.n")), &arena),
            nullptr);
}

TEST(JsonRecord, DeletesItselfOnlyForNoPathAtAll) {
  Arena arena;
  JsonRecord record(nullptr, 0, &arena, false, false, true);
  EXPECT_EQ(record.deleteField(StringRef("", 0)), 0);
  EXPECT_FALSE(record.getDocument()->GetDeleteTime().IsValid());
  EXPECT_EQ(record.deleteField(StringRef()), 0);
  EXPECT_TRUE(record.getDocument()->GetDeleteTime().IsValid());
}

}  // namespace
}  // namespace vorl::fs
