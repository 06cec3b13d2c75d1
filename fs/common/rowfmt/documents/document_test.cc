#include "fs/common/rowfmt/documents/document.h"

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <memory>
#include <new>

#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

using ::testing::HasSubstr;

constexpr TimeAndUniq kRow{0x0000017F12345678, 300};

Document* NewRoot(Arena* arena) {
  return Document::Alloc(arena, true, false);
}

// Reads from a copy of just the right size, so that a sanitizer notices every read past its end.
struct Parsed {
  explicit Parsed(std::string_view bytes, bool fullDecode = true, bool partial = false)
      : copy(new uint8_t[bytes.size()]), doc(NewRoot(&arena)) {
    std::copy(bytes.begin(), bytes.end(), copy.get());
    ByteReader in(copy.get(), static_cast<uint32_t>(bytes.size()), partial);
    err = doc->ParseFromRowCol(&in, fullDecode);
  }

  std::unique_ptr<uint8_t[]> copy;
  Arena arena;
  Document* doc;
  int err;
};

// ---- The bytes that servers and stored rows rely on.

TEST(DocumentBytes, Fields) {
  static const std::string kLongText(300, 'x'), kText251(251, 'x'), kText252(252, 'x');
  static const DecimalValue kDecimal{2, 10, 3, reinterpret_cast<const int8_t*>("\x01\x02\x03")};
  static const DecimalValue kLongDecimal{2, 10, 20,
                                         reinterpret_cast<const int8_t*>(kLongText.data())};
  const auto kLong = [](const std::string& text) {
    return StringValue{reinterpret_cast<const uint8_t*>(text.data()),
                       static_cast<uint32_t>(text.size())};
  };
  const struct {
    const char* what;
    const char* name;  // null: element 7 of an array
    std::function<void(DocValue*)> set;
    std::string bytes;  // of the field
  } kCases[] = {
      {"number", "a", [](DocValue* v) { v->SetInt32(5); }, Bytes({6, 1, 5, 0, 'a', 5, 0, 0, 0})},
      {"long name and text", "twelve_bytes", [&](DocValue* v) { v->SetUtf8(kLong(kLongText)); },
       Bytes({3, 0xDC, 0x0C, 0x2C, 0x01, 5, 0}) + "twelve_bytes" + kLongText},
      {"null", "n", [](DocValue* v) { v->SetNull(); }, Bytes({1, 1, 5, 0, 'n'})},
      {"true", "yes", [](DocValue* v) { v->SetBool(true); }, Bytes({2, 0x83, 5, 0}) + "yes"},
      {"false", "yes", [](DocValue* v) { v->SetBool(false); }, Bytes({2, 0x03, 5, 0}) + "yes"},
      {"short time", "t", [](DocValue* v) { v->SetTimestamp(1); }, Bytes({13, 0x11, 5, 0, 't', 1})},
      {"long time", "t", [](DocValue* v) { v->SetTimestamp(int64_t{1} << 32); },
       Bytes({13, 0x81, 5, 0, 't', 0, 0, 0, 0, 1, 0, 0, 0})},
      {"time before the epoch", "t", [](DocValue* v) { v->SetTimestamp(-1); },
       Bytes({13, 0x81, 5, 0, 't'}) + std::string(8, '\xFF')},
      {"decimal", "d", [](DocValue* v) { v->SetDecimal(&kDecimal); },
       Bytes({10, 0x61, 5, 0, 'd', 0x35, 0x0A, 0x02, 1, 2, 3})},
      {"long decimal", "d", [](DocValue* v) { v->SetDecimal(&kLongDecimal); },
       Bytes({10, 0xC1, 27, 5, 0, 'd', 0xF5, 20, 0, 0, 0, 0x0A, 0x02}) + std::string(20, 'x')},
      {"element", nullptr, [](DocValue* v) { v->SetInt64(-2); },
       Bytes({7, 8, 5, 0, 7, 0, 0, 0, 0xFE}) + std::string(7, '\xFF')},
      {"null element", nullptr, [](DocValue* v) { v->SetNull(); }, Bytes({1, 0, 5, 0, 7, 0, 0, 0})},
      {"true element", nullptr, [](DocValue* v) { v->SetBool(true); },
       Bytes({2, 1, 5, 0, 7, 0, 0, 0})},
      {"longest inline text", nullptr, [&](DocValue* v) { v->SetUtf8(kLong(kText251)); },
       Bytes({3, 0xFB, 5, 0, 7, 0, 0, 0}) + kText251},
      {"text a byte longer", nullptr, [&](DocValue* v) { v->SetUtf8(kLong(kText252)); },
       Bytes({3, 0xFC, 0xFC, 5, 0, 7, 0, 0, 0}) + kText252},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Arena arena;
    Document* root = NewRoot(&arena);
    std::string expected = c.bytes + '\0';
    if (c.name) {
      c.set(Add(root, c.name));
    } else {
      c.set(Add(AddNested(root, "a", true), "7"));
      const auto length = static_cast<char>(expected.size());
      expected = (expected.size() < 12    ? Bytes({17, length << 4 | 1})
                  : expected.size() < 256 ? Bytes({17, 0xC1, length})
                                          : Bytes({17, 0xD1, length, 1})) +
                 Bytes({5, 0, 'a'}) + expected + '\0';
    }
    EXPECT_EQ(Serialize(root, false), Bytes({0, 0}) + expected);

    Parsed again(Bytes({0, 0}) + expected);
    EXPECT_EQ(again.err, 0);
    EXPECT_EQ(Serialize(again.doc, false), Bytes({0, 0}) + expected);
  }
}

