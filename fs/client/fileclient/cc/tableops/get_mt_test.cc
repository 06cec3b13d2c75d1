#include <gmock/gmock.h>

#include <list>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"

namespace vorl::fs {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

class Get : public TableTest {
 protected:
  // Each row's value is its key.
  std::vector<std::string> Fill(int count, std::vector<std::string> splitKeys = {}) {
    // Some tests call Fill once per case, so the table's name takes its number from `open_`.
    table_ = MakeTable("/t" + std::to_string(open_.size()),
                       {.families = {{"f"}}, .splitKeys = std::move(splitKeys)});
    std::vector<std::string> keys;
    for (int i = 0; i < count; ++i) {
      keys.push_back(NumberedKey(i));
      servers_.PutCell(FidOf(table_), keys.back(), "f", "q", keys.back());
    }
    return keys;
  }
  static void ExpectOwnRows(const TestGets& read) {
    // The sizes must match first, as the loop indexes both vectors.
    ASSERT_EQ(read.keys.size(), read.rows.size());
    for (size_t i = 0; i < read.keys.size(); ++i) ASSERT_EQ("f:q=" + read.keys[i], read.rows[i]);
  }
  // Counts plain gets only; requests of the multi-tablet procedure don't show up here.
  std::vector<int> KeysPerRequest() {
    std::vector<int> sizes;
    for (const auto& get : TableRequests<GetRequest>(GetProc)) sizes.push_back(get.keys_size());
    return sizes;
  }
  // Adds the two counters of arenas made and subtracts that of arenas freed, so an arena that is
  // still held counts as one.
  static uint64_t LiveArenas() {
    const ClientStats& stats = clientStats().client;
    return stats.stgaalloc + stats.mtgaalloc - stats.aafree;
  }
  void TearDown() override { EXPECT_EQ(0u, LiveArenas()); }

  Inode* table_ = nullptr;
};

TEST_F(Get, AsksForRunsOfAtMost100KeysOfATablet) {
  TestGets read(Fill(260, {NumberedKey(250)}));
  ASSERT_EQ(0, read.Run(table_));
  ExpectOwnRows(read);
  // The split at 250 leaves 250 keys in the first tablet, asked for as 100, 100 and 50, and 10 in
  // the second. The order of the requests is not fixed.
  EXPECT_THAT(KeysPerRequest(), UnorderedElementsAre(100, 100, 50, 10));
}

TEST_F(Get, OfAKnownTabletIsOneCall) {
  Fill(1);
  TestGets read({"k0000", "missing"});
  ASSERT_EQ(0, read.Run(table_));
  // Taken after the first run, which had to find the tablet. The second run must not raise it.
  const int lookups = TableCalls(TabletLookupProc);
  ASSERT_EQ(0, read.Run(table_));
  EXPECT_THAT(read.rows, ElementsAre("f:q=k0000", ""));
  EXPECT_EQ(2, TableCalls(GetProc));
  EXPECT_EQ(lookups, TableCalls(TabletLookupProc));

  // A call without gets succeeds and sends nothing, so the total below is still 2.
  for (const bool multi : {false, true}) EXPECT_EQ(0, TestGets({}).Run(table_, multi));
  EXPECT_EQ(2, TableCalls(GetProc) + TableCalls(MultiTabletGetProc));
}

TEST_F(Get, AsksAgainForRowsThatDidNotFit) {
  TestGets read(Fill(5));
  servers_.SetGetReplyLimit(30);
  ASSERT_EQ(0, read.Run(table_));
  ExpectOwnRows(read);
  // The rows that didn't fit are asked for in further requests. As each reply makes progress,
  // there is no sleep between them.
  EXPECT_GT(KeysPerRequest().size(), 2u);
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre());
}

