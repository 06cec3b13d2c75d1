#include "fs/client/fileclient/cc/location/cidtable.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/servertable.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Cid = 2049;

ContainerLocation At(uint32_t cid, std::initializer_list<uint16_t> servers, uint16_t master = 0) {
  ContainerLocation location;
  location.cid = cid;
  for (uint16_t server : servers) location.server[location.numServers++] = server;
  location.numReachable = location.numServers;
  location.master = master;
  return location;
}

// Asks with both look-ups, which must agree.
bool Knows(CidTable* table, uint32_t cid) {
  ContainerLocation fast, exact;
  const bool known = table->Lookup(cid, &exact);
  EXPECT_EQ(known, table->LookupFast(cid, &fast)) << cid;
  EXPECT_TRUE(!known || fast.cid == cid);
  return known;
}

TEST(CidTable, ReusesWhatWasNotUsedForLongest) {
  constexpr uint32_t Entries = CidTable::NumCacheEntries;
  ManualClock clock;
  CidTable table;
  for (uint32_t cid = 1; cid <= Entries; ++cid) table.Store(At(cid, {1}));
  clock.Advance(1000);
  EXPECT_TRUE(Knows(&table, 1));
  table.Store(At(Entries + 1, {1}));
  EXPECT_TRUE(Knows(&table, 1));
  EXPECT_FALSE(Knows(&table, 2));
  EXPECT_TRUE(Knows(&table, 3));

  // The entry of a removed location is reused first.
  table.Change(4000, [](ContainerLocation*) { return false; });
  table.Store(At(Entries + 2, {1}));
  EXPECT_TRUE(Knows(&table, 3));
  EXPECT_FALSE(Knows(&table, 4000));
}

TEST(CidTable, LocationsExpireUnlessPinned) {
  ManualClock clock;
  CidTable table;
  ContainerLocation location = At(Cid, {1});
  table.Store(location);
  location = At(Cid + 1, {1});
  location.noDelete = true;
  table.Store(location);

  clock.Advance(43200 * 1000);
  EXPECT_TRUE(Knows(&table, Cid));
  clock.Advance(1000);
  EXPECT_FALSE(Knows(&table, Cid));
  EXPECT_TRUE(Knows(&table, Cid + 1));
  SetExpireCidCacheInSecs(0);
  EXPECT_TRUE(Knows(&table, Cid));
  SetExpireCidCacheInSecs(43200);

  EXPECT_FALSE(table.LookupOrCreate(Cid, &location)) << "the caller is to find out anew";
  EXPECT_FALSE(Knows(&table, Cid));
  table.Release(Cid);
}

TEST(CidTable, ServersKeepTheirRefusalsInANewOrder) {
  ManualClock clock;
  CidTable table;
  table.Store(At(Cid, {1, 2, 3}));
  table.Change(Cid, [](ContainerLocation* location) {
    location->SetRefusedBy(3);
    return location->receivedEnodev = true;
  });
  table.Store(At(Cid, {3, 4, 1}));
  ContainerLocation location;
  ASSERT_TRUE(table.Lookup(Cid, &location));
  EXPECT_TRUE(location.IsRefusedBy(0));
  EXPECT_FALSE(location.IsRefusedBy(1));
  EXPECT_FALSE(location.IsRefusedBy(2));
  clock.Advance(59'000);
  EXPECT_TRUE(location.IsRefusedBy(0));
  clock.Advance(1000);
  EXPECT_FALSE(location.IsRefusedBy(0));
}

// Only a look-up of the volume tells the source cluster. A later location without it must not erase
// it, for names within the mirror are looked up with it.
TEST(CidTable, AMirrorKeepsItsSourceCluster) {
  CidTable table;
  ContainerLocation location = At(Cid, {1});
  location.srcCluster = "far";
  table.Store(location);
  table.Store(At(Cid, {2}));
  ASSERT_TRUE(table.Lookup(Cid, &location));
  EXPECT_EQ(2, location.server[0]);
  EXPECT_STREQ("far", location.srcCluster);
}

TEST(CidTable, AFailureRemovesWhatIsOfNoUseAnyMore) {
  const struct {
    const char* what;
    std::initializer_list<uint16_t> left;
    std::initializer_list<int> refused;
    bool isUpdate;
    bool remove;
  } kCases[] = {
      {"no server left", {}, {}, false, true},
      {"a read of the master, others left", {2}, {}, false, false},
      {"an update of the master", {2}, {}, true, true},
      {"one has it, perhaps", {2, 3}, {2}, false, false},
      {"nobody has it", {2, 3}, {2, 3}, false, true},
  };
  for (const auto& c : kCases) {
    ContainerLocation location = At(Cid, c.left, 1);
    for (int row : c.refused) location.SetRefusedBy(row);
    location.receivedEnodev = c.refused.size() != 0;
    EXPECT_EQ(c.remove, location.ShouldRemoveEntry(c.isUpdate, 1, ServerTable(""))) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