TEST(DocumentBytes, OrderNumbersKeepTheOrderOfInsertion) {
  Arena arena;
  Document* root = NewRoot(&arena);
  for (const char* name : {"b", "aa", "a"}) Add(root, name)->SetNull();
  const std::string bytes = Serialize(root, false);
  EXPECT_EQ(bytes, Bytes({0, 0, 1, 1, 5, 2, 'a', 1, 2, 5, 1, 'a', 'a', 1, 1, 5, 0, 'b', 0}));
  Parsed parsed(bytes);
  EXPECT_EQ(parsed.doc->GetKeyValueAtIndex(2)->getOrderOfField(), 0u);
  EXPECT_TRUE(parsed.doc->IsSorted());
}

TEST(DocumentBytes, Header) {
  Arena arena;
  Document* root = NewRoot(&arena);
  EXPECT_EQ(Serialize(root, false), Bytes({0, 0, 0}));
  root->SetRowTs(kRow);
  root->SetUpdateTime({kRow.time_ + 1000, kRow.uniq_});
  const std::string kHeader = Bytes({0x05, 0x78, 0x56, 0x34, 0x12, 0x7F, 0x01, 0x2C, 0x01});
  EXPECT_EQ(Serialize(root, false), kHeader + Bytes({0x04, 0}));
  EXPECT_EQ(Serialize(root, true), kHeader + Bytes({0x08, 0x40, 0x00, 0xE8, 0x03, 0}));

  // A field that an update deletes has no create stamp.
  DocKeyValue* deleted = AddField(root, "x");
  deleted->GetValue()->SetNull();
  deleted->ResetCreateTime();
  deleted->SetDeleteTimeValid();
  const std::string bytes = Serialize(root, false);
  EXPECT_EQ(bytes[0], 0x0D);
  EXPECT_TRUE(Parsed(bytes).doc->HasDeletes());
}

// A number that is written in too few bytes would be read as another one.
TEST(DocumentBytes, NumbersTakeAsFewBytesAsTheyFitIn) {
  const struct {
    uint64_t number;
    uint32_t ofValue, ofTime, ofLength;
  } kCases[] = {
      {0xFF, 1, 1, 1},    {0x100, 2, 2, 2},      {0xFFFF, 2, 2, 2},
      {0x10000, 4, 4, 4}, {UINT32_MAX, 4, 4, 4}, {uint64_t{UINT32_MAX} + 1, 8, 6, 4},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.number);
    Arena arena;
    Document* root = NewRoot(&arena);
    root->SetRowTs(kRow);
    const auto small = static_cast<uint32_t>(std::min<uint64_t>(c.number, UINT32_MAX));
    const DecimalValue decimal{small, small, 0, nullptr};
    Add(root, "d")->SetDecimal(&decimal);
    Add(root, "t")->SetTimestamp(c.number);
    const TimeAndUniq changed = {kRow.time_ + c.number, small};
    AddField(root, "u")->SetUpdateTime(changed);
    root->GetKeyValueAtIndex(2)->GetValue()->SetNull();
    const std::string bytes = Serialize(root, true);
    EXPECT_EQ(bytes.size(), 29 + c.ofValue + c.ofTime + 3 * c.ofLength);

    const Parsed parsed(bytes);
    ASSERT_EQ(parsed.err, 0);
    const auto field = [&](uint32_t i) { return parsed.doc->GetKeyValueAtIndex(i); };
    EXPECT_EQ(field(0)->GetValue()->value.v_decimal->scale, small);
    EXPECT_EQ(field(0)->GetValue()->value.v_decimal->precision, small);
    EXPECT_EQ(field(1)->GetValue()->TimestampValue(), c.number);
    EXPECT_EQ(field(2)->GetUpdateTime(), changed);
  }
}

