// What table servers do with tables, families, tablets and replicas.
#include <gmock/gmock.h>

#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;

class TableAdmin : public TableServers {
 protected:
  GetTableSchemaResponse Schema() {
    GetTableSchemaRequest request;
    request.set_wantcfs(true);
    request.set_wantattr(true);
    request.set_wantaces(true);
    request.set_wantreplicas(true);
    request.set_wantupstreams(true);
    return Administer<GetTableSchemaResponse>(GetTableSchemaProc, request);
  }
  ColumnFamilyScanResponse Families() {
    ColumnFamilyScanRequest request;
    request.set_wantbasicstats(true);
    return Administer<ColumnFamilyScanResponse>(ColumnFamilyScanProc, request);
  }
  TabletLookupResponse LookUp(const std::string& key, int count) {
    TabletLookupRequest request;
    request.set_key(key);
    request.set_numfids(count);
    return Administer<TabletLookupResponse>(TabletLookupProc, request);
  }
  std::string Ranges(const std::string& key = "", int count = 50) {
    std::string text;
    const TabletLookupResponse reply = LookUp(key, count);
    for (const TabletDesc& tablet : reply.desc()) {
      text += '[' + tablet.startkey() + ',' + tablet.endkey() + ')';
    }
    return text;
  }

  // Sends a change of the schema and returns its status. Only a change that succeeds may make a new
  // version.
  template <class Reply, class Request>
  int Change(int procedure, const Request& request) {
    const uint64_t before = Families().version();
    const Reply reply = Administer<Reply>(procedure, request);
    const uint64_t after = Schema().version();
    EXPECT_EQ(after, before + (reply.status() == 0)) << procedure;
    if constexpr (requires { reply.schemavn(); }) {
      EXPECT_EQ(reply.schemavn(), reply.status() == 0 ? after : 0) << procedure;
    }
    return reply.status();
  }
  int AddFamily(const std::string& name, const std::string& path = "") {
    ColumnFamilyCreateRequest request;
    request.mutable_schfamily()->set_name(name);
    request.mutable_cfattr()->set_jsonfamilypath(path);
    return Change<ColumnFamilyCreateResponse>(ColumnFamilyCreateProc, request);
  }
  int DropFamily(const std::string& name) {
    ColumnFamilyDeleteRequest request;
    request.set_cfname(name);
    return Change<ColumnFamilyDeleteResponse>(ColumnFamilyDeleteProc, request);
  }

  template <class Request>
  static Request About(const std::string& path, bool isIndex = false) {
    Request request;
    request.mutable_desc()->set_tablepath(path);
    if constexpr (requires { request.desc().siinfo(); }) {
      if (isIndex) request.mutable_desc()->mutable_siinfo()->set_indexname(path);
    }
    return request;
  }
  int AddReplica(const std::string& path, bool isIndex = false) {
    return Change<TableReplicaAddResponse>(TableReplicaAddProc,
                                           About<TableReplicaAddRequest>(path, isIndex));
  }
  int AddUpstream(const std::string& path) {
    return Change<TableUpstreamAddResponse>(TableUpstreamAddProc,
                                            About<TableUpstreamAddRequest>(path));
  }
  TableReplicaListResponse Replicas(bool indexes) {
    TableReplicaListRequest request;
    request.set_getsindexes(indexes);
    request.set_wantstats(true);
    return Administer<TableReplicaListResponse>(TableReplicaListProc, request);
  }
  TabletBucketReplTimeResponse ReplicatedAt(const FidMsg& tablet, const std::string& start,
                                            const std::string& end, int server) {
    TabletBucketReplTimeRequest request;
    *request.mutable_tabletfid() = tablet;
    request.set_startkey(start);
    request.set_endkey(end);
    return Administer<TabletBucketReplTimeResponse>(TabletBucketReplTimeRequestProc, request,
                                                    server);
  }

  PutResponse PutRow(const std::string& key, int family = 1) {
    return Put(RowBatch().Put(key, {{family, CellStream("a 2=x 1=y")}}));
  }
};

