// The user for whom a connection of the C functions for tables sends its requests.

#include <unistd.h>

#include <atomic>
#include <set>
#include <span>

#include "fs/client/fileclient/cc/libhbase/table_pools_testing.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/common/host/user_database.h"

using vorl::fs::ApiCommonUserInfo;
using vorl::fs::ClusterClient;

#define BIND_USER \
  "_ZN4vorl2fs22apiCommonSetThreadUserEPNS0_13ClusterClientEPNS0_17ApiCommonUserInfoE"
int BindUser(ClusterClient*, ApiCommonUserInfo*) asm("__real_" BIND_USER);
int BindUserUnlessRefused(ClusterClient*, ApiCommonUserInfo*) asm("__wrap_" BIND_USER);

static std::atomic<bool> refusesUsers;
static std::atomic<ClusterClient*> refusingCluster;  // refuses users even if refusesUsers is false
static std::atomic<bool> bindsUnknownUser;           // binds a user who has no credentials
int BindUserUnlessRefused(ClusterClient* client, ApiCommonUserInfo* user) {
  if (bindsUnknownUser) {
    constexpr uid_t Unknown = 4'000'000'000;
    ClusterClient::SetThreadLocalUserInfo(Unknown, nullptr, 0, -1, nullptr, 0, 0);
    return 0;
  }
  return refusesUsers || client == refusingCluster ? -EACCES : BindUser(client, user);
}

namespace vorl::fs {
namespace {

void OnDescriptor(int32_t err, hb_admin_t, hb_repl_desc_t, void* inbox) {
  static_cast<Inbox*>(inbox)->Add({err});
}

void OnReplicas(int32_t err, hb_admin_t, const char*, void* iterator, bool, void* inbox) {
  Inbox::Answer answer = {err};
  if (!err) hb_repl_next_desc(iterator, &answer.handle);
  static_cast<Inbox*>(inbox)->Add(answer);
}

// Makes every kind of call that sends a request.
void DoAllThatAsks(Caller& caller, const std::string& dir) {
  const std::string source = "/vorl/safe" + dir + "/t", replica = "/vorl/safe" + dir + "/u",
                    next = "/vorl/safe" + dir + "/v", own = dir + "/own";
  const hb_admin_t admin = caller.admin_;
  hb_columndesc family;
  hb_coldesc_create(caller.Keep("f"), 1, &family);
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, own.c_str(), nullptr, 0), 0);
  EXPECT_EQ(hb_admin_table_add_column_family(admin, nullptr, own.c_str(), family), 0);
  EXPECT_EQ(hb_admin_table_delete(admin, nullptr, own.c_str()), 0);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, own.c_str()), ENOENT);
  EXPECT_EQ(hb_admin_table_disable(admin, nullptr, (dir + "/w").c_str()), 0);
  hb_coldesc_destroy(family);

  hb_repl_desc_t desc;
  hb_create_repl_desc(&desc);
  hb_repl_desc_set_src(desc, source.c_str());
  hb_repl_desc_set_replica(desc, replica.c_str());
  hb_repl_desc_set_newreplica(desc, next.c_str());
  hb_repl_desc_add_column(desc, "f", 1);
  for (const auto send : {hb_admin_repl_add_replica, hb_admin_repl_edit_replica}) {
    send(admin, desc, OnDescriptor, &caller.inbox_);
    EXPECT_EQ(caller.inbox_.Take().err, 0);
  }
  hb_repl_desc_destroy(desc);
  hb_admin_repl_list_replica(admin, source.c_str(), true, OnReplicas, &caller.inbox_);
  desc = caller.inbox_.Take().handle;
  World::Get().clock.Advance(11'000);  // so that the source's schema must be fetched again
  hb_repl_column_t* columns;
  size_t count;
  EXPECT_EQ(hb_repl_get_column_list(desc, &columns, &count), 0);
  hb_repl_desc_destroy(desc);

  caller.table_ = dir + "/rows";
  EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");
  EXPECT_EQ(caller.Scan(caller.NewScanner()), "r f:q=v");
  caller.Apply(caller.NewIncrement("n"));
  caller.SendGet(caller.NewGet("r"));
  const hb_result_t result = caller.inbox_.Take().results.at(0);
  const hb_cell_t* cell;
  EXPECT_EQ(hb_result_get_cell(result, caller.Keep("h"), 1, caller.Keep("q"), 1, &cell), ENOENT);
  hb_result_destroy(result);
}

