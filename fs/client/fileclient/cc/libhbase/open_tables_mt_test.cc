// The open tables that a connection keeps for the C functions, also when tables change their names.

#include <future>
#include <list>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"

namespace vorl::fs {
namespace {

using standin::Fault;

using TableCalls = TableCallsTest;

TEST_F(TableCalls, ATableIsOpenedOnceUntilItIsOld) {
  for (int i = 0; i < 3; ++i) Get("r");
  EXPECT_EQ(OpenCount(fid_), 1);
  const char* const table = table_.c_str();
  EXPECT_EQ(hb_admin_table_disable(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), HB_ERROR_TABLE_DISABLED);
  EXPECT_EQ(hb_admin_table_enabled(Caller(table_).admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enable(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), 0);
  hb_admin_table_disable(admin_, nullptr, table);

  World::Get().clock.Advance(3'600'000);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), HB_ERROR_TABLE_DISABLED);
  World::Get().clock.Advance(1);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), 0);
  EXPECT_TRUE(Eventually([&] { return OpenCount(fid_) == 1; }));
}

// The callback of a send that ENOBUFS has refused sends again, and so on.
TEST_F(TableCalls, AServerWithoutRoomDoesntNestCallbacksWithoutEnd) {
  struct SendsAgain {
    static void OnRow(int32_t err, hb_client_t client, hb_get_t get, hb_result_t, void* codes) {
      static_cast<std::vector<int>*>(codes)->push_back(err);
      err == ENOBUFS ? hb_get_send(client, get, OnRow, codes) : hb_get_destroy(get);
    }
  };
  Inject(ColumnFamilyScanProc, {.times = 100, .status = ENOBUFS});
  std::vector<int> codes;
  hb_get_send(client_, NewGet("r"), SendsAgain::OnRow, &codes);
  EXPECT_EQ(codes, (std::vector<int>{ENOBUFS, EAGAIN}));
}

TEST_F(TableCalls, ASlowOpenHoldsUpOnlyWhoWantsThatTable) {
  Get("r");
  const std::string slow = table_ + "2";
  const FidMsg slowFid = MakeTable(slow);
  const int calls = Calls(ColumnFamilyScanProc);
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  const auto open = [&] { return hb_admin_table_enabled(admin_, nullptr, slow.c_str()); };
  std::future<int> opens[] = {std::async(std::launch::async, open),
                              std::async(std::launch::async, open)};
  ASSERT_TRUE(Eventually([&] { return Calls(ColumnFamilyScanProc) > calls; }));
  EXPECT_EQ(Apply(NewPut("r", "v")), "");
  for (std::future<int>& one : opens) {
    while (one.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) EndDelays();
    EXPECT_EQ(one.get(), 0);
  }
  EXPECT_EQ(OpenCount(slowFid), 1);
}

TEST_F(TableCalls, AnotherCallersStickyErrorStays) {
  int err;
  Inode* const others = clusterClient_->OpenTable(table_.c_str(), nullptr, &err);
  const hb_put_t put = NewPut("r", "v");
  Send(put);
  ASSERT_TRUE(Eventually([] { return clientStats().client.thrpoolsize == 0; }));
  HeldWorkers();  // waits until they have run the put
  others->table().set_periodic_flush_failed(EACCES);
  SendFlush();
  EXPECT_EQ(inbox_.Take().err + inbox_.Take().err, 0);
  hb_mutation_destroy(put);

  hb_columndesc family;
  hb_coldesc_create(BYTES("h"), &family);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table_.c_str(), family), 0);
  hb_coldesc_destroy(family);
  const auto listed = [](int32_t err, hb_admin_t, const char*, void*, void* inbox) {
    static_cast<Inbox*>(inbox)->Add({err});
  };
  hb_admin_repl_list_upstream(admin_, table_.c_str(), listed, &inbox_);
  EXPECT_EQ(inbox_.Take().err, 0);
  EndClient();
  EndConnection();
  EXPECT_EQ(OpenCount(fid_), 1);
  EXPECT_EQ(clusterClient_->Close(others, /*flush=*/true), EACCES);
}

// Tables that change their names.

class RenamedTables : public TableCalls {
 protected:
  RenamedTables() { tables_.PutCell(fid_, "r", "f", "q", "old"); }
  ~RenamedTables() override { HealLookups(); }

