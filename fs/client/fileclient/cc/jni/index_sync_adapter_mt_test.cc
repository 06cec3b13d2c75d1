#include "fs/client/fileclient/cc/jni/index_sync_adapter.h"

#include <gmock/gmock.h>

#include <chrono>
#include <future>
#include <optional>
#include <set>

#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/eventually_testing.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using Range = std::pair<std::string, std::string>;
using Ranges = std::multiset<Range>;

constexpr int CheckProc = TabletBucketReplTimeRequestProc;

class IndexSyncAdapter : public TableTest {
 protected:
  ~IndexSyncAdapter() override { adapter_.reset(); }

  void Watch(const std::vector<Range>& ranges) {
    adapter_.emplace(table_, INT64_MAX);
    for (const Range& range : ranges) {
      ASSERT_EQ(0, adapter_->addNewKeyRange(range.first, range.second));
    }
    adapter_->Start();
  }
  void FallBehind() {
    servers_.HoldReplication(fid_);
    servers_.PutCell(fid_, "k", "f", "q", "v");
  }
  int Error() {
    VorlJniIndexSyncStateTracker::State state;
    return adapter_->Check(&state);
  }
  bool IsSynced() {
    VorlJniIndexSyncStateTracker::State state;
    EXPECT_EQ(0, adapter_->Check(&state));
    return state.haveIndexesSynced;
  }
  bool ComesWithTime(const std::function<bool()>& holds) {
    return Eventually([&] { return clock().Advance(100), holds(); });
  }
  // The ranges that were checked since the last call.
  Ranges Checked() {
    Ranges all, fresh;
    for (const auto& check : TableRequests<TabletBucketReplTimeRequest>(CheckProc)) {
      all.emplace(check.startkey(), check.endkey());
    }
    std::ranges::set_difference(all, seen_, std::inserter(fresh, fresh.end()));
    seen_ = all;
    return fresh;
  }
  // The same, after every check that is due has been made: the new trackers here have to wait
  // behind the older ones.
  Ranges CheckedAfterPasses() {
    for (int i = 0; i < 20; ++i) {
      VorlJniIndexSyncStateTracker other(table_, 0);
      other.addNewKeyRange("q", "r");
      other.Start();
      VorlJniIndexSyncStateTracker::State state;
      EXPECT_TRUE(Eventually([&] { return other.Check(&state), state.haveIndexesSynced; }));
    }
    return Checked();
  }
  // Makes the servers answer checks with `answer`.
  void Answer(std::function<void(const TabletBucketReplTimeRequest&, TabletBucketReplTimeResponse*)>
                  answer) {
    for (int i = 0; i < options_.servers; ++i) {
      cluster_.server(i).Handle<TabletBucketReplTimeRequest, TabletBucketReplTimeResponse>(
          DBServerProgramId, CheckProc, answer);
    }
  }

  Inode* const table_ = MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"g", "p"}});
  const FidMsg fid_ = FidOf(table_);
  std::optional<VorlJniIndexSyncStateTracker> adapter_;
  Ranges seen_;
};

TEST_F(IndexSyncAdapter, RangesAreCutAtTablets) {
  const struct {
    const char* what;
    std::vector<Range> ranges;
    Ranges trackers;
  } cases[] = {
      {"none", {}, {}},
      {"inside a tablet", {{"a", "c"}}, {{"a", "c"}}},
      {"up to its end", {{"a", "g"}}, {{"a", "g"}}},
      {"three tablets", {{"a", "q"}}, {{"a", "g"}, {"g", "p"}, {"p", "q"}}},
      {"an open end", {{"h", ""}}, {{"h", "p"}, {"p", ""}}},
      {"two in a tablet", {{"a", "b"}, {"d", "e"}}, {{"a", "e"}}},
      {"the lower one second", {{"d", "e"}, {"a", "b"}}, {{"a", "e"}}},
      {"an open end first", {{"r", ""}, {"q", "s"}}, {{"q", ""}}},
      {"an open end second", {{"q", "s"}, {"r", ""}}, {{"q", ""}}},
      {"a tablet again",
       {{"a", "b"}, {"h", "i"}, {"c", "d"}},
       {{"a", "b"}, {"h", "i"}, {"c", "d"}}},
  };
  for (const auto& c : cases) {
    Watch(c.ranges);
    EXPECT_TRUE(Eventually([&] { return IsSynced(); })) << c.what;
    EXPECT_EQ(c.trackers, Checked()) << c.what;
  }
}

TEST_F(IndexSyncAdapter, BothHalvesOfASplitTabletAreAwaitedForTheCreator) {
  FallBehind();
  {
    const ThreadIdentity creator(TestUser(54321));
    Watch({{"q", ""}});
  }
  VorlJniIndexSyncStateTracker::State state;
  ASSERT_TRUE(Eventually([&] { return adapter_->Check(&state), state.estimatedWaitMs == 300; }));
  servers_.Split(fid_, "t");

  const auto upperIsSynced = std::make_shared<std::atomic<bool>>(false);
  const auto upperChecks = std::make_shared<std::atomic<int>>(0);
  Answer([=](const auto& request, auto* reply) {
    const bool isUpper = request.startkey() == "t";
    reply->set_status(!isUpper && request.endkey() != "t" ? ERANGE : 0);
    reply->set_replicacaughtup(!isUpper || *upperIsSynced);
    *upperChecks += isUpper;
  });
  ASSERT_TRUE(ComesWithTime([&] {
    EXPECT_FALSE(IsSynced());
    return *upperChecks >= 3;
  }));
  *upperIsSynced = true;
  EXPECT_TRUE(ComesWithTime([&] { return IsSynced(); }));
  EXPECT_EQ(1, Checked().count({"q", "t"}));
  for (const auto& check : TableRequests<TabletBucketReplTimeRequest>(CheckProc)) {
    EXPECT_EQ(54321, check.creds().uid());
  }
  for (const auto& lookup : TableRequests<TabletLookupRequest>(TabletLookupProc)) {
    EXPECT_EQ(54321, lookup.creds().uid());
  }
}