TEST_F(TableAdmin, FromBirthToUnlink) {
  TableCreateRequest create;
  *create.mutable_parent() = cluster_.files().FidOf("/");
  create.set_skipdirconnect(true);
  create.set_endkeyforinitialtablet("m");
  create.mutable_sattr()->set_mode(0640);
  create.mutable_tattr()->set_regionsizemb(255);
  EXPECT_EQ(Administer<TableCreateResponse>(TableCreateProc, create).status(), 137);
  create.mutable_tattr()->set_regionsizemb(256);
  table_ = Administer<TableCreateResponse>(TableCreateProc, create).child();
  TabletCraftRequest craft;
  craft.set_startkey("n");
  EXPECT_EQ(Administer<TabletCraftResponse>(TabletCraftProc, craft).status(), EINVAL);
  craft.set_startkey("m");
  craft.set_endkey("l");
  EXPECT_EQ(Administer<TabletCraftResponse>(TabletCraftProc, craft).status(), EINVAL);
  craft.clear_endkey();
  for (int i = 0; i < 2; ++i) {
    const auto crafted = Administer<TabletCraftResponse>(TabletCraftProc, craft);
    EXPECT_EQ(crafted.tablet().SerializeAsString(), TabletOf("m").SerializeAsString());
  }
  EXPECT_EQ(Ranges(), "[,m)[m,)");
  DirConnectRequest link;
  *link.mutable_parent() = create.parent();
  *link.mutable_child() = table_;
  link.set_name("t");
  link.mutable_creds()->set_uid(0);
  PlainClient files(cluster_.server(0).port());
  ASSERT_EQ(files.Call<DirConnectResponse>(FileServerProgramId, DirConnectProc, link).status(), 0);
  EXPECT_EQ(cluster_.files().Stat("/t").type(), FTKvstore);
  EXPECT_EQ(cluster_.files().Stat("/t").subtype(), FSTKvTable);
  create.clear_skipdirconnect();
  create.set_name("t");
  EXPECT_EQ(Administer<TableCreateResponse>(TableCreateProc, create).status(), EEXIST);

  const GetTableSchemaResponse born = Schema();
  EXPECT_EQ(born.version(), 1u);
  EXPECT_EQ(born.mode(), 0640u);
  EXPECT_TRUE(born.dbstreamsextendedsupportenabled());
  EXPECT_EQ(AddFamily("f"), 0);
  AttrModifyRequest modify;
  modify.mutable_attr()->set_autosplit(true);
  modify.mutable_tableaces()->add_aces()->set_booleanexpression("u:7");
  modify.set_genuuid(true);
  EXPECT_EQ(Administer<AttrModifyResponse>(AttrModifyProc, modify).vn(), 3u);
  EXPECT_EQ(Change<AttrModifyResponse>(AttrModifyProc, modify), 0);
  for (const auto change : {&TableAttr::set_json, &TableAttr::set_isquibratable}) {
    modify.clear_attr();
    (modify.mutable_attr()->*change)(true);
    EXPECT_EQ(Change<AttrModifyResponse>(AttrModifyProc, modify), EOPNOTSUPP);
  }
  EXPECT_EQ(AddReplica("/copy"), 0);
  EXPECT_EQ(AddReplica("i", true), 0);
  EXPECT_EQ(AddUpstream("/source"), 0);
  tables_.SetExtendedStreamSupport(false);
  const GetTableSchemaResponse grown = Schema();
  EXPECT_TRUE(grown.attr().autosplit() && grown.attr().hassecondaryindex());
  EXPECT_EQ(grown.attr().regionsizemb(), 256u);
  EXPECT_EQ(grown.tableaces().aces_size(), 1);
  EXPECT_NE(grown.uuid(), born.uuid());
  EXPECT_EQ(grown.cfattrlist(0).schfamily().name(), "f");
  EXPECT_EQ(grown.replicas(0).tablepath(), "/copy");
  EXPECT_EQ(grown.upstreams(0).tablepath(), "/source");
  EXPECT_FALSE(grown.dbstreamsextendedsupportenabled());

  for (const char* key : {"a", "b", "z"}) PutRow(key);
  GetTableOpenAttrsRequest open;
  open.set_wantbasicattrs(true);
  open.set_wantbasicstats(true);
  const auto opened = Administer<GetTableOpenAttrsResponse>(GetTableOpenAttrsProc, open);
  EXPECT_TRUE(opened.basicattrs().hassecondaryindex() && !opened.basicattrs().isjson());
  EXPECT_EQ(opened.basicstats().numrows(), 3u);
  EXPECT_EQ(opened.basicstats().numtablets(), 2u);

  const FidMsg index = Replicas(true).replicas(0).siinfo().indexfid();
  EXPECT_EQ(cluster_.files().Stat(index)->subtype(), FSTKvIndexTable);
  EXPECT_EQ(tables_.Tablets(index).size(), 1u);
  cluster_.files().Remove("/t");
  EXPECT_EQ(LookUp("", 1).status(), ESTALE);
  EXPECT_FALSE(cluster_.files().Stat(index));
}

