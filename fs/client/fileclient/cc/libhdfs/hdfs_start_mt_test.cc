#include <grp.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/stat.h>

#include <chrono>
#include <future>
#include <optional>
#include <thread>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/pathnames.h"
#include "fs/common/errors.h"
#include "fs/common/host/host_lookup_testing.h"
#include "fs/common/host/user_database.h"
#include "fs/common/security/security.h"
#include "fs/common/take_token.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/quibraserver.pb.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/server/common/iov_array.h"

namespace vorl::fs {
namespace {

using standin::Cluster;
using standin::Fault;

// Writes core-site.xml with these properties, which are given as "key=value key=value".
void WriteCoreSite(const TestInstallRoot& root, std::string_view properties) {
  std::string xml = "<configuration>";
  while (!properties.empty()) {
    std::string_view value = TakeToken(&properties, ' ');
    xml.append("<property><name>").append(TakeToken(&value, '=')).append("</name><value>");
    xml.append(value).append("</value></property>");
  }
  root.Write("hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml", xml + "</configuration>");
}

const ClusterClientInitParams& Params() {
  return Startup().clientInitParams;
}

std::string Home() {
  return "/user/" + GetUserName(getuid());
}

std::string TablePath(const char* name, size_t length) {
  const std::unique_ptr<char[]> path(getTablePath(name, length));
  return path ? path.get() : "none";
}

TEST(Start, WhichOptionWins) {
  static constexpr bool Yes = true;
  const struct {
    const char* coreSite;
    bool (*holds)();
    void (*before)() = [] {};
    const char* dbClientConf = nullptr;
  } kCases[] = {
      {"", [] { return ReadAheadRunner().numThreads() == 10 && WorkingDirectory() == Home(); }},
      {"fs.vorl.rathreads=100", [] { return ReadAheadRunner().numThreads() == 64; }},
      {"fs.vorl.working.dir=/a fs.vorl.working.dir=b/$USERNAME",
       [] { return WorkingDirectory() == Home() + "/b/" + GetUserName(getuid()); }},
      {"dfs.umaskmode=23 dfs.umask=18 fs.vorl.block.size=131072 dfs.block.size=65536",
       [] { return Startup().site.globalUmask == 23 && Startup().site.chunkSize == 131072; }},
      {"FS.vorl.pool.batch.size=5000 db.vorl.table.threshold.sec=-1 fs.vorl.connect.timeout=700",
       [] {
         return Params().maxThreadPoolBatchSize == 1024 && getTableOpenThresholdSec() == -1 &&
                RpcBinding::connectTimeoutMillis_ == 700;
       }},
      {"fs.vorl.pool.threads=3 fs.vorl.pool.queue.max_size=",
       [] {
         return Params().maxThreadPoolBatchSize == 5000 && Params().numThreadPoolThreads == 3 &&
                Params().numWriters == 4 && Params().maxThreadPoolQueueSize == 10000;
       },
       [] {},
       "fs.vorl.pool.batch.size=5000\nfs.vorl.pool.threads=2\nfs.vorl.threads=4=5\n"
       " fs.vorl.threads=6\nfs.vorl.pool.queue.max_size\n"},
      {"fs.vorl.threads=0", [] { return Params().numWriters == 8; }},
      {"fs.vorl.threads=0 fs.vorl.aggregate.writes=false",
       [] { return Params().numWriters == 64; }},
      {"fs.vorl.threads=7",
       [] { return hdfsSetThreads(5) == 4 && getDbClientConf() == 0 && Params().numWriters == 4; },
       [] { hdfsSetThreads(4); }, "fs.vorl.threads=6\n"},
      {"fs.vorl.rpc.timeout=32", [] { return RpcBinding::timeoutSeconds_ == 10; }},
      {"fs.vorl.rpc.timeout=122", [] { return RpcBinding::timeoutSeconds_ == 20; },
       [] { hdfsSetRpcTimeout(62); }},
      {"fs.vorl.rpc.timeout=120 fs.vorl.hardmount=false",
       [] { return Params().rpcTimeout == 60 && Params().hardMount; },
       [] { SetDBClientOptions(nullptr, nullptr, 0, 0, 60, &Yes, nullptr); }},
      {"dfs.umask=23 fs.vorl.threads=2",
       [] { return Startup().site.globalUmask == 022 && Params().numWriters == 8; },
       [] { SetDBClientOptions(nullptr, nullptr, 0, 0, 0, nullptr, &Yes); }},
      {"hbase.mappingrule.impl= hbase.table.namespace.mappings=t1:/p/",
       [] { return TablePath("t1x", 2) == "/p/t1" && TablePath("/t1", 2) == "/t"; }},
      {"hbase.table.namespace.mappings=t1:/p/ hbase.mappingrule.impl=other",
       [] { return TablePath("t1", 2) == "none"; }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.coreSite);
    InNewProcess([&] {
      const TestInstallRoot root;
      WriteCoreSite(root, c.coreSite);
      c.before();
      if (c.dbClientConf) root.Write("conf/dbclient.conf", c.dbClientConf);
      EXPECT_EQ(getDbClientConf(), c.dbClientConf ? 0 : -1);
      EXPECT_EQ(init(nullptr, nullptr, 64), 0);
      EXPECT_TRUE(c.holds());
    });
  }
}

TEST(Start, TwoThreadsGetOneClient) {
  InNewProcess([] {
    Cluster cluster;
    hdfsFS other = nullptr;
    std::thread thread([&] { other = hdfsConnect("default", 0); });
    const hdfsFS fs = hdfsConnect("127.0.0.1", cluster.rada().port());
    thread.join();
    ASSERT_TRUE(fs && other);
    EXPECT_EQ(fs->clnt, other->clnt);
    EXPECT_EQ(ReadAheadRunner().numThreads(), 10);

    std::filesystem::remove(cluster.installRoot().path() + "/conf/dbclient.conf");
    EXPECT_EQ(connectVoduZOCluster("default"), nullptr) << "it needs its file";
    EXPECT_EQ(connectVoduZOClusterDefault(nullptr), fs->clnt);
    cluster.installRoot().Write("conf/dbclient.conf", "");
    const std::string hosts = "127.0.0.9,127.0.0.1:" + std::to_string(cluster.rada().port());
    EXPECT_EQ(connectVoduZOCluster(hosts.c_str()), fs->clnt);
    int err = 0;
    EXPECT_EQ(connectCluster("unknown", &err), nullptr);
    EXPECT_EQ(err, ENOENT);
  });
}

TEST(Start, FilesAndNamesMayComeLate) {
  InNewProcess([] {
    Cluster cluster;
    constexpr char ClustersFile[] = "conf/vorl-clusters.conf";
    std::filesystem::remove(cluster.installRoot().path() + '/' + ClustersFile);
    EXPECT_EQ(hdfsConnect("default", 0), nullptr);
    EXPECT_EQ(errno, ENOENT);
    const std::string port = std::to_string(cluster.rada().port());
    cluster.installRoot().Write(ClustersFile, "late rada.test:" + port + "\n");
    EXPECT_EQ(hdfsConnect("default", 0), nullptr);
    EXPECT_EQ(errno, EHOSTUNREACH);

    TestNames::Set("rada.test", "127.0.0.9");
    ccp.load()->ResolveHosts(ccp.load()->LookupCluster("late"));
    TestNames::Set("rada.test", "127.0.0.1");
    EXPECT_NE(hdfsConnect("default", 0), nullptr) << "it has moved";
  });
}

TEST(Start, ClustersMayBeAddedLater) {
  InNewProcess([] {
    World world;
    const auto list = [&](const std::string& clusters) {
      world.safe.installRoot().Write("conf/vorl-clusters.conf", clusters);
    };
    const auto connectToSafe = [&] { return hdfsConnect("127.0.0.1", world.safe.rada().port()); };
    std::string clusters = world.one.ClustersFileLine();
    list(clusters);
    const hdfsFS one = hdfsConnect("default", 0);
    EXPECT_EQ(connectToSafe(), nullptr) << "its options aren't known";
    list(clusters += world.safe.ClustersFileLine());
    const hdfsFS safe = connectToSafe();
    ASSERT_TRUE(one && safe);

    for (const hdfsFS fs : {one, safe}) {
      EXPECT_EQ(hdfsExists(fs, "/vorl/two/vorl"), -1);
      EXPECT_EQ(errno, PathLeavesCluster);
    }
    list(clusters += world.two.ClustersFileLine());
    for (const hdfsFS fs : {one, safe}) EXPECT_EQ(hdfsExists(fs, "/vorl/two/vorl"), 0);
  });
}

TEST(Start, ASilentClusterHoldsUpNoOther) {
  InNewProcess([] {
    World world;
    const hdfsFS fs = hdfsConnect("default", 0);
    standin::Node& silent = world.two.rada();
    silent.Inject(RadaProgramId, rada::ContainerRootLookupProc, {.delayMillis = Fault::Long});
    int count = -1;
    auto listing = std::async(
        std::launch::async, [&] { return hdfsListDirectory(fs, "/vorl/two", &count) != nullptr; });
    ASSERT_TRUE(silent.WaitForDelayed(1));

    auto others = std::async(std::launch::async, [&] {
      return hdfsConnect("127.0.0.1", world.unlisted.rada().port()) &&
             hdfsConnectNewInstance("default", 0) &&
             hdfsConnectNewInstance("127.0.0.1", silent.port());
    });
    EXPECT_EQ(others.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    silent.EndDelays();
    EXPECT_TRUE(others.get());
    EXPECT_TRUE(listing.get() || count == 0);
  });
}

TEST(Start, AfterJavaHasStartedTheProcess) {
  InNewProcess([] {
    Cluster cluster;
    WriteCoreSite(cluster.installRoot(),
                  "dfs.umask=63 fs.vorl.working.dir=/w dfs.block.size=4194304");
    const uint64_t rada = uint64_t{0x7f000001} << 32 | cluster.rada().port();
    ASSERT_TRUE(ClusterClient::GetClient("standin", {.ips = {&rada, 1}}));
    const hdfsFS fs = hdfsConnect("default", 0);
    const std::string bytes = RandomText(9 << 20);
    TestFile(fs, "f", O_WRONLY).Write(bytes);
    EXPECT_EQ(cluster.files().Stat("/w/f").mode() & 0777, 0700u);
    EXPECT_EQ(cluster.files().Stat("/w/f").chunksize(), 4u << 20);
    const TestFile file(fs, "f", O_RDONLY);
    EXPECT_TRUE(file.stream().raEnabled());
    EXPECT_TRUE(file.Read(10 << 20) == bytes);
  });
}

TEST(Start, AFailedOneThenAGoodOne) {
  InNewProcess([] {
    Cluster cluster;
    WriteCoreSite(cluster.installRoot(), "dfs.umask=1 fs.vorl.working.dir=hdfs://h/x");
    EXPECT_EQ(hdfsConnect("default", 0), nullptr);
    EXPECT_EQ(errno, EINVAL);
    WriteCoreSite(cluster.installRoot(), "dfs.umask=2");
    EXPECT_EQ(hdfsCreateDirectory(hdfsConnect("default", 0), "d"), 0);
    EXPECT_EQ(cluster.files().Stat(Home() + "/d").mode() & 0777, 0775u);
  });
}

TEST(Start, TheDefaultNameKeepsItsClustersOptions) {
  for (const char* host : {"127.0.0.1", "localhost"}) {
    InNewProcess([host] {
      World world;
      const int port = world.safe.rada().port();
      WriteCoreSite(world.safe.installRoot(),
                    std::string("fs.default.name=vorlfs://") + host + ":" + std::to_string(port));
      const hdfsFS fs = hdfsConnect("default", 0);
      ASSERT_TRUE(fs);
      EXPECT_EQ(fs->clnt->clusterName_, "safe");
      EXPECT_EQ(hdfsExists(fs, "/"), 0);
      EXPECT_EQ(GetClientFromFS(hdfsConnect(host, port)), fs->clnt);
    });
  }
}

TEST(NewInstance, MayBeOneThatNobodyHasAnyMore) {
  InNewProcess([] {
    Cluster cluster;
    cluster.files().MakeFile("/f", "old");
    const auto connect = [] { return hdfsConnectNewInstance("default", 0); };
    const hdfsFS shared = hdfsConnect("default", 0);
    ClusterClient* const sharedClient = shared->clnt;
    hdfsDisconnect(shared);

    hdfsFS fs = connect();
    ClusterClient* const first = fs->clnt;
    EXPECT_NE(first, sharedClient) << "others get that one";
    const hdfsFile file = hdfsOpenFile(fs, "/f", O_RDONLY, 0, 0, 0);
    hdfsDisconnect(fs);
    fs = connect();
    EXPECT_NE(fs->clnt, first) << "a stream is open";
    ClusterClient* const mounts = fs->clnt;
    mounts->isFuseClient_ = true;
    hdfsDisconnect(fs);
    EXPECT_EQ(hdfsCloseFile(hdfsConnect("default", 0), file), 0);
    first->cidCache_.setHardMount(false);

    cluster.files().Rename("/f", "/g");
    cluster.files().MakeFile("/f", "new one");
    fs = connect();
    EXPECT_EQ(fs->clnt, first);
    EXPECT_TRUE(first->cidCache_.isHardMount());
    EXPECT_FALSE(first->disconnected_);
    EXPECT_EQ(TestFile(fs, "/f", O_RDONLY).Read(10), "new one") << "its caches are empty";
    const hdfsFS second = connect();
    EXPECT_TRUE(second->clnt != first && second->clnt != mounts);
    hdfsDisconnect(fs);
    hdfsDisconnect(second);

    if (getuid() != 0) return;
    const gid_t group = 77;
    ASSERT_EQ(setgroups(1, &group), 0);
    fs = connect();
    EXPECT_EQ(fs->clnt->identity().clientGids.back(), group);
    hdfsDisconnect(fs);
    ASSERT_EQ(setresuid(1234, 1234, 0), 0);
    const hdfsFS others = connect();
    EXPECT_EQ(others->clnt->identity().clientUid, 1234u);
    hdfsDisconnect(others);
    ASSERT_EQ(setresuid(0, 0, 0), 0);
    EXPECT_EQ(connect()->clnt->identity().clientUid, 0u);
  });
}

TEST(NewInstance, KnowsWhetherItMayActForOthersByNow) {
  if (getuid() != 0) GTEST_SKIP() << "only root can make the directory";
  InNewProcess([] {
    Cluster cluster;
    hdfsDisconnect(hdfsConnectNewInstance("default", 0));
    cluster.installRoot().Write("conf/proxy/root", "");
    chmod((cluster.installRoot().path() + "/conf/proxy").c_str(), 0755);
    setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
    const hdfsFS fs = hdfsConnectAsUserNewInstance("default", 0, "daemon");
    EXPECT_EQ(hdfsCreateDirectory(fs, "/d"), -1) << "it is root's root directory";
    EXPECT_EQ(errno, EACCES);

    hdfsDisconnect(fs);
    std::filesystem::remove(cluster.installRoot().path() + "/conf/proxy/root");
    EXPECT_EQ(hdfsConnectAsUserNewInstance("default", 0, "daemon"), nullptr) << "no more";
  });
}

TEST(NewInstance, HasTheLatestTicket) {
  InNewProcess([] {
    Cluster cluster({.secure = true});
    hdfsFS fs = hdfsConnectNewInstance("default", 0);
    const ClusterClient* const first = fs->clnt;
    hdfsDisconnect(fs);
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(500);
    ticket.mutable_usercreds()->add_gids(501);
    cluster.installRoot().Write(Cluster::TicketFile,
                                cluster.TicketFileLine(cluster.MakeTicket(ticket)));
    Security::GetSecurityInstance()->TicketFileLoads();
    fs = hdfsConnectNewInstance("default", 0);
    EXPECT_EQ(fs->clnt, first);
    EXPECT_EQ(first->identity().clientUid, 500u);
  });
}

TEST(Login, CountsForAllClientsFromTheNextConnect) {
  InNewProcess([] {
    Cluster cluster({.servers = 1, .secure = true});
    const gid_t ownGroup = getegid();
    CredentialsMsg user;
    uint32_t sessionOf = 0;
    cluster.server().Handle<PathWalkPlusRequest, PathWalkPlusResponse>(
        FileServerProgramId, PathWalkPlusProc,
        [&](const PathWalkPlusRequest& request, PathWalkPlusResponse* reply, standin::Call& call) {
          user = request.creds();
          sessionOf = call.session->uid();
          reply->set_status(EACCES);
        });
    const auto logIn = [&](uint32_t uid, std::optional<gid_t> group) {
      Ticket ticket;
      ticket.mutable_usercreds()->set_uid(uid);
      if (group) ticket.mutable_usercreds()->add_gids(*group);
      cluster.installRoot().Write(Cluster::TicketFile,
                                  cluster.TicketFileLine(cluster.MakeTicket(ticket)));
    };
    const auto expect = [&](hdfsFS fs, uint32_t uid, gid_t group) {
      EXPECT_EQ(hdfsExists(fs, "/file"), -1);
      EXPECT_EQ(user.uid(), uid);
      EXPECT_EQ(user.gids(0), group);
      EXPECT_EQ(sessionOf, uid);
    };
    logIn(4001, 5001);
    const hdfsFS other = hdfsConnectNewInstance("default", 0);
    for (const auto connect : {hdfsConnect, hdfsConnectNewInstance}) {
      logIn(4001, 5001);
      hdfsFS fs = connect("default", 0);
      expect(fs, 4001, 5001);
      hdfsDisconnect(fs);
      logIn(4002, {});
      fs = connect("default", 0);
      expect(fs, 4002, ownGroup);
      expect(other, 4002, ownGroup);
      hdfsDisconnect(fs);
    }
  });
}

// Lets the cleaner of idle clients do one round after the other until `holds` is true.
bool Eventually(const std::function<bool()>& holds) {
  for (int i = 0; i < 1500 && !holds(); ++i) {
    ManualClock::ForGood().Advance(1000);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return holds();
}

TEST(Login, CountsForServersThatAreAskedForTheFirstTime) {
  InNewProcess([] {
    Cluster cluster({.servers = 1, .secure = true});
    uint32_t user = 0, sessionOf = 0;
    cluster.server().Handle<PathWalkPlusRequest, PathWalkPlusResponse>(
        FileServerProgramId, PathWalkPlusProc,
        [&](const PathWalkPlusRequest& request, PathWalkPlusResponse* reply, standin::Call& call) {
          user = request.creds().uid();
          sessionOf = call.session->uid();
          reply->set_status(user == sessionOf ? ENOENT : EACCES);
        });
    const auto logIn = [&](uint32_t uid, const std::string& name = "standin") {
      Ticket ticket;
      ticket.mutable_usercreds()->set_uid(uid);
      std::string line = cluster.TicketFileLine(cluster.MakeTicket(ticket));
      cluster.installRoot().Write(Cluster::TicketFile, line.replace(0, line.find(' '), name));
    };
    const auto restart = [](standin::Node& node, const RpcBinding& binding) {
      node.Stop();
      // A request looks for a new ticket only if the client knows by then that it has to connect.
      while (binding.connectState() == RpcBinding::Connected) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
      node.Start();
    };
    logIn(4001);
    const hdfsFS fs = hdfsConnect("default", 0);
    ASSERT_EQ(hdfsExists(fs, "/file"), -1);
    ASSERT_EQ(user, 4001u);
    RpcBinding* server = nullptr;
    ASSERT_EQ(fs->clnt->GetMasterServerId(Fid::RootOf(1), &server), 0);
    cluster.files().MakeFile("/known", "bytes");
    const Fid known = cluster.files().FidOf("/known");
    fs->clnt->itab_->CacheThisInode(known, cluster.files().Stat("/known"));
    uint32_t next = 4001;
    // The first request was made for the former user. It may be refused.
    const std::function<void()> firstRequests[] = {
        [&] { hdfsExists(fs, "/first"); },
        [&] { fs->clnt->AdviseFile(fs->clnt->itab_->Lookup(known), ADVISE_FILE_DONTNEED, 0, 0); },
        [&] {
          HeartbeatRequest request;
          HeartbeatResponse reply;
          fs->clnt->QuibraHeartbeat(server, &request, &reply);
        },
        [&] {
          MessageFetchRequest request;
          MessageFetchResponse reply;
          IovArray payload;
          EXPECT_EQ(fs->clnt->AddCredentials(request.mutable_creds()), 0);
          fs->clnt->QuibraMessageFetchRPC(server, &request, &reply, &payload);
        }};
    for (const auto& request : firstRequests) {
      logIn(++next);
      restart(cluster.server(), *server);
      request();
      EXPECT_EQ(hdfsExists(fs, "/second"), -1);
      EXPECT_EQ(errno, ENOENT);
      EXPECT_EQ(user, next);
      EXPECT_EQ(sessionOf, next);
    }

    // The location service is asked anew, and refuses the former user.
    logIn(++next);
    const uint16_t port = cluster.rada().port();
    restart(cluster.rada(), *fs->clnt->cidCache_.rada().GetBindingTo({INADDR_LOOPBACK}, port));
    cluster.rada().Inject(RadaProgramId, rada::ContainerLookupProc, {.status = EACCES});
    FidMsg unknown = Fid::RootOf(4000).ToMsg();
    ClientFileAttr attr;
    EXPECT_NE(fs->clnt->GetAttr(&unknown, &attr), 0);
    EXPECT_EQ(fs->clnt->identity().clientUid, next);

    // A ticket file without this cluster changes nothing.
    logIn(5000, "another");
    restart(cluster.server(), *server);
    for (int i = 0; i < 3; ++i) hdfsExists(fs, "/third");
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(user, next);
  });
}

TEST(Cleaner, SparesAClientWithAnOpenStream) {
  InNewProcess([] {
    ManualClock& clock = ManualClock::ForGood();
    Cluster cluster;
    WriteCoreSite(cluster.installRoot(), "fs.vorl.stale.client.cleanup.interval=1");
    const hdfsFS first = hdfsConnect("default", 0);
    ClusterClient* const busy = first->clnt;
    const hdfsFile file = hdfsOpenFile(first, "/f", O_WRONLY, 0, 0, 0);
    EXPECT_EQ(hdfsDisconnect(hdfsConnect("default", 0)), 0) << "each has a count of its own";
    EXPECT_EQ(hdfsDisconnect(first), 0);

    const hdfsFS second = hdfsConnect("default", 0);
    ClusterClient* const idle = second->clnt;
    EXPECT_NE(idle, busy);
    const hdfsFS kept = hdfsConnectNewInstance("default", 0);
    EXPECT_EQ(hdfsDisconnect(second), 0);
    clock.Advance(30 * 60'000);
    EXPECT_TRUE(Eventually([&] { return !idle->cidCache_.isHardMount(); }));
    EXPECT_TRUE(IsListed(idle));
    clock.Advance(30 * 60'000);
    EXPECT_TRUE(Eventually([&] { return !IsListed(idle); }));
    EXPECT_EQ(ccp.load()->GetDefaultClusterEntry()->client_, nullptr);

    ASSERT_TRUE(IsListed(busy) && IsListed(kept->clnt));
    EXPECT_TRUE(busy->cidCache_.isHardMount());
    EXPECT_EQ(hdfsWrite(kept, file, "late", 4), 4);
    EXPECT_EQ(hdfsCloseFile(kept, file), 0);
    EXPECT_EQ(cluster.files().Read("/f"), "late");
    clock.Advance(60 * 60'000);
    EXPECT_TRUE(Eventually([&] { return !IsListed(busy); }));
  });
}

TEST(Cleaner, EndsAClientThatOnlyLinksLeadTo) {
  InNewProcess([] {
    ManualClock& clock = ManualClock::ForGood();
    Cluster two({.name = "two"}), one({.name = "one", .otherClusters = {"two"}});
    one.installRoot().Write("conf/vorl-clusters.conf",
                            one.ClustersFileLine() + two.ClustersFileLine());
    WriteCoreSite(one.installRoot(), "fs.vorl.stale.client.cleanup.interval=1");
    two.files().MakeFile("/f", "text");
    two.files().MakeSymlink("/back", "/vorl/one");
    const hdfsFS fs = hdfsConnect("default", 0);
    const auto follow = [&] { return hdfsExists(fs, "/vorl/two/f"); };
    for (int i = 0; i < 3; ++i) EXPECT_EQ(follow(), 0);
    EXPECT_EQ(hdfsExists(fs, "/vorl/two/back/vorl"), 0);
    ClusterClient* const behind = ccp.load()->LookupCluster("two")->client_;
    ASSERT_TRUE(behind && behind != fs->clnt);

    clock.Advance(30 * 60'000);
    EXPECT_TRUE(Eventually([&] { return !behind->cidCache_.isHardMount(); }));
    EXPECT_EQ(follow(), 0);
    EXPECT_TRUE(behind->cidCache_.isHardMount()) << "in use again";
    clock.Advance(60 * 60'000);
    EXPECT_TRUE(Eventually([&] { return !IsListed(behind); }));
    EXPECT_TRUE(IsListed(fs->clnt));
    EXPECT_EQ(follow(), 0) << "by a new client";
  });
}

TEST(Cleaner, WaitsForNoServer) {
  InNewProcess([] {
    ManualClock& clock = ManualClock::ForGood();
    Cluster cluster;
    WriteCoreSite(cluster.installRoot(), "fs.vorl.stale.client.cleanup.interval=1");
    const hdfsFS hung = hdfsConnectNewInstance("default", 0);
    const hdfsFile file = hdfsOpenFile(hung, "/f", O_WRONLY, 0, 0, 0);
    cluster.server().Inject(FileServerProgramId, FileWriteMCProc,
                            {.times = 1000, .delayMillis = Fault::Long});
    EXPECT_EQ(hdfsWrite(hung, file, "late", 4), 4);
    StreamOf(file)->closeFile(/*flush=*/false);
    EXPECT_EQ(hdfsCloseFile(hung, file), 0);
    for (const hdfsFS fs : {hung, hdfsConnectNewInstance("default", 0)}) {
      ClusterClient* const client = fs->clnt;
      EXPECT_EQ(hdfsDisconnect(fs), 0);
      clock.Advance(60 * 60'000);
      EXPECT_TRUE(Eventually([&] { return !IsListed(client); }));
    }
  });
}

}  // namespace
}  // namespace vorl::fs
