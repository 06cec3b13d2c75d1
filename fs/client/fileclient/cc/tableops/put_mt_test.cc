// Tests of puts, from the call to the servers.

#include <gmock/gmock.h>
#include <unistd.h>

#include <future>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <thread>
#include <tuple>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tableops/put_rig_testing.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/put_flusher.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using How = PutRig::How;
using enum PutRig::How;
using standin::Fault;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Pair;
using Rows = PutRig::Rows;

constexpr char Sync = ApiCommonPut::SyncPut, Async = ApiCommonPut::AsyncPut,
               Buffered = ApiCommonPut::BufferedPut;
// How long a test waits for a thread to do something wrong. On a slow machine this may be too short
// to see a fault, but a correct thread never fails the test.
constexpr auto AWhile = 50ms;

const standin::TableOptions TwoTablets = {.families = {{"f"}}, .splitKeys = {"m"}};

// Of such rows no two fit into one request.
const RowOptions Large = {.claimedSize = 100'000};

TEST(Flush, RowsLeaveByKeyAndThenByArrival) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  for (const char* key : {"b", "a", "ab", "a", "\x80", "12345678b", "12345678a", "12345678"}) {
    ASSERT_EQ(0, rig.Put(key, Keep, {.uuid = std::to_string(TestRow::alive)}));
  }
  EXPECT_EQ("", recorder.Keys());
  ASSERT_EQ(0, rig.Flush());
  ASSERT_EQ("12345678,12345678a,12345678b,a,a,ab,b,\x80", recorder.Keys());
  const PutRequest request = recorder.puts()[0].request;
  EXPECT_EQ("1", request.compressedrows(3).uuids(0));
  EXPECT_EQ("3", request.compressedrows(4).uuids(0));
  EXPECT_TRUE(request.has_isreplop() && !request.isreplop());
  EXPECT_EQ(rig.table_->table().schemaVersion(), request.schemaversion());
}

TEST(Flush, ManyRowsOfOneKeyKeepTheirOrder) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  for (int i = 0; i < 100; ++i) rig.Put("k", Keep, {.uuid = std::to_string(i)});
  rig.Flush();
  const PutRequest request = recorder.puts().at(0).request;
  for (int i = 0; i < 100; ++i) ASSERT_EQ(std::to_string(i), request.compressedrows(i).uuids(0));
}

TEST(Flush, WhatRepliesLeadTo) {
  struct Reply {
    std::vector<int> rows;
    int status = 0;
    bool moves = false;  // whether the tablet moves
  };
  struct Case {
    const char* what;
    std::vector<Reply> replies;  // all later replies accept all rows
    std::string resent;
    std::vector<uint64_t> sleeps;
    int lookups;
    int result;
  };
  const auto again = [](int times) {
    std::string text;
    while (times-- > 0) text += " a,b,c,d,e";
    return text;
  };
  // The request loop asks twice before it believes an ESTALE.
  const Reply busy = {{11, 11, 11, 11, 11}}, outside = {{34, 34, 34, 34, 34}}, stale = {{}, ESTALE},
              moved = {{}, ESTALE, true};
  const Case cases[] = {
      {"all taken", {}, "", {}, 0, 0},
      {"two runs", {{{0, 11, 11, 0, 34}}}, " b,c e", {}, 1, 0},
      {"a run goes where its first row does", {{{0, 0, 0, 34, 11}}}, " d,e", {}, 1, 0},
      {"a run of a run", {{{0, 11, 11, 11, 0}}, {{0, 34, 0}}}, " b,c,d c", {}, 1, 0},
      {"none taken, the first outside", {{{34, 11, 11, 11, 11}}}, again(1), {}, 1, 0},
      {"none taken, again and again", {3, {{11, 34, 11, 11, 11}}}, again(3), {100, 200}, 0, 0},
      {"busy",
       {11, busy},
       again(11),
       {100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1000},
       0,
       0},
      {"each op backs off anew",
       {busy, busy, {{0, 0, 0, 0, 11}}, {{11}}},
       again(2) + " e e",
       {100, 200, 100},
       0,
       0},
      {"outside, again and again", {3, outside}, again(3), {100, 200}, 3, 0},
      {"moved", {stale, moved}, again(2), {}, 1, 0},
      {"moved twice", {stale, moved, stale, moved}, again(4), {100}, 2, 0},
      {"stale before the map names the new place", {8, stale}, again(8), {100, 200, 300}, 4, 0},
      {"stale, busy for long, and stale again",
       {stale, stale, busy, busy, busy, busy, busy, busy, stale, stale},
       again(10),
       {100, 200, 300, 400, 500, 600, 700},
       2,
       0},
      {"stale without end", {99, stale}, again(13), {100, 200, 300, 400, 500, 600}, 7, ESTALE},
      {"too few statuses", {{{0, 0}}}, "", {}, 0, -EINVAL},
      {"too many statuses", {{{0, 0, 0, 0, 0, 0}}}, "", {}, 0, -EINVAL},
      {"refused in a later op", {{{0, 11, 0, 11, 0}}, {{13}}}, " b", {}, 0, EACCES},
      {"an invalid row", {{{11, 22, 0, 0, 13}}}, "", {}, 0, EINVAL},
      {"an unknown status", {{{0, 0, 0, 0, 2}}}, "", {}, 0, EINVAL},
      {"being loaded", {{{}, EOPNOTSUPP}}, "", {}, 0, EOPNOTSUPP},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig;
    const PutRecorder recorder(&rig, [&](size_t number, PutResponse* reply) {
      if (number >= c.replies.size()) return;
      const Reply& script = c.replies[number];
      if (script.moves) rig.servers_.Move(rig.fid_, "a");
      reply->set_status(script.status);
      reply->mutable_rowstatus()->Assign(script.rows.begin(), script.rows.end());
    });
    Rows rows;
    for (const char* key : {"e", "d", "c", "b", "a"}) rows.push_back(rig.Telling(key));
    EXPECT_EQ(c.result, rig.Put(rows, SendAndWait));
    EXPECT_EQ("a,b,c,d,e" + c.resent, recorder.Keys());
    EXPECT_EQ(c.sleeps, rig.clock().TakeSleeps());
    EXPECT_EQ(1 + c.lookups, rig.TableCalls(TabletLookupProc));
    EXPECT_THAT(rig.told_.Now(), AllOf(testing::SizeIs(5), Each(Pair(testing::_, c.result))));
    EXPECT_EQ(0, rig.Flush());
  }
}

// Other rows for this tablet then wait apart from those for its server's other tablets.
TEST(Flush, MarksTheTabletThatItWaitsForAsBusy) {
  PutRig rig;
  std::vector<Fid> tablets;
  const auto marks = [&] {
    std::string text;
    for (const Fid& tablet : tablets) {
      text += rig.client_->cidCache_.busyPlaces().NameOf(tablet.cid(), tablet.cinum()) ? '+' : '-';
    }
    return text + ' ';
  };
  std::string seen;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse* reply) {
    const Fid tablet(recorder.puts()[number].request.tablet());
    if (tablets.empty() || tablets.back() != tablet) tablets.push_back(tablet);
    seen += marks();
    if (number == 1) {
      const ServerName busy =
          rig.client_->cidCache_.busyPlaces().NameOf(tablet.cid(), tablet.cinum());
      EXPECT_EQ(rig.table_->table().tablets().ServerOf("a"), busy);
      EXPECT_EQ(rig.puts().ServerOfRange("a", "b"), busy | AnswersBit);
    }
    if (number == 2) rig.servers_.Move(rig.fid_, "a");
    const bool isBusy = number == 0 || number == 3, isStale = number == 1 || number == 2;
    reply->set_status(isStale ? ESTALE : 0);
    if (isBusy) reply->set_rowstatus(0, EAGAIN);
  });
  EXPECT_EQ(0, rig.Put("a", SendAndWait));
  EXPECT_EQ(seen + marks(), "- + + +- -+ -- ");
}

TEST(Flush, RowsFollowTheirTablets) {
  const std::pair<const char*, void (*)(PutRig&)> events[] = {
      {"splits",
       [](PutRig& rig) {
         for (const char* key : {"b", "c", "y"}) rig.servers_.Split(rig.fid_, key);
       }},
      {"a merge", [](PutRig& rig) { rig.servers_.Merge(rig.fid_, "a"); }},
      {"a move", [](PutRig& rig) { rig.servers_.Move(rig.fid_, "x"); }},
      {"a death", [](PutRig& rig) { rig.cluster_.KillServer(1); }},
      {"lost replies",
       [](PutRig& rig) { rig.InjectIntoTables(PutProc, {.loseReply = true, .hangUp = true}); }},
  };
  const std::vector<std::string> keys = {"a", "b", "c", "x", "y", "z"};
  for (const auto& [what, happen] : events) {
    SCOPED_TRACE(what);
    PutRig rig(TwoTablets);
    for (const std::string& key : keys) rig.Put(key, Keep, {.value = std::string(5000, key[0])});
    happen(rig);
    EXPECT_EQ(0, rig.Flush());
    for (const std::string& key : keys) {
      EXPECT_TRUE(std::string(5000, key[0]) == rig.servers_.GetCell(rig.fid_, key, "f", "q"));
    }
  }
}

TEST(Flush, AFailedLookupFailsTheRows) {
  PutRig rig;
  rig.Put(Rows{rig.Telling("a"), rig.Telling("z")});
  rig.servers_.Split(rig.fid_, "m");
  rig.InjectIntoTables(TabletLookupProc, {.status = EPERM});
  rig.Flush();
  EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("a", EPERM), Pair("z", EPERM)));
}

