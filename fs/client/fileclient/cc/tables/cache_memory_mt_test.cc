// Whichever allocation fails, what the client caches of a table is complete or not there at all.

#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/scarce_memory_testing.h"

namespace vorl::fs {
namespace {

// If a fetch without memory stayed marked as running, the next caller would wait for ever.
TEST_F(TableTest, ATabletMapIsFetchedAgain) {
  Inode* const table = MakeTable("/t", {.families = {{"f"}}, .splitKeys = {"m"}});
  int tablets = 0;
  IN_SCARCITY(CodeOf([&] {
    TabletLookupResponse map;
    const int err = table->table().tabletMap().GetFullTabletMap("", "", &map);
    tablets = map.desc_size();
    return err;
  }));
  EXPECT_EQ(2, tablets);
}

TEST_F(TableTest, AListOfIndexesIsKeptWhole) {
  IndexInfoCache& cache = MakeTable("/t")->table().indexInfo();
  TableReplicaListResponse all;
  for (const int index : {1, 2, 3}) {
    TableReplicaDesc* const replica = all.add_replicas();
    replica->set_idx(index);
    replica->mutable_siinfo();
  }
  IN_SCARCITY(CodeOf([&] {
    const int err =
        CodeOf([&] { return cache.UpdateIndexInfoCache(7, all, cache.generation()), 0; });
    allocationsLeft = INT64_MAX;
    TableReplicaListResponse kept;
    const bool isKept = cache.GetCachedIndexInfo(7, &kept);
    EXPECT_EQ(isKept ? 3 : 0, kept.replicas_size());
    return err;
  }));
}

TEST_F(TableTest, ATableThatFailsToOpenIsClosed) {
  const FidMsg fid = servers_.Create("/t", {.families = {{"f"}}});
  Inode* table = nullptr;
  IN_SCARCITY(CodeOf([&] {
    int err = 0;
    table = client_->OpenTable("/t", nullptr, &err);
    return err;
  }));
  ASSERT_TRUE(table);
  EXPECT_EQ(1, client_->itab_->OpenCount(fid));
  client_->Close(table, /*flush=*/false);
}

}  // namespace
}  // namespace vorl::fs
