#include <gmock/gmock.h>

#include <future>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/bulkload/bulk_testing.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"

// Replaces StartBackgroundThread, so that it fails within Init once `threadsLeft` more workers have
// started.
static std::atomic<int> threadsLeft{-1};
static thread_local bool isInInit = false;
static std::atomic<int> workersRunning{0};
using ThreadStarter = int(std::function<void()>, vorl::fs::BackgroundThread*);
ThreadStarter RealStart asm(
    "__real__ZN4vorl2fs21StartBackgroundThreadESt8functionIFvvEEPNS0_16BackgroundThreadE");
ThreadStarter StartOrFail asm(
    "__wrap__ZN4vorl2fs21StartBackgroundThreadESt8functionIFvvEEPNS0_16BackgroundThreadE");
int StartOrFail(std::function<void()> run, vorl::fs::BackgroundThread* thread) {
  if (!isInInit) return RealStart(std::move(run), thread);
  if (threadsLeft-- == 0) return EAGAIN;
  ++workersRunning;
  return RealStart([run] { run(), --workersRunning; }, thread);
}

namespace vorl::fs {
namespace {

using standin::Fault;
using std::to_string;
using ::testing::Each;
using ::testing::ElementsAre;
using Sleeps = std::vector<uint64_t>;

class BulkLoad : public testing::Test, protected BulkRig {
 protected:
  void TearDown() override {
    ExpectNoComplaints();
    EXPECT_EQ(0, workersRunning);
  }

  int Init(BulkLoader* loader, Inode* table, const char* uuid = "") {
    isInInit = true;
    const int err = loader->Init(client_.get(), table, StringRef(uuid));
    isInInit = false;
    return err;
  }

  void Begin(Inode* table, uint32_t flushSize = 0, const char* uuid = "") {
    table_ = table;
    loader_ = std::make_unique<BulkLoader>(flushSize);
    ASSERT_EQ(0, Init(loader_.get(), table, uuid));
  }
  // Appends rows with numbered keys. Their only cell has the key as its value, and then `padding`
  // dots.
  void AppendRows(int from, int to, size_t padding = 0) {
    for (int i = from; i < to; ++i) {
      const std::string key = NumberedKey(i);
      ASSERT_EQ(0, Append(loader_.get(), key, {{1, OneCell(key + std::string(padding, '.'))}}));
    }
  }
  void ExpectRows(int count, size_t padding = 0) {
    const std::vector<std::string> keys = servers_.Keys(FidOf(table_));
    ASSERT_EQ(count, keys.size());
    for (const std::string& key : keys) {
      ASSERT_TRUE(key + std::string(padding, '.') ==
                  servers_.GetCell(FidOf(table_), key, "f", "q"));
    }
  }

  // The imported spills of the latest table, in the order of their keys.
  std::vector<ImportSegment> Segments() {
    std::vector<ImportSegment> segments;
    for (const auto& request : TableRequests<ImportSegmentRequest>(ImportSegmentProc)) {
      segments.insert(segments.end(), request.segments().begin(), request.segments().end());
    }
    std::ranges::sort(segments, {}, [](const ImportSegment& one) {
      return std::pair(one.startkey(), one.endkey());
    });
    return segments;
  }

  standin::Node& MasterOfFirstTablet() {
    const int cid = servers_.Tablets(FidOf(table_))[0].fid().cid();
    int number = 0;
    while (!cluster_.IsMaster(cid, number)) ++number;
    return cluster_.server(number);
  }

