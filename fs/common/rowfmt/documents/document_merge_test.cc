#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <optional>
#include <random>

#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/document_merge_testing.h"

namespace vorl::fs {
namespace {

using Options = RowColReducer::Options;

// The merge of documents that are given as text.
struct Merged {
  Merged(Options options, const std::vector<std::string>& versions,
         const std::vector<std::string>& paths = {}, const JsonReducerCallbacks* filter = nullptr) {
    const std::vector<StringRef> fields(paths.begin(), paths.end());
    options.fields = fields;
    RowColReducer reducer;
    reducer.InitRCReducer(options);
    reducer.SetJsonFilterCB(filter);
    for (const std::string& version : versions) {
      stored.push_back(Serialize(VersionText::Read(version, &arena), true));
    }
    const std::vector<StringRef> inputs(stored.begin(), stored.end());
    const int err = reducer.ReduceJson(&arena, inputs, {}, &doc);
    if (!err && doc && !doc->IsFullyDecoded()) doc->EnsureFullyDecoded();
    text = err ? "(failed)" : VersionText::Write(doc);
  }

  Arena arena;
  std::vector<std::string> stored;
  Document* doc;
  std::string text;
};

TEST(DocumentMerge, DecidesByTheStamps) {
  const Options kKeep = {.keepDeletes = true};
  const struct {
    const char* what;
    std::vector<std::string> versions;
    const char* merged;
    Options options = {};
  } kCases[] = {
      {"nothing", {}, "(nothing)"},
      {"one version", {"+1 a+1=1"}, "+1 a+1=1"},
      {"fields of both", {"+1 b+1=1", "+1~2 a+2=2"}, "+1~2 a+2=2 b+1=1"},
      {"set again", {"+1 a+1=1", "+1~2 a+2=2"}, "+1~2 a+1~2=2"},
      {"changed inside", {"+1 a+1={b+1=1}", "~2 a~2={c+2=2}"}, "+1~2 a+1~2={b+1=1 c+2=2}"},
      {"changed inside an array", {"+1 a+1=[0+1=1]", "~2 a~2=[1+2=2]"}, "+1~2 a+1~2=[0+1=1 1+2=2]"},

      {"replaced", {"+1 a+1=1", "+2-2 b+2=1"}, "+2-2 b+2=1"},
      {"deleted", {"+1 a+1=1", "-2"}, "(nothing)"},
      {"put after a delete", {"+1 a+1=1", "-2", "+3 b+3=1"}, "+3-2 b+3=1"},
      {"never created", {"~2 a+2=1"}, "(nothing)"},
      {"field deleted", {"+1 a+1=1 b+1=1", "~2 a-2"}, "+1~2 b+1=1"},
      {"field deleted and set again", {"+1 a+1={b+1=1}", "~2 a-2", "~3 a~3={c+3=1}"}, "+1~3"},
      {"field inside deleted", {"+1 a+1={b+1=1 c+1=1}", "~2 a~2={b-2}"}, "+1~2 a+1~2={c+1=1}"},
      {"all fields inside deleted", {"+1 a+1={b+1=1}", "~2 a~2={b-2}"}, "+1~2 a+1~2={}"},

      {"number, then document", {"+1 a+1=1", "~2 a+2={b+2=1}"}, "+1~2 a+2-1={b+2=1}"},
      {"document, then number", {"+1 a+1={b+1=1}", "~2 a+2=1"}, "+1~2 a+2=1"},
      {"document, number, change", {"+1 a+1={b+1=1}", "~2 a+2=1", "~3 a~3={c+3=1}"}, "+1~3 a+2=1"},
      {"array, then document", {"+1 a+1=[0+1=1]", "~2 a+2={b+2=1}"}, "+1~2 a+2-1={b+2=1}"},
      {"document, then change of an array", {"+1 a+1={b+1=1}", "~2 a~2=[0+2=1]"}, "+1~2"},
      {"at once: the greater type", {"+1 a+1=[]", "+1 a+1={}", "+1 a+1=x"}, "+1 a+1-1=[]"},
      {"at once: the greater type of value", {"+1 a+1=x", "+1 a+1=3", "+1 a+1"}, "+1 a+1=3"},
      {"at once: the greater value", {"+1 a+1=1", "+1 a+1=3", "+1 a+1=2"}, "+1 a+1=3"},
      {"null", {"+1 a+1=1", "~2 a+2"}, "+1~2 a+1~2"},

      {"delete of the document", {"+1 a+1=1", "-2"}, "-2", kKeep},
      {"delete of a field", {"+1 a+1=1", "~2 a-2"}, "+1~2 a-2", kKeep},
      {"change without what it changes",
       {"~2 a~2={b+2=1}", "~3 c+3=1"},
       "~3 a~2={b+2=1} c+3=1",
       kKeep},
      {"field that its document's delete covers", {"+1 a+1=1", "+3-2 b+3=1"}, "+3-2 b+3=1", kKeep},
      {"delete among the changes of one version",
       {"+1~5 a+1~5={x+1=1 y+5=1} b+1=1", "-3"},
       "+1~5-3 a+1~5={y+5=1}",
       kKeep},
      {"delete of a field among them",
       {"+1~5 a+1~5={x+1=1 y+5=1}", "~3 a-3"},
       "+1~5 a+1~5-3={y+5=1}",
       kKeep},
      {"old delete",
       {"+1 a+1=1 b+1=1", "~2 a-2 b~2={}", "~3 b-3"},
       "+1~3 b-3",
       {.minDelEntryTS = VersionText::kEpoch + 3, .keepDeletes = true}},
      {"old delete of the document",
       {"+1 a+1=1", "-2"},
       "(nothing)",
       {.minDelEntryTS = VersionText::kEpoch + 3, .keepDeletes = true}},
  };
  for (const auto& c : kCases) {
    auto versions = c.versions;
    EXPECT_EQ(Merged(c.options, versions).text, c.merged) << c.what;
    std::reverse(versions.begin(), versions.end());
    EXPECT_EQ(Merged(c.options, versions).text, c.merged) << c.what << ", other order";
  }
}

TEST(DocumentMerge, TellsAboutTheRow) {
  Arena arena;
  const auto read = [&](const std::string& text) { return VersionText::Read(text, &arena); };
  Document* const one = read("+3 a+3=1");
  const struct {
    const char* what;
    std::vector<Document*> docs;
    bool isOnlyDeleted;
    int64_t created, updated;
  } kCases[] = {
      {"one document", {one}, false, 3, 3},
      {"two", {one, read("~5 b+5=1")}, false, 3, 5},
      {"a delete", {one, read("-5")}, true, 5, 5},
  };
  for (const auto& c : kCases) {
    RowColReducer reducer;
    reducer.InitRCReducer({.keepDeletes = true});
    DBTimeRange range;
    reducer.SetTimeRange(&range);
    RowMeta meta;
    Document* merged;
    ASSERT_EQ(reducer.Reduce(&arena, c.docs, &meta, &merged), 0);
    EXPECT_EQ(merged == one, c.docs.size() == 1) << c.what;
    EXPECT_EQ(meta.hasDeletes_, c.isOnlyDeleted) << c.what;
    EXPECT_EQ(range.mints_, VersionText::kEpoch + c.created) << c.what;
    EXPECT_EQ(range.maxts_, VersionText::kEpoch + c.updated) << c.what;
  }
}

TEST(DocumentMerge, RefusesWhatItCannotRead) {
  const std::string good = "+1 a+1=1";
  Arena arena;
  const std::string whole = Serialize(VersionText::Read(good, &arena), true);
  for (const size_t length : {size_t{0}, size_t{3}, whole.size() - 1}) {
    const StringRef inputs[] = {StringRef(whole), {whole.data(), length}};
    Document* merged;
    EXPECT_EQ(RowColReducer().ReduceJson(&arena, inputs, {}, &merged), EINVAL) << length;
    EXPECT_EQ(merged, nullptr);
  }
}

TEST(DocumentMerge, TakesStampsThatDocumentsLack) {
  Arena arena;
  std::vector<std::string> stored;
  for (const char* text : {"+1 a+1=1", "+1 a+1=2"}) {
    Document* doc = VersionText::Read(text, &arena);
    doc->SetRowTs({});
    stored.push_back(Serialize(doc, false));
  }
  const std::vector<StringRef> inputs(stored.begin(), stored.end());
  const RowColTime times[] = {{.entryTS_ = VersionText::kEpoch + 9, .isInitialized_ = true},
                              {.entryTS_ = VersionText::kEpoch + 8, .isInitialized_ = true}};
  Document* merged;
  ASSERT_EQ(RowColReducer().ReduceJson(&arena, inputs, times, &merged), 0);
  EXPECT_EQ(VersionText::Write(merged), "+8~9 a+8~9=1");
}

TEST(DocumentMerge, DropsWhatHasExpired) {
  const struct {
    const char* what;
    std::vector<std::string> versions;
    int64_t minCellTS, ttl;
    const char* merged;
  } kCases[] = {
      {"none", {"+5 a+5=1", "~7 b+7=1"}, 5, 0, "+5~7 a+5=1 b+7=1"},
      {"the older", {"+5 a+5=1", "+7 b+7=1"}, 6, 0, "+7 b+7=1"},
      {"all", {"+5 a+5=1", "~7 b+7=1"}, 8, 0, "(nothing)"},
      {"the younger needs the older", {"+5 a+5=1", "+8 b+8=1"}, 6, 3, "+5~8 a+5=1 b+8=1"},
      {"and that one the next",
       {"+2 c+2=1", "+5 a+5=1", "+8 b+8=1"},
       6,
       3,
       "+2~8 a+5=1 b+8=1 c+2=1"},
  };
  for (const auto& c : kCases) {
    const Options options = {.minCellTS = VersionText::kEpoch + c.minCellTS, .ttl = c.ttl};
    EXPECT_EQ(Merged(options, c.versions).text, c.merged) << c.what;
  }
}

TEST(DocumentMerge, HasTheWantedFields) {
  const std::string doc =
      "+1 a+1={b+1=1 c+1={d+1=1 e+1=1} f+1=1} g+1=[0+1=1 1+1={h+1=1 i+1=1} 2+1=3]";
  const Options kFinal = {.isFinalReduce = true};
  const struct {
    const char* what;
    std::vector<std::string> paths;
    const char* merged;
    Options options = {};
  } kCases[] = {
      {"a field", {"a.c.d"}, "+1 a+1={c+1={d+1=1}}"},
      {"two in one document", {"a.b", "a.f"}, "+1 a+1={b+1=1 f+1=1}"},
      {"all of a document", {"a.c", "a.c.d"}, "+1 a+1={c+1={d+1=1 e+1=1}}"},
      {"in any order",
       {"a.c.d", "g", "a.c"},
       "+1 a+1={c+1={d+1=1 e+1=1}} g+1=[0+1=1 1+1={h+1=1 i+1=1} 2+1=3]"},
      {"none there", {"a.x", "b"}, "(nothing)"},
      {"inside a number", {"a.b.x"}, "(nothing)"},
      {"none there, but the document is",
       {"a.x"},
       "+1 a+1={}",
       {.isFinalReduce = true, .readAllCFs = true}},
      {"elements", {"g[0]", "g[2]", "g[3]"}, "+1 g+1=[0+1=1 2+1=3]", kFinal},
      {"inside an element", {"g[1].i"}, "+1 g+1=[1+1={i+1=1}]", kFinal},
      {"the whole array", {"g[]"}, "+1 g+1=[0+1=1 1+1={h+1=1 i+1=1} 2+1=3]", kFinal},
      {"not yet", {"g[0]"}, "+1 g+1=[0+1=1 1+1={h+1=1 i+1=1} 2+1=3]"},
      {"an element of a document", {"a[0]"}, "(nothing)", kFinal},
      {"malformed", {"a..b"}, "(failed)"},
  };
  for (const auto& c : kCases) {
    const Merged merged(c.options, {doc}, c.paths);
    EXPECT_EQ(merged.text, c.merged) << c.what;
    const bool picked = merged.doc && merged.doc->GetCreatedWithJsonProjectionWithArray();
    EXPECT_EQ(picked, merged.text.find("g+1=[") != std::string::npos && c.options.isFinalReduce &&
                          c.paths[0] != "g[]")
        << c.what;
  }
  // In a wanted path, an index counts the elements of the merged array: a[2] is its third one.
  EXPECT_EQ(Merged(kFinal, {"+1 a+1=[0+1=1 1+1=2 2+1=3]", "~2 a~2=[1-2 3+2=4]"}, {"a[2]"}).text,
            "+1~2 a+1~2=[2+2=4]");
}

TEST(DocumentMerge, FindsNothingBelowWhatHasBecomeAScalar) {
  const struct {
    const char* what;
    Options options;
    const char* merged;
  } kCases[] = {
      {"a reader", {}, "+1~3 z+1=1"},
      {"for storage", {.keepDeletes = true}, "+1~3 a-2 z+1=1"},
      {"for a copy", {.getDeletes = true}, "+1~3 a~3={b-3} z+1=1"},
  };
  for (const auto& c : kCases) {
    const Merged merged(c.options, {"+1 z+1=1", "~2 a+2={b+2=1}", "~3 a+3=5"}, {"a.b", "z"});
    EXPECT_EQ(merged.text, c.merged) << c.what;
  }
}

TEST(DocumentMerge, NumbersFields) {
  const struct {
    const char* what;
    std::vector<std::string> versions;
    const char* order;
  } kCases[] = {
      {"one version", {"+1 c+1=1 a+1=1 b+1=1"}, "cab"},
      {"later ones last", {"+1 c+1=1 a+1=1", "~3 b+3=1 d+3=1", "~2 e+2=1"}, "caebd"},
      {"changed ones stay", {"+1 c+1=1 a+1=1 b+1=1", "~2 d+2=1 a+2=1"}, "cabd"},
  };
  for (const auto& c : kCases) {
    const Merged merged({.insertionOrder = true}, c.versions);
    std::string order;
    for (uint32_t i = 0; const DocKeyValue* field = merged.doc->GetKeyValueAtOrderIndex(i); ++i) {
      order.append(field->GetKey(), field->GetKeyLen());
    }
    EXPECT_EQ(order, c.order) << c.what;
  }
}

TEST(DocumentMerge, TellsACopyWhatToDelete) {
  const struct {
    const char* what;
    std::vector<std::string> versions;
    std::vector<std::string> paths;
    const char* merged;
  } kCases[] = {
      {"nothing deleted", {"+1 a+1=1"}, {"a", "b"}, "+1 a+1=1"},
      {"put without a field", {"+2-2 a+2=1 c+2=1"}, {"a", "b"}, "+2-2 a+2=1 b-2"},
      {"put without a document", {"+2-2 a+2=1"}, {"a", "b.c", "b.d"}, "+2-2 a+2=1 b~2={c-2 d-2}"},
      {"a field deleted", {"+1 a+1=1 b+1=1", "~2 b-2"}, {"a", "b"}, "+1~2 a+1=1 b-2"},
      {"a document deleted", {"+1 b+1={c+1=1}", "~2 b-2"}, {"b.c"}, "+1~2 b~2={c-2}"},
      {"a number now", {"+1 b+1={c+1=1}", "~2 b+2=1"}, {"b.c"}, "+1~2 b~2={c-2}"},
      {"all deleted", {"+1 a+1=1", "-2"}, {"a"}, "-2 a-2"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Merged({.keepDeletes = true, .getDeletes = true}, c.versions, c.paths).text, c.merged)
        << c.what;
  }
}

TEST(DocumentMerge, GivesASecondaryIndexItsFields) {
  Arena arena;
  Document* old = Document::Alloc(&arena, true, false);
  const uint32_t kNumbers[] = {3, 0, 7, 9};
  const Merged merged({.siOldDoc = old, .fieldPathIndex = kNumbers},
                      {"+1 a+1={b+1=1 c+1=2} l+1=[0+1=4]", "~2 a~2={b+2=5}"},
                      {"a.b", "a.c", "x", "l[]"});
  EXPECT_EQ(merged.doc, old);
  EXPECT_EQ(merged.text, "+1~2 0+1=2 3+1~2=5 9+1=[0+1=4]");
}

TEST(DocumentMerge, AsksTheFilter) {
  std::string seen;
  const JsonReducerCallbacks filter = {&seen,
                                       [](void* ctx, DocKeyValue* field) {
                                         const std::string name(field->GetKey(),
                                                                field->GetKeyLen());
                                         *static_cast<std::string*>(ctx) += name;
                                         return name == "b" ? 1 : 0;
                                       },
                                       [](void* ctx) {
                                         *static_cast<std::string*>(ctx) += '.';
                                         return 0;
                                       }};
  EXPECT_EQ(Merged({}, {"+1 a+1={b+1=1 c+1=1} b+1=1 d+1=1"}, {}, &filter).text,
            "+1 a+1={c+1=1} d+1=1");
  EXPECT_EQ(seen, "abc..bd.");
}

TEST(DocumentMerge, GoesDeepOnASmallStack) {
  Arena arena;
  std::vector<Document*> docs;
  for (const char* name : {"b", "c"}) {
    Document* innermost = docs.emplace_back(VersionText::Read("+1", &arena));
    for (uint32_t i = 0; i < kMaxDocumentDepth; ++i) innermost = AddNested(innermost, "a", false);
    Add(innermost, name)->SetBool(true);
  }
  Document* merged = nullptr;
  OnASmallStack([&] { EXPECT_EQ(RowColReducer().Reduce(&arena, docs, nullptr, &merged), 0); });
  while (merged && merged->GetNumChild() == 1) {
    merged = merged->GetKeyValueAtIndex(0)->GetValue()->GetDocument();
  }
  ASSERT_TRUE(merged);
  EXPECT_EQ(merged->GetNumChild(), 2u);
}

// ---- What a row holds after each change, and what the merge of all changes says.

struct Row {
  std::optional<int64_t> number;  // none: the row or field is a document
  std::map<std::string, Row> fields = {};