// ---- Sizes and writing.

TEST(Document, ListOfChildrenGrows) {
  Arena arena;
  Document* root = NewRoot(&arena);
  for (int i = 0; i < 9; ++i) Add(root, "a")->SetInt8(i);
  root->RemoveChild(3);
  Add(root, "b")->SetInt8(9);
  EXPECT_EQ(root->GetNumChild(), 10u);
  EXPECT_EQ(root->GetKeyValueAtIndex(3), nullptr);
  EXPECT_EQ(root->GetKeyValueAtIndex(9)->getOrderOfField(), 9u);
  for (uint32_t i = 4; i < 10; ++i) {
    EXPECT_EQ(root->GetKeyValueAtIndex(i)->GetValue()->INT64Value(), i);
  }
}

// Prefixes and bits of names make look-ups and sorting quick. All the same a document has to behave
// like a map.
TEST(Document, KeepsFieldsByName) {
  for (unsigned seed = 0; seed < 300; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    Arena arena;
    Document* doc = NewRoot(&arena);
    std::map<std::string, int64_t> expected;  // owns the names
    for (int64_t i = 0; i < 60; ++i) {
      std::string name(1 + random() % 10, 'a');
      for (char& c : name) c = "ab\x01\xFF"[random() % 4];
      const auto entry = expected.insert_or_assign(name, i).first;
      const StringRef path(std::string_view(entry->first));
      doc->set(path, i);
      if (random() % 8) continue;
      EXPECT_EQ(doc->deleteField(path), 0);
      entry->second = -1;
    }
    const auto check = [&](Document* d) {
      for (const auto& [name, value] : expected) {
        int64_t found = -1;
        d->getLong(StringRef(std::string_view(name)), &found);
        EXPECT_EQ(found, value);
      }
    };
    check(doc);
    const std::string bytes = Serialize(doc, false);
    check(doc);
    Parsed parsed(bytes);
    check(parsed.doc);
    auto next = expected.begin();
    for (uint32_t i = 0; i < parsed.doc->GetNumChild(); ++i, ++next) {
      while (next->second < 0) ++next;
      const DocKeyValue* field = parsed.doc->GetKeyValueAtIndex(i);
      EXPECT_EQ(std::string_view(field->GetKey(), field->GetKeyLen()), next->first);
    }
  }
}

TEST(Document, IsMeasuredAnewAfterAChangeBelow) {
  Arena arena;
  Document* root = NewRoot(&arena);
  Document* list = AddNested(AddNested(root, "d", false), "list", true);
  const auto append = [&](uint32_t place) {
    DocKeyValue* element = AddField(list, "0");
    *element->GetArrayIndexDescriptor() = ArrayIndexDescriptor::AssociativeFromIndex(place);
    element->GetValue()->SetInt8(static_cast<int8_t>(place));
  };
  for (uint32_t i = 0; i < 10; ++i) append(i);
  const std::string small = Serialize(root, false);
  EXPECT_THAT(small, HasSubstr(Bytes({4, 1, 5, 0x01, 7, 7})));
  for (uint32_t i = 10; i < 256; ++i) append(i);
  const std::string large = Serialize(root, false);
  EXPECT_EQ(large.size(), root->GetRowColSerializedSize(false));
  EXPECT_THAT(large, HasSubstr(Bytes({4, 1, 5, 0x41, 0, 7, 7})));
}

