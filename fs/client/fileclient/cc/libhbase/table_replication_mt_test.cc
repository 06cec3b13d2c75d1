#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/libhbase/repl_table.h"
#include "fs/client/fileclient/cc/paths/clients.h"

namespace vorl::fs {
namespace {

// The source is in cluster "one", the replica in "two".
class TableReplication : public TableCallsTest {
 protected:
  enum Operation {
    Add,
    AutoSetup,
    Edit,
    Pause,
    Resume,
    List,
    Remove,
    AddUpstream,
    ListUpstreams,
    RemoveUpstream,
  };

  TableReplication() { hb_create_repl_desc(&desc_); }
  ~TableReplication() override {
    EXPECT_EQ(hb_repl_desc_destroy(desc_), 0);
    DropListed();
  }

  void DropListed() {
    for (const hb_repl_desc_t desc : std::exchange(listed_, {})) hb_repl_desc_destroy(desc);
  }

  void Start(Operation operation) {
    static constexpr auto Self = [](void* extra) { return static_cast<TableReplication*>(extra); };
    const auto withDescriptor = [](int32_t err, hb_admin_t admin, hb_repl_desc_t desc,
                                   void* extra) {
      EXPECT_EQ(desc, Self(extra)->desc_);
      Self(extra)->inbox_.Add({err, admin});
    };
    const auto withPaths = [](int32_t err, hb_admin_t admin, const char* source,
                              const char* replica, void* extra) {
      EXPECT_TRUE(source == Self(extra)->source_.c_str() &&
                  replica == Self(extra)->replica_.c_str());
      Self(extra)->inbox_.Add({err, admin});
    };
    static constexpr auto WithList = [](int32_t err, hb_admin_t admin, const char*, void* iterator,
                                        void* extra) {
      EXPECT_EQ(iterator == nullptr, err == HB_ERROR_BAD_SOURCE || err == HB_ERROR_BAD_REPLICA);
      for (hb_repl_desc_t desc; iterator && hb_repl_next_desc(iterator, &desc) == 0 && desc;) {
        Self(extra)->listed_.push_back(desc);
      }
      Self(extra)->inbox_.Add({err, admin});
    };
    const auto withReplicas = [](int32_t err, hb_admin_t admin, const char* source, void* iterator,
                                 bool,
                                 void* extra) { WithList(err, admin, source, iterator, extra); };
    const char *source = source_.c_str(), *replica = replica_.c_str();
    hb_repl_desc_set_src(desc_, source);
    hb_repl_desc_set_replica(desc_, replica);
    const std::function<int()> sends[] = {
        [&] { return hb_admin_repl_add_replica(admin_, desc_, withDescriptor, this); },
        [&] { return hb_admin_repl_auto_setup(admin_, desc_, withDescriptor, this); },
        [&] { return hb_admin_repl_edit_replica(admin_, desc_, withDescriptor, this); },
        [&] { return hb_admin_repl_pause_replica(admin_, source, replica, withPaths, this); },
        [&] { return hb_admin_repl_resume_replica(admin_, source, replica, withPaths, this); },
        [&] { return hb_admin_repl_list_replica(admin_, source, refresh_, withReplicas, this); },
        [&] { return hb_admin_repl_remove_replica(admin_, source, replica, withPaths, this); },
        [&] { return hb_admin_repl_add_upstream(admin_, source, replica, withPaths, this); },
        [&] { return hb_admin_repl_list_upstream(admin_, replica, WithList, this); },
        [&] { return hb_admin_repl_remove_upstream(admin_, source, replica, withPaths, this); },
    };
    EXPECT_EQ(sends[operation](), 0);
  }

  int Do(Operation operation) {
    DropListed();
    Start(operation);
    const Inbox::Answer answer = inbox_.Take();
    EXPECT_EQ(answer.handle, admin_);
    EXPECT_EQ(OpenCount(fid_) + far_->itab_->OpenCount(replicaFid_), 0u);
    return answer.err;
  }

