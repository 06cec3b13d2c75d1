#include "fs/client/fileclient/cc/core/startup.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <map>
#include <thread>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/java_params.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_binding.h"

// How many more calls of bind() fail, as if no port were free.
static std::atomic<int> bindsToFail{0};

extern "C" int bind(int sock, const sockaddr* address, socklen_t size) noexcept {
  if (bindsToFail == 0) return syscall(SYS_bind, sock, address, size);
  --bindsToFail;
  errno = EADDRINUSE;
  return -1;
}

// The number of the IPC namespace that this process seems to be in. 0: the system doesn't tell.
constexpr ino_t HostsIpcNamespace = 0xEFFFFFFF;
static ino_t ipcNamespace = HostsIpcNamespace;

extern "C" int stat(const char* path, struct stat* status) noexcept {
  if (strcmp(path, "/proc/thread-self/ns/ipc") != 0) {
    return syscall(SYS_newfstatat, AT_FDCWD, path, status, 0);
  }
  *status = {};
  status->st_ino = ipcNamespace ? ipcNamespace : HostsIpcNamespace;
  if (ipcNamespace != 0) return 0;
  errno = ENOENT;
  return -1;
}

namespace vorl::fs {
namespace {

// The library starts only once in a process, so each test of the start runs in a new one.
void InNewProcess(void (*test)(standin::Cluster&), const standin::ClusterOptions& options = {}) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [&] {
    ClientRig::clock();
    {
      standin::Cluster cluster(options);
      test(cluster);
    }
    const testing::TestResult& result =
        *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
    _exit(result.Failed());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

std::unique_ptr<ClusterClient> Get(standin::Cluster& cluster, ClusterClientInitParams* params,
                                   int* err = nullptr) {
  const uint64_t rada = uint64_t{INADDR_LOOPBACK} << 32 | cluster.rada().port();
  return std::unique_ptr<ClusterClient>(
      ClusterClient::GetClient("standin", {.ips = {&rada, 1}, .clientInitParams = params}, err));
}

TEST(Start, RunsOnceForTwoFirstClients) {
  InNewProcess([](standin::Cluster& cluster) {
    std::unique_ptr<ClusterClient> other;
    std::thread thread([&] { other = Get(cluster, nullptr); });
    const auto client = Get(cluster, nullptr);
    thread.join();
    ASSERT_TRUE(client && other);
    EXPECT_EQ(1, client->rootCid_);
    EXPECT_EQ("/vorl/standin/", client->clusterPathSlash_);
    EXPECT_EQ(0x975bca98f0396351u, client->clusterId_);
    EXPECT_TRUE(client->cidCache_.isHardMount());
    EXPECT_STREQ("standin", ccp.load()->GetDefaultClusterName());
    EXPECT_EQ(99, RpcBinding::timeoutSeconds_);
    EXPECT_EQ(getpid(), static_cast<uint32_t>(ReadaheadClientId));

    int err = 0;
    cluster.rada().Inject(RadaProgramId, rada::ContainerRootLookupProc, {.status = EPERM});
    EXPECT_EQ(nullptr, Get(cluster, nullptr, &err));
    EXPECT_EQ(EPERM, err);
  });
}

TEST(Start, AppliesTheFirstRecordOnly) {
  InNewProcess([](standin::Cluster& cluster) {
    setenv("VORL_CIDCACHE_EXPIRE_SECS", "77", 1);
    setenv("VORL_DAEMON", "", 1);
    ClusterClientInitParams params;
    params.memPoolSize = 100;
    params.hardMount = false;
    params.rpcTimeout = 29;
    params.connectTimeout = 500'000;
    params.dbPutThresholdMB = 8192;
    params.dbTableCacheMaxSizeMB = 100;
    params.tabletLruLimitKB = 64;
    params.setSeperateAuditPath = true;
    const auto client = Get(cluster, &params);
    ASSERT_TRUE(client);
    ClusterClientInitParams later;
    later.rpcTimeout = 30;
    Get(cluster, &later);

    EXPECT_EQ(2560, params.memPoolSize);
    EXPECT_FALSE(client->cidCache_.isHardMount());
    EXPECT_EQ(99, RpcBinding::timeoutSeconds_);
    EXPECT_EQ(99'000, RpcBinding::connectTimeoutMillis_);
    EXPECT_EQ(uint64_t{8} << 30, PUT_BUFFER_MEMORY_THRESHOLD);
    EXPECT_EQ(uint64_t{8} << 30, UNCALLED_PUTS_THRESHOLD) << "whatever Java's heap has room for";
    EXPECT_EQ(100 << 20, TABLE_CACHE_MAX_LRU_SIZE);
    EXPECT_EQ(4099, TabletLRUlimit);
    EXPECT_EQ(77, expireCidCacheInSecs);
    CredentialsMsg creds;
    ASSERT_EQ(0, client->AddCredentials(&creds));
    EXPECT_TRUE(creds.loginseperateauditpath());
    EXPECT_TRUE(creds.has_isprivilegedprocess() && !creds.isprivilegedprocess());
  });
}

TEST(Start, PutsEachOptionInItsPlace) {
  InNewProcess([](standin::Cluster& cluster) {
    setenv("VORL_DAEMON", "whoever asks", 1);
    ClusterClientInitParams params = {
        .allTrace = "fatal",
        .aggregateWrites = false,
        .disableLocalIO = true,
        .rpcTimeout = 32,
        .slowOpsThreshold = 11,
        .idleFlusherEnabled = false,
        .idleFlusherTimeout = 12,
        .flushUnaligned = true,
        .resolveUserAtServer = true,
        .uidCacheTimeoutSeconds = 13,
        .flushInline = true,
        .dbPutBufSize = 14,
        .dbPutThresholdSec = 15,
        .dbTableSchemaTTLMillis = 16,
        .dbTabletMapTTLMillis = 17,
        .dbTableCacheMaxLruSizeMB = 4096,
        .dbTableCacheMaxSizeMB = 4097,
        .tabletLruLimitKB = 65,
        .blQueueSizeMB = 2048,
        .blFlags = 18,
        .numThreadPoolThreads = 19,
        .maxThreadPoolQueueSize = 20,
        .maxThreadPoolBatchSize = 21,
        .highPriThreadPoolThreads = 22,
    };
    ASSERT_TRUE(Get(cluster, &params));
    // A face that starts later calls the steps one by one.
    ClusterClientInitParams defaults;
    const std::lock_guard<std::mutex> hold(clientInitMutex);
    EXPECT_EQ(0, common_init(true, false));
    EXPECT_EQ(0, hadoop_common_init(nullptr, &defaults));

    EXPECT_EQ(0, GTrace::ModuleLevel(TraceModule::Fidcache));
    EXPECT_FALSE(aggregateWrites || configuredLocalIO || idleFlusherEnabled || isPrivilegedProcess);
    EXPECT_TRUE(flushUnaligned && resolveUserAtServer && confFlushInline);
    EXPECT_EQ(10, RpcBinding::timeoutSeconds_);
    EXPECT_EQ(11, slowOpsTraceThreshold);
    EXPECT_EQ(12, idleFlusherTimeout);
    EXPECT_EQ(13'000, uidCacheTimeoutMillis);
    EXPECT_EQ(14, TARGET_PUTBUFFER_SIZE);
    EXPECT_EQ(15, PUT_BUFFER_PERIODIC_FLUSH_INTERVAL);
    EXPECT_EQ(16, TABLE_SCHEMA_TTL_MILLIS);
    EXPECT_EQ(17, TABLET_MAP_TTL_MILLIS);
    EXPECT_EQ(uint64_t{4096} << 20, TABLE_CACHE_MAX_LRU_SIZE);
    EXPECT_EQ(uint64_t{4097} << 20, TABLE_CACHE_MAX_SIZE);
    EXPECT_EQ(520, TabletLRUlimit);
    EXPECT_EQ(uint64_t{2048} << 20, BLQueueSize);
    EXPECT_EQ(18, BLflags);
    EXPECT_EQ(19, numThreadPoolThreads);
    EXPECT_EQ(20, maxThreadPoolQueueSize);
    EXPECT_EQ(21, maxThreadPoolBatchSize);
    EXPECT_EQ(22, numHighPriThreadPoolThreads);
  });
}

TEST(Start, WaitsForAPortIfAskedToAndMayBeTriedAgain) {
  InNewProcess([](standin::Cluster& cluster) {
    const struct {
      bool bindRetries;
      int fails, err, sleeps;
    } cases[] = {{false, 1, -EADDRINUSE, 0}, {true, 300, -EADDRINUSE, 299}, {true, 2, 0, 2}};
    for (const auto& c : cases) {
      ClusterClientInitParams params;
      params.bindRetries = c.bindRetries;
      bindsToFail = c.fails;
      int err = 1;
      EXPECT_EQ(c.err == 0, Get(cluster, &params, &err) != nullptr);
      EXPECT_EQ(c.err, err);
      EXPECT_EQ(std::vector<uint64_t>(c.sleeps, 1000), ClientRig::clock().TakeSleeps());
    }
  });
}

// A forked child has no RPC layer, and its clients are on a hard mount.
TEST(Start, WithoutTheRpcLayerNoRequestWaitsForALocation) {
  InNewProcess([](standin::Cluster& cluster) {
    alarm(60);
    ASSERT_EQ(0, StartClientProcess(nullptr, nullptr, false));
    ClusterClient client("standin");
    const uint64_t rada = uint64_t{INADDR_LOOPBACK} << 32 | cluster.rada().port();
    client.cidCache_.rada().Init(1, &rada);
    client.cidCache_.setHardMount(true);
    GetRootResponse reply;
    EXPECT_EQ(ENOTCONN,
              Send(&client, {.procedure = GetRootProc}, Fid::RootOf(1), GetRootRequest(), &reply));
    EXPECT_TRUE(ClientRig::clock().TakeSleeps().empty());
  });
}

TEST(Start, TakesTheUserFromTheTicketButNeverRootForNobody) {
  const auto test = [](standin::Cluster& cluster) {
    const auto ticketOf = [&](uid_t uid) {
      Ticket ticket;
      ticket.mutable_usercreds()->set_uid(uid);
      ticket.add_impersonatedgids(77);
      return cluster.MakeTicket(ticket);
    };
    const auto write = [&](const TicketAndKey& ticket) {
      cluster.installRoot().Write(standin::Cluster::TicketFile, cluster.TicketFileLine(ticket));
    };
    write(ticketOf(54321));
    const auto client = Get(cluster, nullptr);
    ASSERT_TRUE(client);
    EXPECT_EQ("54321", client->userName());
    EXPECT_EQ(ProcessIdentity::Read().clientGids, client->identity().clientGids) << "it has none";
    EXPECT_TRUE(client->identity().scopedImpersonation);
    EXPECT_FALSE(configuredLocalIO) << "the shared pages are another user's";

    TicketAndKey nameless = ticketOf(54322);
    nameless.clear_usercreds();
    write(nameless);
    const auto passRound = [] {
      ClientRig::clock().Advance(30'000);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    EXPECT_EQ(EINVAL, client->UpdateCredentials());
    for (int i = 0; i < 4; ++i) passRound();
    EXPECT_EQ(54321, client->identity().clientUid);

    // The monitor tries again, though the ticket file hasn't changed.
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(ServerKey, "standin",
                                                                         ticketOf(54323));
    for (int i = 0; i < 2000 && client->identity().clientUid == 54321; ++i) passRound();
    EXPECT_EQ(54323, client->identity().clientUid);
  };
  InNewProcess(test, {.secure = true});
}

TEST(Start, SharesPagesOnlyInTheHostsIpcNamespace) {
  const auto test = [](standin::Cluster& cluster) {
    ASSERT_TRUE(Get(cluster, nullptr));
    EXPECT_EQ(ipcNamespace == HostsIpcNamespace, configuredLocalIO) << ipcNamespace;
  };
  for (const ino_t each : {HostsIpcNamespace, HostsIpcNamespace + 300, ino_t{0}}) {
    ipcNamespace = each;
    InNewProcess(test);
  }
}

TEST(Start, LeavesTheNextUserNothingOfTheFormerOne) {
  const auto test = [](standin::Cluster& cluster) {
    const auto client = Get(cluster, nullptr);
    ASSERT_TRUE(client);
    const auto logIn = [&](const Ticket& ticket) {
      Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(
          ServerKey, "standin", cluster.MakeTicket(ticket));
      EXPECT_EQ(0, client->UpdateCredentials());
      return client->identity();
    };
    const ProcessIdentity self = client->identity();
    EXPECT_TRUE(configuredLocalIO);
    Ticket former, next;
    former.mutable_usercreds()->set_uid(54321);
    former.mutable_usercreds()->add_gids(5001);
    former.add_impersonateduids(77);
    next.mutable_usercreds()->set_uid(54322);
    EXPECT_EQ((ProcessIdentity{54321, 5001, {5001}, true}), logIn(former));
    EXPECT_FALSE(configuredLocalIO) << "the shared pages are another user's";
    former.clear_impersonateduids();
    EXPECT_FALSE(logIn(former).scopedImpersonation) << "renewed without the limit";
    former.add_impersonateduids(77);
    EXPECT_TRUE(logIn(former).scopedImpersonation);
    EXPECT_EQ((ProcessIdentity{54322, self.clientGid, self.clientGids, false}), logIn(next));
    EXPECT_EQ("54322", client->userName());
  };
  InNewProcess(test, {.secure = true});
}

TEST(Start, NeedsNoLocationServiceForOneGivenServer) {
  InNewProcess([](standin::Cluster& cluster) {
    const std::unique_ptr<ClusterClient> client(
        ClusterClient::GetClient(nullptr, {.rootCid = 1,
                                           .fsIpAddr = INADDR_LOOPBACK,
                                           .fsPort = cluster.server(0).port(),
                                           .fsHostname = "host",
                                           .dontCache = true}));
    ASSERT_TRUE(client);
    GetRootRequest request;
    request.set_cid(1);
    ASSERT_EQ(0, client->AddCredentials(request.mutable_creds()));
    GetRootResponse reply;
    EXPECT_EQ(0, Send(client.get(), {.procedure = GetRootProc}, Fid::RootOf(1), request, &reply));
    FidMsg fid;
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(0, client->LookupFid("/vorl", &fid, true));
    }
    EXPECT_EQ(2, cluster.server(0).Calls(FileServerProgramId, PathWalkPlusProc)) << "no caches";

    // There is no location service that could name another master. So the client doesn't ask, and
    // gives up.
    cluster.server(0).Inject(FileServerProgramId, GetRootProc, {.drop = true});
    EXPECT_EQ(ECONNRESET, Send(client.get(), {.procedure = GetRootProc, .isUpdate = true},
                               Fid::RootOf(1), request, &reply));
    EXPECT_TRUE(cluster.rada().Log().empty());
    EXPECT_FALSE(client->dontCache_);
    EXPECT_EQ(0, expireCidCacheInSecs);
  });
}

TEST(Options, ShareATimeOutAmongThreeAttempts) {
  const struct {
    int seconds, result, perAttempt;
  } cases[] = {{30, 0, 9}, {29, -1, 9}, {0, -1, 9}, {904, 0, 300}, {905, -1, 300}};
  for (const auto& c : cases) {
    EXPECT_EQ(c.result, SetRpcTimeout(c.seconds)) << c.seconds;
    EXPECT_EQ(c.perAttempt, RpcBinding::timeoutSeconds_) << c.seconds;
  }
}

TEST(Options, TakeThePagePoolFromTheEnvironment) {
  const struct {
    const char *pages, *share;
    int total, readAhead;
  } cases[] = {{"1000", "25", 2560, 640}, {"4000", "101", 4000, 0}, {"x", "-1", 2560, 0}};
  for (const auto& c : cases) {
    setenv("VORL_CLIENT_SHMEM", c.pages, 1);
    setenv("VORL_CLIENT_RASHARE", c.share, 1);
    int total, readAhead;
    getEnvShMemVariables(2560, &total, &readAhead);
    EXPECT_EQ(c.total, total) << c.pages;
    EXPECT_EQ(c.readAhead, readAhead) << c.share;
  }
  unsetenv("VORL_CLIENT_SHMEM");
  unsetenv("VORL_CLIENT_RASHARE");
}

TEST(Options, ComeFromAJavaObjectThatLacksSome) {
  static std::map<std::string, jint> fields = {{"hardMount Z", 0},
                                               {"numWriters I", 3},
                                               {"flushInline Z", 1},
                                               {"allTrace Ljava/lang/String;", 1},
                                               {"spoofedGroup Ljava/lang/String;", 0}};
  static _jstring text;
  static _jclass type;
  static bool thrown;
  JNINativeInterface_ java = {};
  java.GetObjectClass = [](JNIEnv*, jobject) { return &type; };
  java.DeleteLocalRef = [](JNIEnv*, jobject) {};
  java.ExceptionClear = [](JNIEnv*) { thrown = false; };
  java.GetFieldID = [](JNIEnv*, jclass, const char* name, const char* signature) {
    EXPECT_FALSE(thrown);
    const auto field = fields.find(std::string(name) + " " + signature);
    thrown = field == fields.end();
    return thrown ? nullptr : reinterpret_cast<jfieldID>(&field->second);
  };
  java.GetIntField = [](JNIEnv*, jobject, jfieldID id) { return *reinterpret_cast<jint*>(id); };
  java.GetBooleanField = [](JNIEnv*, jobject, jfieldID id) -> jboolean {
    return *reinterpret_cast<jint*>(id);
  };
  java.GetObjectField = [](JNIEnv*, jobject, jfieldID id) -> jobject {
    return *reinterpret_cast<jint*>(id) ? &text : nullptr;
  };
  java.ExceptionCheck = [](JNIEnv*) -> jboolean { return thrown; };
  java.GetStringUTFChars = [](JNIEnv*, jstring, jboolean*) { return "debug"; };
  java.ReleaseStringUTFChars = [](JNIEnv*, jstring, const char*) {};
  JNIEnv env = {&java};
  _jobject object;

  const ClusterClientInitParams params = ReadJavaInitParams(&env, &object);
  EXPECT_FALSE(thrown);
  EXPECT_FALSE(params.hardMount);
  EXPECT_EQ(3, params.numWriters);
  EXPECT_TRUE(params.flushInline);
  EXPECT_EQ(2560, params.memPoolSize);
  EXPECT_EQ("root", params.spoofedUser);
  EXPECT_EQ("", params.spoofedGroup);
  EXPECT_EQ("debug", params.allTrace);
}

TEST(JavaMachine, KnowsAThreadUntilItEndsAndTriesUntilItDoes) {
  InNewProcess([](standin::Cluster&) {
    static JNINativeInterface_ natives = {};
    static JNIInvokeInterface_ calls = {};
    static JNIEnv env = {&natives};
    static JavaVM vm = {&calls};
    static int attached = 0, refusals = 3;
    natives.GetJavaVM = [](JNIEnv*, JavaVM** found) {
      *found = &vm;
      return JNI_OK;
    };
    calls.GetEnv = [](JavaVM*, void**, jint) { return JNI_EDETACHED; };
    calls.AttachCurrentThreadAsDaemon = [](JavaVM*, void** own, void*) {
      *own = &env;
      if (refusals-- > 0) return JNI_ENOMEM;
      ++attached;
      return JNI_OK;
    };
    calls.DetachCurrentThread = [](JavaVM*) {
      --attached;
      return JNI_OK;
    };

    EXPECT_EQ(nullptr, GetJniEnv());
    RecordJavaVm(&env);
    std::thread([] { EXPECT_EQ(&env, GetJniEnv()); }).join();
    EXPECT_EQ(-1, refusals);
    EXPECT_EQ(0, attached);
  });
}

}  // namespace
}  // namespace vorl::fs