  std::string Text() const {
    if (number) return std::to_string(*number);
    std::string text = "{";
    for (const auto& [name, field] : fields) text += name + '=' + field.Text() + ' ';
    return text + '}';
  }
};

std::string Text(const Document* doc) {
  std::string text = "{";
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    const DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    if (!field) continue;
    const DocValue& value = *field->GetValue();
    text += std::string(field->GetKey(), field->GetKeyLen()) + '=' +
            (value.IsDocument() ? Text(value.GetDocument()) : std::to_string(value.INT64Value())) +
            ' ';
  }
  return text + '}';
}

class RowChanges {
 public:
  explicit RowChanges(unsigned seed) : random_(seed) {}

  // Changes the row, and answers the version that a server stores for this change.
  std::string Change() {
    const std::string now = std::to_string(++time_);
    const uint32_t kind = Below(12);
    if (kind == 0) {
      row_.reset();
      return '-' + now;
    }
    if (kind == 1) {
      row_ = Row();
      return '+' + now + '-' + now + NewFields(&*row_, now, " ");
    }
    const bool isNew = !row_ && kind > 4;
    if (isNew) row_ = Row();
    return (isNew ? '+' : '~') + now + ' ' + ChangeField(row_ ? &*row_ : nullptr, now, kind > 4);
  }

