#include "fs/client/fileclient/cc/tableops/json_ops.h"

#include <gmock/gmock.h>

#include <map>
#include <set>
#include <sstream>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;

void ListLeaves(const Document& doc, const std::string& prefix, std::set<std::string>* leaves) {
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    const DocKeyValue& field = *doc.GetKeyValueAtIndex(i);
    const std::string path = prefix + std::string(field.GetKey(), field.GetKeyLen());
    if (field.GetValue()->IsDocument()) {
      ListLeaves(*field.GetValue()->GetDocument(), path + ".", leaves);
    } else {
      const StringValue& text = field.GetValue()->value.v_utf8;
      leaves->insert(path + "=" + std::string(reinterpret_cast<const char*>(text.data), text.len));
    }
  }
}

// The document as text, such as "a.b=1 c=2"; all values are strings.
std::string TextOf(JsonRecord* record) {
  if (!record) return "none";
  std::set<std::string> leaves;
  ListLeaves(*record->getDocument(), "", &leaves);
  std::string text;
  for (const std::string& leaf : leaves) text += (text.empty() ? "" : " ") + leaf;
  return text;
}

// The results that a put's callback has got.
struct Results {
  static void Note(void* ctx, int* errors, int* indexes, int count) {
    auto* const self = static_cast<Results*>(ctx);
    EXPECT_FALSE(self->inCall.exchange(true));
    self->counts.push_back(count);
    for (int i = 0; i < count; ++i)
      EXPECT_TRUE(self->byIndex.emplace(indexes[i], errors[i]).second);
    if (self->then) self->then();
    self->inCall = false;
  }

  std::vector<int> counts;
  std::map<int, int> byIndex;
  std::function<void()> then;
  std::atomic<bool> inCall{false};
};

class Documents : public TableTest {
 protected:
  ~Documents() override { apiCommonFreeArenas(arena_.getNext()); }

  void NewTable(const std::vector<std::string>& paths, standin::TableOptions options = {}) {
    options.json = true;
    for (const std::string& path : paths) {
      options.families.push_back(
          {.name = "f" + std::to_string(options.families.size()), .jsonPath = path});
    }
    table_ = MakeTable("/t" + std::to_string(open_.size()), options);
  }
  StringRef Keep(const std::string& text) { return StringRef::CopyMem(StringRef(text), &arena_); }
  JsonRecord* Record(const std::string& key, const std::string& text) {
    auto* const record = new (arena_.AllocateAligned(sizeof(JsonRecord)))
        JsonRecord(Keep(key).data_, key.size(), &arena_, true, false, true);
    std::istringstream leaves(text);
    for (std::string leaf; leaves >> leaf;) {
      const size_t equals = leaf.find('=');
      record->set(Keep(leaf.substr(0, equals)), Keep(leaf.substr(equals + 1)));
    }
    return record;
  }
  std::vector<JsonRecord*> Records(int count, const std::string& more = "") {
    std::vector<JsonRecord*> records;
    for (int i = 0; i < count; ++i)
      records.push_back(Record(NumberedKey(i), "n=" + NumberedKey(i) + more));
    return records;
  }
  int Put(const std::vector<JsonRecord*>& records, Results* results, Arena* arena = nullptr) {
    const int err = jsonPut(arena ? arena : &arena_, table_, records.data(), records.size(),
                            Results::Note, results);
    table_->DrainPutBuffers();
    return err;
  }
  void Put(const std::string& key, const std::string& text) {
    Results results;
    ASSERT_EQ(0, Put({Record(key, text)}, &results));
    ASSERT_THAT(results.byIndex, ElementsAre(std::pair(0, 0)));
  }
  std::vector<StringRef> Refs(const std::vector<std::string>& texts) {
    std::vector<StringRef> refs;
    for (const std::string& text : texts) refs.push_back(Keep(text));
    return refs;
  }
  std::string Get(const std::string& key, const std::vector<std::string>& fields = {}) {
    const StringRef id = Keep(key);
    int* errors = nullptr;
    JsonRecord* record = nullptr;
    const int err =
        jsonGet(&arena_, table_, &id, 1, &errors, &record, Refs(fields).data(), fields.size());
    EXPECT_EQ(err, errors[0]);
    return err ? "error " + std::to_string(err) : TextOf(record);
  }
  // Reads the records only after the scanner was destroyed: they must not point into it.
  std::vector<std::string> Scan(const std::vector<std::string>& fields = {}, int* err = nullptr) {
    std::vector<JsonRecord*> records;
    RowConstraint constraint;
    EXPECT_EQ(
        0, getJsonRowConstraint(&constraint, &arena_, table_, Refs(fields).data(), fields.size()));
    Scanner scanner;
    const StringRef none;
    EXPECT_EQ(0, scanner.Init(client_.get(), table_, &none, &none, constraint, false, false));
    while (JsonRecord* record = scanner.jsonScanNext(&arena_, err)) records.push_back(record);
    scanner.Close();
    std::vector<std::string> texts;
    for (JsonRecord* record : records)
      texts.push_back(record->getKey().ToString() + ": " + TextOf(record));
    return texts;
  }
  void AddFamily(const std::string& path) {
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_name(path);
    family.set_jsonfamilypath(path);
    const FidMsg fid = FidOf(table_);
    ASSERT_EQ(0, Connect()->CreateColumnFamily(&fid, path.c_str(), family));
  }

