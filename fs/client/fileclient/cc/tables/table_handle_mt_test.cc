#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/client/fileclient/cc/tables/replication_stats.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/errors.h"
#include "fs/common/string_ref.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using rada::VolumeContainersMapResponse;
using testing::ElementsAre;

// The ranges of the tablets, such as "[,m) [m,)".
std::string Ranges(const TabletLookupResponse& tablets) {
  std::string text;
  for (const TabletDesc& desc : tablets.desc()) {
    // The text is empty only before the first tablet, so the blank comes between ranges. An open
    // start or end prints as nothing.
    text += (text.empty() ? "[" : " [") + desc.startkey() + "," + desc.endkey() + ")";
  }
  return text;
}

// Goes through the tablet cache, so it calls a server only on a miss. An error comes back as its
// number in place of the range, so that one string comparison covers both: EIO reads "5", EINVAL
// "22".
std::string Locate(Inode* table, const char* key) {
  TabletRef tablet;
  const int err = table->table().tablets().GetTabletEntry(key, &tablet);
  return err ? std::to_string(err) : "[" + tablet->startKey + "," + tablet->endKey + ")";
}

// The same for the full map, which is kept apart from the cache of single tablets. An empty end
// means up to the end of the table.
std::string AllTablets(Inode* table, const char* start = "", const char* end = "") {
  TabletLookupResponse tablets;
  const int err = table->table().tabletMap().GetFullTabletMap(start, end, &tablets);
  return err ? std::to_string(err) : Ranges(tablets);
}

// Counting from 1000 keeps the keys at four digits, so their order as strings is their order as
// numbers; this holds for up to 9000 keys.
std::vector<std::string> Keys(int count) {
  std::vector<std::string> keys;
  for (int i = 0; i < count; ++i) keys.push_back(std::to_string(1000 + i));
  return keys;
}

TEST(RangeMap, AgreesWithAPlainList) {
  // These must stay in ascending order of unsigned bytes, since the test compares indexes in place
  // of keys. "\x7f" before "\x80" would be the wrong way round for signed chars, and the key of
  // one zero byte needs its length given, or it would be the empty string.
  const std::string keys[] = {"", {"\0", 1}, "a", "ab", "b", "m", "\x7f", "\x80"};
  constexpr int End = std::size(keys);
  // The index one past the last key stands for the open end. The empty string is thus the lowest
  // key as a start, but the end of everything as an end.
  const auto endKey = [&](int end) { return end == End ? "" : keys[end]; };
  // The fixed seed makes a failure repeat in the next run.
  std::mt19937 random(1);
  RangeMap<int> map;
  std::vector<std::pair<int, int>> list;
  for (int round = 0; round < 5000; ++round) {
    // The end is at least start + 1 and at most End, so no range is empty.
    const int start = random() % End, end = start + 1 + random() % (End - start);
    if (random() % 2) {
      // Ranges are half open, so neighbours don't meet: for [0,2) and [2,5), 2 < 2 is false.
      const bool meets = std::any_of(list.begin(), list.end(),
                                     [&](auto r) { return r.first < end && start < r.second; });
      // A refused insert must leave the map as it was. The list takes in only what meets nothing,
      // so its ranges stay disjoint, and later rounds would notice a map that had changed.
      ASSERT_EQ(meets ? EEXIST : 0, map.Insert(keys[start], endKey(end), start));
      if (!meets) list.emplace_back(start, end);
    } else {
      // Erases 0 or 1 entries, as the list has no duplicates. Remove must match both ends exactly;
      // a range that merely overlaps stays.
      ASSERT_EQ(std::erase(list, std::pair(start, end)), map.Remove(keys[start], endKey(end)));
    }
    // At most one range can hold the key. Each range carries the index of its start as its value,
    // so the value found tells which range answered, and -1 stands for none.
    const auto holder = std::find_if(list.begin(), list.end(),
                                     [&](auto r) { return r.first <= start && start < r.second; });
    const int* const found = map.Lookup(keys[start]);
    ASSERT_EQ(holder == list.end() ? -1 : holder->first, found ? *found : -1);
  }
}

TEST_F(TableTest, ANewTabletReplacesAllThatItMeets) {
  using Range = std::pair<const char*, const char*>;
  // Each case adds its tablets in order to a fresh cache, and count is what is left. [a,m) and
  // [m,z) both go when [a,z) arrives, which leaves 1; [m,n) only touches its neighbours [a,m) and
  // [n,z), which leaves 3.
  const struct {
    std::vector<Range> added;
    size_t count;
  } cases[] = {
      {{{"a", "z"}, {"a", "m"}}, 1},
      {{{"a", "m"}, {"m", "z"}, {"a", "z"}}, 1},
      {{{"b", "c"}, {"a", ""}}, 1},
      {{{"m", "z"}, {"", ""}}, 1},
      {{{"a", "m"}, {"n", "z"}, {"m", "n"}}, 3},
      {{{"", "m"}, {"m", ""}, {"c", "n"}}, 1},
  };
  Inode* const table = MakeTable("/t");
  for (const auto& c : cases) {
    TabletCache cache(table);
    TabletRef last, found;
    for (const auto& [start, end] : c.added) {
      // All entries share one fid, so the case that leaves 3 shows that it is the range that
      // decides what is replaced here.
      last = std::make_shared<TabletEntry>(TabletEntry{{1, 2, 3}, start, end});
      cache.AddTabletEntry(last);
    }
    EXPECT_EQ(c.count, cache.Count()) << last->startKey << "," << last->endKey;
    ASSERT_EQ(0, cache.GetTabletEntry(last->startKey, &found));
    // Compares pointers: the cache must hand out the very entry that was added last, not one
    // fetched from the server.
    EXPECT_EQ(last, found);
  }
}

TEST_F(TableTest, ATabletIsLookedUpOnceUntilItIsFoundStale) {
  Inode* const table = MakeTable("/t", {.splitKeys = {"m"}});
  TabletCache& cache = table->table().tablets();
  TabletRef old;
  ASSERT_EQ(0, cache.GetTabletEntry("m", &old));
  // The server now has [m,t) and [t,), but nobody tells the client, so the cached [m,) goes on
  // answering for "z". The two calls counted below are those for "m" and for the empty key.
  servers_.Split(FidOf(table), "t");
  EXPECT_EQ("[m,)", Locate(table, "z"));
  EXPECT_EQ("[,m)", Locate(table, ""));
  EXPECT_EQ(2, TableCalls(TabletLookupProc));
  TabletLookupResponse cached;
  EXPECT_EQ(0, cache.GetCachedTabletEntries("a", false, &cached));
  EXPECT_EQ("[,m) [m,)", Ranges(cached));

  cache.InvalidateTabletEntry(*old);
  EXPECT_EQ("[m,t)", Locate(table, "n"));
  // The old entry still says [m,), while the cache now holds [m,t) with the same fid. It must be
  // dropped all the same, which the fourth call proves; by its range alone it would be missed.
  cache.InvalidateTabletEntry(*old);
  EXPECT_EQ("[m,t)", Locate(table, "n"));
  EXPECT_EQ(4, TableCalls(TabletLookupProc)) << "it is the same tablet, though it has shrunk";
  // [t,) was never looked up, so the cached tablets no longer reach to the end of the table, and
  // the cache can't answer by itself.
  EXPECT_EQ(-1, cache.GetCachedTabletEntries("a", false, &cached));
}