TEST(TablePools, EachRequestIsMadeForItsConnectionsUser) {
  WithSettings("fs.vorl.pool.threads=1\n", [](TableServers&) {
    TableServers servers(World::Get().safe);
    const std::string hosts = "127.0.0.1:" + std::to_string(servers.cluster_.rada().port());
    Caller first("", hosts.c_str(), "daemon"), second("", hosts.c_str(), "nobody"),
        process("", hosts.c_str());
    const auto threads = std::make_shared<currentUserInfo>(currentUserInfo{4711, {4711}, 0, 0, ""});
    const std::pair<Caller*, const char*> turns[] = {
        {&first, "daemon"}, {&second, "nobody"}, {&process, nullptr}, {&first, "daemon"}};
    for (const auto& turn : turns) {
      const std::string dir = "/d" + std::to_string(&turn - turns);
      servers.cluster_.files().MakeDir(dir, {.mode = 0777});
      for (const char* name : {"/t", "/u", "/v", "/w", "/rows"}) {
        servers.MakeTable(dir + name);
        servers.cluster_.files().Change(dir + name, {.mode = 0777});
      }
      CredentialsMsg creds;
      ASSERT_EQ(first.clusterClient_->AddCredentials(&creds, turn.second), 0);
      size_t before[TableServers::Count], seen = 0;
      for (int i = 0; i < TableServers::Count; ++i) {
        before[i] = servers.cluster_.server(i).Log().size();
      }
      {
        const ThreadIdentity somebodyElse(threads);
        DoAllThatAsks(*turn.first, dir);
        EXPECT_EQ(ThreadIdentity::Peek(), threads.get());
      }
      for (int i = 0; i < TableServers::Count; ++i) {
        const std::vector<standin::Request> log = servers.cluster_.server(i).Log();
        for (const standin::Request& request : std::span(log).subspan(before[i])) {
          if (request.program != DBServerProgramId && request.program != FileServerProgramId) {
            continue;
          }
          // Skips requests by which other connections check where their tables' paths lead.
          if (request.procedure == PathWalkPlusProc &&
              request.message.find(dir.substr(1)) == std::string::npos) {
            continue;
          }
          ++seen;
          EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
              << dir << ": " << request.program << "." << request.procedure;
        }
      }
      EXPECT_GT(seen, 20u);
    }

    const auto asWhom = [](int32_t, hb_client_t, hb_get_t, hb_result_t, void* inbox) {
      static_cast<Inbox*>(inbox)->Add({ThreadIdentity::Peek() != nullptr});
    };
    hb_get_send(first.client_, first.NewGet("none"), asWhom, &first.inbox_);
    EXPECT_EQ(first.inbox_.Take().err, 0);
  });
}

TEST(TablePools, AConnectionsUserIsWhoeverHasTheNameByNow) {
  WithSettings("", [](TableServers&) {
    TableServers servers(World::Get().safe);
    standin::Cluster& cluster = servers.cluster_;
    Ticket service;
    service.mutable_usercreds()->set_uid(getuid() + 1);
    cluster.installRoot().Write(standin::Cluster::TicketFile,
                                cluster.TicketFileLine(cluster.MakeTicket(service)));
    servers.MakeTable("/t");
    servers.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(cluster.rada().port());
    // Sends a get, and answers the "uid gid" in its request.
    const auto askedAs = [&](Caller& caller) {
      static int asked = 0;
      const std::string key = "r" + std::to_string(++asked);
      EXPECT_EQ(caller.Get(key), "");
      for (int i = 0; i < TableServers::Count; ++i) {
        for (const standin::Request& call : cluster.server(i).Log()) {
          GetRequest request;
          if (call.program != DBServerProgramId || call.procedure != GetProc) continue;
          request.ParseFromString(call.message);
          if (request.SerializeAsString().find(key) == std::string::npos) continue;
          return std::to_string(request.creds().uid()) + " " +
                 std::to_string(request.creds().gids(0));
        }
      }
      return std::string("nobody");
    };
    Caller own("/t", hosts.c_str(), GetUserName(getuid()).c_str());
    EXPECT_EQ(askedAs(own), std::to_string(getuid()) + " " + std::to_string(getgid()))
        << "not the ticket's user";

    resolveUserAtServer = true;
    cluster.location().AddUser({"alice", 4001, {1}, "grant"});
    Caller alice("/t", hosts.c_str(), "alice");
    EXPECT_EQ(askedAs(alice), "4001 1") << "this host doesn't know her";
    cluster.location().AddUser({"alice", 4001, {2}, "grant"});
    World::Get().clock.Advance(uidCacheTimeoutMillis);
    EXPECT_TRUE(Eventually([&] { return askedAs(alice) == "4001 2"; }));
  });
}