// A row's error comes back negated. EACCES wins over the ERANGE of another row, which could be
// repeated. EFBIG fails the call if all three rows have it, but with one ERANGE among them the
// call goes on and succeeds.
TEST_F(Get, FailsAsItsRowsDo) {
  TestGets read(Fill(3));
  const struct {
    std::vector<int> statuses;
    int err;
  } cases[] = {
      {{0, ENOENT, 0}, -ENOENT},       {{0, 0, EINVAL}, -EINVAL},   {{ERANGE, EACCES, 0}, -EACCES},
      {{EFBIG, EFBIG, EFBIG}, -EFBIG}, {{EFBIG, ERANGE, EFBIG}, 0},
  };
  for (const auto& c : cases) {
    for (int i = 0; i < 3; ++i) {
      if (!c.statuses[i]) continue;
      // The matcher runs during the later Run, when this loop is over, so it must capture `i` by
      // value.
      servers_.Inject(FidOf(table_),
                      {.status = c.statuses[i],
                       .matches = [i](std::string_view key) { return key == NumberedKey(i); },
                       .procedure = GetProc});
    }
    EXPECT_EQ(c.err, read.Run(table_));
    if (!c.err) ExpectOwnRows(read);
  }

  Inode* const json = MakeTable("/json", {.json = true});
  // For a JSON table, EINVAL from the server comes out as a positive EAGAIN, not as the -EINVAL of
  // the plain table above.
  servers_.Inject(FidOf(json), {.status = EINVAL, .procedure = GetProc});
  EXPECT_EQ(EAGAIN, read.Run(json));
}

TEST_F(Get, SlowsDownAndKeepsNothingWhileNoRowGetsThrough) {
  TestGets read(Fill(1));
  // Atomic because the matcher may run on another thread than the test.
  std::atomic<uint64_t> most = 0;
  const auto note = [&](std::string_view) {
    most = std::max(most.load(), LiveArenas());
    return true;
  };
  servers_.Inject(FidOf(table_), {ERANGE, 4, note, GetProc});
  ASSERT_EQ(0, read.Run(table_));
  ExpectOwnRows(read);
  // Four refusals but three sleeps: one repetition comes without a wait, and the waits then grow
  // by 100.
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100, 200, 300));
  // The arena of a refused attempt must be gone before the next attempt reaches the server, or
  // this would be 2 or more.
  EXPECT_EQ(1u, most);
}

TEST_F(Get, EndsWithAFailedLookUpOnceItsRequestsHave) {
  const std::vector<std::string> keys = Fill(400, {NumberedKey(350)});
  // Makes the first tablet known. The 400 keys below then have requests for keys 0 to 349 to send,
  // while the look-up for the second tablet fails.
  ASSERT_EQ(0, TestGets({keys[0]}).Run(table_));
  // The high count keeps look-ups failing for the rest of the test.
  InjectIntoTables(TabletLookupProc, {.times = 1000, .status = EACCES});
  for (const bool multi : {false, true}) EXPECT_EQ(EACCES, TestGets(keys).Run(table_, multi));
  // ERANGE from the known tablet forces a new look-up, and the call answers the error of that one.
  servers_.Inject(FidOf(table_), {.status = ERANGE, .procedure = GetProc});
  EXPECT_EQ(EACCES, TestGets({keys[0]}).Run(table_)) << "for a row that has moved";
}

// Positive EIO and negative -EINVAL are told apart here. Leaving out a row that has bytes gives
// EIO, while a wrong offset that still lies within the payload gives -EINVAL. The length 2^31 is
// one more than a 32-bit int can hold.
TEST_F(Get, BelievesNoReply) {
  TestGets read(Fill(2));
  const struct {
    const char* what;
    std::function<void(GetResponse*)> change;
    int err;
  } cases[] = {
      {"a row too many", [](GetResponse* r) { r->add_rows(); }, -EINVAL},
      {"a row too few", [](GetResponse* r) { r->mutable_rows()->RemoveLast(); }, EIO},
      {"an offset beyond the payload", [](GetResponse* r) { r->mutable_rows(1)->set_offset(999); },
       EIO},
      {"a length of 2^31",
       [](GetResponse* r) { r->mutable_rows(0)->mutable_values(0)->set_length(1u << 31); }, EIO},
      {"family 0", [](GetResponse* r) { r->mutable_rows(0)->mutable_values(0)->set_id(0); }, EIO},
      {"cells that are none", [](GetResponse* r) { r->mutable_rows(0)->set_offset(3); }, -EINVAL},
  };
  for (const auto& c : cases) {
    ForgeInTables<GetResponse>(GetProc, c.change);
    EXPECT_EQ(c.err, read.Run(table_)) << c.what;
    Heal();
  }
  // A missing row has no bytes. So if the reply leaves it out, only the number of rows shows that.
  ForgeInTables<GetResponse>(GetProc, [](auto* r) { r->mutable_rows()->RemoveLast(); });
  EXPECT_EQ(-EINVAL, TestGets({"k0000", "missing"}).Run(table_));
  ForgeInTables<MultiTabletGetResponse>(
      MultiTabletGetProc, [](auto* r) { r->mutable_responses(0)->mutable_rows(0)->set_offset(3); });
  // Here the call fails, whereas an offset that reaches into another tablet's part is left to the
  // plain get, as a later test shows.
  EXPECT_EQ(-EINVAL, read.Run(table_, true));
}