TEST_F(TableTest, TheTabletThatWasNotUsedGoesAtTheLimit) {
  // The limit counts the tablets of all tables of the client together, and reaching it already
  // evicts, so two tablets stay after each step here.
  const Changed limit(TabletLRUlimit, 3);
  Inode *const one = MakeTable("/one", {.splitKeys = {"m"}}), *const other = MakeTable("/other");
  // Two misses and a hit: "a" is used again after it was added, "z" is not. The tablet of the
  // other table is the third, so "z" has to go, and "a" is still found without a fourth call.
  for (const char* key : {"a", "z", "a"}) Locate(one, key);
  Locate(other, "a");
  EXPECT_EQ(1, one->table().tablets().Count());
  Locate(one, "a");
  EXPECT_EQ(3, TableCalls(TabletLookupProc));

  // Now both cached tablets have been used since they were added. "z" comes back with the fourth
  // call and must not be evicted itself, or the second look for it would be a fifth.
  Locate(other, "a");
  for (const char* key : {"z", "z"}) Locate(one, key);
  EXPECT_EQ(4, TableCalls(TabletLookupProc)) << "a new one stays, even if all others were used";
}

TEST_F(TableTest, EvictionsRaceLookupsAndTheEndOfTables) {
  // Six keys make seven tablets, more than the limit allows, so the threads keep evicting each
  // other's entries.
  const Changed limit(TabletLRUlimit, 4);
  const std::vector<std::string> keys = Keys(6);
  Inode* const table = MakeTable("/t", {.splitKeys = keys});
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < 100; ++i) {
        // Made and destroyed in each round, so a cache comes to its end while other threads may be
        // evicting from it. The odd threads use it, the even ones share the cache of the table.
        TabletCache own(table);
        TabletCache& cache = t % 2 ? own : table->table().tablets();
        // The offset by t lets the threads ask for different keys at about the same time. Each key
        // is a split key and so the exact start of its tablet, whichever thread fetched it.
        const std::string& key = keys[(i + t) % keys.size()];
        TabletRef tablet;
        ASSERT_EQ(0, cache.GetTabletEntry(key, &tablet));
        ASSERT_EQ(key, tablet->startKey);
        if (i % 7 == 0) cache.InvalidateTabletEntry(*tablet);
        if (i % 5 == 0) {
          // "1" sorts before "1000", so the range lies within the first tablet.
          ASSERT_EQ("[,1000)", AllTablets(table, "", "1"));
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Reaching the limit evicts, so the count stays below 4 even after the race.
  EXPECT_LT(table->table().tablets().Count(), 4);
}

TEST_F(TableTest, SpaceUsageIsKeptForAWhile) {
  Inode* const table = MakeTable("/t");
  TabletRef tablet;
  SpaceUsage usage;
  // A row is added after each look, and 8 seconds pass. The second look, at 8 seconds, still gets
  // the kept 0 although the server has one row; the third, at 16 seconds, fetches anew and sees
  // both.
  for (const uint64_t rows : {0, 0, 2}) {
    ASSERT_EQ(0, table->table().tablets().GetTabletEntry("k", &tablet, true, &usage));
    EXPECT_EQ(rows, usage.numrows());
    // The time serves as the row key, so each round writes a row of its own.
    servers_.PutCell(FidOf(table), std::to_string(clock().SteadyMillis()), "f", "q", "v");
    clock().Advance(8000);
  }
  EXPECT_THAT(tablet->partitionStartKeys, ElementsAre(""));
}

TEST_F(TableTest, LookupsAreNotBelievedBlindly) {
  // Each forgery is a reply that can't be right for key "x" in [m,). It must end in EIO, neither
  // be cached nor be asked for without end.
  const std::pair<const char*, std::function<void(TabletLookupResponse*)>> forgeries[] = {
      {"no tablet", [](auto* reply) { reply->clear_desc(); }},
      {"no fid", [](auto* reply) { reply->mutable_desc(0)->clear_fid(); }},
      {"starts behind the key", [](auto* reply) { reply->mutable_desc(0)->set_startkey("zz"); }},
      {"pages stand still",
       [](auto* reply) {
         // Leaves a single tablet that ends at "a". For the full map, the page that should go on
         // from "a" ends at "a" again, so the fetch would never get further if it didn't notice.
         reply->mutable_desc()->DeleteSubrange(1, reply->desc_size() - 1);
         reply->mutable_desc(0)->set_endkey("a");
       }},
  };
  Inode* const table = MakeTable("/t", {.splitKeys = {"m"}});
  for (const auto& [what, forge] : forgeries) {
    Heal();
    // The forgery has to outlast further attempts and pages, or a good reply would follow and hide
    // it.
    ForgeInTables(TabletLookupProc, forge, 100);
    EXPECT_EQ("5", Locate(table, "x")) << what;
    EXPECT_EQ("5", AllTablets(table)) << what;
  }
}

TEST_F(TableTest, TheFullMapAnswersRangesUntilItIsOutOfDate) {
  Inode* const table = MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"g", "p"}});
  EXPECT_EQ("[,g) [g,p) [p,)", AllTablets(table));
  EXPECT_EQ("[g,p)", AllTablets(table, "h", "k"));
  // The end key counts as asked for, so the tablet that starts at "p" comes, too.
  EXPECT_EQ("[g,p) [p,)", AllTablets(table, "g", "p"));
  EXPECT_EQ(1, TableCalls(TabletLookupProc));

  // Six rows go into [,g), none into [g,p) and one into [p,).
  for (const char* key : {"a", "b", "c", "d", "e", "f", "z"}) {
    servers_.PutCell(FidOf(table), key, "f", "q", "v");
  }
  ASSERT_EQ(0, table->table().UpdateSchema());
  TabletLookupResponse last;
  ASSERT_EQ(0, table->table().tabletMap().GetFullTabletMap("z", "", &last));
  table->table().PopulateTabletStats(&last);
  // The rows of the table are shared out evenly rather than counted by tablet: 7 / 3 gives 2 in
  // whole numbers, though the last tablet holds only "z".
  EXPECT_EQ(2, last.desc(0).spaceusage().numrows()) << "each has a third";

  servers_.Merge(FidOf(table), "a");
  ASSERT_EQ(0, table->table().UpdateSchema());
  EXPECT_EQ("[,p) [p,)", AllTablets(table));
  servers_.Merge(FidOf(table), "a");
  // There is no update of the schema this time. A report of a stale tablet, even an empty entry
  // that matches none in the cache, is enough for the full map to be fetched again.
  table->table().tablets().InvalidateTabletEntry({});
  EXPECT_EQ("[,)", AllTablets(table));
}