TEST(Flush, ATableThatIsGoneIsLookedForAnew) {
  PutRig rig;
  rig.Put("a");
  rig.cluster_.files().Remove("/t");
  const FidMsg successor = rig.servers_.Create("/t", TwoTablets);
  EXPECT_EQ(ESTALE, rig.Flush());
  FidMsg found;
  ASSERT_EQ(0, rig.client_->LookupFid("/t", &found, true));
  EXPECT_TRUE(Fid(found) == Fid(successor));
}

TEST(Flush, GoesOnWhileAnotherTabletsServerHangs) {
  PutRig rig(TwoTablets);
  const auto serverOf = [&](const char* key) {
    TabletRef tablet;
    EXPECT_EQ(0, rig.table_->table().tablets().GetTabletEntry(key, &tablet));
    int server = 0;
    while (!rig.cluster_.IsMaster(tablet->fid.cid(), server)) ++server;
    return server;
  };
  ASSERT_NE(serverOf("a"), serverOf("z"));
  EXPECT_EQ(0, rig.Put("a", SendAndWait));  // afterwards, rows are counted for their server
  standin::Node& hung = rig.cluster_.server(serverOf("a"));
  hung.Inject(DBServerProgramId, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  // These are more rows than may wait for one server. So the thread that puts them has to wait.
  auto writer = std::async(std::launch::async, [&] {
    for (int i = 0; i < 4 * WriteQueue::SoftLimit; ++i) {
      EXPECT_EQ(0, rig.Put("a" + std::to_string(i), Send, {.type = Async}));
    }
  });
  ASSERT_TRUE(hung.WaitForDelayed(2));
  // A row with a callback is never sent by its caller, but needs a free worker.
  auto put =
      std::async(std::launch::async, [&] { return rig.Put("z", SendAndWait, {.type = Async}); });
  EXPECT_EQ(std::future_status::timeout, put.wait_for(AWhile));
  rig.clock().Advance(WorkerPool::OverdueMillis);
  EXPECT_EQ(std::future_status::ready, put.wait_for(60s));
  EXPECT_EQ(std::future_status::timeout, writer.wait_for(AWhile));
  hung.Heal();
  hung.EndDelays();
  EXPECT_EQ(0, put.get());
}

// The first puts show that their server is slow. The next ones don't delay another server's again.
TEST(Flush, ASlowServerIsRememberedOnceItHasAnswered) {
  PutRig rig(TwoTablets);
  Gate gates[2];
  std::atomic<int> numHeld = 0;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) {
    if (recorder.puts()[number].Keys()[0][0] == 'a') gates[numHeld++ / 2].Pass();
  });
  const auto putElsewhere = [&] { return rig.Put("z", SendAndWait, {.type = Async}); };
  for (int round = 0; round < 2; ++round) {
    for (const char* key : {"a1", "a2"}) rig.Put(key, Send, Large);
    gates[round].WaitForArrivals(2);
    auto put = std::async(std::launch::async, putElsewhere);
    if (round == 0) {
      EXPECT_EQ(std::future_status::timeout, put.wait_for(AWhile));
      rig.clock().Advance(WorkerPool::OverdueMillis);
    }
    EXPECT_EQ(std::future_status::ready, put.wait_for(10s)) << round;
    gates[round].Open();
    put.wait();
    rig.puts().DrainPutBuffers();
  }
}

// Callbacks that block are many, but soon none of them stands before the rows of another server.
TEST(Flush, GoesOnWhileAnotherTabletsCallbacksBlock) {
  Gate callback;
  PutRig rig(TwoTablets);
  for (int i = 0; i < 24; ++i) {
    rig.Put("a" + std::to_string(i), Send, {.type = Async, .done = [&](int) { callback.Pass(); }});
  }
  callback.WaitForArrivals(2);
  int waits = 0;
  for (int i = 0; i < 10; ++i) {
    const auto put =
        std::async(std::launch::async, [&] { return rig.Put("z", SendAndWait, {.type = Async}); });
    while (put.wait_for(4 * AWhile) != std::future_status::ready) {
      rig.clock().Advance(WorkerPool::OverdueMillis);
      ++waits;
    }
  }
  EXPECT_LE(waits, 4);
  callback.Open();
}

TEST(Flush, TheTableLearnsFromReplies) {
  PutRig rig;
  const PutRecorder recorder(&rig, [](size_t number, PutResponse* reply) {
    reply->set_putts(number == 0 ? 500 : 400);
    reply->set_schemaversionold(number == 1);
  });
  ASSERT_EQ(0, rig.Connect()->CreateColumnFamily(&rig.fid_, "g", {}));
  rig.Put("a", SendAndWait);
  EXPECT_FALSE(rig.table_->table().schema()->FindFamily("g"));
  rig.Put("a", SendAndWait);
  EXPECT_TRUE(rig.table_->table().schema()->FindFamily("g"));
  EXPECT_EQ(500u, apiCommonGetLastUpdateTime(rig.table_));
}

TEST(Flush, RowsThatWaitForARefusedTabletGiveItUpTogether) {
  PutRig rig;
  constexpr int Rows = 50;
  for (int round = 1; round <= 2; ++round) {
    const int before = rig.TableCalls(PutProc);
    rig.InjectIntoTables(PutProc,
                         {.times = 10'000, .delayMillis = standin::Fault::Long, .status = ESTALE});
    for (int i = 0; i < Rows; ++i) {
      EXPECT_EQ(0, rig.Put({rig.Telling("k" + std::to_string(i))}, Send));
    }
    Told::List told;
    rig.EndDelaysUntil(
        std::async(std::launch::async, [&] { told = rig.told_.Once(round * Rows); }));
    for (const auto& [key, err] : told) EXPECT_EQ(ESTALE, err) << key;
    // Alone, a row would take 14 calls: the tablet refuses it seven times, and each time twice.
    const int calls = rig.TableCalls(PutProc) - before;
    EXPECT_GE(calls, 14);
    EXPECT_LT(calls, 7 * Rows);
    rig.Heal();
    rig.clock().Advance(1000);
  }
  EXPECT_EQ(0, rig.Put("k", SendAndWait));
}

TEST(Flush, RowsOfAnotherTabletKeepTheirPatience) {
  PutRig rig(TwoTablets);
  const auto serverOf = [&](const char* key) -> standin::Node& {
    TabletRef tablet;
    EXPECT_EQ(0, rig.table_->table().tablets().GetTabletEntry(key, &tablet));
    int server = 0;
    while (!rig.cluster_.IsMaster(tablet->fid.cid(), server)) ++server;
    return rig.cluster_.server(server);
  };
  standin::Node &lost = serverOf("a"), &moving = serverOf("z");
  ASSERT_NE(&lost, &moving);
  moving.Inject(DBServerProgramId, PutProc,
                {.times = 4, .delayMillis = standin::Fault::Long, .status = ESTALE});
  EXPECT_EQ(0, rig.Put({rig.Telling("z")}, Send));
  ASSERT_TRUE(moving.WaitForDelayed(1));
  lost.Inject(DBServerProgramId, PutProc, {.times = 100, .status = ESTALE});
  EXPECT_EQ(ESTALE, rig.Put("a", SendAndWait));
  rig.EndDelaysUntil(std::async(std::launch::async, [&] { rig.told_.Once(1); }));
  EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("z", 0)));
}

TEST(Flush, OnlyOneThreadWaitsForATablesNewSchema) {
  PutRig rig;
  const PutRecorder recorder(&rig,
                             [](size_t, PutResponse* reply) { reply->set_schemaversionold(true); });
  const int calls = rig.TableCalls(ColumnFamilyScanProc);
  rig.InjectIntoTables(ColumnFamilyScanProc, {.delayMillis = standin::Fault::Long});
  const auto put = [&](const char* key) {
    return std::async(std::launch::async,
                      [&rig, key] { rig.Put(key, SendAndWait, {.type = Async}); });
  };
  const std::future<void> first = put("a");
  while (rig.TableCalls(ColumnFamilyScanProc) == calls) std::this_thread::yield();
  const std::future<void> second = put("b");
  EXPECT_EQ(std::future_status::ready, second.wait_for(10s));
  rig.EndDelaysUntil(first);
  EXPECT_EQ(calls + 1, rig.TableCalls(ColumnFamilyScanProc));
}

TEST(StickyError, IsForRowsThatNobodyElseHearsOf) {
  struct Case {
    const char* what;
    char type;
    How how;
    int putResult;
    bool sticks;
  };
  const Case cases[] = {
      {"waited for", Sync, SendAndWait, EACCES, false},
      {"sent", Sync, Send, 0, true},
      {"kept", Sync, Keep, 0, true},
      {"a delete", ApiCommonPut::SyncDeleteRow, Keep, 0, true},
      {"asynchronous", Async, Keep, 0, false},
      {"buffered", Buffered, Send, 0, false},
  };
  PutRig rig;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    rig.Refuse("bad");
    EXPECT_EQ(c.putResult, rig.Put("bad", c.how, {.type = c.type}));
    rig.puts().FlushRange("bad");
    EXPECT_EQ(c.sticks ? EIO : 0, rig.Put("good", SendAndWait));
    EXPECT_EQ(0, rig.Put("good", SendAndWait));
  }

  // `shouldBlock` has no effect without `shouldFlush`.
  rig.Refuse("bad");
  Rows rows = {new TestRow("bad")};
  EXPECT_EQ(0, apiCommonPutOrDelete(rows, rig.table_, rig.client_.get(), false, true, false));
  EXPECT_EQ(EACCES, rig.Flush());

  // A call that waits reports only its own rows' failure. The row "neighbour" fails with them, and
  // the next put has to report that.
  rig.Refuse("bad");
  rig.Put("neighbour");
  EXPECT_EQ(EACCES, rig.Put(Rows{new TestRow("bad"), new TestRow("k")}, SendAndWait));
  EXPECT_EQ(EIO, rig.Put(Rows{new TestRow("k")}, Keep, /*isRowMut=*/true));
  EXPECT_EQ(0, rig.Flush());
}