  // The description of the replica that the source's server has stored.
  TableReplicaDesc Stored() {
    TableReplicaListResponse list;
    clusterClient_->ListTableReplicas(&fid_, false, false, false, false, 0, &list);
    return list.replicas_size() == 1 ? list.replicas(0) : TableReplicaDesc();
  }
  static std::string UuidOf(ClusterClient* client, const FidMsg& table) {
    GetTableSchemaResponse schema;
    client->GetTableAttr(&table, false, &schema);
    return schema.uuid();
  }
  void AddColumns(std::initializer_list<const char*> columns) {
    for (const char* column : columns) EXPECT_EQ(hb_repl_desc_add_column(desc_, CHARS(column)), 0);
  }

  TableServers two_{World::Get().two};
  ClusterClient* const far_ = connectCluster("two");
  const FidMsg replicaFid_ = two_.MakeTable(table_);
  std::string source_ = "/vorl/one" + table_;
  std::string replica_ = "/vorl/two" + table_;
  hb_repl_desc_t desc_ = nullptr;
  bool refresh_ = false;
  std::vector<hb_repl_desc_t> listed_;
};

// What a getter gives, or "error" and its code.
template <class Value>
std::string Told(int32_t (*getter)(void*, Value*), void* handle) {
  Value value = {};
  if (const int err = getter(handle, &value)) return "error " + std::to_string(err);
  if constexpr (std::is_same_v<Value, char*>) {
    return value ? value : "null";
  } else {
    return std::to_string(value);
  }
}

std::string ColumnsOf(hb_repl_desc_t desc) {
  hb_repl_column_t* columns;
  size_t count, length;
  if (const int err = hb_repl_get_column_list(desc, &columns, &count)) return std::to_string(err);
  std::string text;
  for (const hb_repl_column_t column : std::span(columns, count)) {
    char* part;
    hb_repl_desc_get_family(column, &part, &length);
    text.append(text.empty() ? "" : " ").append(part, length);
    hb_repl_desc_get_qualifier(column, &part, &length);
    if (part) text.append(":").append(part, length);
  }
  return text;
}

TEST_F(TableReplication, EachStatusBecomesItsCode) {
  const struct {
    Operation operation;
    int procedure;
    bool atReplica;
    int for17, for2;
    bool refreshes;
  } kCases[] = {
      {Add, TableReplicaAddProc, false, HB_ERROR_REPLICA_EXISTS, ENOENT, true},
      {Edit, TableReplicaEditProc, false, EEXIST, ENOENT, true},
      {Pause, TableReplicaEditProc, false, EEXIST, ENOENT, true},
      {Resume, TableReplicaEditProc, false, EEXIST, ENOENT, true},
      {List, TableReplicaListProc, false, EEXIST, ENOENT, false},
      {Remove, TableReplicaRemoveProc, false, EEXIST, HB_ERROR_NO_SUCH_REPLICA, false},
      {AutoSetup, TableReplicaAddWithCopyProc, false, HB_ERROR_NO_DIRECT_COPY,
       HB_ERROR_NO_DIRECT_COPY, true},
      {AddUpstream, TableUpstreamAddProc, true, HB_ERROR_UPSTREAM_EXISTS, ENOENT, true},
      {ListUpstreams, TableUpstreamListProc, true, EEXIST, ENOENT, false},
      {RemoveUpstream, TableUpstreamRemoveProc, true, EEXIST, HB_ERROR_NO_SUCH_UPSTREAM, false},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.operation);
    TableServers& asked = c.atReplica ? two_ : *this;
    const int unsupported = c.operation == AutoSetup ? c.for2 : int{HB_ERROR_NOT_SUPPORTED};
    for (const auto& [status, code] :
         {std::pair(EEXIST, c.for17), {ENOENT, c.for2}, {ENOSYS, unsupported}, {0, 0}}) {
      const int calls = asked.Calls(c.procedure), refreshes = asked.Calls(SchemaRefreshProc);
      if (status) asked.Inject(c.procedure, {.status = status});
      EXPECT_EQ(Do(c.operation), code);
      EXPECT_EQ(asked.Calls(c.procedure), calls + 1);
      EXPECT_EQ(asked.Calls(SchemaRefreshProc) > refreshes, c.refreshes && status == 0);
      asked.Heal();
    }
  }
}

TEST_F(TableReplication, OnlyTheTablesThatAreNeededAreOpened) {
  constexpr int S = HB_ERROR_BAD_SOURCE, R = HB_ERROR_BAD_REPLICA, Same = HB_ERROR_SAME_TABLE;
  const std::string source = source_, replica = replica_;
  const struct {
    std::string source, replica;
    int codes[10];  // by Operation
  } kCases[] = {
      {source + "x", replica, {S, S, S, S, S, S, S, S, 0, HB_ERROR_NO_SUCH_UPSTREAM}},
      {source, "/vorl/unknown/t", {R, 0, 0, 0, 0, 0, 0, R, R, R}},
      {"/vorl/one", replica, {S, S, S, S, S, S, S, S, 0, S}},
      {source, "/vorl/two/", {R, R, R, R, R, 0, R, R, R, R}},
      {source, "/vorl/two/" + std::string(4095, 'x'), {R, R, R, R, R, 0, R, R, R, R}},
      {source, table_, {Same, Same, Same, Same, Same, 0, Same, Same, 0, Same}},
  };
  for (const auto& c : kCases) {
    source_ = c.source;
    replica_ = c.replica;
    for (int operation = Add; operation <= RemoveUpstream; ++operation) {
      EXPECT_EQ(Do(Operation(operation)), c.codes[operation]) << &c - kCases << ", " << operation;
    }
  }

  char cluster[ReplPathRoom], path[ReplPathRoom];
  EXPECT_EQ(db::vdb_set_cluster_table("/vorl//c1/apps/t1", cluster, path), 0);
  EXPECT_EQ(std::string(cluster) + " " + path, "c1 /apps/t1");
  EXPECT_EQ(db::vdb_set_cluster_table("/vorl/", cluster, path), -1);
}

TEST_F(TableReplication, TheServerGetsWhatWasSet) {
  AddColumns({"g:b", "g:a", "f:x", "f"});
  hb_repl_desc_set_compression(desc_, lz4);
  hb_repl_desc_set_synchronous(desc_, false);
  hb_repl_desc_set_throttle(desc_, true);
  ASSERT_EQ(Do(Add), 0);
  TableReplicaDesc expected;
  expected.set_clustername("two");
  expected.set_tablepath(table_);
  expected.set_tableuuid(UuidOf(far_, replicaFid_));
  expected.set_replicaclassname("VoduZO");
  expected.set_compressonwire(FCT_LZ4);
  expected.set_synchronous(false);
  expected.set_throttle(true);
  expected.add_qualifiers()->set_family(1);
  Qualifier* const columns = expected.add_qualifiers();
  columns->set_family(2);
  for (const char* name : {"a", "b"}) columns->add_qualifiers(name);
  expected.set_idx(1);
  expected.set_rstate(REPLICA_STATE_REPLICATING);
  EXPECT_EQ(Stored().SerializeAsString(), expected.SerializeAsString());

  for (const bool pause : {true, false}) {
    ASSERT_EQ(Do(pause ? Pause : Resume), 0);
    expected.set_ispaused(pause);
    EXPECT_EQ(Stored().SerializeAsString(), expected.SerializeAsString());
  }

  const std::string next = table_ + "2";
  expected.set_tableuuid(UuidOf(clusterClient_, MakeTable(next)));
  expected.set_clustername("one");
  expected.set_tablepath(next);
  expected.set_encryptonwire(true);
  expected.set_ispaused(true);
  expected.clear_qualifiers();
  hb_repl_desc_set_newreplica(desc_, next.c_str());
  hb_repl_desc_set_encryption(desc_, true);
  hb_repl_desc_set_pause(desc_, true);
  AddColumns({""});
  ASSERT_EQ(Do(Edit), 0);
  EXPECT_EQ(Stored().SerializeAsString(), expected.SerializeAsString());
}

TEST_F(TableReplication, AnAutomaticSetUpNeedsDirectCopies) {
  hb_repl_desc_set_multimaster(desc_, true);
  hb_repl_desc_set_use_existing_replica(desc_, true);
  EXPECT_EQ(Do(AutoSetup), HB_ERROR_MULTIMASTER_WITH_EXISTING_REPLICA);
  hb_repl_desc_set_use_existing_replica(desc_, false);
  Forge<TableReplicaAddResponse>(TableReplicaAddWithCopyProc,
                                 [](auto* reply) { reply->set_dcinfo(DC_SUPPORTED_NOT_ENABLED); });
  EXPECT_EQ(Do(AutoSetup), HB_ERROR_NO_DIRECT_COPY);

  int seen = 0;
  for (int i = 0; i < Count; ++i) {
    for (const standin::Request& call : cluster_.server(i).Log()) {
      TableReplicaAddRequest request;
      if (call.program != DBServerProgramId || call.procedure != TableReplicaAddWithCopyProc ||
          !request.ParseFromString(call.message) || request.desc().tablepath() != table_) {
        continue;
      }
      ++seen;
      EXPECT_EQ(request.desc().rstate(), REPLICA_STATE_WAIT_TILL_BULKLOAD);
      EXPECT_TRUE(request.autosetupinfo().multimaster());
      EXPECT_FALSE(request.autosetupinfo().useexistingreplica());
    }
  }
  EXPECT_EQ(seen, 1);
}

TEST_F(TableReplication, WhatCantBeDoneIsntSent) {
  const auto sent = [&] {
    return Calls(TableReplicaAddProc) + Calls(TableReplicaAddWithCopyProc) +
           Calls(TableReplicaEditProc);
  };
  const int before = sent();
  AddColumns({"f", "h"});
  for (const Operation op : {Add, AutoSetup, Edit}) EXPECT_EQ(Do(op), HB_ERROR_NO_SUCH_COLUMN);
  AddColumns({""});
  for (const Operation op : {Add, AutoSetup}) EXPECT_EQ(Do(op), HB_ERROR_NO_SUCH_COLUMN);
  hb_repl_desc_clear_columns(desc_);

  int err;
  Inode* const open = clusterClient_->OpenTable(table_.c_str(), nullptr, &err);
  ASSERT_TRUE(open);
  AddColumns({"g"});
  Inject(ColumnFamilyScanProc, {.status = EPERM});  // as if another client had removed it
  ASSERT_EQ(0, clusterClient_->DeleteColumnFamily(&fid_, "g"));
  Heal();
  for (const Operation op : {Add, AutoSetup}) {
    Start(op);
    EXPECT_EQ(inbox_.Take().err, HB_ERROR_NO_SUCH_COLUMN) << "the open table still knows it";
  }
  clusterClient_->Close(open, true);
  hb_repl_desc_clear_columns(desc_);

  for (const char* next : {"/vorl/two", "/vorl/two/missing", replica_.c_str()}) {
    two_.Inject(GetTableSchemaProc, {.status = EACCES});
    hb_repl_desc_set_newreplica(desc_, next);
    EXPECT_EQ(Do(Edit), HB_ERROR_BAD_NEW_REPLICA) << next;
    two_.Heal();
  }

  standin::TableOptions loading = {.families = {{"f"}}};
  loading.attr.set_bulkload(true);
  tables_.Create(source_ = table_ + "2", loading);
  EXPECT_EQ(Do(Add), HB_ERROR_BULK_LOAD);
  EXPECT_EQ(sent(), before);
}

TEST_F(TableReplication, AListingIsReadThroughEveryGetter) {
  ASSERT_EQ(Do(List), 0);
  EXPECT_TRUE(listed_.empty());
  AddColumns({"g:b", "g:a", "f"});
  hb_repl_desc_set_compression(desc_, zlib);
  hb_repl_desc_set_pause(desc_, true);
  hb_repl_desc_set_encryption(desc_, true);
  ASSERT_EQ(Do(Add), 0);
  ASSERT_EQ(Do(AddUpstream), 0);

  const std::string longPath = "/" + std::string(5000, 'p');
  Forge<TableReplicaListResponse>(TableReplicaListProc, [&](TableReplicaListResponse* reply) {
    reply->mutable_replicas(0)->set_tableuuid(
        "\x01\x23\x45\x67\x89\xab\xcd\xef"
        "01234567");
    TableReplicaDesc* const second = reply->add_replicas();
    second->set_idx(7);
    second->set_clustername("c");
    second->set_tablepath(longPath);
    second->set_tableuuid("short");
    second->set_throttle(true);
    second->set_synchronous(true);
    second->set_rstate(REPLICA_STATE_COPY_SCHEDULE);
    reply->add_replicas()->set_idx(8);
    TableReplicaStatus* const status = reply->add_replicastatus();
    status->set_replicaidx(7);
    status->set_minpendingts(1);
    status->set_maxpendingts(2);
    status->set_bucketspending(3);
    status->set_bytespending(4);
    status->set_putspending(5);
    status->set_copytablecompletionpct(6);
    status->add_eerrors()->set_ecode(ErrorCode_MAX);
    reply->mutable_replicastatus()->SwapElements(0, 1);
  });
  const auto describe = [](hb_repl_desc_t desc) {
    std::string text =
        Told(hb_repl_desc_get_table, desc) + ", " + Told(hb_repl_desc_get_uuid, desc) + ", " +
        Told(hb_repl_desc_get_replication_state, desc) + Told(hb_repl_desc_get_ispaused, desc) +
        Told(hb_repl_desc_get_compression, desc) + " " + Told(hb_repl_desc_get_isthrottled, desc) +
        Told(hb_repl_desc_get_isencrpted, desc) + Told(hb_repl_desc_get_issynchronous, desc) +
        " [" + ColumnsOf(desc) + "]";
    hb_repl_stats_t stats;
    if (hb_repl_get_stats(desc, &stats) != 0) return text;
    for (const auto getter : {hb_repl_stats_get_minpendingts, hb_repl_stats_get_maxpendingts,
                              hb_repl_stats_get_bucketspending, hb_repl_stats_get_bytespending,
                              hb_repl_stats_get_putspending}) {
      text += Told(getter, stats);
    }
    return text + " " + Told(hb_repl_stats_get_copy_table_percentage, stats) + "% " +
           Told(hb_repl_stats_get_isuptodate, stats) + " " +
           Told(hb_repl_stats_get_error_code, stats);
  };
  EXPECT_EQ(describe(desc_), source_ + ", error 22, 114 010 [f g:a g:b]00000 0% 1 0");

  ASSERT_EQ(Do(ListUpstreams), 0);
  ASSERT_EQ(listed_.size(), 1u);
  const std::string uuid = Told(hb_repl_desc_get_uuid, listed_[0]);
  EXPECT_EQ(uuid.size(), 36u);
  EXPECT_EQ(describe(listed_[0]), source_ + ", " + uuid + ", 100 error 22error 22error 22 []");

  ASSERT_EQ(Do(List), 0);
  ASSERT_EQ(listed_.size(), 3u);
  const std::vector<hb_repl_desc_t> forged = std::exchange(listed_, {});
  const int gathered = Calls(TableReplicaStatsProc);
  refresh_ = true;
  ASSERT_EQ(Do(List), 0);
  EXPECT_GT(Calls(TableReplicaStatsProc), gathered);
  listed_.insert(listed_.begin(), forged.begin(), forged.end());

  EndAdmin();
  EndClient();
  EndConnection();
  EXPECT_EQ(describe(listed_[0]),
            replica_ + ", 01234567-89ab-cdef-3031-323334353637, 114 010 [f g:a g:b]00000 100% 1 0");
  EXPECT_EQ(describe(listed_[1]), "/vorl/c" + longPath + ", error 22, 000 101 []12345 6% 0 " +
                                      std::to_string(ErrorCode_MAX));
  EXPECT_EQ(describe(listed_[2]), "/vorl/, error 22, 100 000 []00000 0% 1 0");
  EXPECT_EQ(OpenCount(fid_), 0);

  cluster_.files().Remove(table_);
  clusterClient_->DeletePathFromCache(table_.c_str());
  EXPECT_EQ(ColumnsOf(listed_[0]), "f g:a g:b") << "the same list again";
  EXPECT_EQ(ColumnsOf(listed_[3]), std::to_string(HB_ERROR_BAD_SOURCE));
}

TEST_F(TableReplication, ColumnsAreAddedAndRemoved) {
  const struct {
    bool adds;
    const char* column;
    int code;
    const char* columns;
  } kSteps[] = {
      {true, "a:1", 0, "a:1"},
      {true, "a:2:3", 0, "a:1 a:2:3"},
      {true, "", 0, "a:1 a:2:3"},
      {false, "a:1", 0, "a:2:3"},
      {false, "a:1", HB_ERROR_NO_SUCH_COLUMN, "a:2:3"},
      {true, "a", 0, "a"},
      {true, "b:1", 0, "a b:1"},
      {false, "b:1", 0, "a"},
      {false, "b", HB_ERROR_NO_SUCH_COLUMN, "a"},
      {false, "a", 0, ""},
  };
  for (const auto& step : kSteps) {
    const auto change = step.adds ? hb_repl_desc_add_column : hb_repl_desc_remove_column;
    EXPECT_EQ(change(desc_, step.column, 100), step.code);
    EXPECT_EQ(ColumnsOf(desc_), step.columns);
  }
  EXPECT_EQ(hb_repl_desc_add_column(desc_, CHARS(std::string(4096, 'c'))), EINVAL);
  EXPECT_EQ(hb_repl_desc_add_column(desc_, CHARS(std::string(4095, 'c'))), 0);
}

TEST_F(TableReplication, AnAdminEndsAfterItsRequests) {
  const int calls = Calls(TableReplicaAddProc);
  Inject(TableReplicaAddProc, {.delayMillis = standin::Fault::Long});
  Start(Add);
  ASSERT_TRUE(Eventually([&] { return Calls(TableReplicaAddProc) > calls; }));
  Inbox other;
  const auto refused = [](int32_t err, hb_admin_t, hb_repl_desc_t, void* inbox) {
    static_cast<Inbox*>(inbox)->Add({err});
  };
  hb_admin_repl_edit_replica(admin_, desc_, refused, &other);
  EXPECT_EQ(other.TakeAtOnce(), HB_ERROR_DESCRIPTOR_BUSY);
  EXPECT_EQ(hb_repl_desc_destroy(desc_), EINVAL);

  hb_admin_destroy(std::exchange(admin_, nullptr), Inbox::OnEnd, &other);
  EndConnection();
  HeldWorkers(numThreadPoolThreads - 1);  // waits until all workers but one have nothing to do
  EXPECT_EQ(other.size(), 0u);
  EXPECT_TRUE(Eventually([&] { return EndDelays(), other.size() == 1; }));
  EXPECT_EQ(inbox_.size(), 1u);
  EXPECT_EQ(inbox_.Take().err + other.Take().err, 0);
}

}  // namespace
}  // namespace vorl::fs