  std::string Text() const { return row_ ? row_->Text() : "(nothing)"; }

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  std::string Name() { return std::string(1, 'a' + Below(3)); }

  std::string NewFields(Row* doc, const std::string& now, const char* before) {
    std::string text;
    for (const char* name : {"a", "b", "c"}) {
      if (Below(2)) continue;
      text += before + std::string(name) + '+' + now + NewValue(&doc->fields[name], now);
      before = " ";
    }
    return text;
  }

  std::string NewValue(Row* field, const std::string& now) {
    *field = Row();
    if (Below(3) == 0) return "={" + NewFields(field, now, "") + '}';
    field->number = time_;
    return '=' + now;
  }

  // Sets or deletes something at or below a field of `doc`, which may be missing.
  std::string ChangeField(Row* doc, const std::string& now, bool isSet) {
    const std::string name = Name();
    const auto found = doc ? doc->fields.find(name) : std::map<std::string, Row>::iterator();
    Row* field = doc && found != doc->fields.end() ? &found->second : nullptr;
    if (Below(2)) {
      Row* inside = field && !field->number ? field : nullptr;
      if (inside || !isSet) return name + '~' + now + "={" + ChangeField(inside, now, isSet) + '}';
    }
    // The delete stamp deletes older fields: the field's former value may have been a document.
    if (isSet) return name + '+' + now + '-' + now + NewValue(&doc->fields[name], now);
    if (field) doc->fields.erase(name);
    return name + '-' + now;
  }

  std::mt19937 random_;
  int64_t time_ = 0;
  std::optional<Row> row_;
};

TEST(DocumentMerge, TellsWhatTheRowHolds) {
  for (unsigned seed = 0; seed < 1000; ++seed) {
    RowChanges row(seed);
    std::vector<std::string> all, stored;
    for (int i = 0; i < 8; ++i) {
      all.push_back(row.Change());
      stored.push_back(all.back());
      // Now and then the latest versions are stored as one.
      if (i % 3 != 2) continue;
      const size_t first = stored.size() - 2;
      const Merged merged({.keepDeletes = true}, {stored.begin() + first, stored.end()});
      stored.resize(first);
      if (merged.doc) stored.push_back(merged.text);
    }
    std::shuffle(all.begin(), all.end(), std::mt19937(seed));
    for (const auto& versions : {all, stored}) {
      const Merged merged({}, versions);
      EXPECT_EQ(merged.doc ? Text(merged.doc) : "(nothing)", row.Text())
          << testing::PrintToString(versions);
    }
  }
}

}  // namespace
}  // namespace vorl::fs