TEST_F(TableTest, OneFetchesTheFullMapWhileOthersWait) {
  Inode* const table = MakeTable("/t");
  // Without the delay the second thread might come after the first has finished and be served from
  // the cache, and then a single call would prove nothing.
  InjectIntoTables(TabletLookupProc, {.delayMillis = standin::Fault::Long});
  const auto ask = [&] { EXPECT_EQ("[,)", AllTablets(table)); };
  auto one = std::async(std::launch::async, ask), other = std::async(std::launch::async, ask);
  while (TableCalls(TabletLookupProc) == 0) std::this_thread::yield();
  // Gives the other thread the time to begin its call, too.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  // Both threads must be done before the calls are counted, since a late second fetch would
  // otherwise be missed.
  EndDelaysUntil(one);
  EndDelaysUntil(other);
  EXPECT_EQ(1, TableCalls(TabletLookupProc));
}

TEST_F(TableTest, AMapThatWasFetchedAcrossASplitIsNotConfirmed) {
  // 119 keys make 120 tablets, which take three pages.
  Inode* const table = MakeTable("/t", {.splitKeys = Keys(119)});
  ForgeInTables<TabletLookupResponse>(TabletLookupProc, [&](auto* page) {
    // Splits the first tablet when its page has already been made. The client gets [,1000) from
    // that page, while the server has [,0) and [0,1000) before the next page is asked for.
    if (page->desc(0).startkey().empty()) servers_.Split(FidOf(table), "0");
  });
  EXPECT_EQ("[,1000)", AllTablets(table, "", "0"));
  Heal();
  EXPECT_EQ(3, TableCalls(TabletLookupProc));
  // After its lifetime a map may be confirmed by one call if nothing has changed. This one mixes
  // two states, so all three pages are fetched again, 3 + 3 = 6. The map is then of one state, and
  // the next time a single call confirms it, which makes 7.
  for (const int calls : {6, 7}) {
    clock().Advance(TABLET_MAP_TTL_MILLIS + 1);
    EXPECT_EQ("[,0) [0,1000)", AllTablets(table, "", "0"));
    EXPECT_EQ(calls, TableCalls(TabletLookupProc));
  }
}

TEST_F(TableTest, UnusedTablesGiveBackWhatTheyHaveCached) {
  // A reference to the running total over the tables of the client, so each use below reads the
  // value of that moment.
  const std::atomic<uint64_t>& total = client_->itab_->tableCachedInfoSize_;
  AllTablets(MakeTable("/unused"));
  const uint64_t ofOne = total;
  ASSERT_GT(ofOne, 0);
  client_->Close(open_.back(), true);
  // The table has been closed here, so it must leave the list of open ones, or it would be closed
  // twice.
  open_.pop_back();

  // One byte is exceeded by whatever is cached next, so the closed table has to give up its map.
  // The total then equals the bytes of the table still in use.
  const Changed soft(TABLE_CACHE_MAX_LRU_SIZE, 1);
  Inode* const used = MakeTable("/used");
  EXPECT_EQ("[,)", AllTablets(used));
  EXPECT_EQ(used->table().tabletMap().bytes(), total);
  // Past this limit a new map is refused with ENOMEM, 12, as the table in use is still open and
  // keeps its own.
  const Changed hard(TABLE_CACHE_MAX_SIZE, 1);
  EXPECT_EQ("12", AllTablets(MakeTable("/late")));
}

TEST_F(TableTest, OpensOnlyTablesAndTellsWhyNot) {
  int err = 0;
  cluster_.files().MakeFile("/file");
  EXPECT_EQ(nullptr, client_->OpenTable("/file", nullptr, &err));
  EXPECT_EQ(EINVAL, err);

  const FidMsg fid = servers_.Create("/t");
  Inject(GetattrProc, {.status = EACCES});
  EXPECT_EQ(nullptr, client_->OpenTableWithFid(&fid, nullptr, &err));
  EXPECT_EQ(EACCES, err);
  Heal();
  // Fails later than the fault before: the attributes arrive, and only the schema is refused. What
  // was opened by then has to be closed again, which the 1 for a size that isn't cached shows.
  InjectIntoTables(GetTableSchemaProc, {.status = EPERM});
  EXPECT_EQ(nullptr, client_->OpenTable("/t", nullptr, &err));
  EXPECT_EQ(EPERM, err);
  uint64_t size;
  EXPECT_EQ(1, client_->GetFileSizeFromCache(&fid, &size)) << "it isn't left open";
  Heal();

  // The old table is removed in the first round and lives on as /old in the second. So it isn't
  // enough for the client to see whether the fid it remembers for the path still exists; it has to
  // find the table that has the name now.
  for (const bool isThere : {false, true}) {
    isThere ? cluster_.files().Rename("/t", "/old") : cluster_.files().Remove("/t");
    const Fid successor = servers_.Create("/t");
    EXPECT_EQ(successor, OpenTable("/t")->primaryFid()) << "though the old one's path was cached";
  }
}

TEST_F(TableTest, ASchemaIsKeptForItsTimeButNotThatOfAStream) {
  TableAttr stream;
  stream.set_isquibratable(true);
  Inode* const table = MakeTable("/t");
  // An open table is shared: the second open gives the same inode and scans no families, as the
  // schema is still fresh.
  EXPECT_EQ(table, OpenTable("/t"));
  EXPECT_EQ(1, TableCalls(ColumnFamilyScanProc));
  clock().Advance(TABLE_SCHEMA_TTL_MILLIS + 1);
  // The first open after the lifetime scans again, the second finds the schema fresh. The scan
  // shows an unchanged version, so the full schema isn't fetched a second time.
  OpenTable("/t");
  OpenTable("/t");
  EXPECT_EQ(2, TableCalls(ColumnFamilyScanProc));
  EXPECT_EQ(1, TableCalls(GetTableSchemaProc)) << "the version is the same";
  EXPECT_TRUE(MakeTable("/s", {.attr = stream})->table().quibra());
  // Both opens of the stream scan although no time has passed: 2 + 2 = 4.
  OpenTable("/s");
  EXPECT_EQ(4, TableCalls(ColumnFamilyScanProc));
}

