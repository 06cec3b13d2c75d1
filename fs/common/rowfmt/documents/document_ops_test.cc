#include <gmock/gmock.h>

#include <string>

#include "fs/common/rowfmt/documents/document_testing.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {
namespace {

std::string Stamps(const TimeDescriptor& node) {
  return std::string(node.GetCreateTime().IsValid() ? "c" : "") +
         (node.GetUpdateTime().IsValid() ? "u" : "") + (node.GetDeleteTime().IsValid() ? "d" : "");
}

// A document as text: its stamps and, for each field, name, order number, stamps and value:
// "cud{a0cu=1 b1cu=cu{}}". Absolute keys of elements are "@2", associative ones "~2".
std::string Show(const Document& doc) {
  std::string out = Stamps(doc) + (doc.IsArray() ? "[" : "{");
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    if (i) out += ' ';
    const DocKeyValue* field = doc.GetKeyValueAtIndex(i);
    if (!field) {
      out += '-';
      continue;
    }
    if (const ArrayIndexDescriptor* key = field->GetArrayIndexDescriptor()) {
      out += (key->type_ == ArrayIndexTypeAbsolute ? "@" : "~") + std::to_string(key->index_.time_);
    } else {
      out += std::string(field->GetKey(), field->GetKeyLen()) +
             std::to_string(field->getOrderOfField());
    }
    out += Stamps(*field) + "=";
    const DocValue& value = *field->GetValue();
    out += value.IsDocument()              ? Show(*value.GetDocument())
           : value.type == FIELD_TYPE_NULL ? "null"
                                           : std::to_string(value.INT64Value());
  }
  return out + (doc.IsArray() ? "]" : "}");
}

void Set(Document* doc, const char* path, int64_t v) {
  doc->set(StringRef(path), v);
}

int AddNumber(Document* doc, const char* path, int64_t v) {
  JsonFieldNameParser parser{StringRef(path)};
  DocValue* value = DocValue::Alloc(doc->GetArena());
  value->SetInt64(v);
  return doc->AddElement(&parser, value);
}

void SetArray(Document* doc, const char* path, int count) {
  std::vector<JsonValue*> values;
  for (int i = 0; i < count; ++i) {
    values.push_back(JsonValueAlloc(doc->GetArena()));
    values.back()->SetInt64(i);
  }
  doc->setArray(StringRef(path), values.data(), count);
}

TEST(DocumentOps, Changes) {
  const struct {
    const char* what;
    void (*change)(Document* doc);
    const char* result;
  } kCases[] = {
      {"documents on the way are made, then used",
       [](Document* doc) {
         Set(doc, "a.b.c", 1);
         Set(doc, "a.b.d", 2);
       },
       "cud{a0cu=cu{b0cu=cu{c0cu=1 d1cu=2}}}"},
      {"an existing field gets a new value",
       [](Document* doc) {
         Set(doc, "a", 1);
         Set(doc, "a", 2);
       },
       "cud{a0cu=2}"},
      {"an index makes an array with that element alone",
       [](Document* doc) {
         Set(doc, "x", 1);
         Set(doc, "a[2].b", 2);
       },
       "cud{x0cu=1 a0cu=cu[@2cu=cu{b0cu=2}]}"},
      {"an array of values, then one of them by its index",
       [](Document* doc) {
         SetArray(doc, "a", 3);
         Set(doc, "a[1]", 7);
       },
       "cud{a0cu=[~0cu=0 @1cu=7 ~2cu=2]}"},
      {"no values", [](Document* doc) { SetArray(doc, "a", -1); }, "cud{a0cu=[]}"},
      {"a path through a number changes nothing",
       [](Document* doc) {
         Add(AddNested(doc, "a", false), "n")->SetInt32(5);
         Set(doc, "a.n.x", 1);
         Set(doc, "a.n[0]", 1);
         doc->setDelete(StringRef("a.n.x"));
         EXPECT_EQ(doc->deleteField(StringRef("a.n.x")), 0);
       },
       "{a0cu={n0cu=5}}"},
      {"a malformed path changes what lies before the mistake",
       [](Document* doc) {
         Set(doc, "a..b", 1);
         EXPECT_EQ(doc->deleteField(StringRef("a..b")), EINVAL);
       },
       "cud{a0cu=cu{}}"},
      {"a new element is added without a look at the others",
       [](Document* doc) {
         EXPECT_EQ(AddNumber(doc, "a.b", 1), 0);
         EXPECT_EQ(AddNumber(doc, "a.b", 2), 0);
         EXPECT_EQ(AddNumber(doc, ".", 2), EINVAL);
       },
       "cu{a0cu={b0cud=1} a1cu={b0cud=2}}"},
      {"deletes to be stored", [](Document* doc) { doc->setDelete(StringRef("a.b")); },
       "u{a0u={b0ud=null}}"},
      {"each delete in an array has an element",
       [](Document* doc) {
         doc->setDelete(StringRef("a[1]"));
         doc->setDelete(StringRef("a[1]"));
       },
       "u{a0u=[@1ud=null @1ud=null]}"},
      {"removed fields leave their slots",
       [](Document* doc) {
         Set(doc, "a", 1);
         SetArray(doc, "b", 2);
         EXPECT_EQ(doc->deleteField(StringRef("b[0]")), 0);
         EXPECT_EQ(doc->deleteField(StringRef("a")), 0);
         EXPECT_EQ(doc->deleteField(StringRef("a")), 0);
         Set(doc, "c", 3);
       },
       "cud{- b1cu=[- ~1cu=1] c2cu=3}"},
  };
  for (const auto& [what, change, result] : kCases) {
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    change(doc);
    EXPECT_EQ(Show(*doc), result) << what;
  }
}