TEST_F(TableAdmin, TablesAreMadeAsTheCaller) {
  TableCreateRequest create;
  create.set_name("t");
  create.mutable_creds()->set_uid(7);
  *create.mutable_parent() = cluster_.files().MakeDir("/closed", {.mode = 0755, .uid = 8});
  EXPECT_EQ(Ask<TableCreateResponse>(TableCreateProc, create).status(), EACCES);
  *create.mutable_parent() = cluster_.files().MakeDir("/open", {.mode = 0777});
  table_ = Ask<TableCreateResponse>(TableCreateProc, create).child();
  EXPECT_EQ(Schema().uid(), 7u);

  auto index = About<TableReplicaAddRequest>("i", true);
  *index.mutable_tablefid() = table_;
  *index.mutable_creds() = create.creds();
  Ask<TableReplicaAddResponse>(TableReplicaAddProc, index);
  EXPECT_EQ(cluster_.files().Stat(Replicas(true).replicas().at(0).siinfo().indexfid())->uid(), 7u);
}

TEST_F(TableAdmin, FamiliesComeChangeAndGo) {
  Make({.families = {{"f", 2}, {"g"}}});
  PutRow("k");
  PutRow("only", 2);
  EXPECT_EQ(AddFamily("f"), EEXIST);
  ColumnFamilyModifyRequest modify;
  const auto change = [&] {
    return Change<ColumnFamilyModifyResponse>(ColumnFamilyModifyProc, modify);
  };
  modify.set_cfname("none");
  EXPECT_EQ(change(), ENOENT);
  modify.set_cfname("f");
  modify.mutable_schfamily()->set_name("g");
  EXPECT_EQ(change(), EEXIST);
  modify.mutable_schfamily()->set_name("h");
  modify.mutable_schfamily()->set_id(2);
  modify.mutable_schfamily()->set_maxversions(1);
  modify.mutable_cfattr()->mutable_schfamily()->set_maxversions(5);
  modify.mutable_cfattr()->add_aces()->set_accesstype(FamilyReadData);
  EXPECT_EQ(change(), 0);
  EXPECT_EQ(tables_.FamilyId(table_, "h"), 1);
  EXPECT_EQ(Get("k"), "1(a 2=x)");
  EXPECT_EQ(Schema().cfattrlist(0).aces_size(), 1);
  EXPECT_EQ(Families().cfattrlist(0).aces_size(), 0);

  EXPECT_EQ(DropFamily("f"), ENOENT);
  EXPECT_EQ(DropFamily("g"), 0);
  EXPECT_EQ(Families().tablebasicstats().numrows(), 1u);
  EXPECT_EQ(AddFamily("g"), 0);
  EXPECT_EQ(Families().sflist(1).id(), 3);
  EXPECT_EQ(Get("only"), "");
  for (int i = 3; i <= 65; ++i) EXPECT_EQ(AddFamily(std::to_string(i)), i <= 64 ? 0 : E2BIG);

  Make({.json = true});
  EXPECT_EQ(Families().cfattrlist(0).schfamily().name(), "default");
  EXPECT_EQ(AddFamily("f", "a.b"), 0);
  for (const char* path : {"a.b", "", "a..b"}) EXPECT_EQ(AddFamily("g", path), EINVAL) << path;
  EXPECT_EQ(Families().cfattrlist(1).jsonfamilypath(), "a.b");
  EXPECT_EQ(DropFamily("default"), EINVAL);
  modify.mutable_cfattr()->set_jsonfamilypath("c");
  EXPECT_EQ(change(), EINVAL);
}