TEST(StickyError, StaysUntilSomebodyCanBeTold) {
  PutRig rig(TwoTablets);
  rig.Refuse("a");
  rig.Put("a");
  rig.Put("z");
  rig.puts().FlushRange("a");
  rig.table_->DrainPutBuffers();
  EXPECT_THAT(rig.Stored(), ElementsAre("z"));

  TableReplicaListResponse indexes;
  EXPECT_EQ(0, rig.client_->ListTableReplicas(&rig.fid_, false, false, true, true, 0, &indexes));
  EXPECT_EQ(0, rig.client_->CreateColumnFamily(&rig.fid_, "g", {}));
  EXPECT_EQ(EIO, rig.Put("b"));
  EXPECT_EQ(0, rig.Put("b"));
}

TEST(StickyError, AFlushThatFindsItSendsNothing) {
  PutRig rig(TwoTablets);
  rig.Refuse("a");
  rig.Put("a");
  rig.Put("z");
  rig.puts().FlushRange("a");
  EXPECT_EQ(EIO, rig.Flush());
  EXPECT_THAT(rig.Stored(), ElementsAre());
  EXPECT_EQ(0, rig.Flush());
  EXPECT_THAT(rig.Stored(), ElementsAre("z"));
}

TEST(StickyError, ComesOfAWaitedFailureIfTheCallHasAnotherToTell) {
  for (const char type : {Sync, Async}) {
    PutRig rig;
    rig.Refuse("a");
    EXPECT_EQ(E2BIG, rig.Put(Rows{new TestRow("a", {.type = type}),
                                  new TestRow("b", {.claimedSize = MaxRowSize + 1})},
                             SendAndWait));
    EXPECT_EQ(type == Sync ? EIO : 0, rig.Flush());
  }
}

TEST(Close, SendsAndTells) {
  PutRig rig(TwoTablets);
  rig.Refuse("a");
  rig.Put("a");
  rig.Put("z");
  int err;
  EXPECT_EQ(EACCES, rig.client_->Close(rig.client_->OpenTable("/t", nullptr, &err), true));
  EXPECT_THAT(rig.Stored(), ElementsAre("z"));
}

TEST(Close, AClientsEndSendsAllRowsAndThoseOfTheirCallbacks) {
  PutRig rig(TwoTablets);
  auto client = rig.Connect();
  int err;
  Inode* const table = client->OpenTable("/t", nullptr, &err);
  const auto put = [table, raw = client.get()](const char* key, std::function<void(int)> done) {
    Rows rows = {new TestRow(key, {.type = Async, .done = done})};
    EXPECT_EQ(0, apiCommonPutOrDelete(rows, table, raw, false, false, false));
  };
  put("a", [&](int) { put("b", nullptr); });
  put("z", nullptr);
  client->Close(table, /*flush=*/false);
  // Now only the put buffers keep the table's inode alive.
  client->itab_->Invalidate(rig.fid_, /*force=*/true);
  ClusterClient::PutClient(client.release());
  EXPECT_THAT(rig.Stored(), ElementsAre("a", "b", "z"));
}

TEST(Triggers, Age) {
  PutRig rig(TwoTablets);
  const Changed<int> interval(PUT_BUFFER_PERIODIC_FLUSH_INTERVAL, 3);
  const auto client = rig.Connect();
  int err;
  Inode* const table = client->OpenTableWithFid(&rig.fid_, nullptr, &err);
  const auto put = [&](const char* key) {
    Rows rows = {rig.Telling(key)};
    EXPECT_EQ(0, apiCommonPutOrDelete(rows, table, client.get(), false, false, false));
  };
  rig.clock().Advance(500);  // the next round comes 2.5 s after this row
  put("a");
  rig.clock().Advance(1000);
  put("z");
  rig.clock().SetWallMillis(1'600'000'000'000);
  rig.clock().Advance(1500);
  rig.told_.Once(1);
  std::this_thread::sleep_for(AWhile);
  EXPECT_THAT(rig.Stored(), ElementsAre("a"));
  while (rig.told_.Now().size() < 2) {
    rig.clock().Advance(1000);
    std::this_thread::sleep_for(1ms);
  }
  client->Close(table, true);
}

