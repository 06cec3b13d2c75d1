#include "fs/client/fileclient/cc/tableops/row_update.h"

#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/core/busy_mark.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/rowfmt/documents/document_testing.h"
#include "fs/proto/quibraserver.pb.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;

// All operations are about this row.
const std::string RowKey = "row";

struct TestIncrement final : ApiCommonIncrement {
  void encodeRowConstraintMsg(RowConstraint* columns, bool, bool) override {
    columns->add_qualifiers()->set_family(1);
    columns->mutable_qualifiers(0)->add_qualifiers("n");
  }
  int getNumColumns() override { return 1; }
  void encodeIncDeltas(IncrementRequest* request) override { request->add_amount(5); }
  StringRef* getKey() override { return new StringRef(RowKey); }
  void releaseKey(StringRef* key) override { delete key; }
  int processResponse(IncrementResponse* reply) override {
    value = reply->cells(0).newvalue();
    return 0;
  }
  int64_t value = -1;
};

std::string SmallDocument() {
  Arena arena;
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->set(StringRef("a"), int64_t{1});
  return Serialize(doc, false);
}

std::string Condition(std::string_view text) {
  return FilterSerializer(text.data(), text.size()).parseFilter()->SerializeAsString();
}

// Each operation answers its error code, and stores in `seen_` what else the caller learns.
struct Operations : TableRig {
  using TableRig::TableRig;

  void NewTable(bool json, bool wireSecurity = false) {
    standin::TableOptions options = {
        .splitKeys = {"m"}, .json = json, .wireSecurity = wireSecurity};
    if (!json) options.families = {{"f"}};
    options.attr.set_isquibratable(isStream_);
    table_ = MakeTable("/t" + std::to_string(open_.size()), options);
    if (!json) servers_.PutCell(FidOf(table_), RowKey, "f", "q", "old");
    seen_.clear();
  }
  std::string Cell(const char* qualifier) {
    return servers_.GetCell(FidOf(table_), RowKey, "f", qualifier).value_or("none");
  }

  int Read(bool multi) {
    TestGets read({RowKey});
    const int err = read.Run(table_, multi);
    if (!err) seen_ = read.rows[0];
    return err;
  }
  int Get() { return Read(false); }
  int MultiGet() { return Read(true); }
  int Scan() {
    TestScan scan(RowKey.c_str());
    const int err = scan.Run(table_);
    for (const std::string& row : scan.rows) seen_ += row;
    return err;
  }
  int Increment() {
    TestIncrement increment;
    const int err = apiCommonIncrement(&increment, table_, client_.get(), flush_);
    seen_ = std::to_string(increment.value);
    return err;
  }
  int Append() {
    TestPut row(RowKey, "q", "er");
    row.put.setNeedResult(true);
    const int err = apiCommonAppend(&row.put, table_, client_.get(), flush_, true);
    seen_ = TextOf(row.put.result.get(), table_);
    return err;
  }
  int CheckAndChange(char type, const char* expected) {
    TestPut row(RowKey, "q", "new", type);
    StringRef key(RowKey), qualifier("q"), value(expected);
    const int err =
        apiCommonCheckAndPutOrDeleteRPC(&row.put, table_, client_.get(), flush_, &key, 1,
                                        &qualifier, expected ? &value : nullptr, true);
    seen_ = (row.put.getStatus() ? "done " : "not done ") + Cell("q");
    return err;
  }
  int CheckAndPut() { return CheckAndChange(ApiCommonPut::SyncPut, "old"); }
  int UpdateIf(const std::string& expected, bool checkForNonExist = false) {
    TestPut put(RowKey, "r", "new"), erase(RowKey, "q", "", ApiCommonPut::AsyncDeleteColumns);
    std::vector<ApiCommonPut*> rows = {&put.put, &erase.put};
    VorlCRowConstraint checked;
    checked.addColumn("f", "q").id = 1;
    const std::string condition = Condition("ValueFilter(=, 'binary:" + expected + "')");
    StringRef key(RowKey), filter(condition);
    const int err =
        apiCommonUpdateAndGetRPC(rows, table_, client_.get(), flush_, &key, checkForNonExist,
                                 &checked, checkForNonExist ? nullptr : &filter, true, false);
    seen_ = (put.put.getStatus() ? "done " : "not done ") + Cell("q") + " " + Cell("r");
    return err;
  }
  int Update() { return UpdateIf("old"); }
  int ChangeDocument(const std::string& document, const std::string& condition, bool isDelete) {
    VorlCUpdateAndGet outcome;
    StringRef key(RowKey), record(document);
    int family = 1;
    const int err =
        apiCommonUpdateAndGetRPC(&outcome, table_, client_.get(), flush_, &key, &record, &family, 1,
                                 nullptr, 0, StringRef(condition), isDelete, false, false);
    EXPECT_EQ(err, outcome.updateStatus);
    seen_ = (outcome.condStatus ? "refused " : "held ") +
            std::to_string(servers_.Keys(FidOf(table_)).size());
    return err;
  }
  int JsonUpdate() { return ChangeDocument(SmallDocument(), "", false); }
  int Put() {
    TestPut row(RowKey, "q", "new");
    std::vector<ApiCommonPut*> rows = {&row.put};
    return apiCommonPutOrDelete(rows, table_, client_.get(), true, true, false);
  }