  Inode* table_ = nullptr;
  std::unique_ptr<BulkLoader> loader_;
};

TEST_F(BulkLoad, FullModeSendsSegmentsOfOneTabletEach) {
  RpcBinding::timeoutSeconds_ = 7;
  Begin(TableToLoad(true, {.splitKeys = {"k0100", "k5000"}}), 0, "the uuid");
  EXPECT_EQ(300, RpcBinding::timeoutSeconds_);
  EXPECT_EQ(EINVAL, loader_->Init(client_.get(), table_, {}));
  const int lookups = TableCalls(TabletLookupProc);
  AppendRows(0, 5001, 1000);
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ExpectRows(5001, 1000);
  EXPECT_EQ(EINVAL, Append(loader_.get(), "z", {}));

  // A row has 1025 bytes, and a spill ends with the row that takes it beyond 2 MiB.
  std::vector<std::string> spills;
  for (const ImportSegment& segment : Segments()) {
    spills.push_back(segment.startkey() + "-" + segment.endkey() +
                     (segment.has_isfirstsegment() ? " first" : ""));
    EXPECT_EQ("the uuid", segment.smentry().uuid());
  }
  EXPECT_THAT(spills, ElementsAre("k0000-k0099 first", "k0100-k2146", "k2147-k4193", "k4194-k4999",
                                  "k5000-k5000"));
  EXPECT_EQ(5, Files());
  EXPECT_EQ(3, TableCalls(TabletLookupProc) - lookups);
  for (const auto& request : TableRequests<ImportSegmentRequest>(ImportSegmentProc)) {
    EXPECT_EQ(table_->table().schemaVersion(), request.schemaversion());
  }
}

TEST_F(BulkLoad, IncrementalModeSendsEachFileAlone) {
  Begin(TableToLoad(false, {.splitKeys = {"k3000"}}));
  AppendRows(0, 3002, 1000);
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ExpectRows(3002, 1000);
  std::set<std::string> spills;
  for (const auto& request : TableRequests<ImportBucketRequest>(ImportBucketProc)) {
    spills.insert(request.startkey() + "-" + request.endkey() + " " +
                  to_string(request.numlogicalblocks()));
  }
  EXPECT_THAT(spills, ElementsAre("k0000-k2999 382", "k3000-k3001 2"));
  for (const auto& create :
       Requests<CreateDanglingWithTimeoutRequest>(CreateDanglingWithTimeoutProc)) {
    EXPECT_EQ(FSTRegSpill, create.fsubtype());
  }
  EXPECT_EQ(2, Files());
}

TEST_F(BulkLoad, FamiliesAreCompressedAsTheSchemaSaysAtTheStart) {
  Inode* const table = TableToLoad(true);
  const FidMsg fid = FidOf(table);
  // These families come after the table was opened.
  for (const FileCompressionType type : {FCT_OLDLZF, FCT_LZ4, FCT_ZLIB, FCT_OFF, FCT_OFF}) {
    ColumnFamilyAttr attr;
    attr.mutable_schfamily()->set_compression(type);
    static int number = 0;
    ASSERT_EQ(0, client_->CreateColumnFamily(&fid, ("c" + to_string(++number)).c_str(), attr));
  }
  Begin(table);
  RowValues values;
  for (int id = 3; id <= 7; ++id) values.emplace_back(id, OneCell(std::string(20'000, 'a' + id)));
  ASSERT_EQ(0, Append(loader_.get(), "k", values));
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  EXPECT_EQ(5, servers_.Get(fid, "k").size());

  // Three blocks for each family that is compressed, five for the last two, which adjoin, and one
  // in front.
  EXPECT_EQ(15, Segments().at(0).numlogicalblocks());
  EXPECT_EQ(15, Segments().at(0).smentry().usage().numlogicalblocks());
  std::map<uint64_t, int> compressed;
  for (const auto& write : Requests<WriteFileRequest>(FileWriteMCProc)) {
    if (write.blockinfo(0).iscompressed())
      compressed[write.offset() >> 16] = write.compressortype();
  }
  EXPECT_EQ((std::map<uint64_t, int>{{8, FCT_OLDLZF}, {9, FCT_LZ4}, {10, FCT_ZLIB}}), compressed);
}

TEST_F(BulkLoad, AFamilysTimesCoverAllItsCells) {
  const std::string now = to_string(kRowColDefaultVersion);
  const struct {
    const char* what;
    std::vector<std::string> rows;
    int64_t min, max;
  } kCases[] = {
      {"dated", {"a 7=x 5=y", "b 9=z", ""}, 5, 9},
      {"compact", {"a 1200@1300=x"}, 1200, 1200},
      {"deletes", {"-3 a !8 4=x"}, 3, 8},
      {"the server's time", {"a " + now + "=x"}, 0, INT64_MAX},
      {"mixed", {"a 5=x", "a " + now + "=x"}, 0, INT64_MAX},
  };
  int number = 0;
  for (const auto& c : kCases) {
    Begin(TableToLoad(true));
    for (const std::string& row : c.rows) {
      ASSERT_EQ(0, Append(loader_.get(), NumberedKey(++number), {{1, CellStream(row)}}, {2, 2}));
    }
    ASSERT_EQ(0, loader_->FinishBulkLoad()) << c.what;
    const TimeRange range = Segments().back().smentry().families(0).timerange();
    EXPECT_EQ(std::pair(c.min, c.max), std::pair(range.mints(), range.maxts())) << c.what;
  }
  Begin(TableToLoad(true));
  ASSERT_EQ(0, Append(loader_.get(), "x", {{1, OneCell("v", -4)}}));
  ASSERT_EQ(0, Append(loader_.get(), "y", {{1, OneCell("v")}}));
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  EXPECT_EQ(-4, Segments().back().smentry().families(0).timerange().mints());

  // The times of one spill don't reach into the next.
  Begin(TableToLoad(true), 1);
  ASSERT_EQ(0, Append(loader_.get(), "y1", {{1, OneCell("v", 3)}}));
  ASSERT_EQ(0, Append(loader_.get(), "y2", {{1, OneCell("v", 6)}}));
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  EXPECT_EQ(6, Segments().back().smentry().families(0).timerange().mints());
}

TEST_F(BulkLoad, ABadRowEndsTheLoad) {
  const std::string cell = OneCell("v");
  standin::TableOptions wide;
  RowValues all;
  for (int id = 1; id <= 65; ++id) {
    if (id <= 64) wide.families.push_back({"f" + to_string(id)});
    all.emplace_back(id, cell);
  }
  const struct {
    const char* what;
    std::string key;
    RowValues values;
    int code = EINVAL;
    bool json = false;
  } kCases[] = {
      {"the same key", "k\x80", {{1, cell}}},
      {"its prefix", "k", {{1, cell}}},
      {"a lower byte", "k\x7f", {{1, cell}}},
      {"a longer key", std::string("k\x80\0", 3), {{1, cell}}, 0},
      {"64 families", "l", {all.begin(), all.end() - 1}, 0},
      {"65 families", "l", all},
      {"an unknown family", "l", {{1, cell}, {65, cell}}},
      {"a family twice", "l", {{1, cell}, {2, cell}, {1, cell}}},
      {"cells cut short", "l", {{1, cell}, {2, cell.substr(0, cell.size() - 1)}}},
      {"bytes behind the cells", "l", {{1, cell + "x"}}},
      {"a document among cells", "l", {{1, std::string(jsondeleteCFBuf)}}},
      {"a document", "l", {{1, std::string(jsondeleteCFBuf)}}, 0, true},
      {"half a header", "l", {{1, "\xff"}}, EINVAL, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Begin(TableToLoad(true, c.json ? standin::TableOptions{.json = true} : wide));
    const int files = Files();
    // A row without values counts for the order, too.
    ASSERT_EQ(0, Append(loader_.get(), "k\x80", {}));
    EXPECT_EQ(c.code, Append(loader_.get(), c.key, c.values));
    EXPECT_EQ(0, Append(loader_.get(), c.code ? "a" : "m", {}));
    EXPECT_EQ(c.code, loader_->FinishBulkLoad());
    EXPECT_EQ(c.code == 0, Files() - files);
  }
}

TEST_F(BulkLoad, RowsWithoutValuesSendNothing) {
  Begin(TableToLoad(true, {.splitKeys = {"b", "c"}}));
  const int lookups = TableCalls(TabletLookupProc);
  ASSERT_EQ(0, Append(loader_.get(), "", {}));
  ASSERT_EQ(0, Append(loader_.get(), "b", {{1, ""}, {2, ""}}));
  EXPECT_EQ(0, loader_->FinishBulkLoad());
  EXPECT_EQ(0, Files() + Imports() + TableCalls(TabletLookupProc) - lookups);

  Begin(table_);
  ASSERT_EQ(0, Append(loader_.get(), "a", {{1, ""}}));
  AppendRows(0, 1);
  EXPECT_EQ(0, loader_->FinishBulkLoad());
  ASSERT_EQ(1, Segments().size());
  EXPECT_TRUE(Segments()[0].isfirstsegment());
}

TEST_F(BulkLoad, ActsOnEachAnswer) {
  using Script = std::vector<standin::ImportAnswer>;
  using Change = void (standin::TableService::*)(const FidMsg&, const std::string&);
  const auto times = [](int count, standin::ImportAnswer answer) { return Script(count, answer); };
  const struct {
    const char* what;
    Script script;
    int result, requests, files;
    Sleeps sleeps = {};
    Change change = nullptr;  // happens to the table once the spill has its tablet
    const char* at = "";
    int moreIfIncremental = 0;  // how many requests more an incremental load sends
  } kCases[] = {
      {"0", {}, 0, 1, 1},
      {"16 six times", times(6, {EBUSY}), 0, 7, 1, Sleeps(6, 20'000)},
      {"16 seven times", times(7, {EBUSY}), 0, 8, 2, Sleeps(6, 20'000)},
      {"16 eight times", times(8, {EBUSY}), 0, 9, 2, Sleeps(7, 20'000)},
      {"34", {{ERANGE}}, 0, 2, 1},
      {"34 without end",
       times(11, {ERANGE}),
       0,
       12,
       1,
       {100, 200, 400, 800, 1600, 3200, 6400, 12800, 20'000, 20'000}},
      {"77 alone", times(3, {EBADFD}), 0, 4, 4, {100, 200}},
      {"77 with a key inside", {{EBADFD, "k0015"}}, 0, 2, 3, {}, nullptr, "", 1},
      {"77 with the first key", times(2, {EBADFD, "k0010"}), 0, 3, 3, {100}},
      {"77 with a key behind", times(2, {EBADFD, "x"}), 0, 3, 3, {100}},
      {"77 with an empty key", times(2, {EBADFD, ""}), 0, 3, 3, {100}},
      {"a split ends the pauses",
       {{ERANGE}, {ERANGE}, {EBADFD, "k0015"}, {ERANGE}, {ERANGE}},
       0,
       5,
       3,
       {100},
       nullptr,
       "",
       2},
      {"116 from a tablet that is still there", times(3, {ESTALE}), 0, 4, 1, {100, 200}},
      {"116 without end",
       times(99, {ESTALE}),
       ESTALE,
       10,
       1,
       {100, 200, 400, 800, 1600, 3200, 6400, 12800}},
      {"116 before and after much 34",
       {{116}, {34}, {34}, {34}, {34}, {34}, {34}, {34}, {34}, {34}, {34}, {116}},
       0,
       13,
       1,
       {100, 200, 400, 800, 1600, 3200, 6400, 12800, 20'000, 20'000, 20'000}},
      {"95", {{EOPNOTSUPP}}, EOPNOTSUPP, 1, 1},
      // The spill's file stays in the old container, so the new tablet answers EBADFD.
      {"the tablet has moved", {}, 0, 3, 2, {}, &standin::TableService::Move},
      {"it was split below", {}, 0, 3, 2, {}, &standin::TableService::Split, "k0005"},
      {"it was split inside", {}, 0, 3, 3, {}, &standin::TableService::Split, "k0015"},
  };
  for (const char* mode : {"full", "full, with a status for the whole request", "incremental"}) {
    const bool full = *mode == 'f';
    if (strstr(mode, "whole")) {
      ForgeInTables<ImportSegmentResponse>(
          ImportSegmentProc,
          [](ImportSegmentResponse* reply) {
            if (reply->segments().empty() || reply->segments(0).has_splitkey()) return;
            reply->set_status(reply->segments(0).status());
            if (reply->status()) reply->clear_segments();
          },
          INT32_MAX);
    }
    for (const auto& c : kCases) {
      SCOPED_TRACE(std::string(c.what) + ", " + mode);
      Begin(TableToLoad(full));
      const int files = Files(), requests = Imports();
      AppendRows(10, 20, 40);
      servers_.ScriptImports(FidOf(table_), c.script);
      if (c.change) (servers_.*c.change)(FidOf(table_), c.at);
      EXPECT_EQ(c.result, loader_->FinishBulkLoad());
      EXPECT_EQ(c.requests + (full ? 0 : c.moreIfIncremental), Imports() - requests);
      EXPECT_EQ(c.files, Files() - files);
      // An incremental load sends two halves one by one, so they are refused in two rounds.
      const bool twoRounds = !full && c.moreIfIncremental == 2;
      EXPECT_EQ(twoRounds ? Sleeps(2, 100) : c.sleeps, clock().TakeSleeps());
      ExpectRows(c.result ? 0 : 10, 40);
    }
  }
}

TEST_F(BulkLoad, TheHalvesOfASpillInherit) {
  Begin(TableToLoad(true));
  for (int i = 0; i < 4; ++i) {
    const RowValues values = {{2, OneCell("inlined", 10 + i)},
                              {1, OneCell(std::string(9000, i), 5)}};
    ASSERT_EQ(0, Append(loader_.get(), NumberedKey(i), values));
  }
  servers_.Split(FidOf(table_), "k0002");
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  std::vector<std::string> spills;
  for (const ImportSegment& segment : Segments()) {
    const TimeRange& range = segment.smentry().families(1).timerange();
    spills.push_back(segment.startkey() + "-" + segment.endkey() + " " + to_string(range.mints()) +
                     "-" + to_string(range.maxts()) + (segment.isfirstsegment() ? " first" : ""));
  }
  EXPECT_THAT(spills, ElementsAre("k0000-k0001 10-13 first", "k0000-k0003 10-13 first",
                                  "k0002-k0003 10-13"));
  EXPECT_EQ(std::string(9000, 3), servers_.GetCell(FidOf(table_), "k0003", "f", "q"));
  EXPECT_EQ("inlined", servers_.GetCell(FidOf(table_), "k0003", "g", "q"));

  Begin(TableToLoad(true, {.splitKeys = {"k0011"}}));
  AppendRows(10, 13);
  servers_.Split(FidOf(table_), "k0012");
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  for (const ImportSegment& segment : Segments()) {
    if (segment.startkey() > "k0010") {
      EXPECT_FALSE(segment.isfirstsegment());
    }
  }
}

TEST_F(BulkLoad, DocumentsKeepTheirStampsAndTimesThroughASplit) {
  Begin(TableToLoad(true, {.json = true}));
  const auto textOf = [](int i) { return std::string(1 + 5000 * i, 'a' + i); };
  for (int i = 0; i < 4; ++i) {
    Arena arena;
    Document* const document = Document::Alloc(&arena, true, false);
    const TimeAndUniq stamp = {uint64_t{1'700'000'000'000} + i, 7};
    document->SetRowTs(stamp);
    document->SetCreateTime(stamp);
    document->SetUpdateTime({stamp.time_ + 9, 8});
    const std::string text = textOf(i);
    Add(document, "text")
        ->SetUtf8({reinterpret_cast<const uint8_t*>(text.data()), uint32_t(text.size())});
    ASSERT_EQ(0, Append(loader_.get(), NumberedKey(i), {{1, Serialize(document, true)}},
                        {10 + i, 10 + i}));
  }
  servers_.Split(FidOf(table_), "k0002");
  // The servers compare the time stamps with the documents.
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ASSERT_EQ(3, Segments().size());
  for (const ImportSegment& segment : Segments()) {
    const TimeRange& range = segment.smentry().families(0).timerange();
    EXPECT_EQ("10-13", to_string(range.mints()) + "-" + to_string(range.maxts()));
  }
  for (int i = 0; i < 4; ++i) {
    EXPECT_NE(std::string::npos,
              servers_.Get(FidOf(table_), NumberedKey(i)).begin()->second.find(textOf(i)));
  }
}

TEST_F(BulkLoad, EachSpillOfARequestGetsItsOwnAnswer) {
  const Changed budget(BLQueueSize, 63 << 20);  // enough for one worker
  Begin(TableToLoad(true, {.splitKeys = {"k0009"}}), 1);
  standin::Node& master = MasterOfFirstTablet();
  master.Inject(DBServerProgramId, ImportSegmentProc, {.delayMillis = Fault::Long});
  AppendRows(0, 2);
  ASSERT_TRUE(master.WaitForDelayed(1));
  AppendRows(2, 12);
  // Never more than six answers in a row say EBUSY, so no spill is written again for that.
  const standin::ImportAnswer busy = {EBUSY};
  servers_.ScriptImports(FidOf(table_),
                         {{0}, busy, busy, busy, busy, {0}, busy, {EBADFD}, busy, busy});
  master.EndDelays();
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ExpectRows(12);
  EXPECT_EQ(Sleeps(7, 20'000), clock().TakeSleeps());
  EXPECT_EQ(13, Files());
  // The spills of each request, by the last digits of their first keys.
  std::vector<std::string> requests;
  for (const auto& request : TableRequests<ImportSegmentRequest>(ImportSegmentProc)) {
    if (request.segments(0).startkey() >= "k0009") continue;
    requests.emplace_back();
    for (const auto& segment : request.segments()) requests.back() += segment.startkey().back();
  }
  EXPECT_THAT(requests, ElementsAre("0", "12345678", "1234678", "1"));
}

TEST_F(BulkLoad, ABusyTabletIsAwaitedOnceForAllSpillsOfARequest) {
  const Changed budget(BLQueueSize, 63 << 20);  // enough for one worker
  Begin(TableToLoad(true), 1);
  standin::Node& master = MasterOfFirstTablet();
  master.Inject(DBServerProgramId, ImportSegmentProc, {.delayMillis = Fault::Long});
  AppendRows(0, 2);
  ASSERT_TRUE(master.WaitForDelayed(1));
  AppendRows(2, 9);
  master.Inject(DBServerProgramId, ImportSegmentProc, {.times = 8, .status = EBUSY});
  master.EndDelays();
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ExpectRows(9);
  EXPECT_EQ(Sleeps(7, 20'000), clock().TakeSleeps());
  std::vector<int> spills;
  std::set<uint32_t> files;
  for (const auto& request : TableRequests<ImportSegmentRequest>(ImportSegmentProc)) {
    spills.push_back(request.segments_size());
    for (const auto& segment : request.segments()) files.insert(segment.smentry().fid().cinum());
  }
  EXPECT_THAT(spills, ElementsAre(1, 8, 8, 8, 8, 8, 8, 8, 8, 8));
  EXPECT_EQ(1 + 8 + 8, files.size()) << "after six waits, each spill is written anew";
}

TEST(SecureBulkLoad, HidesTheRowsOfASecretTable) {
  BulkRig rig({.name = "secure", .secure = true});
  configuredLocalIO = false;
  for (const bool full : {true, false}) {
    Inode* const table = rig.TableToLoad(full, {.wireSecurity = true});
    BulkLoader loader;
    ASSERT_EQ(0, loader.Init(rig.client_.get(), table, {}));
    for (int i = 0; i < 1000; ++i) {
      ASSERT_EQ(0, Append(&loader, NumberedKey(i), {{1, OneCell(std::string(1000, 's'))}}));
    }
    // The files themselves don't ask for it.
    rig.Forge<WriteFileResponse>(
        FileWriteMCProc,
        [](auto* reply) { reply->mutable_postopattr()->set_wiresecurityenabled(false); }, 100);
    EXPECT_EQ(0, loader.FinishBulkLoad());
  }
  const auto writes = rig.Requests<WriteFileRequest>(FileWriteMCProc);
  EXPECT_GT(writes.size(), 2u);
  for (const WriteFileRequest& write : writes) EXPECT_TRUE(write.has_datakey());
}

TEST_F(BulkLoad, TellsItsStatisticsIfAsked) {
  for (const bool asked : {false, true}) {
    const Changed flags(BLflags, asked);
    Begin(TableToLoad(true));
    servers_.ScriptImports(FidOf(table_), {{EBUSY}});
    AppendRows(0, 2);
    testing::internal::CaptureStderr();
    EXPECT_EQ(0, loader_->FinishBulkLoad());
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(asked, log.find("numreates 1, avgctime 0(ms), numimportrpc 2, avgimporttime 0(ms), "
                              "numspills 2, numretriess 1, totaldatasize 96\n") != log.npos)
        << log;
  }
}

TEST_F(BulkLoad, NoFailureIsTakenForSuccess) {
  using Reply = ImportSegmentResponse;
  const auto forged = [](void (*change)(Reply*)) {
    return Fault{.forge = standin::Change<Reply>(change)};
  };
  const struct {
    const char* what;
    int procedure;
    Fault fault;
    int result, requests;
    int program = DBServerProgramId;
    size_t padding = 0;
  } kCases[] = {
      {"too few answers", ImportSegmentProc, forged([](Reply* r) { r->clear_segments(); }), EIO, 1},
      {"too many", ImportSegmentProc, forged([](Reply* r) { r->add_segments()->set_status(0); }),
       EIO, 1},
      {"no file",
       CreateDanglingWithTimeoutProc,
       {.status = EDQUOT},
       EDQUOT,
       0,
       FileServerProgramId},
      {"the last write", FileWriteMCProc, {.status = ENOSPC}, ENOSPC, 0, FileServerProgramId},
      {"a write midway",
       FileWriteMCProc,
       {.status = ENOSPC},
       ENOSPC,
       0,
       FileServerProgramId,
       20 << 20},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Begin(TableToLoad(true));
    const int requests = Imports();
    Inject(c.procedure, c.fault, c.program);
    AppendRows(0, 1, c.padding);
    EXPECT_EQ(c.result, loader_->FinishBulkLoad());
    EXPECT_EQ(c.requests, Imports() - requests);
    Heal();
  }

  // A table that is removed ends the load at once.
  clock().TakeSleeps();
  for (const bool full : {true, false}) {
    Begin(TableToLoad(full));
    AppendRows(0, 1);
    cluster_.files().Remove(table_->name());
    EXPECT_NE(0, loader_->FinishBulkLoad());
    EXPECT_EQ(Sleeps(), clock().TakeSleeps());
  }

  Begin(TableToLoad(false));
  InjectIntoTables(TabletLookupProc, {.status = EACCES});
  EXPECT_EQ(EACCES, Append(loader_.get(), "k", {{1, OneCell("v")}}));
  EXPECT_EQ(EACCES, loader_->FinishBulkLoad());
  Heal();

  // With this uuid, the spill's entry is too large for the file.
  const int requests = Imports();
  Begin(TableToLoad(false), 0, std::string(2000, 'u').c_str());
  AppendRows(0, 1);
  EXPECT_EQ(E2BIG, loader_->FinishBulkLoad());
  EXPECT_EQ(requests, Imports());
}

TEST_F(BulkLoad, WhatFailsBetweenTwoAttemptsEndsTheLoad) {
  using Script = std::vector<standin::ImportAnswer>;
  constexpr int Lookup = TabletLookupProc, Create = CreateDanglingWithTimeoutProc;
  const struct {
    const char* what;
    Script script;  // empty: the tablet really splits
    int procedure, spared;
  } kCases[] = {
      {"the look-up after 34", {{ERANGE}}, Lookup, 0},
      {"the look-up after 77", {{EBADFD}}, Lookup, 0},
      {"the look-up after much 16", Script(7, {EBUSY}), Lookup, 0},
      {"the look-up of the upper half", {}, Lookup, 1},
      {"the file after 77", {{EBADFD}}, Create, 1},
      {"the file after much 16", Script(7, {EBUSY}), Create, 1},
      {"the file of the lower half", {{EBADFD, "k0005"}}, Create, 1},
      {"the file of the upper half", {{EBADFD, "k0005"}}, Create, 2},
  };
  for (const bool full : {true, false}) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(c.what);
      Begin(TableToLoad(full));
      AppendRows(0, 10);
      const int requests = Imports();
      const int program = c.procedure == Lookup ? int{DBServerProgramId} : FileServerProgramId;
      if (c.spared) Inject(c.procedure, {.times = c.spared}, program);
      Inject(c.procedure, {.status = EACCES}, program);
      servers_.ScriptImports(FidOf(table_), c.script);
      if (c.script.empty()) servers_.Split(FidOf(table_), "k0005");
      EXPECT_EQ(EACCES, loader_->FinishBulkLoad());
      EXPECT_EQ(std::max<int>(1, c.script.size()), Imports() - requests);
      Heal();
    }
  }
}

TEST_F(BulkLoad, AStartThatFailsLeavesNothingRunning) {
  const auto start = [&](Inode* table) {
    BulkLoader loader;
    const int err = Init(&loader, table);
    EXPECT_EQ(err == 0, workersRunning > 0);
    EXPECT_EQ(err ? EINVAL : 0, Append(&loader, "k", {}));
    EXPECT_EQ(err, loader.FinishBulkLoad());
    Heal();
    return err;
  };
  Inode* const table = TableToLoad(true);
  InjectIntoTables(GetTableSchemaProc, {.status = EACCES});
  EXPECT_EQ(EINVAL, start(table));
  InjectIntoTables(GetTableSchemaProc, {.times = 2, .status = ESTALE});
  EXPECT_EQ(ESTALE, start(table)) << "its path may lead elsewhere";
  InjectIntoTables(ColumnFamilyScanProc, {.status = EACCES});
  EXPECT_EQ(EACCES, start(table));
  threadsLeft = 1;
  EXPECT_EQ(EAGAIN, start(table));
  {
    const ThreadIdentity nobody(UserWithoutGroups());
    CredentialsMsg creds;
    const int refusal = client_->AddCredentials(&creds);
    ASSERT_NE(0, refusal);
    EXPECT_EQ(refusal, start(table));
  }
  for (const int families : {256, 257}) {
    ForgeInTables<ColumnFamilyScanResponse>(ColumnFamilyScanProc, [=](auto* reply) {
      reply->set_version(families);
      for (int id = 3; id <= families; ++id) {
        reply->add_cfattrlist()->mutable_schfamily()->set_id(id);
      }
    });
    EXPECT_EQ(families > 256 ? EINVAL : 0, start(table));
  }
}

TEST_F(BulkLoad, AnyBudgetWillDo) {
  const struct {
    uint64_t mib;
    bool full;
    int workers;
  } kCases[] = {{1, true, 1},    {1, false, 1},    {128, true, 2},
                {128, false, 1}, {4096, true, 32}, {4096, false, 32}};
  for (const auto& c : kCases) {
    const Changed budget(BLQueueSize, c.mib << 20);
    Inode* const table = TableToLoad(c.full);
    threadsLeft = 1000;
    Begin(table, 100);
    EXPECT_EQ(c.workers, 1000 - threadsLeft.exchange(-1)) << c.mib;
    AppendRows(0, 40, 100);
    ASSERT_EQ(0, loader_->FinishBulkLoad());
    ExpectRows(40, 100);
  }
}

TEST_F(BulkLoad, SpillsGatherWhileAnImportIsUnderWay) {
  Begin(TableToLoad(true), 1);
  standin::Node& master = MasterOfFirstTablet();
  master.Inject(DBServerProgramId, ImportSegmentProc, {.times = 2, .delayMillis = Fault::Long});
  AppendRows(0, 2);
  ASSERT_TRUE(master.WaitForDelayed(1));
  AppendRows(2, 4);
  while (Files() < 3) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(1, Imports());
  // The second worker takes 16 spills, then 32 wait, and the last one is still open.
  AppendRows(4, 50);
  ASSERT_TRUE(master.WaitForDelayed(2));
  EXPECT_EQ(17, Files());
  std::future<void> more = std::async(std::launch::async, [&] { AppendRows(50, 51); });
  EXPECT_EQ(std::future_status::timeout, more.wait_for(std::chrono::milliseconds(50)));
  master.EndDelays();
  more.get();
  ASSERT_EQ(0, loader_->FinishBulkLoad());
  ExpectRows(51);
  std::vector<int> sizes;
  for (const auto& request : TableRequests<ImportSegmentRequest>(ImportSegmentProc)) {
    sizes.push_back(request.segments_size());
  }
  EXPECT_EQ(16, sizes.at(1));
  EXPECT_THAT(sizes, Each(testing::Le(16)));
}

// A clock whose sleeps end only when they are woken.
struct StoppedClock : ManualClock {
  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake, uint64_t,
               const std::function<bool()>& done) override {
    asleep.set_value();
    wake.wait(lock, done);
    return true;
  }
  std::promise<void> asleep;
};

TEST_F(BulkLoad, AnErrorEndsEveryWaitAndNothingFollows) {
  const Changed budget(BLQueueSize, 1 << 20);
  Begin(TableToLoad(false, {.splitKeys = {"k0003"}}), 1);
  const int lookups = TableCalls(TabletLookupProc);
  // Never freed, for threads of the library may keep them.
  static auto& clocks = *new std::deque<StoppedClock>;
  StoppedClock& stopped = clocks.emplace_back();
  servers_.ScriptImports(FidOf(table_), {{EBUSY}});
  AppendRows(0, 3);
  stopped.asleep.get_future().wait();
  std::future<void> more = std::async(std::launch::async, [&] { AppendRows(3, 9); });
  EXPECT_EQ(std::future_status::timeout, more.wait_for(std::chrono::milliseconds(50)));
  loader_->UpdateSavedError(ENOSPC);
  loader_->UpdateSavedError(EIO);
  more.get();
  EXPECT_EQ(ENOSPC, loader_->FinishBulkLoad());
  EXPECT_EQ(1, Files());
  EXPECT_EQ(1, Imports());
  EXPECT_EQ(1, TableCalls(TabletLookupProc) - lookups);
  Clock::Set(&clock());
}

TEST_F(BulkLoad, AFileThatIsWrittenAfterAnErrorIsNotImported) {
  for (const int procedure : {CreateDanglingWithTimeoutProc, FileWriteMCProc}) {
    Begin(TableToLoad(true), 1);
    const int writes = Calls(FileWriteMCProc);
    standin::Node& master = MasterOfFirstTablet();
    master.Inject(FileServerProgramId, procedure, {.delayMillis = Fault::Long});
    AppendRows(0, 2);
    ASSERT_TRUE(master.WaitForDelayed(1));
    EXPECT_EQ(EINVAL, Append(loader_.get(), "a", {}));
    master.EndDelays();
    EXPECT_EQ(EINVAL, loader_->FinishBulkLoad());
    EXPECT_EQ(procedure == FileWriteMCProc, Calls(FileWriteMCProc) - writes);
    EXPECT_EQ(0, Imports());
  }
}

TEST_F(BulkLoad, AnAnswerThatComesAfterAnErrorIsNotActedOn) {
  for (const int late : {ImportSegmentProc, TabletLookupProc}) {
    Begin(TableToLoad(true));
    AppendRows(0, 1);
    const int files = Files(), lookups = TableCalls(TabletLookupProc);
    servers_.ScriptImports(FidOf(table_), {{EBADFD}});
    InjectIntoTables(late, {.delayMillis = Fault::Long});
    const int before = TableCalls(late);
    const std::future<void> closed =
        std::async(std::launch::async, [&] { EXPECT_EQ(ENOSPC, loader_->FinishBulkLoad()); });
    while (TableCalls(late) == before) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    loader_->UpdateSavedError(ENOSPC);
    EndDelaysUntil(closed);
    EXPECT_EQ(late == TabletLookupProc, TableCalls(TabletLookupProc) - lookups);
    EXPECT_EQ(1, Files() - files);
    Heal();
  }
}

TEST_F(BulkLoad, ALoaderThatIsDroppedGivesUp) {
  Begin(TableToLoad(true));
  AppendRows(0, 5);
  loader_.reset();
  EXPECT_EQ(0, Files());

  // This load would wait for ever, for the tablet stays busy.
  Begin(TableToLoad(false), 1);
  InjectIntoTables(ImportBucketProc, {.times = INT32_MAX, .status = EBUSY});
  AppendRows(0, 2);
  loader_.reset();
}

TEST_F(BulkLoad, AllIsDoneForTheUserWhoBeganIt) {
  for (const bool full : {true, false}) {
    Inode* const table = TableToLoad(full, {.splitKeys = {"k0005"}});
    {
      const ThreadIdentity user(TestUser(54'001));
      Begin(table);
    }
    const ThreadIdentity other(TestUser(54'002));
    AppendRows(0, 10, 100);
    servers_.Split(FidOf(table), "k0007");
    ASSERT_EQ(0, loader_->FinishBulkLoad());
    EXPECT_EQ(54'002, client_->GetThreadLocalUserId());
  }
  const auto expectUser = [](const auto& requests) {
    EXPECT_FALSE(requests.empty());
    for (const auto& request : requests) EXPECT_EQ(54'001, request.creds().uid());
  };
  expectUser(TableRequests<TabletLookupRequest>(TabletLookupProc));
  expectUser(Requests<CreateDanglingWithTimeoutRequest>(CreateDanglingWithTimeoutProc));
  expectUser(Requests<WriteFileRequest>(FileWriteMCProc));
  expectUser(TableRequests<ImportSegmentRequest>(ImportSegmentProc));
  expectUser(TableRequests<ImportBucketRequest>(ImportBucketProc));
  for (const auto& request : Requests<SetattrRequest>(SetattrProc)) {
    EXPECT_EQ(54'001, request.creds().uid());
  }
}

TEST_F(BulkLoad, ShowsTheGrantThatItsUserHasByNow) {
  for (const bool full : {true, false}) {
    {
      const ThreadIdentity user(TestUser(54'001, "old"));
      Begin(TableToLoad(full), 1);
      servers_.ScriptImports(FidOf(table_), {{EBADFD}});  // the file has to be written again
      InjectIntoTables(ImportProcedure(full), {.delayMillis = Fault::Long});
      AppendRows(0, 2);
      ASSERT_TRUE(MasterOfFirstTablet().WaitForDelayed(1));
    }
    {
      const ThreadIdentity user(TestUser(54'001, "new"));
      ASSERT_EQ(0, Append(loader_.get(), NumberedKey(2), {}));
    }
    const ThreadIdentity other(TestUser(54'002, "other"));
    MasterOfFirstTablet().EndDelays();
    ASSERT_EQ(0, loader_->FinishBulkLoad());
    ExpectRows(2);
    Heal();
  }
  const auto expectOldGrants = [](size_t count, const auto& requests) {
    EXPECT_EQ(3 * count, requests.size());
    for (const auto& request : requests) {
      EXPECT_EQ(54'001, request.creds().uid());
      count -= request.creds().encryptedimpersonationmsg() == "old";
    }
    EXPECT_EQ(0, count);
  };
  expectOldGrants(2, Requests<CreateDanglingWithTimeoutRequest>(CreateDanglingWithTimeoutProc));
  expectOldGrants(2, Requests<WriteFileRequest>(FileWriteMCProc));
  expectOldGrants(1, TableRequests<ImportSegmentRequest>(ImportSegmentProc));
  expectOldGrants(1, TableRequests<ImportBucketRequest>(ImportBucketProc));
}

}  // namespace
}  // namespace vorl::fs