TEST(Triggers, Size) {
  const std::pair<std::vector<int64_t>, std::vector<std::string>> cases[] = {
      {{130'972, 100}, {"ab"}},
      {{131'000, 100}, {"a", "b"}},
      {{100, 200'000, 100}, {"ab", "c"}},
      {{200'000, 200'000}, {"a", "b"}},
      {{MaxRowSize}, {"a"}},
      {{100, MaxRowSize - 99, 100}, {"a", "b", "c"}},
  };
  for (const auto& [sizes, expected] : cases) {
    PutRig rig;
    const PutRecorder recorder(&rig);
    char key = 'a';
    for (const int64_t size : sizes) EXPECT_EQ(0, rig.Put({key++}, Keep, {.claimedSize = size}));
    rig.Flush();
    std::vector<std::string> requests;
    for (const PutRecorder::Put& put : recorder.puts()) {
      requests.emplace_back();
      for (const std::string& sent : put.Keys()) requests.back() += sent;
    }
    EXPECT_THAT(requests, testing::UnorderedElementsAreArray(expected));
  }
}

TEST(Triggers, ARequestsMessage) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  for (const char* key : {"a", "b", "c"}) {
    EXPECT_EQ(0, rig.Put(key, Keep, {.uuid = std::string(6 << 20, 'u')}));
  }
  EXPECT_EQ(0, rig.Flush());
  EXPECT_THAT(recorder.Keys(), testing::AnyOf("a,b c", "c a,b"));
  EXPECT_EQ(E2BIG, rig.Put(std::string(17 << 20, 'k')));
  EXPECT_EQ(E2BIG, rig.Put(Rows{new TestRow(std::string(17 << 20, 'k'))}, Keep, true));
}

TEST(Triggers, TooMuchInLiveBuffersSendsTheLargest) {
  PutRig rig({.families = {{"f"}}, .splitKeys = {"b", "c", "d"}});
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 100'000);
  rig.Put("a", Keep, {.claimedSize = 30'000});
  rig.Put("b", Keep, {.type = Async, .claimedSize = 50'000, .done = rig.told_.Of("b")});
  rig.Put("c", Keep, {.claimedSize = 30'000});
  rig.Put("d");
  rig.told_.Once(1);
  EXPECT_THAT(rig.Stored(), ElementsAre("b"));
}

TEST(Triggers, WritersWaitForAStalledServer) {
  for (const How how : {Keep, Send}) {
    PutRig rig;
    const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
    const Changed<uint64_t> ofHeap(UNCALLED_PUTS_THRESHOLD, 1 << 30);  // not for these rows
    Gate server;
    const PutRecorder recorder(&rig, [&](size_t, PutResponse*) { server.Pass(); });
    std::atomic<int> taken = 0;
    std::thread writer([&] {
      while (taken < 20 && rig.Put("k", how, {.claimedSize = 100'000}) == 0) ++taken;
    });
    while (taken < 5) std::this_thread::yield();
    std::this_thread::sleep_for(AWhile);
    EXPECT_EQ(5, taken);
    server.Open();
    writer.join();
    EXPECT_EQ(0, rig.Flush());
    EXPECT_EQ(20u, recorder.puts().size());
  }
}

// Rows take memory until their callbacks have returned. But these may need a lock that the writer
// holds.
TEST(Triggers, WritersPauseWhileCallbacksBlock) {
  constexpr int Rows = 30;
  Gate callback;  // the rig waits for the callbacks as it ends
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  const RowOptions row = {
      .type = Async, .claimedSize = 100'000, .done = [&](int) { callback.Pass(); }};
  std::atomic<int> taken = 0;
  std::thread writer([&] {
    while (taken < Rows && rig.Put(std::to_string(taken), Send, row) == 0) ++taken;
  });
  int pauses = 0;
  for (int before = -1; taken < Rows;) {
    std::this_thread::sleep_for(AWhile);
    if (std::exchange(before, taken) != taken) continue;
    rig.clock().Advance(100);
    ++pauses;
  }
  EXPECT_GE(pauses, 2);
  writer.join();
  callback.Open();
}

TEST(Triggers, WritersGoOnOnceCallbacksHaveMadeRoom) {
  Gate callback;
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  const RowOptions row = {
      .type = Async, .claimedSize = 100'000, .done = [&](int) { callback.Pass(); }};
  std::atomic<int> taken = 0;
  std::vector<std::thread> writers;
  for (int i = 0; i < 8; ++i) {
    writers.emplace_back([&, i] {
      ManualClock::sleepsUntilWoken = true;
      if (rig.Put(std::to_string(i), Send, row) == 0) ++taken;
    });
  }
  callback.WaitForArrivals(5);
  std::this_thread::sleep_for(AWhile);
  EXPECT_EQ(5, taken);
  callback.Open();
  for (std::thread& writer : writers) writer.join();
}

// If Java's heap is large, rows that wait for their callbacks may fill a part of it. That part is
// for all tables together, or many tables would fill the heap.
TEST(Triggers, AllTablesShareTheRoomInJavasHeap) {
  Gate first, others;
  PutRig rig;
  Inode* const tables[] = {rig.table_, rig.MakeTable("/second", {.families = {{"f"}}})};
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  const Changed<uint64_t> ofHeap(UNCALLED_PUTS_THRESHOLD, 950'000);
  std::atomic<int> taken[2] = {};
  const auto fill = [&](int table, int rows) {
    ManualClock::sleepsUntilWoken = true;
    for (; taken[table] < rows; ++taken[table]) {
      Gate& gate = taken[0] == 0 ? first : others;
      Rows row = {
          new TestRow(std::to_string(taken[table]),
                      {.type = Async, .claimedSize = 100'000, .done = [&](int) { gate.Pass(); }})};
      EXPECT_EQ(0, apiCommonPutOrDelete(row, tables[table], rig.client_.get(), true, false, false));
    }
  };
  std::thread writer(fill, 0, 11);
  others.WaitForArrivals(9);
  std::this_thread::sleep_for(AWhile);
  EXPECT_EQ(10, taken[0]);
  first.Open();  // now there is room for one more row
  writer.join();

  std::thread second(fill, 1, 6);
  others.WaitForArrivals(15);
  std::this_thread::sleep_for(AWhile);
  EXPECT_EQ(5, taken[1]);
  others.Open();
  second.join();
  for (Inode* const table : tables) table->DrainPutBuffers();
}

// Java needs an object for each cell, so rows of many small cells take much more than their bytes.
TEST(Triggers, CellsTakeRoomInJavasHeap) {
  Gate callback;
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 50'000);
  const Changed<uint64_t> ofHeap(UNCALLED_PUTS_THRESHOLD, 950'000);
  const RowOptions row = {
      .type = Async, .cells = 1000, .claimedSize = 10'000, .done = [&](int) { callback.Pass(); }};
  std::atomic<int> taken = 0;
  std::thread writer([&] {
    ManualClock::sleepsUntilWoken = true;
    while (taken < 20 && rig.Put(std::to_string(taken), Send, row) == 0) ++taken;
  });
  callback.WaitForArrivals(9);
  std::this_thread::sleep_for(AWhile);
  EXPECT_LT(taken, 20);
  callback.Open();
  writer.join();
}

// A program may do something once for all rows of a call, such as a commit.
TEST(Triggers, RowsOfABufferShareOneCall) {
  PutRig rig;
  Rows rows;
  while (rows.size() < 1000)
    rows.push_back(new TestRow(std::to_string(rows.size()), {.type = Async}));
  const int before = TestRow::calls;
  EXPECT_EQ(0, rig.Put(rows));
  rig.Flush();
  EXPECT_EQ(before + 1, TestRow::calls);
}

// The put buffers are full, and threads wait for room. When the last answers come, all threads must
// go on, for no later answer would wake them.
TEST(Triggers, AllWritersGoOnWithTheirServer) {
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t, PutResponse*) { server.Pass(); });
  std::atomic<int> taken = 0;
  std::vector<std::thread> writers;
  for (int i = 0; i < 12; ++i) {
    writers.emplace_back([&] {
      if (rig.Put("k", Keep, {.claimedSize = 100'000}) == 0) ++taken;
    });
  }
  while (taken < 5) std::this_thread::yield();
  std::this_thread::sleep_for(AWhile);
  server.Open();
  for (std::thread& writer : writers) writer.join();
  EXPECT_EQ(12, taken);
  EXPECT_EQ(0, rig.Flush());
}

// The same if only one answer has come: all threads must go on whose rows have room now.
TEST(Triggers, AllWritersForWhomThereIsRoomGoOn) {
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  Gate first, others;
  const PutRecorder recorder(
      &rig, [&](size_t number, PutResponse*) { (number == 0 ? first : others).Pass(); });
  for (int i = 0; i < 5; ++i) EXPECT_EQ(0, rig.Put("k", Keep, {.claimedSize = 100'000}));
  std::vector<std::thread> writers;
  for (int i = 0; i < 3; ++i) {
    writers.emplace_back([&] { EXPECT_EQ(0, rig.Put("k", Keep, {.claimedSize = 32'000})); });
  }
  std::this_thread::sleep_for(AWhile);
  first.Open();
  for (std::thread& writer : writers) writer.join();
  others.Open();
  EXPECT_EQ(0, rig.Flush());
}

TEST(Triggers, AKeysFlushIsForThatKeyWhoeverHasPutIt) {
  PutRig rig(TwoTablets);
  Gate callback;
  rig.Put("x", Send, {.type = Async, .done = [&](int) { callback.Pass(); }});
  callback.WaitForArrivals(1);
  rig.Put("y");
  rig.Put("a");
  {
    const ThreadIdentity other(TestUser(1234));
    rig.Put("b");
  }
  const std::pair<const char*, std::vector<std::string>> steps[] = {
      {"c", {"x"}}, {"x", {"x"}}, {"b", {"b", "x"}}, {"a", {"a", "b", "x"}}, {"z", {"a", "b", "x"}},
  };
  for (const auto& [key, stored] : steps) {
    rig.puts().FlushRange(key);
    EXPECT_EQ(stored, rig.Stored()) << key;
  }
  rig.Put("z");  // joins "y", and the flush of "z" above has looked through their buffer
  rig.puts().FlushRange("z");
  EXPECT_THAT(rig.Stored(), ElementsAre("a", "b", "x", "y", "z"));
  callback.Open();
  rig.puts().DrainPutBuffers();  // until no callback needs the gate
}

TEST(Triggers, AKeysFlushWaitsForAllPutsOfTheKeyAndForNoOther) {
  PutRig rig;
  Gate other, key;
  const PutRecorder recorder(
      &rig, [&](size_t number, PutResponse*) { (number == 0 ? other : key).Pass(); });
  rig.Put("other", Send);
  other.WaitForArrivals(1);
  for (int i = 0; i < 3; ++i) rig.Put("key", Send);
  std::string beforeRead;
  EXPECT_TRUE(rig.BeginRead("key", [&] { beforeRead = recorder.Keys(); }));
  auto flush = std::async([&] { rig.puts().FlushRange("key"); });
  EXPECT_EQ(std::future_status::timeout, flush.wait_for(AWhile));
  key.Open();
  flush.get();
  EXPECT_EQ("other key key key", recorder.Keys());
  other.Open();
  rig.puts().DrainPutBuffers();  // until no request needs the gates
  EXPECT_EQ("other key key key", beforeRead);
}

TEST(Triggers, AKeysFlushSendsOtherRowsAlongIfTheyWouldWaitForLong) {
  PutRig rig;
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t, PutResponse*) { server.Pass(); });
  const struct {
    const char* other;
    int age;
    bool isSent;
  } steps[] = {{"nothing is under way", 0, true}, {"young", 9, false}, {"old", 1, true}};
  for (const auto& step : steps) {
    rig.Put(step.other);
    rig.clock().Advance(step.age);
    rig.puts().FlushRange("key");  // doesn't wait for the server
    EXPECT_EQ(step.isSent, rig.puts().ServerOfRange(step.other, step.other) != NoServer)
        << step.other;
  }
  server.Open();
  rig.puts().DrainPutBuffers();  // until no request needs the gate
}

TEST(Triggers, APutThatWaitsDoesntWaitForAllThatItsThreadHasSent) {
  PutRig rig;
  Gate gates[3];
  const PutRecorder recorder(
      &rig, [&](size_t number, PutResponse*) { gates[std::min<size_t>(number / 2, 2)].Pass(); });
  std::promise<void> sent;
  auto puts = std::async(std::launch::async, [&] {
    for (const char* key : {"a", "b"}) rig.Put(key, Send, Large);
    gates[0].WaitForArrivals(2);
    for (const char* key : {"1", "2", "3", "4", "5", "6"}) rig.Put(key, Send, Large);
    sent.set_value();
    rig.Put("k", SendAndWait);
  });
  sent.get_future().wait();
  while (!rig.puts().ServerOfRange("k", "k")) std::this_thread::yield();
  for (int i = 0; i < 2; ++i) {
    gates[i].Open();
    gates[i + 1].WaitForArrivals(2);
  }
  const std::vector<PutRecorder::Put> all = recorder.puts();
  EXPECT_TRUE(std::any_of(all.begin() + 2, all.begin() + 6,
                          [](const auto& request) { return request.Keys()[0] == "k"; }));
  gates[2].Open();
  puts.wait();
  rig.puts().DrainPutBuffers();  // until no request needs the gates
}

TEST(Triggers, WhatAThreadAsksForDoesntWaitForAllThatAnotherHasSent) {
  const auto read = [](PutRig& rig, const char* key) { rig.BeginRead(key); };
  const auto scan = [](PutRig& rig, const char* key) { rig.puts().DrainPutBuffers(key, "l"); };
  const struct {
    const char* what;
    const char* key;
    How how;
    std::function<void(PutRig&, const char*)> then;
    bool blocks;
    bool isSentAlready = false;
  } cases[] = {
      {"its put", "k", Send, {}, false},
      {"its put, and waits", "k", SendAndWait, {}, true},
      {"a read", "k", Keep, read, false},
      {"a read, and the row is being put already", "a", Keep, read, false},
      {"a read, and another thread puts the row again", "a", Send, read, false, true},
      {"a scan", "k", Keep, scan, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig;
    Gate gates[3];  // each holds both threads of the pool, the last one until the end
    const PutRecorder recorder(
        &rig, [&](size_t number, PutResponse*) { gates[std::min<size_t>(number / 2, 2)].Pass(); });
    for (const char* key : {"a", "b"}) rig.Put(key, Send, Large);
    gates[0].WaitForArrivals(2);
    for (const char* key : {"1", "2", "3", "4"}) {
      rig.Put(key, Keep, Large);
      rig.puts().HandOverOlderThan(0);
    }
    if (c.isSentAlready) rig.Put(c.key, c.how);
    auto put = std::async(std::launch::async, [&] {
      // With a callback, or this thread would send the row itself.
      if (!c.isSentAlready) rig.Put(c.key, c.how, {.type = Async});
      if (c.then) c.then(rig, c.key);
    });
    if (!c.blocks) put.wait();
    while (!rig.puts().ServerOfRange(c.key, c.key)) std::this_thread::yield();
    for (int i = 0; i < 2; ++i) {
      gates[i].Open();
      gates[i + 1].WaitForArrivals(2);
    }
    const std::vector<PutRecorder::Put> sent = recorder.puts();
    const auto isWanted = [&](const auto& request) { return request.Keys()[0] == c.key; };
    EXPECT_TRUE(std::any_of(sent.begin() + 2, sent.begin() + 6, isWanted));
    gates[2].Open();
    put.wait();
    rig.puts().DrainPutBuffers();  // until no request needs the gates
  }
}

TEST(AwaitedPuts, NeedNoWriterThreadUnlessTheyHaveACallback) {
  PutRig rig;
  Gate busy;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) {
    if (number < 2) busy.Pass();
  });
  for (const char* key : {"1", "2"}) rig.Put(key, Send, Large);
  busy.WaitForArrivals(2);
  const auto put = [&](char type) {
    return std::async(std::launch::async, [=, &rig] {
      return rig.Put(std::string("k") + type, SendAndWait,
                     {.type = type, .hasBriefCallBack = true});
    });
  };
  EXPECT_EQ(std::future_status::ready, put(Sync).wait_for(60s));
  const auto calledBack = put(Async);
  EXPECT_EQ(std::future_status::timeout, calledBack.wait_for(AWhile));
  busy.Open();
}

// The callbacks may need a lock that the waiting thread holds.
TEST(AwaitedPuts, WaitForNoCallbackOfAnotherRow) {
  const std::vector<const char*> calls[] = {{"k"}, {"k", "l"}};
  for (const auto& keys : calls) {
    Gate callback;  // the rig sends the last row as it ends
    PutRig rig;
    const RowOptions other = {.type = Async, .done = [&](int) { callback.Pass(); }};
    for (int i = 0; i < 24; ++i) rig.Put(std::to_string(i), Send, other);
    callback.WaitForArrivals(2);  // all threads of the writer pool
    rig.clock().Advance(WorkerPool::OverdueMillis);
    std::this_thread::sleep_for(AWhile);  // more callbacks might take the threads that start now
    rig.Put("buffered", Keep, other);
    auto put = std::async(std::launch::async, [&] {
      Rows rows;
      for (const char* key : keys) rows.push_back(new TestRow(key));
      return rig.Put(rows, SendAndWait);
    });
    while (!rig.puts().ServerOfRange("k", "k")) std::this_thread::yield();
    rig.clock().Advance(WorkerPool::OverdueMillis);
    EXPECT_EQ(std::future_status::ready, put.wait_for(60s)) << keys.size();
    callback.Open();
  }
}

TEST(AwaitedPuts, SendNoBufferThatAnotherCallWillFlush) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  const auto putBetween = [&] { EXPECT_EQ(0, rig.Put("k", SendAndWait)); };
  Rows rows = {new TestRow("k"), new TestRow("l", {.measured = putBetween})};
  EXPECT_EQ(0, rig.Put(rows, SendAndWait));
  EXPECT_EQ("k,k l", recorder.Keys());
}

TEST(AwaitedPuts, AnswerForWhatTheirUserHasBuffered) {
  PutRig rig;
  rig.Refuse("refused");
  rig.Put("refused");
  EXPECT_EQ(EACCES, rig.Put("k", SendAndWait));
}

TEST(AwaitedPuts, DontFailForTheGrantOfOthers) {
  PutRig rig;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse* reply) {
    const std::string grant = recorder.puts()[number].request.creds().encryptedimpersonationmsg();
    if (grant == "expired") reply->set_status(EACCES);
  });
  const ThreadIdentity as(TestUser(1001, "expired"));
  rig.Put("a");
  const ThreadIdentity later(TestUser(1001, "new"));
  EXPECT_EQ(0, rig.Put("b", SendAndWait));
  EXPECT_NE(0, rig.Flush()) << "the grant of the first row has expired";
}

// Calls that each put a row. With `Send`, the rows have brief callbacks, and nobody waits for them;
// otherwise each row has a thread that waits. Both threads of the writer pool are busy until Go(),
// and so many buffers are under way that no waiting thread sends its row itself.
struct Crowd : PutRig {
  explicit Crowd(How how, const standin::TableOptions& options = {.families = {{"f"}}})
      : PutRig(options), how_(how) {}

  void Add(const std::string& key, RowOptions options = {}, uid_t uid = 1001) {
    if (puts_.empty()) {
      for (const char* other : Others) Put(other, Send, Large);
      busy_.WaitForArrivals(2);
    }
    const ThreadIdentity as(TestUser(uid));
    if (how_ == SendAndWait) return AddAwaited(key, options);
    const auto told = std::make_shared<std::promise<int>>();
    puts_[key] = told->get_future();
    options.type = Async;
    options.hasBriefCallBack = true;
    options.done = [told, then = options.done](int err) {
      if (then) then(err);
      told->set_value(err);
    };
    EXPECT_EQ(0, Put(key, Send, options));
  }
  void AddAwaited(const std::string& key, RowOptions options = {}) {
    puts_[key] = std::async(std::launch::async, [=, this, user = ThreadIdentity::Current()] {
      const ThreadIdentity as(user);
      return Put(key, SendAndWait, options);
    });
    while (!puts().ServerOfRange(key, key)) std::this_thread::yield();
  }
  void Go() { busy_.Open(); }
  // The keys of each request since Go(), such as "a,b". Equal requests count once.
  std::set<std::string> Sent() const {
    std::istringstream requests(recorder_.Keys());
    std::set<std::string> sent{std::istream_iterator<std::string>(requests), {}};
    for (const char* other : Others) sent.erase(other);
    return sent;
  }

  static constexpr const char* Others[] = {"1", "2", "3", "4", "5", "6", "7", "8"};
  static_assert(std::size(Others) >= PutBuffers::FewUnderWay);
  static constexpr int Missing = -1;  // a rowStatus_: the reply has one status too few
  const How how_;
  // What the server says to a request with the key "odd": the status of the request and of the row.
  std::atomic<int> status_ = 0, rowStatus_ = 0;
  Gate busy_;
  std::map<std::string, std::future<int>> puts_;
  const PutRecorder recorder_{this, [this](size_t number, PutResponse* reply) {
                                if (number < 2) return busy_.Pass();
                                const PutRequest request = recorder_.puts()[number].request;
                                if (request.creds().encryptedimpersonationmsg() == "expired") {
                                  return reply->set_status(EACCES);
                                }
                                const auto keys = recorder_.puts()[number].Keys();
                                const auto odd = std::ranges::find(keys, "odd");
                                if (odd == keys.end()) return;
                                reply->set_status(status_);
                                reply->set_rowstatus(odd - keys.begin(), rowStatus_);
                                if (rowStatus_ == Missing) reply->mutable_rowstatus()->RemoveLast();
                              }};
};

TEST(SharedRequests, ArentSharedFates) {
  struct Case {
    const char* what;
    int status;
    int rowStatus;
    int encodeError;
    int result;
    std::set<std::string> sent;
  };
  const Case cases[] = {
      {"all are stored", 0, 0, 0, 0, {"a,odd,odd,z"}},
      {"one is refused", 0, EACCES, 0, EACCES, {"a,odd,odd,z", "odd,odd"}},
      {"one is invalid", 0, EINVAL, 0, EINVAL, {"a,odd,odd,z", "odd,odd"}},
      {"one can't be encoded", 0, 0, EDOM, EDOM, {"a", "z"}},
      {"there is no memory for one", 0, 0, ENOMEM, ENOMEM, {"a", "z"}},
      {"the request is refused", EACCES, 0, 0, EACCES, {"a,odd,odd,z", "a", "odd,odd", "z"}},
      {"a status is missing", 0, Crowd::Missing, 0, -EINVAL, {"a,odd,odd,z", "a", "odd,odd", "z"}},
      {"one is refused until the others are back", 0, EAGAIN, 0, 0, {"a,odd,odd,z", "odd,odd"}},
  };
  for (const How how : {SendAndWait, Send}) {
    for (const Case& c : cases) {
      SCOPED_TRACE(c.what);
      Crowd crowd(how);
      crowd.status_ = c.status;
      crowd.rowStatus_ = c.rowStatus;
      crowd.Add("a");
      {
        // The next row joins this one, for it has the same key.
        const ThreadIdentity as(TestUser(1001));
        crowd.Put("odd", Keep, {.type = Async, .hasBriefCallBack = true});
      }
      crowd.Add("odd", {.encodeError = c.encodeError});
      crowd.Add("z");
      crowd.Go();
      for (const char* key : {"a", "z"}) EXPECT_EQ(0, crowd.puts_[key].get());
      if (c.rowStatus == EAGAIN) crowd.rowStatus_ = 0;
      EXPECT_EQ(c.result, crowd.puts_["odd"].get());
      EXPECT_EQ(0, crowd.Flush());
      EXPECT_EQ(c.sent, crowd.Sent());
      EXPECT_EQ(0, TestRow::references);
      PutFlusher& flusher = *crowd.client_->putFlusher_;
      flusher.SendAll();
      EXPECT_FALSE(flusher.PinIfBuffered(crowd.table_)) << "the table could never be closed";
    }
  }
}

// A row that is stored already mustn't be put once more: another client may have changed it since.
TEST(SharedRequests, SendOnlyThoseRowsAgainThatArentStored) {
  Crowd crowd(How::SendAndWait);
  crowd.rowStatus_ = EAGAIN;
  crowd.Add("a");
  {
    // The next row joins this one, for its caller waits.
    const ThreadIdentity as(TestUser(1001));
    crowd.Put("b", Keep, {.type = Async, .hasBriefCallBack = true});
  }
  crowd.Add("odd");
  crowd.Go();
  EXPECT_EQ(0, crowd.puts_["a"].get());
  crowd.rowStatus_ = 0;
  EXPECT_EQ(0, crowd.puts_["odd"].get());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,b,odd", "odd"));
}

// The callback waits for all rows of the table, also for the one that the server has refused.
TEST(SharedRequests, AreOverBeforeTheFirstCallback) {
  const std::vector<const char*> orders[] = {{"a", "odd", "z"}, {"odd", "a", "z"}};
  for (const auto& keys : orders) {
    Crowd crowd(How::Send);
    crowd.rowStatus_ = EACCES;
    for (const char* key : keys) {
      crowd.Add(key, {.done = [&](int err) { EXPECT_TRUE(err || crowd.Flush() == 0); }});
    }
    crowd.Go();
    for (const char* key : keys) {
      ASSERT_EQ(std::future_status::ready, crowd.puts_[key].wait_for(60s)) << key;
    }
  }
}

// The buffers of a call with many rows start one after the other, so no other row may wait for
// them.
TEST(SharedRequests, AreForOneUserAndOneTablet) {
  Crowd crowd(How::SendAndWait, TwoTablets);
  crowd.Add("a");
  auto larger = std::async(std::launch::async, [&] {
    const ThreadIdentity as(TestUser(1002));
    return crowd.Put(Rows{new TestRow("c"), new TestRow("w")}, SendAndWait);
  });
  for (const char* key : {"c", "w"}) {
    while (!crowd.puts().ServerOfRange(key, key)) std::this_thread::yield();
  }
  crowd.Add("x", {}, 1002);
  crowd.Add("y", {}, 1002);
  crowd.Add("b", {}, 1002);
  crowd.Add("d", {}, 1001);
  crowd.Go();
  for (auto& [key, put] : crowd.puts_) EXPECT_EQ(0, put.get());
  EXPECT_EQ(0, larger.get());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,d", "b", "c", "w", "x,y"));
}

// Rows that wait for a worker must not displace each other.
TEST(SharedRequests, WaitForEachTabletAndUserAtOnce) {
  Crowd crowd(How::Send, {.families = {{"f"}}, .splitKeys = {"b", "c"}});
  crowd.Add("b0", {.claimedSize = 128 << 10});
  for (const char* key : {"a1", "b1", "c1", "a2", "b2", "c2"}) {
    for (const uid_t uid : {1001, 1002}) crowd.Add(key + std::to_string(uid), {}, uid);
  }
  crowd.Add("a3", {.claimedSize = 128 << 10});
  crowd.Add("a4");
  crowd.Go();
  for (auto& [key, put] : crowd.puts_) EXPECT_EQ(0, put.get());
  EXPECT_THAT(crowd.Sent(),
              ElementsAre("a11001,a21001,a4", "a11002,a21002", "a3", "b0", "b11001,b21001",
                          "b11002,b21002", "c11001,c21001", "c11002,c21002"));
}

// Each callback waits until all of them have begun.
TEST(SharedRequests, HaveCallbacksSideBySide) {
  Crowd crowd(How::Send);
  crowd.Add("first");
  Gate callbacks;
  const RowOptions row = {.type = Async, .done = [&](int) { callbacks.Pass(); }};
  {
    const ThreadIdentity as(TestUser(1001));
    for (const char* key : {"a", "b"}) crowd.Put(key, Send, row);
  }
  crowd.Go();
  callbacks.WaitForArrivals(2);
  callbacks.Open();
  EXPECT_EQ(0, crowd.Flush());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,b,first"));
}

// In company, these rows would make others wait for the turns of another thread.
TEST(SharedRequests, LeaveOutWhatOthersWouldWaitFor) {
  Crowd crowd(How::Send);
  crowd.Add("a");
  crowd.Add("b");
  crowd.AddAwaited("waits");
  crowd.AddAwaited("waits2");
  crowd.AddAwaited("told", {.type = Async, .hasBriefCallBack = true});
  std::thread([&] { crowd.Add("thread"); }).join();
  crowd.Go();
  for (auto& [key, put] : crowd.puts_) EXPECT_EQ(0, put.get());
  EXPECT_EQ(0, crowd.Flush());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,b", "thread", "told,waits,waits2"));
}

// A request tells the server whether its rows came already encoded.
TEST(SharedRequests, LeaveOutRowsThatCameEncoded) {
  Crowd crowd(How::Send);
  crowd.Add("a");
  const ThreadIdentity as(TestUser(1001));
  const RowOptions brief = {.type = Async, .hasBriefCallBack = true};
  crowd.Put(Rows{(new TestRow("encoded", brief))->PreEncoded(1)}, Send);
  crowd.Go();
  EXPECT_EQ(0, crowd.Flush());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a", "encoded"));
}

// Otherwise a program that buffers each row and reads it at once would need a request for each.
TEST(SharedRequests, TakeBufferedRowsThatAreRead) {
  Crowd crowd(How::Send);
  crowd.Add("first");
  for (const char* key : {"a", "b", "c"}) {
    crowd.Put(key, Keep, {.type = Async, .hasBriefCallBack = true});
    EXPECT_TRUE(crowd.BeginRead(key));
  }
  for (const char* key : {"x", "y"}) {
    crowd.Put(key, Keep, {.type = Async, .hasBriefCallBack = true});
  }
  EXPECT_TRUE(crowd.BeginRead("y"));  // sends both
  crowd.Go();
  EXPECT_EQ(0, crowd.Flush());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,b,c,x,y", "first"));
}

// A program may send rows without a pause. Those that have joined others wait without a place in
// the writer pool's queue, and must not fill the memory.
TEST(SharedRequests, HoldUpWritersToTheirServerIfTooManyWait) {
  Crowd crowd(How::Send, TwoTablets);
  crowd.Add("a");
  std::atomic<int> taken = 0;
  std::thread writer([&] {
    while (taken < WriteQueue::SoftLimit + 100) {
      const std::string key = "b" + std::to_string(taken);
      ASSERT_EQ(0, crowd.Put(key, Send, {.type = Async, .hasBriefCallBack = true}));
      ++taken;
    }
  });
  while (taken < WriteQueue::SoftLimit) std::this_thread::yield();
  std::this_thread::sleep_for(AWhile);
  EXPECT_LE(taken, WriteQueue::SoftLimit + 2);
  crowd.Go();
  writer.join();
  EXPECT_EQ(0, crowd.Flush());
}

TEST(SharedRequests, TakeAlongWhatTheirUserHasBuffered) {
  Crowd crowd(How::SendAndWait);
  crowd.Add("a");
  {
    const ThreadIdentity as(TestUser(1001));
    crowd.Put("b");
  }
  crowd.Add("c");
  crowd.Add("z");
  crowd.Go();
  for (auto& [key, put] : crowd.puts_) EXPECT_EQ(0, put.get());
  EXPECT_EQ(0, crowd.Flush());
  EXPECT_THAT(crowd.Sent(), ElementsAre("a,b,c,z"));
}

TEST(SharedRequests, AreForOneUserWhateverHisGrant) {
  Crowd crowd(How::SendAndWait);
  crowd.Add("other", {}, 1000);
  const std::tuple<const char*, gid_t, const char*> puts[] = {
      {"a", 1001, "expired"}, {"b", 1001, "grant"}, {"none", 1001, ""}, {"z", 77, "grant"}};
  for (const auto& [key, group, grant] : puts) {
    auto user = std::make_shared<currentUserInfo>(*TestUser(1001, grant));
    user->groupIDList = {group};
    const ThreadIdentity as(user);
    crowd.AddAwaited(key);
  }
  crowd.Go();
  for (auto& [key, put] : crowd.puts_) EXPECT_EQ(key == "a" ? EACCES : 0, put.get()) << key;
  EXPECT_THAT(crowd.Sent(), ElementsAre("a", "a,b", "b", "none", "other", "z"));
}

TEST(SharedRequests, AreSharedAtASlowServer) {
  for (const How how : {SendAndWait, Send}) {
    Crowd crowd(how);
    crowd.Add("a");
    crowd.clock().Advance(WorkerPool::OverdueMillis);
    while (g_WriteQueue.numSlowServers() == 0) std::this_thread::yield();
    for (const char* key : {"b", "c"}) crowd.Add(key);
    crowd.Go();
    for (auto& [key, put] : crowd.puts_) EXPECT_EQ(0, put.get());
    EXPECT_THAT(crowd.Sent(), ElementsAre("a,b,c"));
  }
}

TEST(SharedRequests, AnswerEachPutForItsOwnRow) {
  constexpr int Threads = 16, Puts = 50;
  PutRig rig;
  rig.servers_.Inject(rig.fid_, {.status = EACCES, .times = 1 << 20, .matches = [](auto key) {
                                   return key.back() == '7';
                                 }});
  std::vector<std::thread> threads;
  for (int thread = 0; thread < Threads; ++thread) {
    threads.emplace_back([&rig, thread] {
      for (int i = 0; i < Puts; ++i) {
        const std::string key = std::to_string(100 * thread + i);
        EXPECT_EQ(key.back() == '7' ? EACCES : 0, rig.Put(key, SendAndWait)) << key;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ(Threads * Puts * 9u / 10, rig.Stored().size());
}

// The program may wait for the callback of what it has buffered. A row that is put all the time
// mustn't hold that up.
TEST(Triggers, APutOnItsOwnSendsWhatItsUserHasBufferedApart) {
  PutRig rig;
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) {
    if (number == 0) server.Pass();
  });
  rig.Put("a", Send);
  server.WaitForArrivals(1);
  rig.Put(Rows{rig.Telling("b")});
  rig.Put("a", Send);
  EXPECT_THAT(rig.told_.Once(1), ElementsAre(Pair("b", 0)));
  server.Open();
  EXPECT_EQ(0, rig.Flush());
}

TEST(Triggers, APutOnItsOwnMayJoinWhatItsUserHasBuffered) {
  const struct {
    const char* what;
    std::vector<const char*> buffered;
    How how;
    RowOptions row;
    const char* sent;
  } cases[] = {
      {"its thread waits", {"a"}, SendAndWait, {}, "a,k"},
      {"its callback may take long", {"a"}, Send, {.type = Async}, "a,k"},
      {"nobody waits, and it has no callback", {"a", "k"}, Send, {}, "a,k k"},
      {"no other key is buffered", {"k", "k"}, Send, {}, "k,k,k"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig;
    const PutRecorder recorder(&rig);
    for (const char* key : c.buffered) rig.Put(key);
    rig.Put("k", c.how, c.row);
    EXPECT_EQ(0, rig.Flush());
    EXPECT_EQ(c.sent, recorder.Keys());
  }
}

TEST(Triggers, APutOnItsOwnSendsWhatOthersHaveBufferedForItsKey) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  {
    const ThreadIdentity other(TestUser(1002));
    rig.Put("a");
  }
  const ThreadIdentity third(TestUser(1003));
  rig.Put("b", SendAndWait);
  EXPECT_EQ("b", recorder.Keys());
  rig.Put("a", SendAndWait);
  EXPECT_EQ("b a a", recorder.Keys());
}

TEST(Triggers, AKeysFlushFindsEachRowOfAMutation) {
  PutRig rig;
  rig.Put(Rows{new TestRow("a"), new TestRow("b")}, Keep, /*isRowMut=*/true);
  rig.puts().FlushRange("b");
  EXPECT_THAT(rig.Stored(), ElementsAre("a", "b"));
}

TEST(Triggers, AKeysFlushFindsRowsFromBeforeASplitOrMerge) {
  for (const bool merges : {true, false}) {
    PutRig rig(TwoTablets);
    rig.Put("z");
    merges ? rig.servers_.Merge(rig.fid_, "a") : rig.servers_.Split(rig.fid_, "x");
    TabletRef tablet;
    rig.table_->table().tablets().GetTabletEntry("z", &tablet);
    rig.table_->table().tablets().InvalidateTabletEntry(*tablet);
    // This user's buffer has the tablet's new range.
    const ThreadIdentity other(TestUser(1234));
    rig.Put(merges ? "a" : "y");
    rig.puts().FlushRange("z");
    EXPECT_THAT(rig.Stored(), testing::Contains("z"));
  }
}

TEST(Triggers, AFlushWaitsForNoLaterBuffer) {
  PutRig rig;
  Gate gates[2];
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) { gates[number].Pass(); });
  rig.Put("early");
  auto flush = std::async([&] { return rig.Flush(); });
  gates[0].WaitForArrivals(1);
  rig.Put("late", Send);
  gates[1].WaitForArrivals(1);
  gates[0].Open();
  EXPECT_EQ(0, flush.get());
  gates[1].Open();
  rig.Flush();
}

TEST(Rows, ThoseNotTakenStayTheCallers) {
  struct Case {
    const char* what;
    RowOptions second;
    bool isRowMut;
    int result;
    const char* taken;
  };
  const Case cases[] = {
      {"all", {}, false, 0, "+++"},
      {"an empty one", {.cells = 0}, false, 0, "+-+"},
      {"a delete", {.type = ApiCommonPut::SyncDeleteRow}, false, 0, "+++"},
      {"too large", {.claimedSize = MaxRowSize + 1}, false, E2BIG, "+--"},
      {"beyond 32 bits", {.claimedSize = (int64_t{1} << 32) + 50}, false, E2BIG, "+--"},
      {"below nothing", {.claimedSize = -1}, false, EINVAL, "+--"},
      {"a mutation", {.cells = 0}, true, 0, "+-+"},
      {"the largest mutation", {.claimedSize = MaxRowSize - 200}, true, 0, "+++"},
      {"a larger one", {.claimedSize = MaxRowSize - 199}, true, E2BIG, "---"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig;
    const PutRecorder recorder(&rig);
    Rows rows = {new TestRow("k", {.claimedSize = 100}), new TestRow("k", c.second),
                 new TestRow("k", {.claimedSize = 100})};
    EXPECT_EQ(c.result,
              apiCommonPutOrDelete(rows, rig.table_, rig.client_.get(), true, true, c.isRowMut));
    std::string taken;
    for (ApiCommonPut* row : rows) taken += row ? '-' : '+';
    EXPECT_EQ(c.taken, taken);
    const std::string sent = recorder.Keys();
    EXPECT_EQ(std::ranges::count(taken, '+'), std::ranges::count(sent, 'k'));
    EXPECT_LE(recorder.puts().size(), 1u);
    EXPECT_EQ(0, TestRow::references);
    for (ApiCommonPut* row : rows) delete row;
  }
}

TEST(Rows, WithoutATabletNoneIsTaken) {
  PutRig rig;
  rig.InjectIntoTables(TabletLookupProc, {.times = 2, .status = EPERM});
  EXPECT_EQ(EPERM, rig.Put(Rows{rig.Telling("k")}, SendAndWait));
  EXPECT_EQ(ENOMEM, rig.Put(Rows{rig.Telling("k")}, SendAndWait, /*isRowMut=*/true));
  EXPECT_THAT(rig.told_.Now(), ElementsAre());
  EXPECT_EQ(0, TestRow::references);
}

TEST(Rows, OneWithoutBytesIsRefused) {
  PutRig rig;
  EXPECT_EQ(EINVAL, rig.Put("", Keep, {.type = ApiCommonPut::SyncDeleteRow}));
}

TEST(Rows, EachSaysWhoFreesIt) {
  PutRig rig;
  TestRow mine("a", {.freedByFlush = false});
  ASSERT_EQ(0, rig.Put(Rows{&mine}, SendAndWait));
  EXPECT_EQ(1, TestRow::alive);

  // This row is deleted in its callback, while the rows around it are still in use.
  TestRow* brief = nullptr;
  brief = new TestRow("b", {.type = Async, .freedByFlush = false, .done = [&](int) {
                              brief->releaseInternalReference();
                              delete brief;
                            }});
  ASSERT_EQ(0, rig.Put(Rows{brief, &mine, new TestRow("c"), rig.Telling("d", Buffered)}));
  EXPECT_EQ(4, TestRow::references);
  rig.Flush();
  EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("d", 0)));
  EXPECT_EQ(1, TestRow::alive);
  EXPECT_EQ(0, TestRow::references);
}

TEST(Rows, OneThatCannotBeEncodedFailsItsBuffer) {
  for (const int err : {EDOM, ENOMEM}) {
    PutRig rig;
    EXPECT_EQ(err, rig.Put(Rows{new TestRow("a"), new TestRow("b", {.encodeError = err}),
                                new TestRow("c"), rig.Telling("d")},
                           SendAndWait));
    EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("d", err)));
    EXPECT_EQ(0, rig.TableCalls(PutProc));
    EXPECT_EQ(0, TestRow::references);
  }
}

TEST(PreEncodedRows, ShareNoBufferWithOthers) {
  PutRig rig;
  const PutRecorder recorder(&rig, [](size_t, PutResponse* reply) { reply->set_status(EPERM); });
  const auto put = [&](const char* key) {
    auto lock = rig.puts().LockForPuts();
    return rig.puts().PutRow(rig.Telling(key, Sync)->PreEncoded(1), 1, nullptr, &lock);
  };
  EXPECT_EQ(0, put("a"));
  EXPECT_EQ(0, put("b"));
  EXPECT_EQ(0, rig.Put("c"));
  // The callbacks of "a" and "b" have got their failures. So the flush reports that of "c", for
  // which no call has waited.
  EXPECT_THAT(rig.told_.Once(2), ElementsAre(Pair("a", EPERM), Pair("b", EPERM)));
  EXPECT_EQ(EPERM, rig.Flush());
  ASSERT_EQ("a,b c", recorder.Keys());
  EXPECT_TRUE(recorder.puts()[0].request.isreplop());
  EXPECT_FALSE(recorder.puts()[1].request.isreplop());
}

TEST(PreEncodedRows, MustAddUp) {
  PutRig rig;
  for (const uint32_t length : {2, 4}) {
    TestRow row("abc");
    row.PreEncoded(1)->crow_.set_payloadlength(length);
    EXPECT_EQ(EINVAL, rig.puts().PutRow(&row, length, nullptr));
    ApiCommonPut* const parts[] = {&row};
    const int64_t lengths[] = {length};
    EXPECT_EQ(EINVAL, rig.puts().PutRowMut("abc", parts, lengths, nullptr));
  }
}

TEST(PreEncodedRows, AreFlushedByStream) {
  PutRig rig(TwoTablets);
  rig.puts().PutRow(rig.Telling("a", Sync)->PreEncoded(1), 1, nullptr);
  rig.puts().PutRow(rig.Telling("y", Sync)->PreEncoded(2), 1, nullptr);
  rig.puts().PutRow(rig.Telling("z", Sync)->PreEncoded(3), 1, nullptr);
  rig.servers_.Split(rig.fid_, "z");
  EXPECT_EQ(0, rig.puts().FlushPutBuffers(3));
  EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("y", 0), Pair("z", 0)));
  rig.Refuse("a");
  EXPECT_EQ(EACCES, rig.puts().FlushPutBuffers(1));
  EXPECT_EQ(0, rig.Flush());
}

TEST(PreEncodedRows, AStreamsFlushWaitsForThoseThatHaveLeft) {
  PutRig rig;
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t, PutResponse* reply) {
    server.Pass();
    reply->set_status(EACCES);
  });
  rig.Put(Rows{rig.Telling("a", Sync)->PreEncoded(1)}, Send);
  auto flush = std::async([&] { return rig.puts().FlushPutBuffers(1); });
  EXPECT_EQ(std::future_status::timeout, flush.wait_for(AWhile));
  server.Open();
  EXPECT_EQ(0, flush.get()) << "a failure that isn't this flush's";
}

TEST(Users, EachRowLeavesWithItsCallersIdentity) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  // The user of this process would have its groups. No machine gives these numbers to a user.
  auto regrouped = std::make_shared<currentUserInfo>(*TestUser(61001));
  regrouped->groupIDList = {77};
  const std::pair<const char*, std::shared_ptr<const currentUserInfo>> rows[] = {
      {"a", TestUser(61001)}, {"b", TestUser(61002)}, {"c", TestUser(61001)}, {"d", regrouped}};
  for (const auto& [key, user] : rows) {
    const ThreadIdentity as(user);
    rig.Put(key);
  }
  rig.Flush();
  std::multiset<std::string> seen;
  for (const PutRecorder::Put& put : recorder.puts()) {
    const CredentialsMsg& creds = put.request.creds();
    std::string text = std::to_string(creds.uid()) + "/" + std::to_string(creds.gids(0)) + " ";
    for (const std::string& key : put.Keys()) text += key;
    seen.insert(text);
  }
  EXPECT_THAT(seen, ElementsAre("61001/61001 ac", "61001/77 d", "61002/61002 b"));
}

TEST(Users, RowsLeaveWithTheGroupsOfTheTicketThatTheyCameUnder) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  for (const gid_t group : {71, 72}) {
    TicketAndKey ticket;
    ticket.mutable_usercreds()->set_uid(getuid());
    ticket.mutable_usercreds()->add_gids(group);
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(
        ServerKey, rig.client_->clusterName_, ticket);
    ASSERT_EQ(0, rig.client_->UpdateCredentials());
    rig.Put(std::to_string(group));
  }
  rig.Flush();
  std::map<std::string, uint32_t> groups;
  for (const PutRecorder::Put& put : recorder.puts()) {
    for (const std::string& key : put.Keys()) groups[key] = put.request.creds().gids(0);
  }
  EXPECT_EQ((std::map<std::string, uint32_t>{{"71", 71}, {"72", 72}}), groups);
}

TEST(Users, RowsWaitForATicketThatServersTake) {
  const Fault refusal = {.times = 2, .refuse = 3};
  for (const bool hard : {true, false}) {
    for (const bool moved : {false, true}) {
      SCOPED_TRACE(std::string(hard ? "hard" : "soft") + (moved ? ", and must be looked up" : ""));
      PutRig rig;
      rig.Put("a");
      rig.client_->cidCache_.setHardMount(hard);
      if (moved) rig.servers_.Move(rig.fid_, "a");
      rig.InjectIntoTables(moved ? TabletLookupProc : PutProc, refusal);
      EXPECT_EQ(hard ? 0 : InvalidTicket, rig.Flush());
    }
  }
}

TEST(Users, AFlushLooksUpInItsOwnersName) {
  PutRig rig;
  {
    const ThreadIdentity as(TestUser(1001));
    rig.Put("a");
  }
  rig.servers_.Move(rig.fid_, "a");
  EXPECT_EQ(0, rig.Flush());
  const auto lookups = rig.TableRequests<TabletLookupRequest>(TabletLookupProc);
  ASSERT_EQ(3u, lookups.size());
  EXPECT_EQ(1001u, lookups[1].creds().uid());
}

TEST(Users, AUserWhomACallbackBindsIsForgottenBehindIt) {
  PutRig rig;
  const PutRecorder recorder(&rig,
                             [](size_t, PutResponse* reply) { reply->set_schemaversionold(true); });
  {
    const ThreadIdentity as(TestUser(1001));
    const auto bind = [](int) {
      constexpr gid_t Group = 1002;
      ClusterClient::SetThreadLocalUserInfo(1002, &Group, 1, Group, nullptr, 0, 0);
    };
    rig.Put("a", Keep, {.type = ApiCommonPut::AsyncPut, .done = bind});
  }
  EXPECT_EQ(0, rig.Flush());
  const auto refreshes = rig.TableRequests<ColumnFamilyScanRequest>(ColumnFamilyScanProc);
  ASSERT_FALSE(refreshes.empty());
  EXPECT_EQ(1001u, refreshes.back().creds().uid());
}

TEST(Callbacks, MayPutFlushAndClose) {
  for (const standin::TableOptions& options : {TwoTablets, Stream()}) {
    PutRig rig(options);
    // With this limit, each row fills a buffer, and each put has to wait for room.
    const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 1);
    for (int i = 0; i < 8; ++i) {
      int err;
      Inode* const table = rig.client_->OpenTable("/t", nullptr, &err);
      const std::string key = "f:" + std::to_string(i);
      const auto done = [&rig, key](int) {
        // A row that the caller keeps may be freed as soon as its put has returned.
        const auto own = std::make_unique<TestRow>(key + "+", RowOptions{.freedByFlush = false});
        EXPECT_EQ(0, rig.Put(Rows{own.get()}, SendAndWait));
      };
      rig.Put(key, Send, {.type = Async, .done = [&rig, table, key, done](int result) {
                            done(result);
                            rig.puts().FlushRange(key);
                            EXPECT_EQ(0, rig.Flush());
                            rig.told_.Of(key)(rig.client_->Close(table, true));
                          }});
    }
    EXPECT_THAT(rig.told_.Once(8), Each(Pair(testing::_, 0)));
    EXPECT_EQ(16u, rig.Stored().size());
  }
}

TEST(Callbacks, MayCloseTheLastHandleWhileItsPutWaits) {
  PutRig rig;
  const auto client = rig.Connect();
  int err;
  Inode* const table = client->OpenTable("/t", nullptr, &err);
  Rows rows = {new TestRow("k", {.type = Async, .done = [&](int) {
                                   client->itab_->Invalidate(rig.fid_, /*force=*/true);
                                   client->Close(table, true);
                                 }})};
  EXPECT_EQ(0, apiCommonPutOrDelete(rows, table, client.get(), true, true, false));
}

// Once the row is answered, its callback may close the table. So a call that doesn't wait must have
// nothing left to flush there.
TEST(Callbacks, MayCloseTheTableBeforeItsPutReturns) {
  PutRig rig;
  PutCall call;
  EXPECT_EQ(0, rig.puts().PutOnlyRow(new TestRow("k"), 1, &call));
  EXPECT_TRUE(call.buffers.empty());
}

TEST(Callbacks, HoldUpNoReadOfTheirRow) {
  Gate callback;
  PutRig rig;
  rig.Put("k", Send, {.type = Async, .done = [&](int) { callback.Pass(); }});
  callback.WaitForArrivals(1);
  EXPECT_FALSE(rig.BeginRead("k"));
  const auto scan = std::async(
      std::launch::async, [&] { rig.puts().DrainPutBuffers("a", "z", /*awaitsCallbacks=*/false); });
  EXPECT_EQ(std::future_status::ready, scan.wait_for(10s));
  callback.Open();
}

TEST(Callbacks, PutWithoutAPause) {
  PutRig rig;
  const Changed<uint64_t> limit(PUT_BUFFER_MEMORY_THRESHOLD, 450'000);
  Gate all;
  std::atomic<int> put = 0;
  for (int i = 0; i < 5; ++i) {
    rig.Put(std::to_string(i), Send, {.type = Async, .claimedSize = 100'000, .done = [&, i](int) {
                                        all.Pass();
                                        rig.Put("new" + std::to_string(i), Send);
                                        ++put;
                                      }});
  }
  all.WaitForArrivals(5);
  all.Open();
  for (int i = 0; i < 200 && put < 5; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(5, put);
  while (put < 5) rig.clock().Advance(100);
}

TEST(CreateTable, NeedsADirectoryAndAName) {
  PutRig rig;
  const auto create = [&](const char* path) {
    FidMsg fid;
    return apiCommonCreateTable(rig.client_.get(), path, &fid, nullptr, 0755, nullptr, nullptr,
                                nullptr, 0, -1);
  };
  rig.cluster_.files().MakeFile("/dir/file", "");
  EXPECT_EQ(0, create("/dir/new"));
  EXPECT_EQ(EEXIST, create("/dir/new"));
  EXPECT_EQ(ENOENT, create("/none/new"));
  EXPECT_EQ(EINVAL, create("/dir/file/new"));
  EXPECT_EQ(EINVAL, create("/dir/"));
  EXPECT_EQ(EINVAL, create("new"));
}

}  // namespace
}  // namespace vorl::fs