TEST(TablePools, AFamilysNameIsAskedForAsTheUser) {
  WithSettings("", [](TableServers&) {
    TableServers servers(World::Get().safe);
    servers.tables_.PutCell(servers.MakeTable("/t"), "r", "f", "q", "v");
    servers.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(servers.cluster_.rada().port());
    Caller caller("/t", hosts.c_str(), "nobody");
    EXPECT_EQ(caller.Get("r"), "r f:q=v");
    const int calls = servers.Calls(ColumnFamilyScanProc);
    servers.Forge<ScanResponse>(ScanProc,
                                [](auto* r) { r->mutable_rows(0)->mutable_values(0)->set_id(9); });
    EXPECT_EQ(caller.Scan(caller.NewScanner()), "error 12");
    EXPECT_GT(servers.Calls(ColumnFamilyScanProc), calls);

    servers.Forge<TableReplicaListResponse>(
        TableReplicaListProc, [](auto* r) { r->add_replicas()->add_qualifiers()->set_family(9); });
    hb_admin_repl_list_replica(caller.admin_, "/vorl/safe/t", false, OnReplicas, &caller.inbox_);
    hb_repl_column_t* columns;
    size_t count;
    EXPECT_EQ(hb_repl_get_column_list(caller.inbox_.Take().handle, &columns, &count),
              HB_ERROR_NO_SUCH_COLUMN);

    CredentialsMsg creds;
    ASSERT_EQ(caller.clusterClient_->AddCredentials(&creds, "nobody"), 0);
    for (int i = 0; i < TableServers::Count; ++i) {
      for (const standin::Request& request : servers.cluster_.server(i).Log()) {
        if (request.program != DBServerProgramId) continue;
        EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
            << request.procedure;
      }
    }
  });
}

TEST(TablePools, EachClusterHasItsOwnSayOnTheUser) {
  WithSettings("", [](TableServers& servers) {
    TableServers two(World::Get().two);
    servers.MakeTable("/t");
    two.MakeTable("/t");
    Caller caller("/t");
    refusingCluster = connectCluster("two");
    hb_admin_repl_add_upstream(caller.admin_, "/t", "/vorl/two/t", OnPaths, &caller.inbox_);
    EXPECT_EQ(caller.inbox_.Take().err, EACCES);
    EXPECT_EQ(two.Calls(ColumnFamilyScanProc) + two.Calls(TableUpstreamAddProc), 0);
  });
}

// The process may act for other users on the secure cluster, but not on the plain one.
TEST(TablePools, AUserIsNotTheProcessInAnotherCluster) {
  WithSettings("", [](TableServers&) {
    TableServers two(World::Get().two);
    two.MakeTable("/t");
    two.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(World::Get().safe.rada().port());
    Caller caller("", hosts.c_str(), "daemon");
    hb_admin_repl_list_replica(caller.admin_, "/vorl/two/t", false, OnReplicas, &caller.inbox_);
    caller.inbox_.Take();
    CredentialsMsg creds;
    ASSERT_EQ(caller.clusterClient_->AddCredentials(&creds, "daemon"), 0);
    int seen = 0;
    for (int i = 0; i < TableServers::Count; ++i) {
      for (const standin::Request& request : two.cluster_.server(i).Log()) {
        if (request.program != DBServerProgramId) continue;
        ++seen;
        EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
            << request.procedure;
      }
    }
    EXPECT_GT(seen, 0);
  });
}