TEST_F(Get, OfManyTabletsAsksEachServerOnceFor100Keys) {
  std::vector<std::string> splitKeys;
  // Splits at 111, 222 and so on up to 888 make nine tablets: eight of 111 keys and a last one of
  // 112.
  for (int i = 1; i < 9; ++i) splitKeys.push_back(NumberedKey(111 * i));
  const std::vector<std::string> keys = Fill(1000, splitKeys);
  std::vector<std::string> shuffled;
  // 377 and 1000 have no common factor, so this takes each key exactly once, in the order 0, 377,
  // 754, 131.
  for (int i = 0; i < 1000; ++i) shuffled.push_back(keys[i * 377 % 1000]);
  TestGets read(shuffled);
  ASSERT_EQ(0, read.Run(table_, true));
  ExpectOwnRows(read);
  EXPECT_LE(TableCalls(MultiTabletGetProc), 12);
  // 1000 keys at 100 per request need at least 10 requests. The two more allowed above leave room
  // for servers whose last request isn't full.
  EXPECT_GE(TableCalls(MultiTabletGetProc), 10);
  EXPECT_EQ(0, TableCalls(GetProc));
}

TEST_F(Get, HasItsOwnColumnsAndFilter) {
  Fill(0);
  for (const char* column : {"a", "b", "c"}) {
    servers_.PutCell(FidOf(table_), "k", "f", column, column);
  }
  // Five gets of the same row, so only their own columns and filters can make the results differ.
  // The third has neither and gets the whole row.
  TestGets read({"k", "k", "k", "k", "k"});
  read.gets[0].rc.addColumn("f", "a").id = 1;
  read.gets[1].rc.addColumn("f", "b").id = 1;
  const std::string_view filter = "QualifierFilter(=, 'binary:c')";
  read.gets[3].filtSer = std::make_unique<FilterSerializer>(filter.data(), filter.size());
  ASSERT_TRUE(read.gets[3].filtSer->parseFilter());
  read.gets[4].rc.addColumn("f", "a").id = 1;
  for (const bool multi : {false, true}) {
    ASSERT_EQ(0, read.Run(table_, multi));
    EXPECT_THAT(read.rows, ElementsAre("f:a=a", "f:b=b", "f:a=a,f:b=b,f:c=c", "f:c=c", "f:a=a"));
  }
  // The first and last get want the same column and share a request, though they aren't
  // neighbours. The other three need one each.
  EXPECT_EQ(4, TableCalls(MultiTabletGetProc));
}

TEST_F(Get, OfManyTabletsLeavesWhatFailsToThePlainOne) {
  using Reply = MultiTabletGetResponse;
  const auto forged = [](std::function<void(Reply*)> change) {
    return standin::Fault{.forge = standin::Change<Reply>(std::move(change))};
  };
  const struct {
    const char* what;
    int procedure;
    standin::Fault fault;
  } cases[] = {
      {"an old server", MultiTabletGetProc, {.refuse = 2}},
      {"a lost connection", MultiTabletGetProc, {.drop = true}},
      {"a failed look-up", TabletLookupProc, {.status = EACCES}},
      {"a response too many", MultiTabletGetProc,
       forged([](Reply* r) { r->add_responses()->set_status(0); })},
      {"no response", MultiTabletGetProc, forged([](Reply* r) { r->clear_responses(); })},
      {"a row too many", MultiTabletGetProc,
       forged([](Reply* r) { r->mutable_responses(0)->add_rows(); })},
      {"a tablet's status", MultiTabletGetProc,
       forged([](Reply* r) { r->mutable_responses(0)->set_status(ESTALE); })},
      {"an offset in the next tablet's part", MultiTabletGetProc,
       forged([](Reply* r) { r->mutable_responses(0)->mutable_rows(0)->set_offset(40); })},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Four tablets of two rows each. The table is new for each case, so its tablets must be looked
    // up again and the look-up fault takes effect.
    TestGets read(Fill(8, {"k0002", "k0004", "k0006"}));
    for (VorlCGet& get : read.gets) get.setBatchOp(&read, 0);  // as if left from an earlier call
    const int plainBefore = TableCalls(GetProc);
    InjectIntoTables(c.procedure, c.fault);
    ASSERT_EQ(0, read.Run(table_, true));
    ExpectOwnRows(read);
    // Correct rows alone don't show who fetched them; the higher count shows that the plain get
    // stepped in.
    EXPECT_GT(TableCalls(GetProc), plainBefore);
    Heal();
  }
}