TEST_F(TableTest, WhoHoldsASchemaSeesOneVersion) {
  TableState& table = MakeTable("/t", {.json = true})->table();
  const FidMsg fid = table.fid().ToMsg();
  // Holds on to the schema of this moment. Later refreshes must put a new one in its place rather
  // than change this one, as its holder may be reading it.
  const SchemaRef old = table.schema();
  ColumnFamilyAttr family;
  family.set_jsonfamilypath("a.b");
  // Goes through another client, so the schema cached in client_ doesn't have the new family.
  // Asking for the unknown name below must make it look at the server before it answers.
  ASSERT_EQ(0, Connect()->CreateColumnFamily(&fid, "ab", family));

  uint32_t id = 9;
  EXPECT_EQ(0, table.GetFamilyId("ab", &id));
  EXPECT_THAT(table.schema()->sortedCFIds, ElementsAre(1, id));
  EXPECT_EQ(id, table.schema()->jsonPathToId.at("a.b"));
  uint32_t none = 9;
  EXPECT_EQ(ENOENT, table.GetFamilyId("none", &none));
  // The 9 is overwritten even on failure, so a caller who ignores the error doesn't go on with a
  // stale id.
  EXPECT_EQ(0, none);
  EXPECT_THAT(old->sortedCFIds, ElementsAre(1));
  // Bytes are given only to someone whose version is behind; for the current version the answer is
  // empty.
  EXPECT_NE("", table.GetSerializedSchemaBytes(old->version));
  EXPECT_EQ("", table.GetSerializedSchemaBytes(table.schemaVersion()));

  // Changes to a family must not take the sticky error of rows, which is for the next put or flush.
  table.set_periodic_flush_failed(EACCES);
  // Clears the path of the creation, so that the change carries only the new name. The family
  // keeps its id under that name.
  family.Clear();
  family.mutable_schfamily()->set_name("renamed");
  ASSERT_EQ(0, client_->ModifyColumnFamily(&fid, "ab", family));
  EXPECT_EQ("renamed", table.schema()->FindFamily(id)->name());
  ASSERT_EQ(0, client_->DeleteColumnFamily(&fid, "renamed"));
  EXPECT_EQ(std::nullopt, table.GetFamilyName(id));
  EXPECT_EQ(EACCES, table.check_and_clear_periodic_flush());
  // The check before has taken the error, so it is reported just once.
  EXPECT_EQ(0, table.check_and_clear_periodic_flush());

  InjectIntoTables(ColumnFamilyCreateProc, {.status = E2BIG});
  // The server says E2BIG, but callers are given EINVAL.
  EXPECT_EQ(EINVAL, client_->CreateColumnFamily(&fid, "one too many", family));
}

TEST_F(TableTest, ATableOpensWhileAChangeOfItsFamiliesIsBeingFetched) {
  const FidMsg fid = servers_.Create("/t");
  // Holds the change in the middle, while it fetches the families, so that the open below meets it
  // there.
  InjectIntoTables(ColumnFamilyScanProc, {.delayMillis = standin::Fault::Long});
  auto change = std::async(std::launch::async, [&] { client_->CreateColumnFamily(&fid, "f", {}); });
  while (TableCalls(ColumnFamilyScanProc) == 0) std::this_thread::yield();
  int err = 0;
  Inode* const table = client_->OpenTableWithFid(&fid, nullptr, &err);
  EXPECT_EQ(0, err);
  // The change is still waiting at this point and goes on with the table after this close, so it
  // can't depend on the open made here.
  client_->Close(table, true);
  EndDelaysUntil(change);
}

TEST_F(TableTest, MakesAndReshapesTables) {
  const FidMsg root = cluster_.files().FidOf("/");
  FidMsg fid;
  TableAttr attr;
  attr.set_json(true);
  const auto create = [&](const char* name, std::vector<StringRef> keys) {
    return client_->CreatePreSplitTableRPC(name, &root, nullptr, 0644, &attr, nullptr, keys.data(),
                                           keys.size(), &fid);
  };
  // Equal split keys would make an empty tablet [a,a). They are refused before anything is sent,
  // so no half-made table is left behind.
  EXPECT_EQ(EINVAL, create("t", {StringRef("a"), StringRef("a")}));
  EXPECT_EQ(0, TableCalls(TableCreateProc));
  ASSERT_EQ(0, client_->CreateTableRPC("plain", &root, nullptr, 0644, nullptr, nullptr, &fid, 1));
  EXPECT_TRUE(TableRequests<TableCreateRequest>(TableCreateProc).at(0).sattr().audit());
  EXPECT_EQ(Fid(fid), OpenTable("/plain")->primaryFid());
  EXPECT_EQ(EEXIST, create("plain", {}));
  ASSERT_EQ(0, create("one", {StringRef("m")}));
  EXPECT_EQ("[,m) [m,)", AllTablets(OpenTable("/one")));
  EXPECT_TRUE(open_.back()->table().json());
  ASSERT_EQ(0, create("t", {StringRef("a"), StringRef("ab")}));
  EXPECT_EQ("[,a) [a,ab) [ab,)", AllTablets(OpenTable("/t")));
  const std::vector<TabletDesc> tablets = servers_.Tablets(fid);
  const auto crafted = TableRequests<TabletCraftRequest>(TabletCraftProc);
  ASSERT_EQ(3, crafted.size());
  // The first tablet comes with the table, the others are crafted: one for /one and two for /t, 3
  // in all. So crafted[0] belongs to /one, and each of the next two names the container of the
  // tablet before its own.
  for (const int i : {0, 1}) EXPECT_EQ(tablets[i].fid().cid(), crafted[i + 1].prevcid());

  const FidMsg& first = tablets[0].fid();
  // The tablet is empty, so there is nothing to split. The flag only decides whether that is an
  // error or counts as done. The number of tablets stays at 3 either way, and the merge below
  // makes it 2.
  EXPECT_EQ(EINVAL, client_->SplitTableRegion(&first, false));
  EXPECT_EQ(0, client_->SplitTableRegion(&first, true));
  // 1000 is not a kind of compaction and is refused; the smallest valid value passes.
  EXPECT_EQ(EINVAL, client_->PackTableRegion(&first, 1000));
  EXPECT_EQ(0, client_->PackTableRegion(&first, ForcedCompactionType_MIN));
  EXPECT_EQ(0, client_->MergeTableRegion(&first));
  EXPECT_EQ(2, servers_.Tablets(fid).size());

  uint64_t version = 0;
  attr.set_json(false);
  // A table can't be turned from JSON to plain afterwards, and the client says so with a code of
  // its own.
  EXPECT_EQ(EOPNOTSUPP, client_->ModifyTableAttr(&fid, &attr, nullptr, false, &version));
  EXPECT_EQ(0, client_->ModifyTableAttr(&fid, nullptr, nullptr, true, &version));
  EXPECT_GT(version, 1);
  GetTableOpenAttrsResponse open;
  ASSERT_EQ(0, client_->FetchOpenTableAttrs(&fid, true, true, &open));
  EXPECT_EQ(2, open.basicstats().numtablets());
}