TEST(Document, RefusesToWriteWhatChangedSinceItWasMeasured) {
  Arena arena;
  Document* root = NewRoot(&arena);
  Document* nested = AddNested(root, "d", false);
  DocumentSerializeContext ctx;
  root->InitContext(false, &ctx);
  std::string buffer(root->GetRowColSerializedSizeWithCtx(&ctx), '\0');
  Add(nested, "late")->SetInt64(1);
  BufferSink sink(buffer.data(), static_cast<uint32_t>(buffer.size()));
  ByteWriter writer(AppendBytes, &sink);
  EXPECT_EQ(root->RowColSerializeWithCtx(&writer, &ctx), EINVAL);
}

TEST(Document, WhatCannotBeWritten) {
  const struct {
    const char* what;
    std::function<void(Document*)> build;
  } kCases[] = {
      {"a value that was never set", [](Document* doc) { Add(doc, "a"); }},
      {"a field without a value", [](Document* doc) { AddField(doc, "a")->SetValue(nullptr); }},
      {"more than 4 GiB",
       [](Document* doc) {
         for (const char* name : {"a", "b"}) Add(doc, name)->SetUtf8({nullptr, UINT32_MAX - 99});
       }},
      {"a text that is too long by itself",
       [](Document* doc) { Add(doc, "a")->SetUtf8(nullptr, StringRef("", uint64_t{1} << 32)); }},
      {"a stamp beside none", [](Document* doc) { AddField(doc, "a")->SetCreateTime(kRow); }},
  };
  for (const auto& c : kCases) {
    Arena arena;
    Document* root = NewRoot(&arena);
    c.build(root);
    EXPECT_EQ(Serialize(root, true), "") << c.what;
  }
}

// ---- Reading.

TEST(Document, WhatCannotBeRead) {
  const struct {
    const char* what;
    std::string bytes;
    int err;
    int partialErr;
    const char* message;
  } kCases[] = {
      {"nothing", "", 22, 999, ""},
      {"no end after the header", Bytes({0, 0}), 22, 999, "Failed to parse the doc as read failed"},
      {"no end after a field", Bytes({0, 0, 1, 1, 0, 0, 'a'}), 22, 999,
       "Failed to parse the doc as peek failed"},
      {"half a name", Bytes({0, 0, 1, 2, 0, 0, 'a'}), 22, 999, "Failed to parse the child type 1"},
      {"half a number", Bytes({0, 0, 6, 1, 0, 0, 'a', 1, 2}), 22, 999, "child type 6"},
      {"half a text", Bytes({0, 0, 3, 0x31, 0, 0, 'a', 1, 2}), 22, 22, "child type 3"},
      {"unknown type", Bytes({0, 0, 0x12, 0}), 22, 22, "Invalid type (18) in the json document"},
      {"a date of 9 bytes", Bytes({0, 0, 11, 0x91, 0, 0, 'a', 1, 2, 3, 4, 5, 6, 7, 8, 9, 0}), 22,
       22, "child type 11"},
      {"an explicit stamp beside none", Bytes({0, 0, 1, 1, 2, 1, 0, 9, 0, 'a', 0}), 22, 22, ""},
      {"a position of 5 bytes",
       Bytes({0, 0, 17, 0xC1, 13, 0, 0, 'a', 1, 0, 0, 0xC1, 1, 5, 1, 2, 3, 4, 5, 0, 0}), 22, 22,
       "child type 17"},
      {"a position's length of 5 bytes",
       Bytes({0, 0, 17, 0xC1, 13, 0, 0, 'a', 1, 0, 0, 0xC1, 5, 1, 0, 0, 0, 0, 5, 0, 0}), 22, 22,
       "child type 17"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    testing::internal::CaptureStdout();
    EXPECT_EQ(Parsed(c.bytes).err, c.err);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(c.message));
    EXPECT_EQ(Parsed(c.bytes, true, true).err, c.partialErr);
  }
}

TEST(Document, PresetStampsStayWhenTheHeaderHasNone) {
  Arena arena;
  Document* doc = NewRoot(&arena);
  doc->SetRowTs(kRow);
  const std::string bytes = Bytes({0, 5, 1, 1, 5, 0, 'a', 0});
  ByteReader in(bytes.data(), 8);
  EXPECT_EQ(doc->ParseFromRowCol(&in, /*fullDecode=*/true), 0);
  EXPECT_EQ(doc->GetRowTs(), kRow);
  EXPECT_EQ(doc->GetKeyValueAtIndex(0)->GetUpdateTime(), kRow);
}

