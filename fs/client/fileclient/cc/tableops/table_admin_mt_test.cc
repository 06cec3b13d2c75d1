#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/arena.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

TEST_F(TableTest, ATableIsMadeAtAPath) {
  servers_.Create("/dir/taken");
  cluster_.files().MakeFile("/file");
  const StringRef keys[] = {StringRef("g"), StringRef("p")};
  const struct {
    const char* path;
    uint32_t splits;
    int err;
  } cases[] = {
      {"/t", 0, 0},           {"/dir/t", 2, 0},    {"/dir/taken", 0, EEXIST},
      {"/dir/", 0, EINVAL},   {"t", 0, EINVAL},    {"/file/t", 0, EINVAL},
      {"/none/t", 2, ENOENT}, {"/u", ~0u, EINVAL}, {"/dir/taken", 1, EEXIST},
  };
  for (const auto& c : cases) {
    FidMsg fid;
    ASSERT_EQ(c.err, apiCommonCreateTable(client_.get(), c.path, &fid, nullptr, 0644, nullptr,
                                          nullptr, c.splits ? keys : nullptr, c.splits, -1))
        << c.path;
    if (c.err) {
      EXPECT_FALSE(fid.has_cid()) << c.path;
      continue;
    }
    EXPECT_EQ(c.splits + 1, servers_.Tablets(fid).size());
    int err = -1;
    open_.push_back(apiCommonOpenTable(client_.get(), c.path, nullptr, &err));
    ASSERT_EQ(0, err);
    EXPECT_EQ(Fid(fid), open_.back()->primaryFid());
    EXPECT_EQ(c.path, open_.back()->name());
  }

  cluster_.files().Rename("/dir", "/old");
  cluster_.files().MakeDir("/dir");
  FidMsg fid;
  EXPECT_EQ(0, apiCommonCreateTable(client_.get(), "/dir/t", &fid, nullptr, 0644, nullptr, nullptr,
                                    nullptr, 0, -1));
  EXPECT_TRUE(cluster_.files().Exists("/dir/t")) << "not where its directory was";
}

TEST_F(TableTest, ANewTableGetsItsOwnerItsModeAndItsRules) {
  uid_t daemon;
  ASSERT_EQ(0, GetUid("daemon", &daemon));
  cluster_.files().MakeDir("/d", {.mode = 0777});
  const ThreadIdentity caller(TestUser(0));
  const StringRef key("m");
  TableAttr attr;
  attr.set_json(true);
  TableAces aces;
  aces.add_aces()->set_booleanexpression("u:1");
  for (const bool split : {false, true}) {
    const auto create = [&](const char* user) {
      FidMsg fid;
      return apiCommonCreateTable(client_.get(), split ? "/d/split" : "/d/plain", &fid, user, 0640,
                                  &attr, &aces, split ? &key : nullptr, split, split);
    };
    EXPECT_EQ(EINVAL, create("no such user"));
    EXPECT_EQ(split, TableCalls(TableCreateProc));
    ASSERT_EQ(0, create("daemon"));
    const auto request = TableRequests<TableCreateRequest>(TableCreateProc).back();
    EXPECT_EQ(split ? 0 : daemon, request.creds().uid());
    EXPECT_EQ(daemon, request.sattr().uid());
    EXPECT_EQ(0640, request.sattr().mode());
    EXPECT_TRUE(request.sattr().has_audit());
    EXPECT_EQ(split, request.sattr().audit());
    EXPECT_TRUE(request.tattr().json());
    EXPECT_EQ(1, request.tableaces().aces_size());
  }
  EXPECT_TRUE(TableRequests<TabletCraftRequest>(TabletCraftProc).at(0).tattr().json());
}

TEST_F(TableTest, FamiliesAreKnownByNameAndById) {
  Inode* const table = MakeTable("/t");
  const FidMsg fid = FidOf(table);
  ClusterClient* const client = client_.get();
  ColumnFamilyAttr attr;
  EXPECT_EQ(EINVAL, apiCommonCreateColumnFamily(client, &fid, "g", nullptr));
  ASSERT_EQ(0, apiCommonCreateColumnFamily(client, &fid, "g", &attr));
  int id = 0;
  ASSERT_EQ(0, apiCommonGetFamilyId(client, table, "g", &id));
  EXPECT_EQ(servers_.FamilyId(fid, "g"), id);

  attr.mutable_schfamily()->set_name("h");
  ASSERT_EQ(0, apiCommonModifyColumnFamily(client, &fid, "g", &attr));
  EXPECT_STREQ("h", std::unique_ptr<char[]>(apiCommonGetFamilyName(client, table, id)).get());
  ASSERT_EQ(0, apiCommonDeleteColumnFamily(client, &fid, "h"));
  EXPECT_EQ(nullptr, apiCommonGetFamilyName(client, table, id));
  const int scans = TableCalls(ColumnFamilyScanProc);
  EXPECT_EQ(ENOENT, apiCommonGetFamilyId(client, table, "h", &id));
  EXPECT_EQ(0, id);
  EXPECT_EQ(scans + 1, TableCalls(ColumnFamilyScanProc));
}

TEST(TableAdmin, AChainOfArenasIsFreedWhole) {
  Arena* const head = new Arena;
  head->setNext(new Arena);
  const int64_t before = clientStats().client.aafree;
  apiCommonFreeArenas(head);
  apiCommonFreeArenas(nullptr);
  EXPECT_EQ(before + 2, clientStats().client.aafree);
}

}  // namespace
}  // namespace vorl::fs