TEST_F(TableAdmin, TabletsSplitMergeAndMove) {
  Make({.families = {{"f"}, {.name = "g", .ttlMillis = 3'600'000}}});
  const auto split = [&](const std::string& tablet, const char* key) {
    auto request = To<TabletSplitRequest>(TabletOf(tablet));
    if (key) request.set_splitkey(key);
    return Ask<TabletSplitResponse>(TabletSplitProc, request);
  };
  const auto merge = [&](const std::string& key) {
    return Ask<TabletMergeResponse>(TabletMergeProc, To<TabletMergeRequest>(TabletOf(key)))
        .status();
  };
  const auto usage = [&](const std::string& key) {
    return Ask<TabletStatResponse>(TabletStatProc, To<TabletStatRequest>(TabletOf(key))).usage();
  };
  uint64_t version = LookUp("", 0).version();
  const auto hasNewMap = [&] {
    EXPECT_EQ(Families().tabletmapversion(), LookUp("", 0).version());
    return std::exchange(version, LookUp("", 0).version()) < version;
  };

  PutRow("a");
  EXPECT_TRUE(split("", nullptr).regiontoosmall());
  for (const char* key : {"b", "c"}) PutRow(key);
  tables_.PutCell(table_, "d", "g", "q", std::string(20'000, 'v'));
  const uint64_t size = Families().tablebasicstats().size();
  EXPECT_NEAR(size, 20'100, 100);
  const std::string lower = TabletOf("").SerializeAsString();
  EXPECT_EQ(split("", nullptr).status(), 0);
  EXPECT_TRUE(hasNewMap());
  EXPECT_EQ(TabletOf("").SerializeAsString(), lower);
  for (const char* key : {"", "c", "d"}) EXPECT_EQ(split("", key).status(), EINVAL) << key;
  EXPECT_EQ(merge("c"), EINVAL);
  EXPECT_FALSE(hasNewMap());
  EXPECT_EQ(split("c", "d").status(), 0);
  EXPECT_TRUE(hasNewMap());
  EXPECT_EQ(Ranges(), "[,c)[c,d)[d,)");
  EXPECT_EQ(Ranges("cc", 0), "[c,d)");
  EXPECT_EQ(Ranges("b", 2), "[,c)[c,d)");
  EXPECT_EQ(LookUp("d", 1).numtotaltablets(), 3u);
  EXPECT_THAT(Ask<GetPartitionSplitsResponse>(GetPartitionSplitsProc,
                                              To<GetPartitionSplitsRequest>(TabletOf("cc")))
                  .startkeys(),
              ElementsAre("c"));
  EXPECT_EQ(usage("").numrows(), 2);
  EXPECT_EQ(usage("d").numlogicalblocks(), 3);

  const uint32_t cid = TabletOf("d").cid();
  tables_.Move(table_, "d");
  EXPECT_TRUE(hasNewMap());
  EXPECT_NE(TabletOf("d").cid(), cid);
  EXPECT_NE(TabletOf("d").cid(), table_.cid());
  EXPECT_EQ(merge("c"), 0);
  EXPECT_TRUE(hasNewMap());
  EXPECT_EQ(Ranges(), "[,c)[c,)");
  EXPECT_EQ(Families().tablebasicstats().size(), size);

  for (const int left : {2, 1}) {
    Ask<TabletCompactResponse>(TabletCompactProc, To<TabletCompactRequest>(TabletOf("d")));
    EXPECT_EQ(usage("d").numrows(), left);
    tables_.AdvanceClock(3'600'001);
  }
  EXPECT_EQ(usage("d").numlogicalblocks(), 1);
  EXPECT_THAT(tables_.Keys(table_), ElementsAre("a", "b", "c"));
}

TEST_F(TableAdmin, OnlyQuestionsAreForAnyReplica) {
  Make({.families = {{"f"}}, .splitKeys = {"m"}});
  const FidMsg tablet = TabletOf("m");
  const auto statuses = [&](int behindMaster) {
    const int ofTable = (MasterOf(table_) + behindMaster) % 4;
    const int ofTablet = (MasterOf(tablet) + behindMaster) % 4;
    return std::vector{
        Administer<TabletLookupResponse>(TabletLookupProc, TabletLookupRequest(), ofTable).status(),
        Administer<GetTableSchemaResponse>(GetTableSchemaProc, GetTableSchemaRequest(), ofTable)
            .status(),
        ReplicatedAt(tablet, "m", "", ofTablet).status(),
        Administer<AttrModifyResponse>(AttrModifyProc, AttrModifyRequest(), ofTable).status(),
        Administer<SchemaRefreshResponse>(SchemaRefreshProc, To<SchemaRefreshRequest>(tablet),
                                          ofTablet)
            .status()};
  };
  EXPECT_THAT(statuses(0), ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(statuses(1), ElementsAre(0, 0, 0, 3, 3));
  EXPECT_THAT(statuses(3), ElementsAre(19, 19, 19, 19, 19));
  tables_.Move(table_, "m");
  EXPECT_THAT(statuses(0), ElementsAre(0, 0, 116, 0, 116));
}

TEST_F(TableAdmin, ReplicasIndexesAndUpstreamsAreThreeLists) {
  Make({.families = {{"f"}}});
  auto withCopy = About<TableReplicaAddRequest>("/1");
  withCopy.mutable_desc()->set_throttle(true);
  withCopy.mutable_desc()->add_qualifiers()->set_family(1);
  withCopy.mutable_desc()->set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  const auto added = Administer<TableReplicaAddResponse>(TableReplicaAddWithCopyProc, withCopy);
  EXPECT_EQ(std::tuple(added.dcinfo(), added.cloginfo(), added.siinfo()),
            std::tuple(DC_ENABLED, CLOG_ENABLED, SI_ENABLED));
  EXPECT_EQ(AddReplica("/1"), EEXIST);
  EXPECT_EQ(AddReplica("/2"), 0);

  TableReplicaEditRequest edit;
  const auto change = [&] { return Change<TableReplicaEditResponse>(TableReplicaEditProc, edit); };
  edit.set_replicatablepath("/none");
  edit.mutable_replica()->set_ispaused(true);
  edit.mutable_replica()->set_idx(9);
  EXPECT_EQ(change(), ENOENT);
  edit.set_replicatablepath("/1");
  EXPECT_EQ(change(), 0);
  const TableReplicaDesc edited = Replicas(false).replicas(0);
  EXPECT_TRUE(edited.ispaused() && edited.throttle() && edited.qualifiers_size() == 1);
  EXPECT_EQ(edited.idx(), 1u);
  edit.set_allowallcfs(true);
  EXPECT_EQ(change(), 0);
  EXPECT_EQ(Replicas(false).replicas(0).qualifiers_size(), 0);
  edit.mutable_replica()->set_tablepath("/2");
  EXPECT_EQ(change(), EEXIST);

  const auto remove = [&](const std::string& path, bool isIndex) {
    return Change<TableReplicaRemoveResponse>(TableReplicaRemoveProc,
                                              About<TableReplicaRemoveRequest>(path, isIndex));
  };
  EXPECT_EQ(AddReplica("/2", true), 0);
  EXPECT_EQ(AddReplica("/2", true), EEXIST);
  const FidMsg index = Replicas(true).replicas(0).siinfo().indexfid();
  for (const int status : {0, ENOENT}) {
    EXPECT_EQ(remove("/1", false), status);
    EXPECT_EQ(remove("/2", true), status);
  }
  EXPECT_FALSE(cluster_.files().Stat(index));
  EXPECT_FALSE(Schema().attr().hassecondaryindex());
  EXPECT_EQ(Replicas(false).replicas(0).idx(), 2u);

  for (const char* path : {"/1", "/2"}) EXPECT_EQ(AddUpstream(path), 0);
  EXPECT_EQ(AddUpstream("/1"), EEXIST);
  for (const int status : {0, ENOENT}) {
    EXPECT_EQ(Change<TableUpstreamRemoveResponse>(TableUpstreamRemoveProc,
                                                  About<TableUpstreamRemoveRequest>("/1")),
              status);
  }
  const auto left =
      Administer<TableUpstreamListResponse>(TableUpstreamListProc, TableUpstreamListRequest());
  ASSERT_EQ(left.upstreams_size(), 1);
  EXPECT_EQ(left.upstreams(0).idx(), 2u);

  Make({});
  for (int i = 1; i <= 65; ++i) {
    const std::string name = std::to_string(i);
    const int status = i <= 64 ? 0 : E2BIG;
    EXPECT_THAT((std::vector{AddReplica(name), AddReplica(name, true), AddUpstream(name)}),
                testing::Each(status));
  }
}

TEST_F(TableAdmin, ReplicationFallsBehindWhileItIsHeld) {
  Make({.families = {{"f"}}, .splitKeys = {"m"}});
  AddReplica("i", true);
  const auto progress = [&] {
    return ReplicatedAt(TabletOf("a"), "", "m", MasterOf(TabletOf("a")));
  };
  const auto pendingIn = [&](const FidMsg& fid) {
    TableReplicaStatsRequest request;
    request.set_cid(fid.cid());
    const auto reply =
        Administer<TableReplicaStatsResponse>(TableReplicaStatsProc, request, MasterOf(fid));
    EXPECT_EQ(reply.treport().cid(), fid.cid());
    const TableReplicaStatus& status = reply.treport().replicastatuses().at(0);
    EXPECT_EQ(status.bytespending() > 0, status.putspending() > 0);
    EXPECT_EQ(status.minpendingts() > 0, status.putspending() > 0);
    return status.putspending();
  };

  const int64_t first = PutRow("a").putts();
  tables_.AdvanceClock(5);
  EXPECT_EQ(static_cast<int64_t>(PutRow("a", 9).putts()), first) << "a put that is refused";
  EXPECT_TRUE(progress().replicacaughtup());
  tables_.HoldReplication(table_);
  for (const char* key : {"a", "b"}) PutRow(key);
  const int64_t last = PutRow("z").putts();
  EXPECT_GT(last, first);
  EXPECT_FALSE(progress().replicacaughtup());
  EXPECT_EQ(progress().timestamp(), first);
  tables_.Move(table_, "z");
  tables_.Split(table_, "x");
  EXPECT_EQ(pendingIn(table_), 0u);
  EXPECT_EQ(pendingIn(TabletOf("a")) + pendingIn(TabletOf("m")), 3u);
  EXPECT_EQ(ReplicatedAt(TabletOf("m"), "m", "", MasterOf(TabletOf("m"))).status(), ERANGE);
  tables_.Merge(table_, "a");
  TableReplicaStatus status = Replicas(true).replicastatus(0);
  EXPECT_EQ(status.replicatype(), INDEX);
  EXPECT_EQ(status.putspending(), 3u);
  EXPECT_EQ(status.lastreplicatedputts(), first);

  tables_.ReleaseReplication(table_);
  status = Replicas(true).replicastatus(0);
  EXPECT_TRUE(status.replicacaughtup() && progress().replicacaughtup());
  EXPECT_EQ(status.lastreplicatedputts(), last);
  EXPECT_EQ(pendingIn(TabletOf("a")), 0u);
}

TEST_F(TableAdmin, GatewaysAreWhatATestHasSet) {
  const auto gateways = [&] {
    return Administer<GatewayLookupResponse>(GatewayLookupProc, GatewayLookupRequest());
  };
  EXPECT_EQ(gateways().ipports_size(), 0);
  IPPort gateway;
  gateway.set_port(7660);
  tables_.SetGateways({gateway});
  EXPECT_EQ(gateways().ipports().at(0).port(), 7660);
  EXPECT_EQ(gateways().source(), GW_SOURCE_CONF);
}

}  // namespace
}  // namespace vorl::fs::standin
