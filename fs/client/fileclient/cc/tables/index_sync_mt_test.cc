#include "fs/client/fileclient/cc/tables/index_sync.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>
#include <latch>
#include <list>
#include <thread>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/eventually_testing.h"
#include "fs/common/replaced_new_testing.h"

// How many more allocations in threads of the library succeed before one fails. Below 0, none
// fails.
static std::atomic<int> allocationsLeft = -1;
static void* AllocateIfAllowed(size_t size) {
  const bool fails = allocationsLeft >= 0 && IsLibraryThread() && allocationsLeft-- == 0;
  return fails ? nullptr : malloc(size);
}

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using testing::Pair;
using testing::UnorderedElementsAre;
using Tracker = IndexSyncTrackers::Tracker;

constexpr int CheckProc = TabletBucketReplTimeRequestProc;

bool Ends(const Tracker& tracker) {
  return Eventually([&] { return tracker->IsDone() || tracker->IsAborted(); });
}

// On a slow machine this may be true although the work isn't stuck. It is never wrongly false.
bool IsStuck(const std::future<void>& work) {
  return work.wait_for(50ms) == std::future_status::timeout;
}

// Owns trackers as the library's interfaces do: one for each tablet, and new ones after a split.
// The table's index lacks one row.
class IndexSync : public TableTest, protected ApiCommonIndexSyncStateTracker {
 protected:
  IndexSync() {
    servers_.HoldReplication(fid_);
    servers_.PutCell(fid_, "k", "f", "q", "v");
  }
  ~IndexSync() override { EndClient(); }

  Tracker Make(const std::string& start, int64_t maxPutTs, uint64_t delayMillis = 0) {
    TabletRef tablet;
    EXPECT_EQ(0, table_->table().tablets().GetTabletEntry(start, &tablet));
    ApiCommonIndexSyncStateTracker* const owner = this;
    return std::make_shared<TabletSyncStateTracker>(table_, owner, start, tablet->endKey, tablet,
                                                    maxPutTs, delayMillis);
  }
  Tracker Track(const std::string& start, int64_t maxPutTs = INT64_MAX, bool wait = false) {
    const Tracker tracker = Make(start, maxPutTs);
    trackers_.EnqueueTabletSyncStateTracker(tracker, wait);
    return tracker;
  }
  void reenqueueKeyRange(TabletSyncStateTracker* old) override {
    EXPECT_FALSE(old->IsAborted()) << "its owner may be gone by then";
    std::vector<Tracker> all = {Track(old->startKey)};
    while (all.back()->endKey != old->endKey) all.push_back(Track(all.back()->endKey));
    std::lock_guard<std::mutex> hold(mtx_);
    successors_ = all;
  }
  std::vector<Tracker> Successors() {
    std::lock_guard<std::mutex> hold(mtx_);
    return successors_;
  }

  // Returns once the client has checked all trackers that are due at the clock's present time.
  void MakePass() { ASSERT_TRUE(Ends(Track("~", INT64_MIN))); }
  std::vector<TabletBucketReplTimeRequest> Checks() {
    auto checks = TableRequests<TabletBucketReplTimeRequest>(CheckProc);
    std::erase_if(checks, [](const auto& check) { return check.startkey() == "~"; });
    return checks;
  }
  // Makes a tracker, and returns once the answer to its first check has been handled.
  Tracker TrackUntilItWaits() {
    const Tracker tracker = Track("");
    EXPECT_TRUE(Eventually([&] { return tracker->EstimatedWaitMs() == 300; }));
    return tracker;
  }
  Tracker TrackUntilItsCheckHangs(int status = 0) {
    const int before = TableCalls(CheckProc);
    InjectIntoTables(CheckProc, {.delayMillis = standin::Fault::Long, .status = status});
    const Tracker tracker = Track("");
    EXPECT_TRUE(Eventually([&] { return TableCalls(CheckProc) > before; }));
    return tracker;
  }
  bool IsInUse() {
    uint64_t size;
    return client_->GetFileSizeFromCache(&fid_, &size) == 0;
  }
  void CloseTable() {
    for (Inode* table : std::exchange(open_, {})) client_->Close(table, true);
  }
  void EndClient() {
    CloseTable();
    client_.reset();
  }

