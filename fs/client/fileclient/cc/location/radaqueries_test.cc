#include <errno.h>
#include <gmock/gmock.h>

#include <functional>
#include <future>

#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/errors.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using rada::ClusterInfoProc;
using rada::ClusterInfoResponse;
using rada::ContainerLookupProc;
using rada::ContainerLookupResponse;
using rada::GetZkConnectStringProc;
using rada::GetZkConnectStringResponse;
using rada::ResolveUserProc;
using rada::ResolveUserResponse;
using rada::VolumeLookupProc;
using rada::VolumeLookupResponse;
using testing::ElementsAre;

constexpr uint64_t MB = 1 << 20;

class RadaQueries : public StandinTest {
 protected:
  RadaQueries() { Connect(&client_); }

  // Checks that the latest request has what `fill` sets, and nothing else.
  template <class Request>
  void ExpectRequest(int procedure, std::function<void(Request*)> fill) {
    // The credentials are filled in the same way as in the queries, so `fill` has to set only the
    // rest. Comparing the serialized form also finds a field that was sent but isn't expected.
    Request expected;
    client_.AddCredentials(expected.mutable_creds());
    fill(&expected);
    EXPECT_EQ(expected.SerializeAsString(), LastRequest<Request>(procedure).SerializeAsString());
  }

  LocatingClient client_{"standin"};
  CidCache& cache_ = client_.cidCache_;
};

TEST_F(RadaQueries, TellWhereContainersAre) {
  const uint32_t cids[] = {static_cast<uint32_t>(cluster_.AddContainer({2})), 1};
  // The first answer asks for another try. The caller must not notice: the result below is still 0
  // and the reply complete.
  Inject(ContainerLookupProc, {.status = ServerAsksToRetry});
  ContainerLookupResponse reply;
  EXPECT_EQ(0, cache_.getContainerInfo(cids, 2, &reply));
  ASSERT_EQ(2, reply.containers_size());
  EXPECT_EQ(cids[0], reply.containers(0).containerid());
  EXPECT_EQ(1, reply.containers(0).aservers_size());
  EXPECT_EQ(3, reply.containers(1).aservers_size());
  ExpectRequest<rada::ContainerLookupRequest>(ContainerLookupProc, [&](auto* request) {
    request->mutable_containerid()->Add(std::begin(cids), std::end(cids));
    request->set_iptype(INTERNAL_ONLY);
  });

  const uint32_t unknown = 77;
  EXPECT_EQ(ENOENT, cache_.getContainerInfo(&unknown, 1, &reply));
}

TEST_F(RadaQueries, TellTheSizeOfTheCluster) {
  const struct {
    const char* what;
    std::function<void(ClusterInfoResponse*)> answer;
    int err;
    uint64_t capacity, used;
  } kCases[] = {
      {"figures",
       [](auto* reply) {
         reply->set_clustercapacitysizemb(100);
         reply->set_clusteroccupiedsizemb(30);
       },
       0, 100 * MB, 30 * MB},
      {"more used than there is",
       [](auto* reply) {
         reply->set_clustercapacitysizemb(100);
         reply->set_clusteroccupiedsizemb(150);
       },
       0, 100 * MB, 100 * MB},
      {"one figure", [](auto* reply) { reply->set_clustercapacitysizemb(100); }, 0, 100 * MB, 0},
      {"no figures", [](auto*) {}, ENOENT, 0, 0},
      {"an error", [](auto* reply) { reply->set_status(EIO); }, EIO, 0, 0},
  };
  for (const auto& c : kCases) {
    Forge<ClusterInfoResponse>(ClusterInfoProc, [&c](ClusterInfoResponse* reply) {
      reply->Clear();
      c.answer(reply);
    });
    // Neither 0 nor an expected value, so the cases with an error show that the outputs are really
    // set to 0.
    uint64_t capacity = 7, used = 7;
    EXPECT_EQ(c.err, cache_.getDiskStatus(&capacity, &used)) << c.what;
    EXPECT_EQ(c.capacity, capacity) << c.what;
    EXPECT_EQ(c.used, used) << c.what;
  }
  // A caller may want neither figure. The forged error of the last case is used up by now, so this
  // is an ordinary request.
  EXPECT_EQ(0, cache_.getDiskStatus(nullptr, nullptr));
  ExpectRequest<rada::ClusterInfoRequest>(ClusterInfoProc, [](auto* request) {
    request->set_diskusageonly(true);
    request->set_iptype(INTERNAL_ONLY);
  });
}