  void Rename() { cluster_.files().Rename(table_, table_ + std::to_string(++renamed_)); }
  void Replace() {
    Rename();
    fid_ = MakeTable(table_);
    tables_.PutCell(fid_, "r", "f", "q", "new");
  }
  int Lookups() {
    int calls = 0;
    for (int i = 0; i < Count; ++i) {
      calls += cluster_.server(i).Calls(FileServerProgramId, PathWalkPlusProc);
    }
    return calls;
  }
  void InjectLookups(const Fault& fault) {
    for (int i = 0; i < Count; ++i) {
      cluster_.server(i).Inject(FileServerProgramId, PathWalkPlusProc, fault);
    }
  }
  void HealLookups() {
    Heal();
    EndDelays();
  }
  static constexpr uint64_t LookMillis = 10'000;
  // Lets time pass until the connection checks where its table's path leads. The check may have
  // begun before.
  void PassTime() {
    const int lookups = Lookups();
    for (int i = 0; i < 100 && Lookups() == lookups; ++i) {
      // The flusher's thread misses this if it has just done its last round.
      World::Get().clock.Advance(LookMillis);
      for (int j = 0; j < 100 && Lookups() == lookups; ++j) usleep(1000);
    }
    EXPECT_GT(Lookups(), lookups);
  }
  // Lets time pass until such a check has ended. A check takes two look-ups at most, and the next
  // one begins only after it. So the third look-up shows the end of the first check.
  void PassTimeInVain() {
    const int lookups = Lookups();
    for (int i = 0; i < 100 && Lookups() < lookups + 3; ++i) {
      World::Get().clock.Advance(LookMillis);
      usleep(10'000);
    }
    EXPECT_GE(Lookups(), lookups + 3);
  }

  int renamed_ = 0;
};

TEST_F(RenamedTables, ANewTableHasItsPathAtOnce) {
  hb_columndesc family;
  hb_coldesc_create(BYTES("f"), &family);
  const std::string name = table_;
  const std::string spellings[] = {name, "/vorl/one" + name, '/' + name + '/'};
  for (const bool madeByOthers : {false, true}) {
    for (const std::string& opened : spellings) {
      for (const std::string& made : spellings) {
        table_ = opened;
        Get("r");
        table_ = name;
        Rename();
        if (madeByOthers) MakeTable(name);
        EXPECT_EQ(hb_admin_table_create(admin_, nullptr, made.c_str(), &family, 1),
                  madeByOthers ? EEXIST : 0);
        FidMsg cached;
        EXPECT_EQ(clusterClient_->LookupFid(name.c_str(), &cached, true), 0);
        EXPECT_EQ(Fid(cached), Fid(cluster_.files().FidOf(name)));
        table_ = opened;
        EXPECT_EQ(Apply(NewPut("s", "1")), "");
        EXPECT_EQ(tables_.GetCell(cluster_.files().FidOf(name), "s", "f", "q"), "1")
            << opened << " " << made;
      }
    }
  }
  hb_coldesc_destroy(family);
}

TEST_F(RenamedTables, WhoIsOpeningTheOldOneKeepsItForHimself) {
  const int calls = Calls(ColumnFamilyScanProc);
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  std::future<int> open = std::async(
      std::launch::async, [&] { return hb_admin_table_enabled(admin_, nullptr, table_.c_str()); });
  ASSERT_TRUE(Eventually([&] { return Calls(ColumnFamilyScanProc) > calls; }));
  Rename();
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table_.c_str(), nullptr, 0), 0);
  HealLookups();
  EXPECT_EQ(open.get(), 0);
  const FidMsg made = cluster_.files().FidOf(table_);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table_.c_str()), 0);
  EXPECT_EQ(OpenCount(made), 1);
}

TEST_F(RenamedTables, ATableThatTakesThePathOverIsNoticedInTime) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  EXPECT_TRUE(Eventually([&] { return PassTime(), Get("r") == "r f:q=new"; }));
  EXPECT_EQ(Apply(NewPut("s", "1")), "");
  EXPECT_EQ(tables_.GetCell(fid_, "s", "f", "q"), "1");
}

TEST_F(RenamedTables, NobodyWaitsForATableThatIsOpenedAnew) {
  Get("r");
  const int calls = Calls(ColumnFamilyScanProc);
  World::Get().clock.Advance(2'800'000);
  Get("r");
  EXPECT_TRUE(Eventually([&] { return PassTime(), Calls(ColumnFamilyScanProc) > calls; }));
  PassTime();  // the next check begins after the one that has opened the table
  World::Get().clock.Advance(1'000'000);
  Inject(ColumnFamilyScanProc, {.status = EACCES});
  EXPECT_EQ(Get("r"), "r f:q=old");
}

TEST_F(RenamedTables, TheNewTableIsOpenBeforeTheOldOneGoes) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  EXPECT_TRUE(Eventually([&] { return PassTime(), OpenCount(fid_) == 1; }));
  Rename();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "r f:q=new"; })) << "nothing is at its path";
}