  int FeedStatistics() {
    TopicFeedStatInfo statistics;
    return client_->QuibraTopicFeedStat(table_, RowKey, "s", &statistics);
  }

  Inode* table_ = nullptr;
  bool isStream_ = false;  // what NewTable() makes
  bool flush_ = false;
  std::string seen_;
};

struct Operation {
  const char* name;
  int (Operations::*run)();
  int procedure;
  const char* seen;
};
const Operation AllOperations[] = {
    {"get", &Operations::Get, GetProc, "f:q=old"},
    {"multi-tablet get", &Operations::MultiGet, MultiTabletGetProc, "f:q=old"},
    {"scan", &Operations::Scan, ScanProc, "f:q=old"},
    {"increment", &Operations::Increment, IncrementProc, "5"},
    {"append", &Operations::Append, AppendProc, "f:q=older"},
    {"check-and-put", &Operations::CheckAndPut, CheckAndPutProc, "done new"},
    {"update", &Operations::Update, UpdateAndGetProc, "done none new"},
    {"JSON update", &Operations::JsonUpdate, JsonUpdateAndGetProc, "held 1"},
};

class RowOperations : public testing::Test, public Operations {
 protected:
  // Makes a table, and lets the client look up the row's tablet.
  void Prepare(const Operation& operation) {
    NewTable(operation.procedure == JsonUpdateAndGetProc);
    TabletRef tablet;
    ASSERT_EQ(0, table_->table().tablets().GetTabletEntry(RowKey, &tablet));
    clock().TakeSleeps();
  }
};

TEST_F(RowOperations, FollowTheirRow) {
  const std::pair<const char*, std::function<void(const FidMsg&)>> events[] = {
      {"nothing", [](const FidMsg&) {}},
      {"a split", [&](const FidMsg& table) { servers_.Split(table, "p"); }},
      {"a merge", [&](const FidMsg& table) { servers_.Merge(table, "a"); }},
      {"a move", [&](const FidMsg& table) { servers_.Move(table, RowKey); }},
  };
  for (const Operation& operation : AllOperations) {
    for (const auto& [what, event] : events) {
      SCOPED_TRACE(std::string(operation.name) + " after " + what);
      Prepare(operation);
      event(FidOf(table_));
      EXPECT_EQ(0, (this->*operation.run)());
      EXPECT_EQ(operation.seen, seen_);
    }
  }
}