TEST_F(Get, OfManyTabletsTakesNoRefusedRowForAMissingOne) {
  TestGets read(Fill(2));
  // Both procedures refuse, so the plain get can't help either. GetCall::Deliver answers 0 for a
  // get without a row, so the refusal must be reported separately or the row would look missing.
  for (const int procedure : {MultiTabletGetProc, GetProc}) {
    servers_.Inject(FidOf(table_), {.status = EACCES, .procedure = procedure});
  }
  EXPECT_EQ(-EACCES, read.Run(table_, true));
}

TEST_F(Get, SaysIfItIsForAChangeLog) {
  Fill(1);
  for (const bool isChangelog : {false, true}) {
    TestGets read({"k0000"});
    // Calls the function directly to pass `isChangelog`, so the test itself must free the arenas,
    // which the first get carries.
    std::vector<ApiCommonGet*> gets = {&read.gets[0]};
    ASSERT_EQ(0, apiCommonGet(gets, false, table_, client_.get(), nullptr, isChangelog));
    apiCommonFreeArenas(read.gets[0].arena);
    EXPECT_EQ(isChangelog, TableRequests<GetRequest>(GetProc).back().isreplop());
  }
}

TEST_F(Get, IsMadeForItsCallerOnEveryThread) {
  TestGets read(Fill(250));
  {
    ThreadIdentity nobody(UserWithoutGroups());
    for (const bool multi : {false, true}) EXPECT_EQ(EINVAL, read.Run(table_, multi));
    // Without a usable identity the call fails before it sends a get.
    EXPECT_EQ(0, TableCalls(GetProc) + TableCalls(MultiTabletGetProc));
  }
  ThreadIdentity user(TestUser(1234));
  ASSERT_EQ(0, read.Run(table_, true));
  // Only the batch on the pool's thread will notice this split.
  servers_.Split(FidOf(table_), NumberedKey(220));
  // The batches hold keys 0 to 99, 100 to 199 and 200 to 249, so only the last one spans the split
  // at 220. Its new look-up must carry the caller's uid too.
  ASSERT_EQ(0, read.Run(table_));
  const auto expectUser = [](const auto& requests) {
    EXPECT_GE(requests.size(), 2u);
    for (const auto& request : requests) EXPECT_EQ(1234u, request.creds().uid());
  };
  expectUser(TableRequests<GetRequest>(GetProc));
  expectUser(TableRequests<MultiTabletGetRequest>(MultiTabletGetProc));
  expectUser(TableRequests<TabletLookupRequest>(TabletLookupProc));
}

TEST_F(Get, MayRunOnAllThreadsOfThePool) {
  const std::vector<std::string> keys = Fill(210);
  // Declared after `keys`, which the readers use, and so destroyed before it.
  std::list<PoolWork> readers;
  for (int i = 0; i < 24; ++i) {
    // Odd readers use the multi-tablet get. With 210 keys each call needs several requests, while
    // other readers occupy the pool's threads.
    readers.emplace_back([&, i] { EXPECT_EQ(0, TestGets(keys).Run(table_, i % 2)); });
  }
}

TEST_F(Get, SeesBufferedPutsIfItAsksTo) {
  Fill(0);
  for (const bool multi : {false, true}) {
    // Each mode has its own key, or the second would find the row that the first has already
    // flushed.
    TestPut row(multi ? "m" : "p", "q", "v", ApiCommonPut::BufferedPut);
    ASSERT_EQ(0, row.Buffer(table_));
    TestGets read({row.key});
    // The read without a flush must come first, since after a flush the row is on the server for
    // both.
    for (const bool flush : {false, true}) {
      EXPECT_EQ(0, read.Run(table_, multi, flush));
      EXPECT_THAT(read.rows, ElementsAre(flush ? "f:q=v" : ""));
    }
    EXPECT_EQ(0, apiCommonFlushPuts(nullptr, table_));  // The row must outlive its callback.
  }
}

}  // namespace
}  // namespace vorl::fs