// Covers the three sources of an answer: the volume's quota, the cluster's sizes in the same
// reply, and the separate question about the cluster. The two volumes use 12 and 5 MB, which makes
// the 17 MB expected for the cluster. `limited` uses more than its quota, so its 12 MB are cut to
// 10.
TEST_F(RadaQueries, TellTheSizeOfAFilesVolume) {
  const int limited = cluster_.AddVolume({.name = "limited", .quotaMB = 10, .usedMB = 12});
  const int open = cluster_.AddVolume({.name = "open", .usedMB = 5});
  const uint64_t all = 1 << 20;
  const struct {
    const char* what;
    int cid;
    std::function<void(VolumeLookupResponse*)> change;
    int err;
    uint64_t capacityMB, usedMB;
  } kCases[] = {
      {"quota", limited, [](auto*) {}, 0, 10, 10},
      {"no quota", open, [](auto*) {}, 0, all, 17},
      {"no volume", 4000, [](auto*) {}, 0, all, 17},
      {"no record", limited, [](auto* reply) { reply->clear_volinfo(); }, 0, all, 17},
      {"no usage", limited, [](auto* reply) { reply->mutable_volinfo()->clear_volquota(); }, ENOENT,
       0, 0},
      {"no figures", limited, [](auto* reply) { reply->Clear(); }, ENOENT, 0, 0},
      {"an error", limited, [](auto* reply) { reply->set_status(EIO); }, EIO, 0, 0},
  };
  for (const auto& c : kCases) {
    // Container 4000 belongs to no volume, so that case gets ENOENT and then asks for the cluster.
    // Without a volume record the quota reads as 0, which gives the cluster's sizes from the same
    // reply. An empty reply lacks those as well and ends in ENOENT.
    Forge<VolumeLookupResponse>(VolumeLookupProc, c.change);
    const FidMsg fid = standin::Catalog::RootOf(c.cid);
    uint64_t capacity = 7, used = 7;
    EXPECT_EQ(c.err, cache_.GetDiskStatusForFid(&fid, &capacity, &used)) << c.what;
    EXPECT_EQ(c.capacityMB * MB, capacity) << c.what;
    EXPECT_EQ(c.usedMB * MB, used) << c.what;
  }
  // This looks at the request of the last case, so that case has to be one that asks about
  // `limited`.
  ExpectRequest<rada::VolumeLookupRequest>(VolumeLookupProc, [=](auto* request) {
    request->set_rootcid(limited);
    request->set_needclusterinfo(true);
  });
  EXPECT_EQ(EINVAL, cache_.GetDiskStatusForFid(nullptr, nullptr, nullptr));
}

TEST_F(RadaQueries, FindTheCoordinationService) {
  const std::string where = standin::LocationService::ConnectString;
  EXPECT_EQ(where, cache_.getZkConnectString());
  EXPECT_EQ(0, Calls(ClusterInfoProc));

  // With the direct question refused, the text must come from the cluster's figures. The two calls
  // of ClusterInfoProc fit the two rounds of the loop, first for the disk usage only, then for
  // everything.
  Inject(GetZkConnectStringProc, {.refuse = 2});
  EXPECT_EQ(where, cache_.getZkConnectString()) << "an older server";
  EXPECT_EQ(2, Calls(GetZkConnectStringProc));
  EXPECT_EQ(2, Calls(ClusterInfoProc));

  Forge<GetZkConnectStringResponse>(GetZkConnectStringProc, [](auto* reply) { reply->Clear(); });
  // Both rounds must get an empty reply, hence two times. The method then has nowhere left to ask.
  Inject(ClusterInfoProc,
         {.times = 2, .status = 0, .forge = standin::Change<ClusterInfoResponse>([](auto* reply) {
                                     reply->Clear();
                                   })});
  EXPECT_EQ("", cache_.getZkConnectString());
}