TEST_F(RowOperations, LearnOfANewFamily) {
  const std::unique_ptr<ClusterClient> other = Connect();
  for (const Operation& operation : AllOperations) {
    Prepare(operation);
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_name("g");
    if (table_->table().json()) family.set_jsonfamilypath("g");
    const FidMsg fid = FidOf(table_);
    ASSERT_EQ(0, other->CreateColumnFamily(&fid, "g", family));
    ASSERT_FALSE(table_->table().schema()->FindFamily("g"));
    EXPECT_EQ(0, (this->*operation.run)()) << operation.name;
    EXPECT_TRUE(table_->table().schema()->FindFamily("g")) << operation.name;
  }
}

TEST_F(RowOperations, EndWithWhatNoOtherTabletWouldChange) {
  for (const Operation& operation : AllOperations) {
    for (const int code : {EFBIG, ENOSYS, EOPNOTSUPP, EACCES, ESTALE}) {
      SCOPED_TRACE(std::string(operation.name) + " after " + std::to_string(code));
      Prepare(operation);
      standin::Fault fault = {.times = 100};
      (code == ENOSYS ? fault.refuse : fault.status) = code == ENOSYS ? 2 : code;
      InjectIntoTables(operation.procedure, fault);
      if (operation.procedure == MultiTabletGetProc) {
        EXPECT_EQ(0, MultiGet());
        InjectIntoTables(GetProc, fault);
      }
      const bool negated = operation.procedure == ScanProc && code != ENOSYS && code != ESTALE;
      EXPECT_EQ(negated ? -code : code, (this->*operation.run)());
      Heal();
    }
  }
}

TEST_F(RowOperations, SlowDownWhileNoTabletHasTheirRow) {
  for (const Operation& operation : std::span(AllOperations).subspan(2)) {
    Prepare(operation);
    InjectIntoTables(operation.procedure, {.times = 3, .status = ERANGE});
    EXPECT_EQ(0, (this->*operation.run)()) << operation.name;
    EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100, 200)) << operation.name;
    Heal();

    // A tablet that moves. Some operations ask its old server twice before they believe it.
    Prepare(operation);
    InjectIntoTables(operation.procedure, {.times = 4, .status = ESTALE});
    EXPECT_EQ(0, (this->*operation.run)()) << operation.name;
    EXPECT_THAT(clock().TakeSleeps(), testing::Contains(100)) << operation.name;
    Heal();
  }
}

// The row moves again behind each of the first look-ups. During a pause it may move, too, so an
// operation looks for it after its pauses.
TEST_F(RowOperations, PauseBeforeTheyLookForTheirRow) {
  std::vector<Operation> operations(std::begin(AllOperations), std::end(AllOperations));
  operations.push_back({"put", &Operations::Put, PutProc, ""});
  operations.push_back({"feed statistics", &Operations::FeedStatistics, TopicFeedStatProc, ""});
  const std::pair<const char*, std::function<void(int)>> events[] = {
      {"moves", [&](int) { servers_.Move(FidOf(table_), RowKey); }},
      {"splits", [&](int n) { servers_.Split(FidOf(table_), "r" + std::to_string(n)); }},
  };
  for (const Operation& operation : operations) {
    for (const auto& [what, event] : events) {
      SCOPED_TRACE(std::string(operation.name) + " while its tablet " + what);
      isStream_ = operation.procedure == TopicFeedStatProc;
      Prepare(operation);
      Fid asked = servers_.Tablets(FidOf(table_)).back().fid();
      event(0);
      std::atomic<uint64_t> lookedUpAt = 0;
      std::atomic<int> lookups = 0;
      ForgeInTables<TabletLookupResponse>(
          TabletLookupProc,
          [&, &what = what, &event = event](TabletLookupResponse* reply) {
            lookedUpAt = clock().SteadyMillis();
            // So the sleeping thread holds up no work for the server's other tablets.
            if (*what == 'm') {
              const ServerName busy =
                  client_->cidCache_.busyPlaces().NameOf(asked.cid(), asked.cinum());
              EXPECT_TRUE(busy);
              EXPECT_EQ(busy, table_->table().tablets().ServerOf(RowKey)) << "so others wait there";
            }
            asked = Fid(reply->desc(0).fid());
            if (++lookups <= 3) event(lookups);
          },
          100);
      EXPECT_EQ(0, (this->*operation.run)());
      EXPECT_EQ(lookedUpAt, clock().SteadyMillis());
      EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100, 200, 300));
      Heal();
    }
  }
}