TEST_F(TableTest, RequestsEndInTheWaysOfTables) {
  const FidMsg fid = FidOf(MakeTable("/t")), nowhere = Fid(0, 1, 1).ToMsg();
  // This error comes back negative, unlike those of the other calls here. A caller that compares
  // with EINVAL would miss it.
  EXPECT_EQ(-EINVAL, client_->MergeTableRegion(&nowhere));
  Inject(DirConnectProc, {.refuse = 2});
  EXPECT_EQ(ENOSYS, client_->DirConnectTable(&fid, "name", &fid));

  // The handler is put on all servers, so it doesn't matter which one holds the table.
  for (int i = 0; i < options_.servers; ++i) {
    cluster_.server(i).Handle<ImportBucketRequest, ImportBucketResponse>(
        DBServerProgramId, ImportBucketProc, [](const auto&, auto* r) { r->set_status(ESTALE); });
  }
  ImportBucketRequest import;
  ImportBucketResponse answer;
  EXPECT_EQ(EINVAL, client_->SendBucketImportRequest(&fid, import, &answer)) << "it names nobody";
  client_->AddCredentials(import.mutable_creds());
  EXPECT_EQ(ESTALE, client_->SendBucketImportRequest(&fid, import, &answer));
  // The request without credentials never left the client, and ESTALE was handed to the caller
  // without a second try, so there is one call.
  EXPECT_EQ(1, TableCalls(ImportBucketProc));

  IPPort gateway;
  gateway.add_hosts(7);
  gateway.add_hosts(8);
  gateway.set_port(99);
  servers_.SetGateways({gateway});
  std::vector<std::vector<uint64_t>> gateways;
  ASSERT_EQ(0, client_->GetGatewayIps(nullptr, "/t", true, &gateways, nullptr));
  EXPECT_TRUE(TableRequests<GatewayLookupRequest>(GatewayLookupProc).at(0).skipcache());
  // Each gateway gives a list with one number for each host: the host in the upper 32 bits, the
  // port in the lower.
  EXPECT_THAT(gateways, ElementsAre(ElementsAre(7ul << 32 | 99, 8ul << 32 | 99)));
}

TEST_F(TableTest, ARequestThatFailsInASnapshotGoesOnAsARead) {
  const int cid = cluster_.AddVolume({.name = "v"});
  const int snapCid = cluster_.AddSnapshot("v", "s").containers.at(cid);
  // Tells the client which writable container the snapshot belongs to.
  client_->cidCache_.AddSnapMapEntry(snapCid, cid);
  // Fails often enough to outlast the retries. Without the hard mount the client then gives up
  // with EAGAIN rather than trying on.
  InjectIntoTables(TabletStatProc, {.times = 100, .status = ESRCH});
  client_->cidCache_.setHardMount(false);
  const FidMsg tablet = Fid(snapCid, 1, 1).ToMsg();
  TabletStatResponse reply;
  EXPECT_EQ(EAGAIN, client_->TabletStat(&tablet, &reply));
  // A failure in a snapshot must not be reported as the failure of a container on its server.
  EXPECT_EQ(0, cluster_.rada().Calls(RadaProgramId, rada::ContainerOnFileServerFailProc));
}

TEST_F(TableTest, ALookupTellsWhereASnapshotsTabletCameFrom) {
  const int cid = cluster_.AddVolume({.name = "v"});
  const int snapCid = cluster_.AddSnapshot("v", "s").containers.at(cid);
  // The tablet lies in the container of the snapshot, and rwcid names the one it was taken from.
  // The lookup must put this pair into the cache of containers, as nobody else tells the client.
  ForgeInTables<TabletLookupResponse>(TabletLookupProc, [=](auto* reply) {
    reply->mutable_desc(0)->mutable_fid()->set_cid(snapCid);
    reply->mutable_desc(0)->set_rwcid(cid);
  });
  EXPECT_EQ("[,)", Locate(MakeTable("/t"), "k"));
  EXPECT_EQ(cid, client_->cidCache_.GetRWCid(snapCid));
}

TableReplicaDesc Replica(const char* path) {
  TableReplicaDesc desc;
  desc.set_clustername("other");
  desc.set_tablepath(path);
  return desc;
}

TEST_F(TableTest, IndexListsAreKeptForEachUserIfTheyWereChecked) {
  TableState& table = MakeTable("/t", {.json = true})->table();
  const FidMsg fid = table.fid().ToMsg();
  TableReplicaDesc index = Replica("/index");
  index.mutable_siinfo()->set_indexname("i");
  int answer = 0;
  ASSERT_EQ(0, client_->AddTableReplica(&fid, index, nullptr, nullptr, nullptr, nullptr, &answer));
  EXPECT_EQ(SI_ENABLED, answer);
  // Tells whether the list was fetched, by comparing the number of calls before and after; false
  // means that it came from the cache.
  const auto asks = [&](bool skipCheck, bool wantStats = false) {
    const int before = TableCalls(TableReplicaListProc);
    TableReplicaListResponse list;
    EXPECT_EQ(0, client_->ListTableReplicas(&fid, wantStats, skipCheck, false, true, 0, &list));
    EXPECT_EQ(1, list.replicas_size());
    return TableCalls(TableReplicaListProc) > before;
  };
  // Set before the listings and the schema update and read at the end: neither may take the error
  // that is meant for the writer of rows.
  table.set_periodic_flush_failed(EACCES);
  EXPECT_TRUE(asks(true));
  EXPECT_TRUE(asks(false)) << "the first wasn't checked";
  EXPECT_FALSE(asks(false));
  // Statistics change all the time, so they are fetched even though the list itself is cached.
  EXPECT_TRUE(asks(false, true));
  {
    ThreadIdentity other(TestUser(54321));
    // What one user was allowed to see says nothing about another, so the second user has to ask
    // the server.
    EXPECT_TRUE(asks(false));
  }
  ASSERT_EQ(0, table.UpdateSchema());
  EXPECT_TRUE(table.hasSecondaryIndex());
  EXPECT_TRUE(asks(false)) << "the schema is new";
  EXPECT_EQ(EACCES, table.check_and_clear_periodic_flush());
}

