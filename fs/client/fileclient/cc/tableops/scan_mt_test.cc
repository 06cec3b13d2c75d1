#include <gmock/gmock.h>

#include <latch>
#include <list>
#include <thread>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;

class Scan : public TableTest {
 protected:
  std::vector<std::string> Fill(int count, size_t size, std::vector<std::string> splitKeys = {}) {
    table_ = MakeTable("/t", {.families = {{"f"}}, .splitKeys = std::move(splitKeys)});
    std::vector<std::string> keys;
    for (int i = 0; i < count; ++i) {
      keys.push_back(NumberedKey(i));
      servers_.PutCell(FidOf(table_), keys.back(), "f", "q", std::string(size, 'v'));
    }
    return keys;
  }
  int Begin(Scanner* scanner, bool decompress = false) {
    const StringRef none;
    return scanner->Init(client_.get(), table_, &none, &none, {}, false, decompress);
  }
  void BeginStream(Scanner* scanner, int maxBuffers) {
    const StringRef none;
    ASSERT_EQ(0, scanner->InitInternal(client_.get(), table_, &none, &none, {}, false, false, true,
                                       maxBuffers, 65536));
  }
  // Answers the number of rows in the next reply, or -1 if the scanner answers another code than
  // `err`.
  static int NextReply(Scanner* scanner, int err = 0) {
    std::span<ScannedRow> rows;
    return scanner->Next(100'000, &rows) == err ? rows.size() : -1;
  }
  std::vector<ScanRequest> Calls() { return TableRequests<ScanRequest>(ScanProc); }
  standin::Node& ServerOfScans() {
    int i = 0;
    while (cluster_.server(i).Calls(DBServerProgramId, ScanProc) == 0) ++i;
    return cluster_.server(i);
  }

  Inode* table_ = nullptr;
};

TEST_F(Scan, ReadsItsRange) {
  Fill(4, 1, {"a", "b", "k0002", "x"});
  const struct {
    const char* start;
    const char* stop;
    std::vector<std::string> keys;
  } cases[] = {
      {"", "", {"k0000", "k0001", "k0002", "k0003"}},
      {"k0001", "k0003", {"k0001", "k0002"}},
      {"", "k0002", {"k0000", "k0001"}},
      {"k0001", "k0001", {"k0001"}},
      {"k", "k", {}},
      {"l", "", {}},
  };
  for (const auto& c : cases) {
    TestScan scan(c.start, c.stop);
    EXPECT_EQ(0, scan.Run(table_));
    EXPECT_EQ(c.keys, scan.keys) << c.start << "-" << c.stop;
    EXPECT_THAT(scan.rows, testing::Each("f:q=v"));
  }
}

TEST_F(Scan, TakesItsColumnsAndTheStateOfItsFilterAlong) {
  Fill(6, 1, {"k0002"});
  servers_.PutCell(FidOf(table_), "k0003", "f", "r", "w");
  VorlCRowConstraint columns;
  columns.addColumn("f", "r").id = 1;
  TestScan narrow;
  narrow.constraint = &columns;
  EXPECT_EQ(0, narrow.Run(table_));
  EXPECT_THAT(narrow.rows, ElementsAre("f:r=w"));

  FilterSerializer filter("PageFilter(3)", 13);
  TestScan page;
  page.filter = filter.parseFilter();
  EXPECT_EQ(0, page.Run(table_));
  EXPECT_THAT(page.keys, ElementsAre("k0000", "k0001", "k0002"));
}

TEST_F(Scan, FetchesAheadFromItsFourthReplyOn) {
  Fill(100, 10'000);
  Scanner scanner;
  ASSERT_EQ(0, Begin(&scanner));
  int rows = 0;
  for (int i = 1; i <= 3; ++i) {
    rows += NextReply(&scanner);
    EXPECT_EQ(i, TableCalls(ScanProc));
  }
  for (int i = 4; i <= 6; ++i) {
    rows += NextReply(&scanner);
    ASSERT_TRUE(ServerOfScans().WaitForCalls(DBServerProgramId, ScanProc, i + 1));
    // Long enough to see a call too many.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LT(scanner.MemoryUsage(), 3 * 131072);
    EXPECT_EQ(i + 1, TableCalls(ScanProc));
  }
  for (int more; (more = NextReply(&scanner)) > 0;) rows += more;
  EXPECT_EQ(100, rows);
  EXPECT_EQ(0, NextReply(&scanner));

  const std::vector<ScanRequest> calls = Calls();
  for (size_t i = 0; i < calls.size(); ++i) {
    EXPECT_EQ(i < 3 ? 65536u : 131072u, calls[i].bufsz());
    EXPECT_EQ(scanner.clientId_, calls[i].clientid());
    EXPECT_FALSE(calls[i].has_maxrows());
  }
  Scanner other;
  Begin(&other);
  EXPECT_NE(scanner.clientId_, other.clientId_);
}

TEST_F(Scan, OfAnIndexBeginsWithFewRows) {
  Fill(1200, 1);
  ClientFileAttr attrs = table_->Attrs();
  attrs.filesubType = FSTKvIndexTable;
  table_->SetAttrs(attrs, true);
  EXPECT_EQ(0, TestScan().Run(table_));
  std::vector<int> limits;
  for (const ScanRequest& call : Calls())
    limits.push_back(call.has_maxrows() ? call.maxrows() : -1);
  EXPECT_THAT(limits, ElementsAre(128, 512, 512, -1));
}

TEST_F(Scan, IsClosedOnlyOnceItsFetchHasEnded) {
  Fill(100, 10'000);
  const auto closesWithoutLookup = [&] {
    Heal();
    auto scanner = std::make_unique<Scanner>();
    EXPECT_EQ(0, Begin(scanner.get()));
    for (int i = 0; i < 3; ++i) NextReply(scanner.get());
    InjectIntoTables(ScanProc, {});
    InjectIntoTables(ScanProc, {.delayMillis = standin::Fault::Long, .status = ERANGE});
    InjectIntoTables(ScanProc, {.times = INT32_MAX, .status = ERANGE});
    NextReply(scanner.get());
    EXPECT_TRUE(ServerOfScans().WaitForDelayed(1));
    const int lookups = TableCalls(TabletLookupProc);
    std::thread closer([&] { scanner.reset(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ServerOfScans().EndDelays();
    closer.join();
    return TableCalls(TabletLookupProc) == lookups;
  };
  // Sometimes the reply comes before the closer has begun.
  EXPECT_TRUE(Eventually(closesWithoutLookup)) << "a look-up might hold up the closer";
}

TEST_F(Scan, KeepsItsFailure) {
  Fill(100, 10'000);
  Scanner scanner;
  ASSERT_EQ(0, Begin(&scanner));
  for (int i = 0; i < 3; ++i) NextReply(&scanner);
  InjectIntoTables(ScanProc, {});
  InjectIntoTables(ScanProc, {.status = EACCES});
  EXPECT_GT(NextReply(&scanner), 0);
  EXPECT_EQ(0, NextReply(&scanner, -EACCES));
  scanner.FetchData();
  EXPECT_EQ(0, NextReply(&scanner, -EACCES));
  EXPECT_EQ(5, TableCalls(ScanProc));
}

// If the scanner's caller waits for a slow fetch, the fetch hands over each reply as it comes, and
// goes on with the next.
TEST_F(Scan, WaitsForSlowRepliesOneByOne) {
  const std::vector<std::string> keys = Fill(150, 10'000);
  InjectIntoTables(ScanProc, {.times = INT32_MAX, .delayMillis = 10});
  TestScan whole;
  EXPECT_EQ(0, whole.Run(table_));
  EXPECT_EQ(keys, whole.keys);

  ServerOfScans().Heal();
  InjectIntoTables(ScanProc, {.times = 7, .delayMillis = 10});
  InjectIntoTables(ScanProc, {.status = EACCES});
  Scanner failing;
  ASSERT_EQ(0, Begin(&failing));
  for (int i = 0; i < 7; ++i) EXPECT_GT(NextReply(&failing), 0);
  EXPECT_EQ(0, NextReply(&failing, -EACCES));
  EXPECT_EQ(0, NextReply(&failing, -EACCES));

  ServerOfScans().Heal();
  InjectIntoTables(ScanProc, {.times = INT32_MAX, .delayMillis = 10});
  Scanner left;  // this scanner ends in the middle of a fetch
  ASSERT_EQ(0, Begin(&left));
  for (int i = 0; i < 6; ++i) EXPECT_GT(NextReply(&left), 0);
}

TEST_F(Scan, LeavesItsThreadToWorkThatWaitsForOne) {
  Fill(100, 10'000);
  InjectIntoTables(ScanProc, {.times = INT32_MAX, .delayMillis = 10});
  Scanner scanner;
  ASSERT_EQ(0, Begin(&scanner));
  std::latch end(1);
  std::list<PoolWork> busy;  // work on all threads of the pool but one
  for (int i = 1; i < ClusterClientInitParams().numWriters; ++i) {
    busy.emplace_back([&] { end.wait(); }, PoolTerms{.pool = g_ScanQueue});
  }
  for (int i = 0; i < 5; ++i) EXPECT_GT(NextReply(&scanner), 0);
  std::atomic<bool> done = false;
  const PoolWork work([&] { done = true; }, PoolTerms{.pool = g_ScanQueue});
  for (int i = 0; i < 2; ++i) EXPECT_GT(NextReply(&scanner), 0);
  EXPECT_TRUE(done);
  end.count_down();
}

TEST_F(Scan, EndsWithWhatItCannotGetAround) {
  Fill(2, 1);
  const auto forged = [](std::function<void(ScanResponse*)> change) {
    return standin::Fault{.times = 100, .forge = standin::Change<ScanResponse>(std::move(change))};
  };
  const struct {
    const char* what;
    standin::Fault fault;
    int err;
  } cases[] = {
      {"invalid", {.status = EINVAL}, -EINVAL},
      {"stale, and not moved", {.times = 100, .status = ESTALE}, ESTALE},
      {"a page that stands still", forged([](ScanResponse* r) { r->set_nextkey("k"); }), EIO},
      {"a page that goes back", forged([](ScanResponse* r) { r->set_nextkey(""); }), EIO},
      {"a key of 2^31 bytes",
       forged([](ScanResponse* r) { r->mutable_rows(0)->set_keylength(1u << 31); }), EIO},
      {"cells that are cut off", forged([](ScanResponse* r) {
         ScanRow& row = *r->mutable_rows(0);
         row.mutable_values(0)->set_length(row.values(0).length() - 1);
         r->mutable_rows(1)->set_keylength(r->rows(1).keylength() + 1);
       }),
       -EINVAL},
      {"a row without bytes", forged([](ScanResponse* r) { *r->add_rows() = r->rows(0); }), EIO},
  };
  for (const auto& c : cases) {
    InjectIntoTables(ScanProc, c.fault);
    TestScan scan("k");
    EXPECT_EQ(c.err, scan.Run(table_)) << c.what;
    EXPECT_THAT(scan.keys, ElementsAre()) << c.what;
    Heal();
  }
  InjectIntoTables(ScanProc, {.status = EINVAL});
  EXPECT_EQ(EAGAIN, TestScan().Run(MakeTable("/json", {.json = true})));
}

TEST_F(Scan, SlowsDownWhileNoTabletHasItsKey) {
  Fill(1, 1);
  InjectIntoTables(ScanProc, {.times = 4, .status = ERANGE});
  TestScan scan;
  EXPECT_EQ(0, scan.Run(table_));
  EXPECT_THAT(scan.keys, ElementsAre("k0000"));
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100, 200, 300));
}

TEST_F(Scan, IsMadeForWhoBeganIt) {
  Fill(100, 10'000, {NumberedKey(80)});
  {
    ThreadIdentity nobody(UserWithoutGroups());
    EXPECT_EQ(-1, TestScan().Run(table_));
    EXPECT_EQ(0, TableCalls(ScanProc));
  }
  Scanner scanner;
  {
    ThreadIdentity user(TestUser(1234));
    ASSERT_EQ(0, Begin(&scanner));
  }
  while (NextReply(&scanner) > 0) continue;
  for (const ScanRequest& call : Calls()) EXPECT_EQ(1234u, call.creds().uid());
  const auto lookups = TableRequests<TabletLookupRequest>(TabletLookupProc);
  EXPECT_EQ(2u, lookups.size());
  for (const auto& lookup : lookups) EXPECT_EQ(1234u, lookup.creds().uid());
}

TEST_F(Scan, ShowsTheGrantThatItsUserHasByNow) {
  const std::vector<std::string> keys = Fill(150, 10'000);
  // The consumer is faster than the server, so one job fetches ahead for the whole scan.
  InjectIntoTables(ScanProc, {.times = INT32_MAX, .delayMillis = 10});
  Scanner scanner;
  size_t rows = 0;
  {
    const ThreadIdentity user(TestUser(1234, "old"));
    ASSERT_EQ(0, Begin(&scanner));
    for (int i = 0; i < 5; ++i) rows += NextReply(&scanner);
  }
  {
    const ThreadIdentity user(TestUser(1234, "new"));
    rows += NextReply(&scanner);
  }
  const ThreadIdentity other(TestUser(5678, "other"));
  for (int more; (more = NextReply(&scanner)) > 0;) rows += more;
  EXPECT_EQ(keys.size(), rows);

  const std::vector<ScanRequest> calls = Calls();
  ASSERT_GT(calls.size(), 8u);
  for (size_t i = 0; i < calls.size(); ++i) {
    EXPECT_EQ(1234u, calls[i].creds().uid());
    if (i == 5) continue;  // fetched ahead, perhaps before the renewal
    EXPECT_EQ(i < 5 ? "old" : "new", calls[i].creds().encryptedimpersonationmsg()) << i;
  }
}

TEST_F(Scan, EndsOnceItsUserHasNoCredentials) {
  Fill(100, 10'000);
  Scanner scanner;
  {
    const ThreadIdentity user(TestUser(UserWithoutGroups()->userID));
    ASSERT_EQ(0, Begin(&scanner));
    EXPECT_LT(0, NextReply(&scanner));
  }
  const ThreadIdentity user(UserWithoutGroups());
  EXPECT_EQ(0, NextReply(&scanner, EINVAL));
  EXPECT_EQ(1, TableCalls(ScanProc));
}

TEST_F(Scan, SeesBufferedPutsAndLeavesTheirFailureToTheWriters) {
  Fill(0, 1);
  TestPut row("k", "q", "v", ApiCommonPut::BufferedPut);
  ASSERT_EQ(0, row.Buffer(table_));
  table_->table().set_periodic_flush_failed(EACCES);
  for (const bool flush : {false, true}) {
    TestScan scan;
    scan.flush = flush;
    EXPECT_EQ(0, scan.Run(table_));
    EXPECT_EQ(flush, scan.keys.size());
  }
  EXPECT_EQ(EIO, apiCommonFlushPuts(client_.get(), table_));
  table_->DrainPutBuffers();
}

TEST_F(Scan, WaitsForBufferedPutsInItsRange) {
  Fill(4, 1, {"k0002"});
  InjectIntoTables(PutProc, {.times = INT32_MAX, .delayMillis = standin::Fault::Long});
  TestPut row("k0003", "q", "w", ApiCommonPut::BufferedPut);
  ASSERT_EQ(0, row.Buffer(table_));
  const struct {
    const char* start;
    const char* stop;
    bool waits;
  } cases[] = {
      {"", "k0003", false},     {"k0002", "k0002", false}, {"k0003", "k0003", true},
      {"k00030", "k01", false}, {"k0003", "", true},       {"", "", true},
  };
  for (const auto& c : cases) {
    std::future<void> work = std::async(std::launch::async, [&] {
      TestScan scan(c.start, c.stop);
      scan.flush = true;
      EXPECT_EQ(0, scan.Run(table_));
    });
    const auto ended = work.wait_for(std::chrono::milliseconds(c.waits ? 50 : 60'000));
    EXPECT_EQ(c.waits, ended == std::future_status::timeout) << c.start << "-" << c.stop;
    if (!c.waits) continue;
    EndDelaysUntil(work);
    ASSERT_EQ(0, row.Buffer(table_));
  }
  Heal();
  EndDelaysUntil(std::async([&] { table_->DrainPutBuffers(); }));
}

TEST_F(Scan, SeesPutsThatWereBufferedBeforeItFetchesAhead) {
  Fill(100, 10'000);
  Scanner scanner;
  const StringRef none;
  ASSERT_EQ(0, scanner.Init(client_.get(), table_, &none, &none, {}, true, false));
  int rows = 0;
  for (int i = 0; i < 5; ++i) rows += NextReply(&scanner);
  TestPut last("z", "q", "v", ApiCommonPut::BufferedPut);
  ASSERT_EQ(0, last.Buffer(table_));
  for (int more; (more = NextReply(&scanner)) > 0;) rows += more;
  EXPECT_EQ(101, rows);
  table_->DrainPutBuffers();
}

TEST_F(Scan, HangsNobodyThoughAllThreadsOfThePoolScanBesideAWriter) {
  const std::vector<std::string> keys = Fill(60, 10'000);
  std::atomic<bool> done = false;
  std::list<TestPut> rows;
  std::thread writer([&] {
    while (!done) {
      EXPECT_EQ(0, rows.emplace_back("z", "q", "v", ApiCommonPut::BufferedPut).Buffer(table_));
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  });
  std::list<PoolWork> scans;
  for (int i = 0; i < 24; ++i) {
    scans.emplace_back([&] {
      TestScan scan("", "z");
      scan.flush = true;
      EXPECT_EQ(0, scan.Run(table_));
      EXPECT_EQ(keys, scan.keys);
    });
  }
  scans.clear();
  done = true;
  writer.join();
  EXPECT_EQ(0, apiCommonFlushPuts(client_.get(), table_));
}

// Streams.

void KeyBehind(const StringRef& key, StringRef* next) {
  *next = StringRef::CopyMem(StringRef(key.ToString() + '\0'), nullptr);
}

int NumberOfKey(Inode*, Arena*, ScannedRow* row) {
  row->seq = std::stoi(row->key().ToString().substr(1));
  return row->seq == 1 ? EILSEQ : 0;
}

// Takes all rows from the scanner's buffer, and answers their numbers, such as "0 1! 2". The mark
// stands behind a row whose `err` is set.
std::string Poll(Scanner* scanner, int* freed = nullptr) {
  std::string text;
  Scanner::BufferInfo* usedUp = nullptr;
  for (ScannedRow* row;; ++scanner->rowIterator_) {
    int bytes = 0;
    const int err = scanner->GetRowFromBuffer(&row, &bytes, &usedUp);
    if (freed) *freed += bytes;
    if (err) text += "error " + std::to_string(err);
    if (!row) break;
    text += std::to_string(row->seq) + (row->err ? "! " : " ");
  }
  while (usedUp) delete std::exchange(usedUp, usedUp->bnext_);
  return text;
}

TEST_F(Scan, OfAStreamGoesOnBehindItsLastRow) {
  Fill(2, 1);
  Scanner scanner;
  BeginStream(&scanner, 3);
  int held = 0;
  const auto fetch = [&] {
    int added = -1;
    scanner.FetchData(KeyBehind, NumberOfKey, &added);
    held += added;
  };
  fetch();
  EXPECT_TRUE(scanner.HasRoom());
  EXPECT_GT(scanner.expectedSize_, 0);
  fetch();
  EXPECT_EQ(1, scanner.nemptyscans_);
  EXPECT_EQ(0, scanner.expectedSize_);
  servers_.PutCell(FidOf(table_), "k0002", "f", "q", "v");
  fetch();
  EXPECT_FALSE(scanner.HasRoom());
  fetch();
  EXPECT_EQ(3, TableCalls(ScanProc));
  EXPECT_TRUE(Calls()[0].streamsconsumer());

  EXPECT_EQ(held, scanner.MemoryUsage());
  int freed = 0;
  EXPECT_EQ("0 1! 2 ", Poll(&scanner, &freed));
  EXPECT_EQ(held, freed);
}

TEST_F(Scan, OfAStreamTakesItsUsersGrantFromEachFetch) {
  Fill(2, 1);
  Scanner scanner;
  {
    const ThreadIdentity user(TestUser(1234, "old"));
    BeginStream(&scanner, 3);
  }
  const ThreadIdentity user(TestUser(1234, "new"));
  scanner.FetchData(KeyBehind, NumberOfKey);
  EXPECT_EQ("new", Calls().at(0).creds().encryptedimpersonationmsg());
  const auto lookups = TableRequests<TabletLookupRequest>(TabletLookupProc);
  EXPECT_EQ("new", lookups.at(0).creds().encryptedimpersonationmsg());
}

// Gives the scanner a reply in which each row has the same value in two families. Answers the
// memory that these rows take.
int Feed(Scanner* scanner, const std::vector<std::string>& values, int missingBytes = 0) {
  ScanResponse reply;
  std::string bytes;
  for (const std::string& value : values) {
    bytes += NumberedKey(reply.rows_size()) + value + value;
    ScanRow* const row = reply.add_rows();
    row->set_keylength(5);
    for (const int id : {1, 2}) {
      FamilyValueIndex* const family = row->add_values();
      family->set_id(id);
      family->set_length(value.size());
    }
  }
  bytes.resize(bytes.size() - missingBytes);
  iovec payload = {const_cast<char*>(StringRef::CopyMem(StringRef(bytes), nullptr).data_),
                   bytes.size()};
  int added = -1;
  scanner->UpdateScanAheadBuffer(&reply, &payload, KeyBehind, NumberOfKey, &added);
  EXPECT_EQ(nullptr, payload.iov_base);
  return added;
}

TEST_F(Scan, OfAStreamChecksRepliesThatCameAnotherWay) {
  Fill(0, 1);
  Scanner scanner;
  BeginStream(&scanner, 8);
  EXPECT_EQ(0, Feed(&scanner, {}));
  EXPECT_EQ(1, scanner.nemptyscans_);
  EXPECT_EQ(0, scanner.numFetcherBuffer_);
  const int held = Feed(&scanner, {"a", "b"});
  EXPECT_EQ(held, scanner.MemoryUsage());
  EXPECT_EQ(std::string("k0001\0", 6), scanner.scanReq_.startkey());
  Feed(&scanner, {"a", "b", "c"}, 1);
  EXPECT_EQ(std::string("k0001\0", 6), scanner.scanReq_.startkey());
  EXPECT_EQ("0 1! error 5", Poll(&scanner));
  scanner.FetchData(KeyBehind, NumberOfKey);
  EXPECT_EQ("error 5", Poll(&scanner));
}

TEST_F(Scan, OfAStreamDecompressesIfItIsToldTo) {
  Arena arena;
  Document* const doc = Document::Alloc(&arena, true, false);
  const std::string text(20'000, 'x');
  doc->set(StringRef("text"), StringRef(text));
  std::string plain(doc->GetRowColSerializedSize(false), '\0');
  BufferSink sink(plain.data(), plain.size());
  ByteWriter writer(AppendBytes, &sink);
  ASSERT_EQ(0, doc->RowColSerialize(&writer, false));
  const std::string small = Document::CompressSerializedDoc(StringRef(plain), 3, &arena).ToString();
  ASSERT_LT(small.size(), 1000u);
  std::string damaged = small + std::string(100'000, '?');
  damaged.replace(small.size() - 20, 20, 20, '\xff');

  Fill(0, 1);
  TableAttr attr;
  attr.set_isquibratable(true);
  table_->table().setTableAttr(attr);
  for (const bool decompress : {false, true}) {
    Scanner scanner;
    ASSERT_EQ(0, Begin(&scanner, decompress));
    Feed(&scanner, {small, plain, damaged, small, ""});
    ScannedRow rows[6];
    int count = 0;
    ASSERT_EQ(0, scanner.Next(6, rows, &count));
    ASSERT_EQ(5, count);
    const std::string expected[] = {decompress ? plain : small, plain, damaged,
                                    decompress ? plain : small, ""};
    for (int i = 0; i < count; ++i) {
      EXPECT_TRUE(NumberedKey(i) + expected[i] + expected[i] ==
                  std::string(rows[i].data, 5 + rows[i].rowLength));
      EXPECT_EQ(std::ssize(expected[i]), rows[i].fLengths[0]);
    }
    EXPECT_EQ(decompress, rows[2].err != 0);
    EXPECT_EQ(0, rows[4].err) << "a row may have nothing in its families";
  }
}

}  // namespace
}  // namespace vorl::fs