  Inode* const table_ = MakeTable("/t");
  const FidMsg fid_ = FidOf(table_);
  IndexSyncTrackers& trackers_ = *client_->indexSyncTrackers_;
  std::mutex mtx_;
  std::vector<Tracker> successors_;  // guarded by mtx_
};

TEST_F(IndexSync, AnswersBecomeEstimates) {
  const struct {
    int64_t maxPutTs, replicated;
    bool caughtUp, done;
    int64_t wait;
  } cases[] = {
      {800, 800, false, true, 0},      {800, 0, true, true, 0},
      {800, 799, false, false, 1},     {8000, 1000, false, false, 7000},
      {700'000, 0, false, false, 300}, {INT64_MAX, INT64_MIN, false, false, 300},
  };
  EXPECT_FALSE(Make("", 0)->IsDone()) << "nobody has said so";
  for (const auto& c : cases) {
    Heal();
    ForgeInTables<TabletBucketReplTimeResponse>(CheckProc, [c](auto* reply) {
      reply->set_timestamp(c.replicated);
      reply->set_replicacaughtup(c.caughtUp);
    });
    const Tracker tracker = Track("", c.maxPutTs);
    EXPECT_TRUE(Eventually([&] { return tracker->EstimatedWaitMs() == c.wait; })) << c.maxPutTs;
    EXPECT_EQ(c.done, tracker->IsDone()) << c.maxPutTs;
    tracker->Abort();
    EXPECT_NE(c.done, tracker->IsAborted()) << c.maxPutTs;
  }
}

TEST_F(IndexSync, ChecksComeEverMoreRarely) {
  // With each answer the index is one millisecond further.
  const auto answered = std::make_shared<std::atomic<int>>(0);
  for (int i = 0; i < options_.servers; ++i) {
    cluster_.server(i).Handle<TabletBucketReplTimeRequest, TabletBucketReplTimeResponse>(
        DBServerProgramId, CheckProc, [answered](const auto& request, auto* reply) {
          reply->set_status(0);
          if (request.startkey() != "~") reply->set_timestamp(++*answered);
        });
  }
  int64_t lag = 8;
  const Tracker tracker = Track("", lag);
  for (const int gap : {300, 600, 1200, 2400, 4800, 5000, 5000}) {
    --lag;
    ASSERT_TRUE(Eventually([&] { return MakePass(), tracker->EstimatedWaitMs() == lag; })) << gap;
    clock().Advance(gap - 1);
    for (int i = 0; i < 3; ++i) MakePass();
    ASSERT_EQ(8 - lag, *answered) << gap;
    clock().Advance(1);
  }
  EXPECT_TRUE(Eventually([&] { return MakePass(), tracker->IsDone(); }));
  clock().Advance(5000);
  MakePass();
  EXPECT_EQ(8, *answered);
}

TEST_F(IndexSync, TheFirstCheckComesAfterTheDelay) {
  const Tracker tracker = Make("", 0, 500);
  trackers_.EnqueueTabletSyncStateTracker(tracker, false);
  clock().Advance(499);
  for (int i = 0; i < 3; ++i) MakePass();
  EXPECT_EQ(0, Checks().size());
  clock().Advance(1);
  MakePass();
  EXPECT_TRUE(Ends(tracker));
}

TEST_F(IndexSync, ASplitHandsTheRangeBackAndAllIsAskedAsTheCreator) {
  Tracker old;
  {
    const ThreadIdentity creator(TestUser(54321));
    old = Make("c", INT64_MAX);
  }
  servers_.Split(fid_, "m");
  trackers_.EnqueueTabletSyncStateTracker(old, true);
  ASSERT_TRUE(Ends(old));
  EXPECT_TRUE(old->IsAborted());
  EXPECT_THAT(old->err(), testing::AnyOf(ERANGE, ESTALE));
  const std::vector<Tracker> halves = Successors();
  ASSERT_EQ(2, halves.size());
  for (const Tracker& half : halves) {
    ASSERT_TRUE(Eventually([&] { return half->EstimatedWaitMs() == 300; }));
  }
  std::vector<std::pair<std::string, std::string>> ranges;
  for (const auto& check : Checks()) ranges.emplace_back(check.startkey(), check.endkey());
  EXPECT_THAT(ranges, UnorderedElementsAre(Pair("c", ""), Pair("c", "m"), Pair("m", "")));

  // The thread must come back to these trackers by itself: nothing wakes it.
  servers_.ReleaseReplication(fid_);
  EXPECT_TRUE(Eventually([&] {
    clock().Advance(100);
    return halves[0]->IsDone() && halves[1]->IsDone();
  }));
  for (const auto& check : Checks()) EXPECT_EQ(54321, check.creds().uid());
  for (const auto& lookup : TableRequests<TabletLookupRequest>(TabletLookupProc)) {
    EXPECT_EQ(54321, lookup.creds().uid());
  }
}

TEST_F(IndexSync, AnErrorEndsATrackerAndStaysToBeRead) {
  const struct {
    standin::Fault fault;
    int err;
    size_t successors;
  } cases[] = {
      {{.status = EACCES}, EACCES, 0}, {{.refuse = 2}, ENOSYS, 0}, {{.status = ERANGE}, ERANGE, 1}};
  for (const auto& c : cases) {
    Heal();
    InjectIntoTables(CheckProc, c.fault);
    const Tracker tracker = Track("", 0);
    ASSERT_TRUE(Ends(tracker));
    EXPECT_FALSE(tracker->IsDone()) << c.err;
    EXPECT_EQ(c.err, tracker->err());
    EXPECT_EQ(c.successors, Successors().size()) << c.err;
  }
}

TEST_F(IndexSync, ATabletThatRefusesItselfIsAskedSevenTimes) {
  const auto comesWithTime = [&](const std::function<bool()>& holds) {
    return Eventually([&] { return clock().Advance(100), holds(); });
  };
  const Tracker tracker = Track("");
  for (size_t checks = 1; checks <= 15; checks += 7) {
    ASSERT_TRUE(comesWithTime([&] { return Checks().size() >= checks; }));
    ASSERT_TRUE(Eventually([&] { return tracker->EstimatedWaitMs() > 0; }));
    InjectIntoTables(CheckProc, {.times = checks == 15 ? 99 : 6, .status = ESTALE});
  }
  ASSERT_TRUE(comesWithTime([&] { return tracker->IsAborted(); }));
  EXPECT_THAT(Checks().size(), testing::AnyOf(22, 23)) << "the successor may have asked, too";
  EXPECT_EQ(ESTALE, tracker->err());
  EXPECT_EQ(1, Successors().size());
}

TEST_F(IndexSync, AbortEndsOneThatIsNewOrWaiting) {
  const Tracker fresh = Make("", INT64_MAX), waiting = TrackUntilItWaits();
  for (const Tracker& tracker : {fresh, waiting, waiting}) {
    tracker->Abort();
    EXPECT_TRUE(tracker->IsAborted());
  }
  trackers_.EnqueueTabletSyncStateTracker(fresh, true);
  CloseTable();
  EXPECT_TRUE(Eventually([&] { return clock().Advance(100), !IsInUse(); }));
  EXPECT_EQ(1, Checks().size());
}

TEST_F(IndexSync, AbortWaitsForACheckThatMayCallTheOwner) {
  for (const int status : {0, ERANGE}) {
    Heal();
    const Tracker tracker = TrackUntilItsCheckHangs(status);
    auto abort = std::async(std::launch::async, [&] { tracker->Abort(); });
    EXPECT_TRUE(IsStuck(abort));
    EndDelaysUntil(abort);
    EXPECT_TRUE(tracker->IsAborted());
    EXPECT_EQ(status ? 1 : 0, Successors().size());
  }
}

TEST_F(IndexSync, ACheckKeepsItsTrackerItsTableAndItsClient) {
  const std::weak_ptr<TabletSyncStateTracker> dropped = TrackUntilItsCheckHangs();
  CloseTable();
  EXPECT_TRUE(IsInUse());
  const Tracker tracker = dropped.lock();
  auto end = std::async(std::launch::async, [&] { EndClient(); });
  EXPECT_TRUE(IsStuck(end));
  EndDelaysUntil(end);
  ASSERT_TRUE(tracker);
  EXPECT_TRUE(tracker->IsAborted());
}

TEST_F(IndexSync, TheClientsEndAbortsAll) {
  const Tracker waiting = TrackUntilItWaits(), fresh = Make("", 0);
  trackers_.Finish();
  EXPECT_TRUE(waiting->IsAborted());
  EXPECT_TRUE(Track("", 0, true)->IsAborted());
  CloseTable();
  EXPECT_FALSE(IsInUse());
  EndClient();
  for (const Tracker& tracker : {waiting, fresh}) tracker->Abort();
  EXPECT_TRUE(fresh->IsAborted());
}

// Whichever allocation fails, the tracker must end, and so must the client afterwards.
TEST_F(IndexSync, ATrackerEndsThoughItsCheckFindsNoMemory) {
  for (int allocation = 0, left = -1; left < 0; ++allocation) {
    allocationsLeft = allocation;
    const Tracker tracker = Track("", INT64_MIN);
    EXPECT_TRUE(Eventually([&] {
      clock().Advance(100);
      return tracker->IsDone() || tracker->IsAborted();
    })) << allocation;
    left = allocationsLeft.exchange(-1);
  }
}

TEST_F(IndexSync, ChecksThatAreQueuedAtTheEndAreNotSent) {
  std::latch go(1), allAreBusy(ClusterClientInitParams().numWriters);
  std::list<PoolWork> busy;  // work on all threads of the pool
  for (int i = 0; i < ClusterClientInitParams().numWriters; ++i) {
    busy.emplace_back([&] {
      allAreBusy.count_down();
      go.wait();
    });
  }
  allAreBusy.wait();
  const Tracker queued = Track("");
  std::this_thread::sleep_for(20ms);
  auto finish = std::async(std::launch::async, [&] { trackers_.Finish(); });
  EXPECT_TRUE(Eventually([&] { return Track("")->IsAborted(); }));
  go.count_down();
  finish.get();
  EXPECT_TRUE(queued->IsAborted());
  EXPECT_EQ(0, TableCalls(CheckProc));
}

TEST_F(IndexSync, OwnersWaitWhileTooManyTrackersDo) {
  // The queue is full only if it has more than the maximum. Trackers that workers have just checked
  // may not be back in it yet, so there are some more.
  std::vector<Tracker> many(IndexSyncTrackers::MAX_ENQUEUED_TRACKERS + 1 + WriteQueue::MaxThreads);
  for (Tracker& tracker : many) tracker = Track("");
  for (const Tracker& tracker : many) {
    ASSERT_TRUE(Eventually([&] { return tracker->EstimatedWaitMs() == 300; }));
  }
  auto late = std::async(std::launch::async, [&] { Track("", 0, true); });
  EXPECT_TRUE(IsStuck(late));
  for (const Tracker& tracker : many) tracker->Abort();
  MakePass();
  late.get();
}

TEST_F(IndexSync, AWholeTableIsSyncedWhenAllIndexesStandAtOneTime) {
  const struct {
    std::vector<int64_t> times;
    int64_t wait;
  } cases[] = {{{}, 0}, {{800}, 0}, {{900, 900}, 0}, {{500}, 300}, {{900, 1000}, 100}};
  table_->table().set_periodic_flush_failed(EACCES);
  bool synced;
  int64_t wait;
  for (const auto& c : cases) {
    Heal();
    ForgeInTables<TableReplicaListResponse>(TableReplicaListProc, [c](auto* reply) {
      for (const int64_t time : c.times) reply->add_replicastatus()->set_lastreplicatedputts(time);
    });
    ASSERT_EQ(0, client_->HaveIndexesSynced(table_, 800, &synced, &wait));
    EXPECT_EQ(c.wait == 0, synced) << c.wait;
    EXPECT_EQ(c.wait, wait);
  }
  for (const auto& request : TableRequests<TableReplicaListRequest>(TableReplicaListProc)) {
    EXPECT_TRUE(request.wantstats() && request.getsindexes() && !request.skipfieldsreadpermcheck());
    EXPECT_EQ(table_->table().schemaVersion(), request.schemavn());
  }
  Heal();
  InjectIntoTables(TableReplicaListProc, {.status = EPERM});
  EXPECT_EQ(EPERM, client_->HaveIndexesSynced(table_, 0, &synced, &wait));
  EXPECT_EQ(100, wait);
  EXPECT_EQ(EACCES, table_->table().check_and_clear_periodic_flush());
}

}  // namespace
}  // namespace vorl::fs