TEST(DocumentOps, FieldsAreFoundBesideRemovedOnes) {
  std::string names;
  for (char c = 'a'; c <= 'z'; ++c) names += c;
  for (const bool sorted : {false, true}) {
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    for (const char& name : names) Add(doc, {&name, 1})->SetInt32(name);
    if (sorted) doc->SortChildren();
    for (uint32_t removed = 0; removed <= names.size(); ++removed) {
      for (uint32_t i = 0; i < names.size(); ++i) {
        // This removes fields all over the document.
        const bool isGone = i * 9 % 26 < removed;
        EXPECT_EQ(doc->FindElement(&names[i], 1), isGone ? -1 : static_cast<int32_t>(i));
      }
      for (uint32_t i = 0; i < names.size(); ++i) {
        if (i * 9 % 26 == removed) doc->RemoveChild(i);
      }
    }
    EXPECT_EQ(doc->FindElement("", 0), -1);
  }
}

TEST(DocumentOps, AnElementOfAStoredArrayIsReplaced) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  SetArray(doc, "a", 2);
  const std::string bytes = Serialize(doc, true);
  Document* stored = Document::Alloc(&arena, true, false);
  ByteReader in(bytes.data(), static_cast<uint32_t>(bytes.size()));
  ASSERT_EQ(stored->ParseFromRowCol(&in, /*fullDecode=*/true), 0);
  Set(stored, "a[0]", 7);
  EXPECT_EQ(stored->GetValueAtPath("a", 1)->GetDocument()->GetNumChild(), 2u);
  EXPECT_EQ(stored->GetValueAtPath("a[0]", 4)->INT64Value(), 7);
}