// Each of them needs a thread to wait.
TEST_F(RowOperations, DontWaitForATabletThatManyHaveGivenUp) {
  for (const Operation& operation : AllOperations) {
    if (operation.procedure == MultiTabletGetProc) continue;  // leaves it to a plain get
    SCOPED_TRACE(operation.name);
    Prepare(operation);
    InjectIntoTables(operation.procedure, {.times = 1000, .status = ESTALE});
    for (int alone = 0; alone < 2; ++alone) {
      EXPECT_NE(0, (this->*operation.run)());
      EXPECT_THAT(clock().TakeSleeps(), testing::Contains(400));
    }
    // The last one, and another that has waited at the same time.
    const Fid tablet = servers_.Tablets(FidOf(table_)).back().fid();
    BusyMark other(client_->cidCache_.busyPlaces());
    other.Set(tablet.cid(), tablet.cinum());
    EXPECT_FALSE(other.GoesOn(/*isPatient=*/false));
    const std::string path = table_->name();
    client_->Close(table_, true);
    open_.pop_back();
    table_ = OpenTable(path);
    EXPECT_NE(0, (this->*operation.run)());
    EXPECT_THAT(clock().TakeSleeps(), testing::Not(testing::Contains(400)));
    clock().Advance(2000);
    EXPECT_NE(0, (this->*operation.run)());
    EXPECT_THAT(clock().TakeSleeps(), testing::Contains(400));
    Heal();
  }
}

TEST_F(RowOperations, AreNotSentForNobody) {
  for (const Operation& operation : AllOperations) {
    Prepare(operation);
    ThreadIdentity nobody(UserWithoutGroups());
    EXPECT_NE(0, (this->*operation.run)()) << operation.name;
    EXPECT_EQ(0, TableCalls(operation.procedure)) << operation.name;
  }
}

TEST(SecureRowOperations, GoThroughEncrypted) {
  Operations rig({.name = "secure", .secure = true});
  for (const Operation& operation : AllOperations) {
    rig.NewTable(operation.procedure == JsonUpdateAndGetProc, true);
    EXPECT_EQ(0, (rig.*operation.run)()) << operation.name;
    EXPECT_EQ(operation.seen, rig.seen_) << operation.name;
  }
}

TEST_F(RowOperations, ComeBehindBufferedPutsIfTheyAskTo) {
  for (const Operation& operation : std::span(AllOperations).subspan(3)) {
    for (const bool flush : {false, true}) {
      Prepare(operation);
      TestPut row(RowKey, "", "", ApiCommonPut::BufferedDeleteRow);
      const int putsBefore = TableCalls(PutProc);
      ASSERT_EQ(0, row.Buffer(table_));
      flush_ = flush;
      EXPECT_EQ(0, (this->*operation.run)());
      EXPECT_EQ(putsBefore + flush, TableCalls(PutProc)) << operation.name;
      table_->DrainPutBuffers();
    }
  }
}