  Inode* table_ = nullptr;
  Arena arena_;
};

TEST_F(Documents, AreWholeWhateverTheOrderOfFamiliesWithinFamilies) {
  const std::string whole = "a.b.c=1 a.b.d=2 a.bc=3 a.x=4 ab=5 x.a.b=6";
  const std::pair<std::vector<std::string>, std::string> reads[] = {
      {{}, whole},
      {{"a"}, "a.b.c=1 a.b.d=2 a.bc=3 a.x=4"},
      {{"a.b"}, "a.b.c=1 a.b.d=2"},
      {{"a.b.c"}, "a.b.c=1"},
      {{"a.bc"}, "a.bc=3"},
      {{"ab", "x.a.b", "a.x"}, "a.x=4 ab=5 x.a.b=6"},
      {{"a.b.c", "a"}, "a.b.c=1 a.b.d=2 a.bc=3 a.x=4"},
  };
  const std::vector<std::string> schemas[] = {
      {}, {"a.b"}, {"a", "a.b"}, {"a.b", "a"}, {"a.b.c", "x", "a"}};
  for (const std::vector<std::string>& paths : schemas) {
    SCOPED_TRACE(testing::PrintToString(paths));
    NewTable(paths);
    Put("k", whole);
    EXPECT_EQ(paths.size() + 1, servers_.Get(FidOf(table_), "k").size());
    for (const auto& [fields, expected] : reads) {
      EXPECT_EQ(expected, Get("k", fields));
      EXPECT_THAT(Scan(fields), ElementsAre("k: " + expected));
    }
  }
  for (const PutRequest& put : TableRequests<PutRequest>(PutProc)) {
    int id = 0;
    for (const auto& family : put.compressedrows(0).families()) EXPECT_EQ(++id, family.id());
  }
}

TEST_F(Documents, NameAFieldWithinItsFamily) {
  NewTable({"a", "a.b"});
  const std::tuple<const char*, int, const char*, const char*> cases[] = {
      {"a.b.c", 3, "a.b", "v.c"}, {"a.b", 3, "a.b", "v"},     {"a.b[2]", 3, "a.b", "v[2]"},
      {"a.bc", 2, "a", "v.bc"},   {"ab", 1, "default", "ab"}, {"x.a.b", 1, "default", "x.a.b"},
  };
  for (const auto& [path, id, label, inPiece] : cases) {
    FieldInFamily field;
    ASSERT_EQ(0, GetFamilyNameAndId(&arena_, table_, StringRef(path), &field));
    EXPECT_EQ(id, field.cfId) << path;
    EXPECT_EQ(label, field.cfName.view());
    EXPECT_EQ(inPiece, field.cfField.view());
  }
}