TEST_F(TableTest, ReplicasAndUpstreamsAreKeptAsTheCaller) {
  const FidMsg fid = FidOf(MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"g", "p"}}));
  ThreadIdentity user(TestUser(54321));
  TableReplicaDesc replica = Replica("/copy");
  TableReplAutoSetupInfo setup;
  // The caller names uid 0 for the replication, which must not get through: the request goes out
  // without that user, so that nobody can set up replication as someone else.
  setup.mutable_repluser()->set_uid(0);
  uint64_t added = 0, edited = 0;
  ASSERT_EQ(0, client_->AddTableReplica(&fid, replica, &setup, &added));
  EXPECT_FALSE(TableRequests<TableReplicaAddRequest>(60).at(0).autosetupinfo().has_repluser());
  ASSERT_EQ(0, client_->EditTableReplica(&fid, "other", "/copy", nullptr, true, replica, &edited));
  EXPECT_GT(edited, added);

  servers_.HoldReplication(fid);
  // One row for each of the three tablets. Replication is held, so all three puts stay pending and
  // must add up to 3.
  for (const char* key : {"a", "h", "z"}) servers_.PutCell(fid, key, "f", "q", "v");
  const auto injectIntoPages = [&](int times, std::function<void(VolumeContainersMapResponse*)> f) {
    cluster_.rada().Inject(RadaProgramId, rada::VolumeContainersMapProc,
                           {.times = times, .forge = standin::Change(std::move(f))});
  };
  // Cuts the first page down to one container and says that more follow. If the client stopped
  // there, it would miss the puts pending in the others.
  injectIntoPages(1, [](auto* page) {
    page->mutable_containers()->DeleteSubrange(1, page->containers_size() - 1);
    page->set_hasmorecontainers(true);
  });
  TableReplicaListResponse list;
  ASSERT_EQ(0, client_->ListTableReplicas(&fid, true, false, true, false, 0, &list));
  ASSERT_EQ(1, list.replicastatus_size());
  EXPECT_EQ(3, list.replicastatus(0).putspending());
  EXPECT_EQ(0, client_->RemoveTableReplica(&fid, replica));
  EXPECT_EQ(ENOENT, client_->RemoveTableReplica(&fid, replica));

  TableUpstreamDesc upstream;
  upstream.set_clustername("other");
  upstream.set_tablepath("/source");
  ASSERT_EQ(0, client_->AddTableUpstream(&fid, upstream, &added));
  const auto refreshes = TableRequests<SchemaRefreshRequest>(SchemaRefreshProc);
  // One refresh for each tablet, with the version that the new upstream has given the schema, and
  // under the identity of the caller.
  ASSERT_EQ(3, refreshes.size());
  for (const SchemaRefreshRequest& refresh : refreshes) {
    EXPECT_EQ(added, refresh.vn());
    EXPECT_EQ(54321, refresh.creds().uid());
  }
  TableUpstreamListResponse upstreams;
  ASSERT_EQ(0, client_->ListTableUpstreams(&fid, &upstreams));
  EXPECT_EQ(1, upstreams.upstreams_size());
  EXPECT_EQ(0, client_->RemoveTableUpstream(&fid, upstream));

  // Pages that always promise more would keep the client asking for ever, so it has to end with
  // EIO.
  injectIntoPages(100, [](auto* page) { page->set_hasmorecontainers(true); });
  TableActivity report;
  EXPECT_EQ(EIO, client_->GetTableReplicationStats(&fid, &report));
}

// The caller gets only a code, so the log must give the reason.
TEST_F(TableTest, TheLogTellsWhyAReplicaWasRefused) {
  constexpr char Plain[] = "VoduZO", Index[] = "voduzo.si", ChangeLog[] = "ChangeLog";
  // Each case is what the server answers, then the code and the line in the log that the client
  // must make of it.
  const struct {
    const char* kind;
    int status;
    SIInfo index;
    ChangelogInfo changeLog;
    // The same as the status, save for E2BIG, which becomes EINVAL; the log alone then tells of
    // the maximum.
    int err;
    const char* line;
  } cases[] = {
      {Plain, EPERM, {}, {}, EPERM, "AddTableReplica failed, error Operation not permitted(1)"},
      {Index, EPERM, SI_NOT_SUPPORTED, {}, EPERM, "AddTableIndex failed, error  not supported(1)"},
      {Index,
       EPERM,
       SI_INCL_FIELD_SPANS_MULTI_CF,
       {},
       EPERM,
       "AddTableIndex failed, error included field data may not span more than one column "
       "family(1)"},
      {Index, EPERM, {}, {}, EPERM, "AddTableIndex failed, error gateways not configured(1)"},
      {ChangeLog,
       EPERM,
       {},
       CLOG_NOT_SUPPORTED,
       EPERM,
       "AddTableChangeLog failed, error  not supported(1)"},
      {ChangeLog,
       EPERM,
       {},
       {},
       EPERM,
       "AddTableChangeLog failed, error gateways not configured(1)"},
      {Plain,
       E2BIG,
       {},
       {},
       EINVAL,
       "AddTableReplica failed, number of replicas exceeds the maximum supported value (64)."},
  };
  const FidMsg fid = FidOf(MakeTable("/t"));
  const std::string log = LogOf([&] {
    for (const auto& c : cases) {
      ForgeInTables<TableReplicaAddResponse>(TableReplicaAddProc, [&](auto* reply) {
        reply->set_status(c.status);
        reply->set_siinfo(c.index);
        reply->set_cloginfo(c.changeLog);
      });
      TableReplicaDesc replica = Replica("/copy");
      replica.set_replicaclassname(c.kind);
      EXPECT_EQ(c.err, client_->AddTableReplica(&fid, replica, nullptr, nullptr)) << c.line;
    }
  });
  // Looks for parts of lines in the log of all cases together, so the order of the lines isn't
  // tested.
  for (const auto& c : cases) EXPECT_THAT(log, testing::HasSubstr(c.line));
}

TEST_F(TableTest, AnotherTabletOfTheSameRangeIsNews) {
  TabletCache& cache = MakeTable("/t")->table().tablets();
  const auto old = std::make_shared<TabletEntry>(TabletEntry{{1, 2, 3}, "", ""});
  // The range is the same, but the container differs, so this is another tablet and takes the
  // place of the old one.
  const auto moved = std::make_shared<TabletEntry>(TabletEntry{{4, 2, 3}, "", ""});
  cache.AddTabletEntry(old);
  cache.AddTabletEntry(moved);
  // Someone still holding the old entry reports it late. This must not drop the newer tablet, or
  // it would be looked up again for nothing.
  cache.InvalidateTabletEntry(*old);
  TabletRef found;
  ASSERT_EQ(0, cache.GetTabletEntry("k", &found));
  EXPECT_EQ(moved, found);
}

// Several tablets may move at once, and a split may leave only some of the keys in a busy tablet.
TEST_F(TableTest, AForgottenTabletStandsForItsKeysUntilANewerOneIsKnown) {
  TabletCache& cache = MakeTable("/t")->table().tablets();
  BusyPlaces& places = client_->cidCache_.busyPlaces();
  // The tablets share a container and are told apart by the second number, by which the busy
  // places below are entered, too.
  const auto add = [&cache](uint32_t cinum, const char* start, const char* end) {
    const auto tablet = std::make_shared<TabletEntry>(TabletEntry{{9999, cinum, 3}, start, end});
    cache.AddTabletEntry(tablet);
    return tablet;
  };
  const TabletRef low = add(2, "", "m"), high = add(3, "m", "");
  const ServerName busy = places.Add(9999, 2), other = places.Add(9999, 3);
  // After this the cache knows no tablet for either key. The forgotten ones must still lead to
  // their busy places: "a" lies in [,m), "n" in [m,).
  cache.InvalidateTabletEntry(*low);
  cache.InvalidateTabletEntry(*high);
  EXPECT_EQ(busy, cache.ServerOf("a"));
  EXPECT_EQ(other, cache.ServerOf("n"));
  // Tablet 3 turns out to be [t,) now, which replaces what was remembered of it as [m,). So "n" no
  // longer leads to its place, while "a" still stands for the forgotten tablet 2.
  add(3, "t", "");
  EXPECT_EQ(busy, cache.ServerOf("a"));
  EXPECT_NE(other, cache.ServerOf("n")) << "that key may be in a third tablet";
  places.Remove(busy);
  places.Remove(other);
}