TEST_F(IndexSyncAdapter, AMovedTabletIsFollowed) {
  TabletCache& tablets = table_->table().tablets();
  TabletRef old;
  ASSERT_EQ(0, tablets.GetTabletEntry("a", &old));
  adapter_.emplace(table_, INT64_MAX);
  ASSERT_EQ(0, adapter_->addNewKeyRange("a", "b"));
  servers_.Move(fid_, "a");
  // The second look-up asks a server that doesn't know of the move yet.
  int lookups = 0;
  ForgeInTables<TabletLookupResponse>(
      TabletLookupProc,
      [&](TabletLookupResponse* reply) {
        tablets.InvalidateTabletEntry(*old);  // so the answer isn't cached
        if (++lookups == 2) old->fid.CopyTo(reply->mutable_desc(0)->mutable_fid());
      },
      2);
  adapter_->Start();
  EXPECT_TRUE(ComesWithTime([&] { return IsSynced(); }));
  EXPECT_EQ(2, lookups);
}

TEST_F(IndexSyncAdapter, ARangeThatNobodyWatchesIsAnError) {
  const struct {
    const char* what;
    int check, lookup, err;
  } cases[] = {
      {"a check fails", EACCES, 0, EACCES},
      {"the covering fails", ERANGE, EPERM, EPERM},
  };
  for (const auto& c : cases) {
    Heal();
    adapter_.emplace(table_, INT64_MAX);
    ASSERT_EQ(0, adapter_->addNewKeyRange("a", "b"));
    InjectIntoTables(CheckProc, {.status = c.check});
    InjectIntoTables(TabletLookupProc, {.times = 99, .status = c.lookup});
    adapter_->Start();
    EXPECT_TRUE(Eventually([&] { return Error() != 0; })) << c.what;
    EXPECT_EQ(c.err, Error()) << c.what;
    EXPECT_EQ(1, Checked().size()) << c.what;
  }
  EXPECT_EQ(EPERM, adapter_.emplace(table_, 0).addNewKeyRange("a", "b"));
}

TEST_F(IndexSyncAdapter, ATabletThatRefusesItselfWithoutEndIsAnError) {
  InjectIntoTables(CheckProc, {.times = 99, .status = ESTALE});
  Watch({{"a", "b"}});
  EXPECT_TRUE(ComesWithTime([&] { return Error() != 0; }));
  EXPECT_EQ(ESTALE, Error());
}

TEST_F(IndexSyncAdapter, AnErrorOutlastsLaterCoverings) {
  for (const int status : {EACCES, ESTALE}) {
    const auto denials = std::make_shared<std::atomic<int>>(0);
    Answer([=](const auto& request, auto* reply) {
      reply->set_status(request.startkey() == "a" ? status : ERANGE);
      *denials += request.startkey() != "a";
    });
    Watch({{"a", "b"}, {"h", "i"}});
    ASSERT_TRUE(ComesWithTime([&] { return Error() == status; }));
    const int before = *denials;
    ASSERT_TRUE(ComesWithTime([&] { return *denials >= before + 3; }));
    EXPECT_EQ(status, Error());
    adapter_.reset();
  }
}

TEST_F(IndexSyncAdapter, TheSameTabletIsAskedAgainOnlyAfterASecond) {
  Answer([](const auto& request, auto* reply) {
    reply->set_status(request.startkey() == "a" ? ERANGE : 0);
    reply->set_replicacaughtup(true);
  });
  Watch({{"a", "b"}});
  ASSERT_TRUE(Eventually([&] { return TableCalls(TabletLookupProc) == 2; }));
  EXPECT_EQ(1, CheckedAfterPasses().count({"a", "b"}));
  clock().Advance(999);
  EXPECT_EQ(0, CheckedAfterPasses().count({"a", "b"}));
  EXPECT_FALSE(IsSynced());
  const int before = TableCalls(CheckProc);
  EXPECT_TRUE(ComesWithTime([&] { return TableCalls(CheckProc) > before; }));
}

TEST_F(IndexSyncAdapter, TheEndWaitsForACheckThatHandsItsRangeBack) {
  FallBehind();
  for (const int procedure : {CheckProc, int{TabletLookupProc}}) {
    Heal();
    adapter_.emplace(table_, INT64_MAX);
    ASSERT_EQ(0, adapter_->addNewKeyRange("a", "f"));
    servers_.Move(fid_, "a");
    const int checks = TableCalls(CheckProc), before = TableCalls(procedure);
    InjectIntoTables(procedure, {.delayMillis = standin::Fault::Long});
    adapter_->Start();
    ASSERT_TRUE(Eventually([&] { return TableCalls(procedure) > before; }));
    auto end = std::async(std::launch::async, [&] { adapter_.reset(); });
    EXPECT_EQ(std::future_status::timeout, end.wait_for(50ms));
    EndDelaysUntil(end);
    EXPECT_LE(TableCalls(CheckProc), checks + 2);
    Checked();
    clock().Advance(1000);
    EXPECT_EQ(0, CheckedAfterPasses().count({"a", "f"})) << "a tracker has outlived its owner";
  }
}

}  // namespace
}  // namespace vorl::fs