TEST_F(Documents, LeaveAloneTheFamiliesThatTheyHaveNothingFor) {
  NewTable({"a.b"});
  Put("k", "a.b=1 c=2");
  Put("k", "d=3");
  EXPECT_EQ("a.b=1 d=3", Get("k"));
  Put("k", "a=4");
  EXPECT_EQ("a=4", Get("k"));
}

TEST_F(Documents, AreCompressedIfTheTableSaysSo) {
  standin::TableOptions options;
  options.attr.set_clientcompression(true);
  NewTable({}, options);
  const std::string text = "a=" + std::string(50'000, 'x');
  for (const FileCompressionType codec : {FCT_ZLIB, FCT_OFF}) {
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_compression(codec);
    const FidMsg fid = FidOf(table_);
    ASSERT_EQ(0, client_->ModifyColumnFamily(&fid, "default", family));
    ASSERT_EQ(0, table_->table().UpdateSchema());
    Put("k", text);
    const uint32_t sent =
        TableRequests<PutRequest>(PutProc).back().compressedrows(0).payloadlength();
    EXPECT_EQ(codec == FCT_OFF, sent > 5000);
    EXPECT_TRUE(text == Get("k"));
  }
}

TEST_F(Documents, AreReadTogetherAndOutliveTheirSchema) {
  NewTable({"a"}, {.splitKeys = {"b"}});
  Put("a", "a.x=1");
  Put("c", "c=2");
  const std::vector<StringRef> ids = Refs({"c", "missing", "a"});
  int* errors = nullptr;
  JsonRecord* records[3] = {};
  ASSERT_EQ(0, jsonGet(&arena_, table_, ids.data(), 3, &errors, records));
  AddFamily("z");
  ASSERT_EQ(0, table_->table().UpdateSchema());
  EXPECT_EQ("none", Get("missing"));  // the arenas of this get come behind the others
  EXPECT_EQ("c=2", TextOf(records[0]));
  EXPECT_EQ("none", TextOf(records[1]));
  EXPECT_EQ("a.x=1", TextOf(records[2]));

  const int calls = TableCalls(GetProc);
  EXPECT_EQ(EINVAL, jsonGet(&arena_, table_, ids.data(), 3, &errors, records));
  EXPECT_EQ(calls, TableCalls(GetProc));
  InjectIntoTables(GetProc, {.status = EACCES});
  EXPECT_EQ("error 13", Get("a"));
}

TEST_F(Documents, HaveAFamilyThatIsNewToTheReader) {
  NewTable({});
  AddFamily("g");
  servers_.Put(FidOf(table_), "k", {{"g", Serialize(Record("", "v.x=1")->getDocument(), false)}});
  EXPECT_EQ("g.x=1", Get("k"));
}

TEST_F(Documents, MayHaveNothingInAFamilyThatTheServerNames) {
  NewTable({"a"});
  Put("k", "c=2");
  const auto addEmpty = [](auto* reply) {
    auto* const family = reply->mutable_rows(0)->add_values();
    family->set_id(2);
    family->set_length(0);
  };
  ForgeInTables<GetResponse>(GetProc, addEmpty);
  EXPECT_EQ("c=2", Get("k"));
  ForgeInTables<ScanResponse>(ScanProc, addEmpty);
  EXPECT_THAT(Scan(), ElementsAre("k: c=2"));
}

TEST_F(Documents, AreNotMadeOfPiecesThatDoNotFit) {
  NewTable({"a"});
  const std::string good = Serialize(Record("", "v=1")->getDocument(), false);
  const std::string other = Serialize(Record("", "w=1")->getDocument(), false);
  const struct {
    const char* what;
    std::vector<PerCFRowCol> pieces;
    const char* text;
  } cases[] = {
      {"none", {}, ""},
      {"both", {{2, StringRef(good)}, {1, StringRef(other)}}, "a=1 w=1"},
      {"an unknown family", {{3, StringRef(good)}}, nullptr},
      {"a family twice", {{1, StringRef(good)}, {1, StringRef(other)}}, nullptr},
      {"no value", {{2, StringRef(other)}}, nullptr},
      {"no bytes", {{1, {}}}, nullptr},
      {"too few bytes", {{1, {good.data(), good.size() - 1}}}, nullptr},
  };
  for (auto c : cases) {
    PerCFRowCol* pieces[2] = {};
    for (size_t i = 0; i < c.pieces.size(); ++i) pieces[i] = &c.pieces[i];
    JsonRecord record("k", 1, &arena_, true, false, false);
    EXPECT_EQ(c.text ? 0 : EINVAL,
              JsonCoDec::decode(&arena_, table_, pieces, c.pieces.size(), &record))
        << c.what;
    EXPECT_EQ(c.text ? c.text : "none", TextOf(record.getDocument() ? &record : nullptr)) << c.what;
  }
}

TEST_F(Documents, ThatAScanLosesHalfWayAreNotItsEnd) {
  NewTable({}, {.splitKeys = {NumberedKey(2)}});
  Results results;
  ASSERT_EQ(0, Put(Records(3), &results));
  int err = -1;
  EXPECT_EQ(3u, Scan({}, &err).size());
  EXPECT_EQ(0, err);
  ForgeInTables<ScanResponse>(
      ScanProc,
      [](ScanResponse* reply) {
        if (!reply->has_nextkey()) reply->set_status(EACCES);
      },
      100);
  EXPECT_THAT(Scan({}, &err), ElementsAre("k0000: n=k0000", "k0001: n=k0001"));
  EXPECT_EQ(-EACCES, err);
}

TEST_F(Documents, AreReportedInBatchesOfWhichTheLastMayFreeTheArena) {
  NewTable({});
  auto arena = std::make_unique<Arena>();
  Results results;
  results.then = [&] {
    if (results.byIndex.size() == 45) arena.reset();
  };
  ASSERT_EQ(0, Put(Records(45), &results, arena.get()));
  EXPECT_THAT(results.counts, ElementsAre(21, 21, 3));
  EXPECT_THAT(results.byIndex, testing::Each(testing::Pair(testing::_, 0)));
  EXPECT_EQ(45u, servers_.Keys(FidOf(table_)).size());
}

TEST_F(Documents, EachGetOneResultThoughTheyAreRefusedInTheMiddle) {
  NewTable({}, {.splitKeys = {NumberedKey(30)}});
  Put("a", "known=tablet");
  InjectIntoTables(TabletLookupProc, {.times = 100, .status = EACCES});
  std::vector<JsonRecord*> records = Records(45);
  records[3] = nullptr;
  records[40] = Record("empty", "");
  Results results;
  EXPECT_EQ(EACCES, Put(records, &results));
  ASSERT_EQ(45u, results.byIndex.size());
  for (const auto& [i, err] : results.byIndex) {
    EXPECT_EQ(i == 3 || i == 40 ? EINVAL : i < 30 ? 0 : EACCES, err) << i;
  }

  Results none;
  EXPECT_EQ(0, Put({nullptr, nullptr}, &none));
  EXPECT_THAT(none.byIndex, ElementsAre(std::pair(0, EINVAL), std::pair(1, EINVAL)));
}

TEST_F(Documents, ThatTheServerRefusesAreReported) {
  NewTable({});
  servers_.Inject(FidOf(table_), {.status = EACCES, .times = 2});
  Results results;
  EXPECT_EQ(0, Put(Records(1), &results));
  EXPECT_THAT(results.byIndex, ElementsAre(std::pair(0, EACCES)));

  int* errors = nullptr;
  bool* done = nullptr;
  EXPECT_EQ(EACCES,
            jsonCheckAndPut(&arena_, table_, nullptr, Records(1).data(), 1, &errors, &done));
  EXPECT_EQ(EACCES, errors[0]);
  EXPECT_FALSE(done[0]);
}

TEST_F(Documents, AreChangedUnderAConditionOnlyBehindBufferedPuts) {
  NewTable({});
  JsonRecord *const first = Record("k", "a=first"), *const second = Record("k", "a=second");
  Results results;
  ASSERT_EQ(0, jsonPut(&arena_, table_, &first, 1, Results::Note, &results));
  int* errors = nullptr;
  bool* done = nullptr;
  EXPECT_EQ(0, jsonCheckAndPut(&arena_, table_, nullptr, &second, 1, &errors, &done));
  table_->DrainPutBuffers();
  EXPECT_EQ("a=second", Get("k"));
}

TEST_F(Documents, OfManyBuffersAreReportedOneCallAtATime) {
  NewTable({}, {.splitKeys = {NumberedKey(300), NumberedKey(600)}});
  Results results;
  results.then = [&] { table_->DrainPutBuffers(); };
  ASSERT_EQ(0, Put(Records(900, " more=" + std::string(2000, 'x')), &results));
  EXPECT_EQ(900u, results.byIndex.size());
}

TEST_F(Documents, AreGoneOnceADeleteReturns) {
  NewTable({"a"}, {.splitKeys = {"m"}});
  for (const char* key : {"a", "b", "c"}) Put(key, "a=1 b=2");
  int* errors = nullptr;
  EXPECT_EQ(0, jsonDelete(&arena_, table_, Refs({"a", "c"}).data(), 2, &errors));
  EXPECT_THAT(servers_.Keys(FidOf(table_)), ElementsAre("b"));
  EXPECT_THAT(std::vector(errors, errors + 2), ElementsAre(0, 0));

  InjectIntoTables(TabletLookupProc, {.times = 100, .status = EACCES});
  EXPECT_EQ(EACCES, jsonDelete(&arena_, table_, Refs({"b", "x", "y"}).data(), 3, &errors));
  EXPECT_THAT(std::vector(errors, errors + 3), ElementsAre(EACCES, EACCES, EACCES));
}

TEST_F(Documents, AreChangedEachUnderItsOwnCondition) {
  NewTable({"a"});
  for (const char* key : {"k1", "k2"}) Put(key, "a=old b=old");
  FilterSerializer isFirst("PrefixFilter('k1')", 18);
  FilterMsg* const condition = isFirst.parseFilter();
  FilterMsg* const filters[] = {condition, condition, nullptr, nullptr};
  JsonRecord* const records[] = {Record("k1", "a=1 b=2"), Record("k2", "a=3"), nullptr,
                                 Record("k3", "b=4")};
  int* errors = nullptr;
  bool* done = nullptr;
  EXPECT_EQ(0, jsonCheckAndPut(&arena_, table_, filters, records, 4, &errors, &done));
  EXPECT_THAT(std::vector(errors, errors + 4), ElementsAre(0, 0, EINVAL, 0));
  EXPECT_THAT(std::vector(done, done + 4), ElementsAre(true, false, false, true));
  EXPECT_THAT(Scan(), ElementsAre("k1: a=1 b=2", "k2: a=old b=old", "k3: b=4"));

  EXPECT_EQ(EINVAL, jsonCheckAndDelete(&arena_, table_, filters, records, 3, &errors, &done));
  EXPECT_THAT(std::vector(done, done + 3), ElementsAre(true, false, false));
  EXPECT_THAT(servers_.Keys(FidOf(table_)), ElementsAre("k2", "k3"));
}

}  // namespace
}  // namespace vorl::fs