TEST_F(TableTest, ALateLookUpBringsBackNoTabletThatHasGone) {
  TabletCache& cache = MakeTable("/t")->table().tablets();
  ForgeInTables<TabletLookupResponse>(TabletLookupProc, [&](auto* reply) {
    // Reports the tablet as stale while the reply that names it is still on its way. The caller
    // gets the tablet nevertheless, but it isn't cached, as the report is the newer news.
    cache.InvalidateTabletEntry({reply->desc(0).fid(), "", ""});
  });
  TabletRef found;
  ASSERT_EQ(0, cache.GetTabletEntry("k", &found));
  EXPECT_EQ(0u, cache.Count());
}

TEST_F(TableTest, AMapHasNeitherGapsNorOverlaps) {
  Inode* const table = MakeTable("/t", {.splitKeys = Keys(60)});
  // The first tablet ends at "1000". A second one from "1000a" leaves a gap, one from "1" overlaps
  // it; both are EIO within a page.
  for (const char* start : {"1000a", "1"}) {
    Heal();
    ForgeInTables<TabletLookupResponse>(
        TabletLookupProc, [=](auto* page) { page->mutable_desc(1)->set_startkey(start); });
    EXPECT_EQ("5", AllTablets(table)) << start;
  }
  Heal();
  ForgeInTables<TabletLookupResponse>(TabletLookupProc, [&](auto* page) {
    // Makes [1048,1050) of two tablets after the first page has been answered, which may still
    // show [1048,1049). Across pages such an overlap is no error: the merged tablet takes the
    // place of the older one.
    if (page->desc(0).startkey().empty()) servers_.Merge(FidOf(table), "1048");
  });
  EXPECT_EQ("[1047,1048) [1048,1050)", AllTablets(table, "1047", "1049"));
}

TEST_F(TableTest, WhatWasClearedWhileItWasFetchedIsNotKept) {
  TableState& table = MakeTable("/t")->table();
  const FidMsg fid = table.fid().ToMsg();
  ForgeInTables<TabletLookupResponse>(TabletLookupProc,
                                      [&](auto*) { table.tabletMap().ClearTabletMap(); });
  ForgeInTables<TableReplicaListResponse>(TableReplicaListProc,
                                          [&](auto*) { table.indexInfo().ClearCachedIndexInfo(); });
  // The first round fetches, but its result is cleared on the way, so it serves the caller and
  // isn't kept. The second round has to fetch again, and the third is answered from the cache: 1,
  // 2, 2.
  for (const int calls : {1, 2, 2}) {
    TableReplicaListResponse list;
    EXPECT_EQ("[,)", AllTablets(table.inode()));
    EXPECT_EQ(0, client_->ListTableReplicas(&fid, false, false, false, true, 0, &list));
    Heal();
    EXPECT_EQ(calls, TableCalls(TabletLookupProc));
    EXPECT_EQ(calls, TableCalls(TableReplicaListProc));
  }
}

TEST_F(TableTest, ASlowRefreshBringsNoOlderSchemaBack) {
  TableState& table = MakeTable("/t")->table();
  const FidMsg fid = table.fid().ToMsg();
  // Another client makes this change, so the version on the server is ahead and the update below
  // really fetches the schema, which it wouldn't do for an unchanged version.
  ASSERT_EQ(0, Connect()->CreateColumnFamily(&fid, "older", {}));
  const int before = TableCalls(GetTableSchemaProc);
  InjectIntoTables(GetTableSchemaProc, {.delayMillis = standin::Fault::Long});
  auto slow = std::async(std::launch::async, [&] { table.UpdateSchema(); });
  while (TableCalls(GetTableSchemaProc) == before) std::this_thread::yield();
  // The slow fetch is under way by now and stays delayed. The fault is taken out so that the
  // creation of "newer" can fetch its schema at once and overtake it.
  Heal();
  EXPECT_EQ(0, client_->CreateColumnFamily(&fid, "newer", {}));
  EndDelaysUntil(slow);
  // The delayed reply was for an older version and arrives last; it must not replace the newer
  // schema.
  EXPECT_NE(nullptr, table.schema()->FindFamily("newer"));
}

TEST_F(TableTest, AnOpenBringsWhatTheDataPathGoesBy) {
  TableAttr attr;
  attr.set_clientcompression(true);
  const FidMsg fid = servers_.Create("/t", {.json = true, .wireSecurity = true, .attr = attr});
  FidMsg same = fid;
  ClientFileAttr fattr;
  ASSERT_EQ(0, Connect()->GetAttr(&same, &fattr));
  // The table is borrowed by its fid alone before it is opened, so the open meets an inode that is
  // already there and must still bring in attributes and schema.
  const BorrowedTable withoutAttrs(client_.get(), fid);
  ForgeInTables<ColumnFamilyScanResponse>(ColumnFamilyScanProc,
                                          [](auto* reply) { reply->set_versionpri(7); });
  int err = 0;
  const BorrowedTable table(client_->OpenTableWithFid(&fid, &fattr, &err));
  ASSERT_EQ(0, err);
  EXPECT_TRUE(table.inode()->Attrs().wireSecurityEnabled);
  EXPECT_TRUE(table->json() && table->clientCompression());
  EXPECT_EQ(7, table->schemaVersionPri());
  EXPECT_TRUE(TableRequests<GetTableSchemaRequest>(GetTableSchemaProc).at(0).wantaces());
  EXPECT_THAT(table->schema()->clientCompressionTypes,
              ElementsAre(table->schema()->families.at(0).compression()));

  // An open that fails must not take the sticky error of rows, which is for the next put or flush.
  table->set_periodic_flush_failed(EACCES);
  // Lets the schema run out, so that the next open has to scan the families and meets the fault.
  clock().Advance(TABLE_SCHEMA_TTL_MILLIS + 1);
  InjectIntoTables(ColumnFamilyScanProc, {.status = EPERM});
  EXPECT_EQ(nullptr, client_->OpenTableWithFid(&fid, &fattr, &err));
  EXPECT_EQ(EACCES, table->check_and_clear_periodic_flush());
}

TEST_F(TableTest, NothingIsAskedForAUserWithoutGroups) {
  Inode* const table = MakeTable("/t");
  const FidMsg fid = FidOf(table);
  const auto user = std::make_shared<currentUserInfo>();
  user->userID = 54321;
  // The table was made before this, as the usual user. From here on the thread has a user id but
  // no groups, and requests must end with EINVAL in the client, without a call.
  const ThreadIdentity unknown(user);
  GetTableOpenAttrsResponse open;
  EXPECT_EQ(EINVAL, client_->FetchOpenTableAttrs(&fid, true, true, &open));
  EXPECT_EQ(EINVAL, client_->DeleteColumnFamily(&fid, "f"));
  EXPECT_EQ("22", Locate(table, "k"));
  for (const int proc : {GetTableOpenAttrsProc, ColumnFamilyDeleteProc, TabletLookupProc}) {
    EXPECT_EQ(0, TableCalls(proc)) << proc;
  }
}