TEST_F(RowOperations, WriteOnlyIfTheirConditionHolds) {
  const struct {
    char type;
    const char* expected;
    int err;
    const char* seen;
  } cases[] = {
      {ApiCommonPut::SyncPut, "other", 0, "not done old"},
      {ApiCommonPut::SyncPut, nullptr, 0, "not done old"},
      {ApiCommonPut::SyncDeleteRow, "other", 0, "not done old"},
      {ApiCommonPut::SyncDeleteRow, "old", 0, "done none"},
      {ApiCommonPut::AsyncDeleteColumns, "old", 0, "done none"},
      {ApiCommonPut::BufferedPut, "old", -EINVAL, "not done old"},
  };
  for (const auto& c : cases) {
    NewTable(false);
    EXPECT_EQ(c.err, CheckAndChange(c.type, c.expected));
    EXPECT_EQ(c.seen, seen_);
  }
  EXPECT_EQ(0, UpdateIf("other"));
  EXPECT_EQ("not done old none", seen_);
  EXPECT_EQ(0, UpdateIf("", /*checkForNonExist=*/true));
  EXPECT_EQ("not done old none", seen_);

  NewTable(true);
  ASSERT_EQ(0, JsonUpdate());
  for (const int unread : {0, EINVAL, EAGAIN, ERANGE}) {
    ForgeInTables<UpdateAndGetResponse>(JsonUpdateAndGetProc, [unread](auto* reply) {
      reply->mutable_rows(0)->set_updatestatus(unread);
    });
    EXPECT_EQ(0, ChangeDocument(SmallDocument(), Condition("PrefixFilter('x')"), true));
    EXPECT_EQ("refused 1", seen_);
  }
  EXPECT_EQ(0, ChangeDocument(SmallDocument(), Condition("PrefixFilter('r')"), true));
  EXPECT_EQ("held 0", seen_);
}

TEST_F(RowOperations, CountTheConditionOnlyForDocuments) {
  NewTable(false);
  ASSERT_EQ(0, Update());
  const auto binary = TableRequests<UpdateAndGetRequest>(UpdateAndGetProc)[0].rows(0);
  EXPECT_GT(binary.filtermsglength(), 0u);
  EXPECT_TRUE(binary.checkconstraint().has_readallcfs());
  for (const CompressedRow& row : binary.mutations()) {
    EXPECT_EQ(RowKey.size() + row.families(0).length(), row.payloadlength());
  }

  NewTable(true);
  const std::string document = SmallDocument(), condition = Condition("PrefixFilter('r')");
  const struct {
    std::string record;
    bool isDelete;
    std::string payload;
  } cases[] = {
      {document, false, RowKey + document + condition},
      {"", false, RowKey + Bytes({0x00, 0x14, 0x00}) + condition},
      {document, true, RowKey + condition},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(0, ChangeDocument(c.record, condition, c.isDelete));
    const auto sent = TableRequests<UpdateAndGetRequest>(JsonUpdateAndGetProc).back().rows(0);
    EXPECT_EQ(condition.size(), sent.filtermsglength());
    EXPECT_EQ(c.payload.size(), sent.mutations(0).payloadlength());
    EXPECT_EQ(XorCrc32::ComputeAt(c.payload.data(), 0, c.payload.size()), sent.mutations(0).crc());
    EXPECT_EQ(!c.isDelete, sent.mutations(0).families_size());
  }
  EXPECT_EQ(EINVAL, ChangeDocument("", "", true));
  EXPECT_EQ(3, TableCalls(JsonUpdateAndGetProc));
}

TEST_F(RowOperations, OfADocumentMarkTheTabletThatTheyWaitForAsBusy) {
  Prepare(AllOperations[7]);
  const Fid tablet = table_->table().tablets().FindCached(RowKey)->fid;
  const auto isMarked = [&] {
    return client_->cidCache_.busyPlaces().NameOf(tablet.cid(), tablet.cinum()) != NoServer;
  };
  std::vector<bool> seen;
  servers_.Inject(FidOf(table_), {.status = EAGAIN, .times = 2, .matches = [&](std::string_view) {
                                    seen.push_back(isMarked());
                                    return true;
                                  }});
  EXPECT_EQ(0, JsonUpdate());
  EXPECT_THAT(seen, ElementsAre(false, true));
  EXPECT_FALSE(isMarked());
}