TEST(TablePools, AReplicasClusterIsAskedForItsOwnUser) {
  WithSettings("", [](TableServers&) {
    World& world = World::Get();
    ASSERT_TRUE(connectCluster("safe"));
    resolveUserAtServer = true;
    const std::pair<standin::Cluster*, uint32_t> numbers[] = {
        {&world.one, 4001}, {&world.two, 4002}, {&world.safe, 4003}};
    for (const auto& [cluster, uid] : numbers) {
      cluster->location().AddUser({"alice", uid, {uid}});
      TableServers(*cluster).MakeTable("/r");
      cluster->files().Change("/r", {.mode = 0777});
    }
    world.one.location().AddUser({"bob", 6001, {6001}});
    world.safe.location().AddUser({"bob", 6003, {6003}});
    const struct {
      const char* user;
      standin::Cluster& home;
      standin::Cluster& asked;
      const char* table;
      int err;
      uint32_t uid;
    } kCases[] = {
        {"alice", world.safe, world.two, "/vorl/two/r", 0, 4002},
        {"alice", world.one, world.safe, "/vorl/safe/r", 0, 4003},
        {"alice", world.one, world.two, "/vorl/two/r", 0, getuid()},
        {"bob", world.one, world.two, "/vorl/two/r", 0, getuid()},
        {"bob", world.safe, world.two, "/vorl/two/r", EACCES, 0},
    };
    for (const auto& c : kCases) {
      SCOPED_TRACE(&c - kCases);
      const std::string hosts = "127.0.0.1:" + std::to_string(c.home.rada().port());
      Caller caller("", hosts.c_str(), c.user);
      const auto requests = [&] {
        std::multiset<uint32_t> users;
        for (int i = 0; i < TableServers::Count; ++i) {
          for (const standin::Request& call : c.asked.server(i).Log()) {
            TableReplicaListRequest request;
            if (call.program != DBServerProgramId) continue;
            if (call.procedure != TableReplicaListProc) continue;
            request.ParseFromString(call.message);
            users.insert(request.creds().uid());
          }
        }
        return users;
      };
      std::multiset<uint32_t> expected = requests();
      if (!c.err) expected.insert(c.uid);
      hb_admin_repl_list_replica(caller.admin_, c.table, false, OnReplicas, &caller.inbox_);
      EXPECT_EQ(caller.inbox_.Take().err, c.err);
      EXPECT_EQ(requests(), expected);
    }

    // A client that is given up is only taken again if these requests have left no connection to
    // it. The cleaner also ends no other ones.
    g_honorDisconnect = true;
    ClusterClient* const two = connectCluster("two");
    ReleaseConnection(two);
    two->disconnected_ = true;
    EXPECT_EQ(connectCluster("two"), two);
  });
}

TEST(TablePools, NothingIsSentForAUserWhoIsRefused) {
  WithSettings("", [](TableServers& servers) {
    const FidMsg fid = servers.MakeTable("/t");
    // So many rows that the scanner fetches ahead.
    for (int i = 0; i < 100; ++i) {
      servers.tables_.PutCell(fid, std::to_string(100 + i), "f", "q", std::string(20'000, 'v'));
    }
    Caller caller("/t");
    const hb_scanner_t scanner = caller.NewScanner();
    for (int i = 0; i < 5; ++i) Consume(caller.Next(scanner));
    {
      const HeldWorkers held;
      caller.SendGet(caller.NewGet("r"));
      caller.Send(caller.NewPut("r", "v"));
      hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", OnPaths, &caller.inbox_);
      refusesUsers = true;
    }
    for (int i = 0; i < 3; ++i) EXPECT_EQ(caller.inbox_.Take().err, EACCES);
    EXPECT_EQ(caller.Get("r"), "error 13");
    EXPECT_EQ(caller.Next(caller.NewScanner()).err, EACCES);
    EXPECT_EQ(hb_admin_table_delete(caller.admin_, nullptr, "/t"), EACCES);
    EXPECT_EQ(caller.Next(scanner).err, EACCES);
    EXPECT_EQ(servers.Calls(GetProc) + servers.Calls(PutProc) + servers.Calls(TableReplicaEditProc),
              0);

    caller.EndConnection();
    EXPECT_EQ(caller.OpenCount(fid), 1) << "for the scanner";
    refusesUsers = false;
    EXPECT_NE(Consume(caller.Next(scanner)).find("f:q=v"), std::string::npos);
    refusesUsers = true;
    EXPECT_EQ(caller.EndScanner(scanner), EACCES);
    EXPECT_EQ(caller.OpenCount(fid), 0);
  });
}

TEST(TablePools, AScannerNeedsCredentials) {
  WithSettings("", [](TableServers& servers) {
    servers.tables_.PutCell(servers.MakeTable("/t"), "r", "f", "q", "v");
    Caller caller("/t");
    EXPECT_EQ(caller.Get("r"), "r f:q=v");
    const hb_scanner_t scanner = caller.NewScanner();
    bindsUnknownUser = true;
    EXPECT_EQ(caller.Next(scanner).err, HB_ERROR_NO_SCANNER);
    bindsUnknownUser = false;
    EXPECT_EQ(caller.Scan(scanner), "r f:q=v");
  });
}

}  // namespace
}  // namespace vorl::fs
