#include "fs/client/fileclient/cc/core/startup.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <map>
#include <thread>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/java_params.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

// The start happens once, so each test of it has a process of its own.
void InNewProcess(void (*test)(standin::Cluster&)) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [test] {
    ClientRig::clock();
    {
      standin::Cluster cluster;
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
  return std::unique_ptr<ClusterClient>(ClusterClient::GetClient(
      nullptr, "standin", &rada, 1, 0, 0, 0, nullptr, nullptr, false, params, err));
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
    EXPECT_EQ(100 << 20, TABLE_CACHE_MAX_LRU_SIZE);
    EXPECT_EQ(4099, TabletLRUlimit);
    EXPECT_EQ(77, expireCidCacheInSecs);
    CredentialsMsg creds;
    ASSERT_EQ(0, client->AddCredentials(&creds));
    EXPECT_TRUE(creds.loginseperateauditpath());
    EXPECT_TRUE(creds.has_isprivilegedprocess() && !creds.isprivilegedprocess());
  });
}

TEST(Start, NeedsNoLocationServiceForOneGivenServer) {
  InNewProcess([](standin::Cluster& cluster) {
    const std::unique_ptr<ClusterClient> client(ClusterClient::GetClient(
        nullptr, nullptr, nullptr, 0, 1, INADDR_LOOPBACK, cluster.server(0).port(), "host", nullptr,
        true, nullptr, nullptr));
    ASSERT_TRUE(client);
    GetRootRequest request;
    request.set_cid(1);
    ASSERT_EQ(0, client->AddCredentials(request.mutable_creds()));
    GetRootResponse reply;
    EXPECT_EQ(0, Send(client.get(), {.procedure = GetRootProc}, Fid::RootOf(1), request, &reply));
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
  static std::map<std::string, jint> fields = {
      {"hardMount Z", 0}, {"numWriters I", 3}, {"flushInline Z", 1}};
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
  JNIEnv env = {&java};
  _jobject object;

  const ClusterClientInitParams params = ReadJavaInitParams(&env, &object);
  EXPECT_FALSE(thrown);
  EXPECT_FALSE(params.hardMount);
  EXPECT_EQ(3, params.numWriters);
  EXPECT_TRUE(params.flushInline);
  EXPECT_EQ(2560, params.memPoolSize);
  EXPECT_EQ("root", params.spoofedUser);
}

}  // namespace
}  // namespace vorl::fs