TEST_F(RowOperations, OfADocumentGoByItsRowsStatus) {
  const struct {
    int status;
    int times;
    int err;
    int calls;
    std::vector<uint64_t> firstSleeps;
  } cases[] = {
      {EAGAIN, 2, 0, 3, {100, 200}},
      {EAGAIN, 100, EINVAL, 16, {100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1000}},
      {ERANGE, 1, 0, 2, {}},
      {EACCES, 1, EACCES, 1, {}},
      {ENOSPC, 1, EINVAL, 1, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.status);
    Prepare(AllOperations[7]);
    const int before = TableCalls(JsonUpdateAndGetProc);
    servers_.Inject(FidOf(table_), {c.status, c.times});
    EXPECT_EQ(c.err, JsonUpdate());
    EXPECT_EQ(c.calls, TableCalls(JsonUpdateAndGetProc) - before);
    std::vector<uint64_t> sleeps = clock().TakeSleeps();
    if (sleeps.size() > 11) sleeps.resize(11);
    EXPECT_EQ(c.firstSleeps, sleeps);
  }
}

TEST_F(RowOperations, RefuseRepliesWithAnotherNumberOfAnswers) {
  NewTable(false);
  ForgeInTables<IncrementResponse>(IncrementProc, [](auto* reply) { reply->add_cells(); });
  EXPECT_EQ(EINVAL, Increment());
  EXPECT_EQ("-1", seen_);
  ForgeInTables<AppendResponse>(AppendProc, [](auto* reply) { reply->clear_newvalues(); });
  EXPECT_EQ(-EINVAL, Append());
  EXPECT_EQ("?", seen_);
  NewTable(true);
  ForgeInTables<UpdateAndGetResponse>(JsonUpdateAndGetProc, [](auto* r) { r->clear_rows(); });
  EXPECT_EQ(EINVAL, JsonUpdate());
}

TEST_F(RowOperations, AppendOnlyWhatIsSynchronous) {
  NewTable(false);
  TestPut row(RowKey, "q", "er", ApiCommonPut::AsyncPut);
  EXPECT_EQ(EINVAL, apiCommonAppend(&row.put, table_, client_.get(), false, false));
  EXPECT_EQ("old", Cell("q"));
}

TEST_F(RowOperations, DeleteWhatIsntNewerThanTheirTime) {
  table_ = MakeTable("/times", {.families = {{"f", 9}}});
  for (const int ts : {5, 20})
    servers_.PutCell(FidOf(table_), RowKey, "f", "q", std::to_string(ts), ts);
  StringRef key(RowKey), qualifier("q");
  for (const auto& [upTo, value, left] : {std::tuple(10, "20", "20"), {20, "20", "none"}}) {
    TestPut erase(RowKey, "", "", ApiCommonPut::SyncDeleteRow);
    erase.put.setTimeStamp(upTo);
    StringRef expected(value);
    EXPECT_EQ(0, apiCommonCheckAndPutOrDeleteRPC(&erase.put, table_, client_.get(), false, &key, 1,
                                                 &qualifier, &expected, true));
    EXPECT_TRUE(erase.put.getStatus());
    EXPECT_EQ(left, Cell("q"));
  }
}

TEST_F(RowOperations, DeleteSeveralVersionsOfAColumn) {
  table_ = MakeTable("/versions", {.families = {{"f", 9}}});
  for (const int ts : {1, 2, 3})
    servers_.PutCell(FidOf(table_), RowKey, "f", "q", std::to_string(ts), ts);
  TestPut erase(RowKey, "q", "", ApiCommonPut::AsyncDeleteExact, 2);
  std::vector<VorlCKeyValue>& cells = erase.put.rc.columnFamilies[0]->kvs;
  cells.emplace_back("q", "", 3, false);
  for (VorlCKeyValue& cell : cells) cell.deleteColumn = true;
  ASSERT_EQ(0, erase.Buffer(table_));
  table_->DrainPutBuffers();
  EXPECT_EQ("1", Cell("q"));
}

}  // namespace
}  // namespace vorl::fs