TEST_F(TableTest, AccessRulesReachTheServer) {
  const FidMsg fid = FidOf(MakeTable("/t"));
  TableAces none, ofTable, ofFamilies;
  ofTable.add_aces()->set_booleanexpression("u:1");
  ofFamilies.add_defaultcolumnfamilyaces()->set_booleanexpression("u:2");
  for (const TableAces* aces : {&none, &ofTable, &ofFamilies}) {
    ASSERT_EQ(0, client_->ModifyTableAttr(&fid, nullptr, aces, false, nullptr));
    const auto request = TableRequests<AttrModifyRequest>(AttrModifyProc).back();
    EXPECT_EQ(aces != &none, request.has_tableaces());
    // Compares whole messages in their serialized form. Rules for new families alone must be sent
    // as well, and with no rules the field stays unset, so that the server can tell this from an
    // empty list.
    EXPECT_EQ(aces->SerializeAsString(), request.tableaces().SerializeAsString());
    EXPECT_FALSE(request.has_genuuid());
  }
  ColumnFamilyAttr family;
  family.add_aces()->set_booleanexpression("u:3");
  ASSERT_EQ(0, client_->ModifyColumnFamily(&fid, "f", family));
  EXPECT_EQ(
      1,
      TableRequests<ColumnFamilyModifyRequest>(ColumnFamilyModifyProc).at(0).cfattr().aces_size());
  // The unchecked listing comes first because its answer isn't kept, so the checked one reaches
  // the server, too.
  for (const bool skip : {true, false}) {
    TableReplicaListResponse list;
    ASSERT_EQ(0, client_->ListTableReplicas(&fid, false, skip, false, true, 9, &list));
    const auto request = TableRequests<TableReplicaListRequest>(TableReplicaListProc).back();
    EXPECT_EQ(skip, request.skipfieldsreadpermcheck());
    EXPECT_EQ(9, request.schemavn());
  }
}

TEST_F(TableTest, AFailureHalfWayIsTheWholeRequests) {
  const FidMsg root = cluster_.files().FidOf("/");
  const StringRef key("m");
  FidMsg fid;
  InjectIntoTables(TabletCraftProc, {.status = EPERM});
  EXPECT_EQ(EPERM, client_->CreatePreSplitTableRPC("t", &root, nullptr, 0644, nullptr, nullptr,
                                                   &key, 1, &fid));
  // The name is given last. As the second tablet couldn't be made, the table stays without one and
  // nobody can open it.
  EXPECT_EQ(0, Calls(DirConnectProc)) << "a table with a hole gets no name";

  fid = FidOf(MakeTable("/t", {.splitKeys = {"g", "p"}}));
  // The list itself arrives, and only the numbers of a tablet fail. Leaving them out would show
  // too few pending puts, so the whole call fails.
  InjectIntoTables(TableReplicaStatsProc, {.status = EPERM});
  TableReplicaListResponse list;
  EXPECT_EQ(EPERM, client_->ListTableReplicas(&fid, true, false, true, false, 0, &list));

  InjectIntoTables(TabletSplitProc, {.status = EINVAL});
  // The flag forgives only a tablet that is too small. This EINVAL comes without that reason and
  // must reach the caller.
  EXPECT_EQ(EINVAL, client_->SplitTableRegion(&fid, true)) << "it isn't said to be too small";
}

TEST_F(TableTest, AnImportOfSegmentsLeavesAStaleTabletToItsCaller) {
  const FidMsg fid = FidOf(MakeTable("/t"));
  ImportSegmentRequest import;
  ImportSegmentResponse answer;
  EXPECT_EQ(EINVAL, client_->SendSegmentImportRequest(&fid, import, &answer)) << "it names nobody";
  client_->AddCredentials(import.mutable_creds());
  // ESTALE and ERANGE go straight back, as the caller has to choose another tablet. The request to
  // retry is handled within the call: 1 + 1 + 2 = 4 calls.
  for (const int status : {ESTALE, ERANGE, 0}) {
    for (int i = 0; i < options_.servers; ++i) {
      cluster_.server(i).Handle<ImportSegmentRequest, ImportSegmentResponse>(
          DBServerProgramId, ImportSegmentProc,
          [=](const auto&, auto* reply) { reply->set_status(status); });
    }
    if (status == 0) InjectIntoTables(ImportSegmentProc, {.status = ServerAsksToRetry});
    EXPECT_EQ(status, client_->SendSegmentImportRequest(&fid, import, &answer));
  }
  EXPECT_EQ(4, TableCalls(ImportSegmentProc)) << "only the last was tried again";
}

TEST(ReplicationStats, AddUpOverContainers) {
  const auto status = [](int idx, uint32_t min, uint32_t max, ErrorCode error) {
    TableActivity report;
    TableReplicaStatus* const s = report.add_replicastatuses();
    s->set_replicaidx(idx);
    s->set_minpendingts(min);
    s->set_maxpendingts(max);
    s->set_bytespending(10);
    s->set_copytablecompletionpct(max);
    s->add_eerrors()->set_ecode(error);
    return report;
  };
  constexpr ErrorCode A = ErrorCode_MIN, B = ErrorCode_MAX;
  TableActivity sum;
  // Replica 1 has four reports, replica 2 one. Times of 0 mean that nothing is pending and must
  // not count as the earliest: of 0, 7, 6 and 0 the minimum is 6, and the maximum is 9.
  for (const TableActivity& report : {status(1, 0, 0, A), status(1, 7, 9, A), status(1, 6, 8, B),
                                      status(1, 0, 0, B), status(2, 1, 1, A)}) {
    MergeTableActivityReports(report, &sum);
  }
  TableReplicaListResponse list;
  *list.add_replicastatus() = status(1, 1, 50, A).replicastatuses(0);
  *list.add_replicastatus() = status(3, 1, 60, A).replicastatuses(0);
  // The list brings its own entries for replicas 1 and 3, the sum has 1 and 2, and the result has
  // all three.
  ReplaceReplicaStatuses(sum, &list);

  ASSERT_EQ(3, list.replicastatus_size());
  const TableReplicaStatus& first = list.replicastatus(0);
  EXPECT_EQ(6, first.minpendingts());
  EXPECT_EQ(9, first.maxpendingts());
  // Four reports of 10 each; the 10 in the list's own entry is replaced, not added.
  EXPECT_EQ(40, first.bytespending());
  // The progress of the copy is the list's 50, not a value from the reports.
  EXPECT_EQ(50, first.copytablecompletionpct());
  EXPECT_EQ(3, first.eerrors_size()) << "each kind once, and the own container's";
  EXPECT_EQ(60, list.replicastatus(2).copytablecompletionpct());
  // No container reported on replica 3, so its pending bytes are taken out, while its progress of
  // 60 stays.
  EXPECT_FALSE(list.replicastatus(2).has_bytespending());
}

}  // namespace
}  // namespace vorl::fs