// Tells three outcomes apart: a mounted volume, one that isn't mounted, which gives -ENOENT, that
// is -2, and an unknown one, which gives a positive ENOENT.
TEST_F(RadaQueries, FindWhereAVolumeIsMounted) {
  cluster_.AddVolume({.name = "home", .mountDir = "/home"});
  cluster_.AddVolume({.name = "spare"});
  FidMsg mount;
  // Starts as true, so that the check for `home` fails if the method doesn't write it.
  bool isRoot = true;
  EXPECT_EQ(0,
            cache_.GetVolumeMountPoint(cluster_.FindVolume({.name = "home"})->id, &mount, &isRoot));
  EXPECT_EQ(cluster_.FindVolume({.name = "home"})->mountFid.SerializeAsString(),
            mount.SerializeAsString());
  EXPECT_FALSE(isRoot);
  EXPECT_EQ(0, cache_.GetVolumeMountPoint(cluster_.FindVolume({.cid = 1})->id, &mount, &isRoot));
  EXPECT_TRUE(isRoot);
  EXPECT_EQ(
      -2, cache_.GetVolumeMountPoint(cluster_.FindVolume({.name = "spare"})->id, &mount, &isRoot));
  EXPECT_EQ(ENOENT, cache_.GetVolumeMountPoint(999, &mount, &isRoot));
}

TEST_F(RadaQueries, ResolveUsers) {
  cluster_.location().AddUser({"ann", 4001, {7, 8}, "sealed"});
  uid_t uid = 0;
  std::vector<gid_t> gids;
  std::string impersonation;
  // Only the first answer has this status. The lookup has to go on and succeed.
  Inject(ResolveUserProc, {.status = 119});
  ASSERT_EQ(0, cache_.GetUserInfoFromRADA("ann", &uid, &gids, &impersonation));
  EXPECT_EQ(4001, uid);
  EXPECT_THAT(gids, ElementsAre(7, 8));
  EXPECT_EQ("sealed", impersonation);

  EXPECT_EQ(ENOENT, cache_.GetUserInfoFromRADA("bob", &uid, &gids, &impersonation));
  Inject(ResolveUserProc, {.status = EOPNOTSUPP});
  EXPECT_EQ(EOPNOTSUPP, cache_.GetUserInfoFromRADA("ann", &uid, &gids, &impersonation));
  // Either part missing makes the user unusable, even though the server reports success. The plus
  // signs turn the lambdas into plain function pointers, which gives both the one type that the
  // list needs.
  for (void (*spoil)(CredentialsMsg*) : {+[](CredentialsMsg* creds) { creds->clear_uid(); },
                                         +[](CredentialsMsg* creds) { creds->clear_gids(); }}) {
    Forge<ResolveUserResponse>(ResolveUserProc,
                               [=](auto* reply) { spoil(reply->mutable_creds()); });
    EXPECT_EQ(ENOENT, cache_.GetUserInfoFromRADA("ann", &uid, &gids, &impersonation));
  }
}

// The credentials must be those that were passed in, since the server decides by them whose
// request it is. The client's own would go unnoticed in the result, so the request itself is
// checked.
TEST_F(RadaQueries, DeleteSnapshots) {
  const int id = cluster_.AddSnapshot("vorl.cluster.root", "monday").info.snapshotid();
  CredentialsMsg somebody;
  somebody.set_uid(4001);
  EXPECT_EQ(0, cache_.DeleteSnapshot(id, somebody));
  // The snapshot is gone by now. This is why a deletion must not be repeated behind the caller's
  // back.
  EXPECT_EQ(ENOENT, cache_.DeleteSnapshot(id, somebody));
  const auto request = LastRequest<rada::SnapshotRemoveRequest>(rada::SnapshotRemoveProc);
  EXPECT_EQ(somebody.SerializeAsString(), request.creds().SerializeAsString());
}