TEST_F(RenamedTables, ALateLookBringsNoFormerTableBack) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  const FidMsg former = fid_;
  Inject(ColumnFamilyScanProc, {.delayMillis = Fault::Long});
  PassTime();
  ASSERT_TRUE(Eventually([this] {
    int delayed = 0;
    for (int i = 0; i < Count; ++i) {
      delayed += cluster_.server(i).WaitForDelayed(1, std::chrono::milliseconds(0));
    }
    return delayed == 1;
  }));
  EXPECT_EQ(OpenCount(former), 1);
  Heal();
  Rename();
  fid_ = MakeTable(table_);
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table_.c_str(), nullptr, 0), EEXIST);
  EXPECT_EQ(Apply(NewPut("r", "newest")), "");
  EndDelays();
  EXPECT_TRUE(Eventually([&] { return OpenCount(former) == 0; }));
  EXPECT_EQ(Get("r"), "r f:q=newest");
}

// If the user may not open the new table, operations must fail, and not go on with the old one.
TEST_F(RenamedTables, ATableThatIsRefusedTakesThePathOverToo) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  Inject(ColumnFamilyScanProc, {.times = 1000, .status = EACCES});
  PassTime();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "error 13"; }));
}

TEST_F(RenamedTables, NothingElseTakesATablesPlace) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  Rename();
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "nothing is there";
  cluster_.files().MakeFile(table_);
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "a file is there";
  cluster_.files().Remove(table_);
  MakeTable(table_);
  InjectLookups({.times = 1000, .status = EACCES});
  PassTimeInVain();
  EXPECT_EQ(Get("r"), "r f:q=old") << "nobody knows";
}

TEST_F(RenamedTables, LooksAtTheirPathsHoldNothingElseUp) {
  std::list<Caller> others;
  for (int i = 0; i < 10; ++i) others.emplace_back(table_).Get("r");
  EXPECT_EQ(Get("r"), "r f:q=old");
  InjectLookups({.times = 1000, .delayMillis = Fault::Long});
  PassTime();
  EXPECT_EQ(Apply(NewPut("r", "new")), "");
  HealLookups();
}

TEST_F(RenamedTables, AHungServerHoldsUpNoLooksAtOtherPaths) {
  constexpr int Far = Count - 1;
  cluster_.PlaceContainer(standin::Cluster::RootContainer, {0});
  cluster_.AddVolume({.name = "far", .mountDir = "/far"}, {Far});
  const std::optional<standin::Volume> volume = cluster_.FindVolume({.mountDir = "/far"});
  for (const int cid : volume->containers) cluster_.PlaceContainer(cid, {Far});
  MakeTable("/near");
  cluster_.files().MakeSymlink("/far/link", "/near");
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, "/far/link"), 0);
  EXPECT_EQ(Get("r"), "r f:q=old");
  standin::Node& far = cluster_.server(Far);
  far.Inject(FileServerProgramId, PathWalkPlusProc, {.times = 1000, .delayMillis = Fault::Long});
  const int looks = far.Calls(FileServerProgramId, PathWalkPlusProc);
  ASSERT_TRUE(Eventually(
      [&] { return PassTime(), far.Calls(FileServerProgramId, PathWalkPlusProc) > looks; }));
  Replace();
  std::string row;
  for (int i = 0; i < 100 && row != "r f:q=new"; ++i) {
    World::Get().clock.Advance(LookMillis);
    usleep(10'000);
    row = Get("r");
  }
  EXPECT_EQ(row, "r f:q=new");
  HealLookups();
  PassTimeInVain();
}

TEST_F(RenamedTables, AShortTimeForSchemasMeansNoMoreLooks) {
  EXPECT_EQ(Get("r"), "r f:q=old");
  PassTime();
  const int lookups = Lookups();
  const Changed<uint64_t> time(TABLE_SCHEMA_TTL_MILLIS, 1);
  for (int i = 0; i < 9; ++i) {
    World::Get().clock.Advance(LookMillis / 10);
    usleep(10'000);
  }
  EXPECT_LE(Lookups(), lookups + 3) << "the last look may still go on";
}

TEST_F(RenamedTables, NoOperationWaitsForALookAtItsPath) {
  const Fid old = fid_;
  EXPECT_EQ(Get("r"), "r f:q=old");
  Replace();
  InjectLookups({.times = 1000, .delayMillis = Fault::Long});
  PassTime();
  const int lookups = Lookups();
  EXPECT_EQ(Get("r"), "r f:q=old");
  World::Get().clock.Advance(LookMillis);
  EXPECT_EQ(Get("r"), "r f:q=old");
  usleep(10'000);
  EXPECT_EQ(Lookups(), lookups) << "one look at a time";
  clusterClient_->fidCache_->EnterWalked(table_, old, FidCache::JustNow, nullptr,
                                         /*byLink=*/false);
  HealLookups();
  EXPECT_TRUE(Eventually([&] { return Get("r") == "r f:q=new"; }));
}

}  // namespace
}  // namespace vorl::fs