// A row's families may come in any order. So the root may have other families' fields before its
// own family is read into it.
TEST(Document, ReadsBesideTheFieldsThatItHas) {
  Arena arena;
  Document* doc = NewRoot(&arena);
  doc->set(StringRef("m"), int64_t{1});
  const std::string bytes = Bytes({0, 5, 4, 1, 5, 0, 'a', 2, 4, 1, 5, 1, 'z', 3, 0});
  ByteReader in(bytes.data(), static_cast<uint32_t>(bytes.size()));
  ASSERT_EQ(doc->ParseFromRowCol(&in, /*fullDecode=*/true), 0);
  for (const char* name : {"a", "m", "z"}) EXPECT_GE(doc->FindElement(name, 1), 0) << name;
  EXPECT_THAT(Serialize(doc, false), HasSubstr(Bytes({'a', 2, 7, 1, 5, 0, 'm'})));
}

TEST(Document, LazilyParsed) {
  const std::string kBody = Bytes({3, 0x31, 5, 0, 'a', 'x', 'y', 'z', 0});
  Parsed doc(Bytes({0, 5}) + kBody, false);
  EXPECT_EQ(doc.err, 0);
  EXPECT_EQ(Serialize(doc.doc, false), Bytes({0, 5}) + kBody);
  doc.doc->SetRowTs({7, 0});
  EXPECT_EQ(Serialize(doc.doc, false), Bytes({1, 7, 0, 0, 0, 0, 0, 5}) + kBody);
  EXPECT_EQ(doc.doc->GetRowColSerializedSize(false), 8 + kBody.size());
  EXPECT_EQ(doc.doc->EnsureFullyDecoded(), 0);
  EXPECT_EQ(doc.doc->GetNumChild(), 1u);
  EXPECT_EQ(Serialize(doc.doc, false), Bytes({1, 7, 0, 0, 0, 0, 0, 5}) + kBody);
}

TEST(Document, StaysAsItWasWhenItsStoredBodyIsDamaged) {
  const std::string kBytes = Bytes({0, 5, 1, 1, 5, 0, 'a', 6, 1, 5, 0, 'b', 1, 2});
  Parsed doc(kBytes, false);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(doc.doc->EnsureFullyDecoded(), EINVAL);
    EXPECT_FALSE(doc.doc->IsFullyDecoded());
    EXPECT_EQ(Serialize(doc.doc, false), kBytes);
  }
}

struct Watcher {
  std::string seen;
  uint32_t startError = 0, endError = 0;

  JsonParserCallbacks Callbacks() {
    return {this, [](void* w, Document*) { Self(w) += '<'; },
            [](void* w, DocKeyValue* field, uint32_t offset) {
              Self(w) += std::string(field->GetKey(), field->GetKeyLen()) + std::to_string(offset);
              return static_cast<Watcher*>(w)->startError;
            },
            [](void* w, DocKeyValue*) {
              Self(w) += ')';
              return static_cast<Watcher*>(w)->endError;
            },
            [](void* w, Document*) { Self(w) += '>'; }};
  }
  static std::string& Self(void* w) { return static_cast<Watcher*>(w)->seen; }
};

TEST(Document, ShowsEveryFieldToItsWatchers) {
  const std::string kBytes =
      Bytes({0, 0, 16, 0x61, 0, 0, 'd', 1, 1, 0, 0, 'e', 0, 1, 1, 0, 1, 'f', 0});
  const struct {
    uint32_t startError, endError;
    int err;
    const char* seen;
    const char* message;
  } kCases[] = {
      {0, 0, 0, "<d2e7))f13)>", ""},
      {5, 0, 5, "<d2>", "Json parser startnode callback failed with error 5\n"},
      {0, 6, 6, "<d2e7)>", "Json parser endnode callback failed with error 6\n"},
  };
  for (const auto& c : kCases) {
    Watcher first, second{"", c.startError, c.endError};
    JsonParserCallbacks tables[] = {first.Callbacks(), second.Callbacks()};
    JsonParserCallbacks* list[5] = {&tables[0], &tables[1]};
    Arena arena;
    ByteReader in(kBytes.data(), static_cast<uint32_t>(kBytes.size()));
    testing::internal::CaptureStdout();
    EXPECT_EQ(NewRoot(&arena)->ParseFromRowCol(&in, /*fullDecode=*/true, list, 2), c.err);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(c.message));
    EXPECT_EQ(second.seen, c.seen);
    EXPECT_EQ(NewRoot(&arena)->ParseFromRowCol(&in, /*fullDecode=*/true, list, 5), EINVAL);
  }
}