TEST_F(RadaQueries, ListTheContainersOfAVolume) {
  const int second = cluster_.AddContainer();
  rada::VolumeContainersMapResponse reply;
  // Starting at container 2 leaves out container 1, so only the added one is listed.
  ASSERT_EQ(0, cache_.ListVolumeContainers(1, 2, &reply));
  ASSERT_EQ(1, reply.containers_size());
  EXPECT_EQ(second, reply.containers(0).containerid());
  ExpectRequest<rada::VolumeContainersMapRequest>(rada::VolumeContainersMapProc, [](auto* request) {
    request->set_namecontainer(1);
    request->set_startcontainerid(2);
    request->set_iptype(INTERNAL_ONLY);
  });

  // Without a hard mount the client may give up. The dropped request then has to come back as an
  // error instead of being tried for long.
  client_.cidCache_.setHardMount(false);
  Inject(rada::VolumeContainersMapProc, {.drop = true});
  EXPECT_EQ(ECONNRESET, cache_.ListVolumeContainers(1, 2, &reply)) << "the caller has other plans";
}

// If a server works on a request for seconds, the client must not go on to another, which would
// begin anew.
TEST(RadaWork, IsDoneOnce) {
  // Declared before the client, so that the servers are still there when the client is destroyed.
  StandinRig rig({.radas = 2});
  LocatingClient client("standin");
  CidCache& cache = client.cidCache_;
  cache.rada().unreachableRadaDir_ = rig.cluster_.installRoot().path() + "/radainfo";
  uint64_t radas[2], fsId = 0;
  for (int i = 0; i < 2; ++i) {
    // A server is passed as one number, with the address in the upper 32 bits and the port in the
    // lower ones.
    radas[i] = uint64_t{INADDR_LOOPBACK} << 32 | rig.cluster_.rada(i).port();
  }
  uint32_t root = 0;
  ASSERT_EQ(0, cache.Init("vorl.cluster.root", 2, radas, &root, false));
  const int snapshot = rig.cluster_.AddSnapshot("vorl.cluster.root", "monday").info.snapshotid();
  int server = 0, err = 0;
  RpcBinding* const binding = cache.GetBinding(root, true, &server, &err);
  bool flag;

  // The order counts: registering fills in `fsId`, which the heartbeat after it sends. The lambdas
  // capture by reference and so see the value of that moment.
  const struct {
    int procedure;
    std::function<int()> work;
  } kCases[] = {
      {rada::SnapshotRemoveProc, [&] { return cache.DeleteSnapshot(snapshot, {}); }},
      {rada::ContainerOnFileServerFailProc,
       [&] { return cache.ReportNodeFailure(root, binding, server); }},
      {rada::FileServerRegisterProc,
       [&] { return cache.RegisterPosixClient("/mnt", 0, &fsId, &flag, false, 30); }},
      {rada::FileServerHeartbeatProc,
       [&] { return cache.PosixClientHeartbeat(fsId, &flag, false); }},
  };
  standin::Node& node = rig.cluster_.rada();
  for (const auto& c : kCases) {
    node.Inject(RadaProgramId, c.procedure, {.delayMillis = standin::Fault::Long});
    // Needs a thread of its own, as this one has to move the time on while the call waits. A
    // deferred call would start only at `get`, and no request would ever arrive to be waited for.
    auto result = std::async(std::launch::async, c.work);
    // Time may pass only once the request is at the server. Otherwise the test could end without
    // the client having waited at all.
    EXPECT_TRUE(node.WaitForDelayed(1));
    // Enough time passes for an impatient client to try again. The delay has to end before `get`,
    // which waits for the answer.
    for (int i = 0; i < 100; ++i) PassRpcTime();
    node.EndDelays();
    EXPECT_EQ(0, result.get()) << c.procedure;
    EXPECT_EQ(1, node.Calls(RadaProgramId, c.procedure)) << c.procedure;
    // The first server must have been called exactly once and the second not at all. A result of 0
    // alone wouldn't show a repeated request.
    EXPECT_EQ(0, rig.cluster_.rada(1).Calls(RadaProgramId, c.procedure)) << c.procedure;
  }
}

}  // namespace
}  // namespace vorl::fs