TEST(DocumentOps, ElementsByTheirKeys) {
  Arena arena;
  Document* array = Document::Alloc(&arena, false, true);
  for (const char* index : {"4", "2"}) Add(array, index)->SetNull();
  EXPECT_EQ(array->FindElement(2), 1);
  EXPECT_EQ(array->FindElement(0), -1);
  EXPECT_EQ(array->FindElement("2", 1), -1);

  // If the elements have associative keys, FindElement takes the index as the number of the slot.
  Document* list = Document::Alloc(&arena, false, true);
  ArrayIndexDescriptor key = {.index_ = {100, 1}, .type_ = ArrayIndexTypeAssociative};
  for (uint8_t position : {7, 9}) {
    key.uniqSize_ = 1;
    key.uniq_[0] = position;
    DocKeyValue* element = AddField(list, "0");
    *element->GetArrayIndexDescriptor() = key;
  }
  EXPECT_EQ(list->FindElement(1), 1);
  EXPECT_EQ(list->FindElement(100), -1);
  EXPECT_EQ(list->FindElementInArray(key), 1);
  key.uniqSize_ = 0;  // any position
  EXPECT_EQ(list->FindElementInArray(key), 0);
  key.index_.uniq_ = 2;
  EXPECT_EQ(list->FindElementInArray(key), -1);

  bool bad;
  EXPECT_EQ(list->GetKeyValueAt(list->GetKeyValueAtIndex(1), &bad), list->GetKeyValueAtIndex(1));
  EXPECT_FALSE(bad);
  EXPECT_EQ(array->GetKeyValueAt(array->GetKeyValueAtIndex(1), &bad), array->GetKeyValueAtIndex(1));
  Document* doc = Document::Alloc(&arena, true, false);
  EXPECT_EQ(doc->GetKeyValueAt(array->GetKeyValueAtIndex(0), &bad), nullptr);
  EXPECT_TRUE(bad);
}

TEST(DocumentOps, Values) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  doc->set(StringRef("d.long"), int64_t{5});
  doc->set(StringRef("d.byte"), int8_t{-5});
  doc->set(StringRef("d.bool"), true);
  doc->set(StringRef("d.text"), StringRef("xyz"));
  doc->set(StringRef("d.bytes"), "\0\1", 2);
  SetArray(doc, "d.list", 3);

  int64_t number = 1;
  EXPECT_EQ(doc->getLong(StringRef("d.long"), &number), 0);
  EXPECT_EQ(number, 5);
  EXPECT_EQ(doc->getLong(StringRef("d.byte"), &number), EINVAL);
  EXPECT_EQ(doc->getLong(StringRef("d..long"), &number), EINVAL);
  EXPECT_EQ(number, 5);
  int8_t byte;
  EXPECT_EQ(doc->getInt8(StringRef("d.byte"), &byte), 0);
  EXPECT_EQ(byte, -5);
  EXPECT_EQ(doc->getInt8(StringRef("d.long"), &byte), EINVAL);
  bool flag = false;
  EXPECT_EQ(doc->getBoolean(StringRef("d.bool"), &flag), 0);
  EXPECT_TRUE(flag);
  EXPECT_EQ(doc->getBoolean(StringRef("d"), &flag), EINVAL);
  EXPECT_EQ(memcmp(doc->getString(StringRef("d.text"))->data, "xyz", 3), 0);
  EXPECT_EQ(doc->getString(StringRef("d.bytes")), nullptr);
  EXPECT_EQ(doc->getBytes(StringRef("d.bytes"))->len, 2u);
  EXPECT_EQ(doc->getBytes(StringRef("d.text")), nullptr);
  int32_t size;
  EXPECT_EQ(doc->getArraySize(StringRef("d.list"), &size), 0);
  EXPECT_EQ(size, 3);
  EXPECT_EQ(doc->getArraySize(StringRef("d"), &size), EINVAL);

  EXPECT_EQ(doc->getValue(StringRef("d.list[2]"))->INT64Value(), 2);
  EXPECT_EQ(doc->getValue(StringRef("d.list[]"))->GetDocument(),
            doc->getArrayDoc(StringRef("d.list")));
  EXPECT_EQ(doc->getValue(StringRef("d.list[].x")), nullptr);
  EXPECT_EQ(doc->getValue(StringRef("d.list.x")), nullptr);
  EXPECT_EQ(doc->getValue(StringRef("d[0]")), nullptr);
  EXPECT_EQ(doc->getValue(StringRef("d.long.x")), nullptr);
  EXPECT_EQ(doc->getValue(StringRef("x")), nullptr);
  EXPECT_EQ(doc->GetKeyValueAtPath("d.list[1]", 9),
            doc->getArrayDoc(StringRef("d.list"))->GetKeyValueAtIndex(1));
}

}  // namespace
}  // namespace vorl::fs