// ---- Depth.

TEST(Document, NestsAsDeepAsASmallStackAllows) {
  OnASmallStack([] {
    Arena arena;
    Document* root = NewRoot(&arena);
    Document* innermost = root;
    for (uint32_t i = 0; i < kMaxDocumentDepth; ++i) innermost = AddNested(innermost, "a", i % 2);
    const std::string bytes = Serialize(root, true);
    ASSERT_NE(bytes, "");
    Parsed parsed(bytes);
    EXPECT_EQ(parsed.err, 0);
    EXPECT_EQ(Serialize(parsed.doc, true), bytes);
    AddNested(innermost, "a", false);
    EXPECT_EQ(Serialize(root, true), "");
  });
}

TEST(Document, RefusesDeeperOnes) {
  std::string bytes = Bytes({0, 0});
  for (int i = 0; i < 100000; ++i) bytes += Bytes({16, 1, 0, 0, 'a'});
  testing::internal::CaptureStdout();
  OnASmallStack([&] { EXPECT_EQ(Parsed(bytes, true, true).err, EINVAL); });
  testing::internal::GetCapturedStdout();
}

// ---- Everything at once.

TEST(Document, RandomOnesComeBack) {
  for (unsigned seed = 0; seed < 2000; ++seed) {
    Arena arena;
    Document* doc = RandomDocuments(&arena, seed).Make();
    for (const bool storeFullTs : {false, true}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", full time-stamps " << storeFullTs);
      const std::string bytes = Serialize(doc, storeFullTs);
      ASSERT_EQ(bytes.size(), doc->GetRowColSerializedSize(storeFullTs));
      Parsed whole(bytes), lazy(bytes, false);
      ASSERT_EQ(whole.err, 0);
      ASSERT_TRUE(Serialize(whole.doc, storeFullTs) == bytes);
      ASSERT_TRUE(Serialize(lazy.doc, storeFullTs) == bytes);
      ASSERT_EQ(lazy.doc->EnsureFullyDecoded(), 0);
      ASSERT_TRUE(Serialize(lazy.doc, storeFullTs) == bytes);
    }
  }
}

// Whatever the bytes are, reading them gives an error or a document that can be written again.
void Survives(const std::string& bytes) {
  for (const bool fullDecode : {false, true}) {
    Parsed parsed(bytes, fullDecode);
    if (parsed.err == 0 && parsed.doc->EnsureFullyDecoded() == 0) {
      EXPECT_NE(Serialize(parsed.doc, true), "");
    }
  }
}

// A callback throws when it finds no memory for the bytes.
TEST(Document, ItsWriterMayThrow) {
  Arena arena;
  Document* const doc = NewRoot(&arena);
  doc->set(StringRef("a"), int64_t{1});
  ByteWriter out([](void*, const uint8_t*, uint64_t) { throw std::bad_alloc(); }, nullptr);
  EXPECT_THROW(doc->RowColSerialize(&out, false), std::bad_alloc);
}

TEST(Document, SurvivesDamage) {
  testing::internal::CaptureStdout();
  for (unsigned seed = 0; seed < 40; ++seed) {
    Arena arena;
    const std::string bytes = Serialize(RandomDocuments(&arena, seed).Make(), seed % 2);
    if (bytes.size() > 1000) continue;
    for (size_t i = 0; i < bytes.size(); ++i) {
      Survives(bytes.substr(0, i));
      for (const int change : {0x01, 0x10, 0x80, 0xFF}) {
        std::string damaged = bytes;
        damaged[i] ^= change;
        Survives(damaged);
      }
    }
  }
  testing::internal::GetCapturedStdout();
}

}  // namespace
}  // namespace vorl::fs
