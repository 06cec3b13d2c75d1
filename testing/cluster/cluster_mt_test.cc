#include "testing/cluster/cluster.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <thread>

#include "fs/common/security/clusterconf.h"
#include "fs/common/security/security.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "testing/cluster/secure_client.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;

template <class Reply, class Request>
Reply Ask(const Node& rada, int procedure, const Request& request) {
  return PlainClient(rada.port()).Call<Reply>(RadaProgramId, procedure, request);
}

// Returns the servers that a client may use, such as "2* 0 1?": "*" marks the master, and "?" a
// server that clients can't reach. If the status isn't 0, returns that.
std::string Show(int status, const rada::ContainerInfo& info) {
  std::string text;
  for (const Server& server : info.aservers()) {
    text += text.empty() ? "" : " ";
    text += std::to_string(server.serverid() - 1);
    if (server.serverid() == info.mserver().serverid()) text += '*';
    for (const Server& unreachable : info.unreachableservers()) {
      if (server.serverid() == unreachable.serverid()) text += '?';
    }
  }
  return status == 0 ? text : "status " + std::to_string(status);
}

std::string LookUp(Cluster& cluster, int cid, int rada = 0) {
  rada::ContainerLookupRequest request;
  request.add_containerid(cid);
  const auto reply =
      Ask<rada::ContainerLookupResponse>(cluster.rada(rada), rada::ContainerLookupProc, request);
  return Show(reply.status(), reply.containers(0));
}

std::string ReportFailure(Cluster& cluster, int cid, int server, int rada = 0) {
  rada::ContainerOnFileServerFailRequest request;
  request.set_containerid(cid);
  request.mutable_fileserver()->set_host(INADDR_LOOPBACK);
  request.mutable_fileserver()->set_port(cluster.server(server).port());
  const auto reply = Ask<rada::ContainerOnFileServerFailResponse>(
      cluster.rada(rada), rada::ContainerOnFileServerFailProc, request);
  return Show(reply.status(), reply.container());
}

TEST(Cluster, TellsWhereContainersAre) {
  Cluster cluster({.servers = 4});
  EXPECT_EQ(LookUp(cluster, 1), "2 1 0*");
  const int cid = cluster.AddContainer({3, 0});
  EXPECT_EQ(LookUp(cluster, cid), "0 3*");
  cluster.PlaceContainer(cid, {1, 3, 2});
  EXPECT_EQ(LookUp(cluster, cid), "2 3 1*");
  EXPECT_EQ(LookUp(cluster, cid + 1), "status 2");
}

TEST(Cluster, FailsOver) {
  Cluster cluster;
  const int cid = cluster.AddContainer({2, 0, 1});
  EXPECT_EQ(ReportFailure(cluster, cid, 2), "status 11");

  cluster.KillServer(2);
  EXPECT_THROW(PlainClient(cluster.server(2).port()), std::system_error);
  EXPECT_EQ(ReportFailure(cluster, cid, 2), "1 0");
  EXPECT_EQ(LookUp(cluster, cid), "1 0*");

  cluster.KillServer(0, Seen::Alive);
  EXPECT_EQ(ReportFailure(cluster, cid, 0), "status 11");
  cluster.KillServer(0, Seen::Unreachable);
  EXPECT_EQ(ReportFailure(cluster, cid, 0), "1 0?");
  EXPECT_EQ(LookUp(cluster, cid), "1* 0?");
  cluster.KillServer(0);
  cluster.KillServer(1);
  EXPECT_EQ(ReportFailure(cluster, cid, 1), "");
  EXPECT_EQ(LookUp(cluster, cid), "");

  cluster.ReviveServer(2);
  EXPECT_EQ(LookUp(cluster, cid), "2");
  cluster.ReviveServer(1);
  EXPECT_EQ(LookUp(cluster, cid), "1 2*");
}

TEST(Cluster, HasOneMasterOfItsLocationService) {
  Cluster cluster({.radas = 3});
  EXPECT_EQ(LookUp(cluster, 1, 1), "2 1 0*");
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 0), "status 11");
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 1), "status 30");
  cluster.location().MoveMaster(2);
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 2), "status 11");
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 0), "status 30");
  cluster.KillRada(2);
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 0), "status 11");
  cluster.ReviveRada(2);
  EXPECT_EQ(ReportFailure(cluster, 1, 0, 2), "status 30");
}

TEST(Cluster, AnswersTheFirstCallOfAClient) {
  Cluster cluster({.radas = 3});
  cluster.KillRada(1);
  rada::ContainerRootLookupRequest request;
  request.set_rootpath("vorl.cluster.root");
  request.set_wantmirror(true);
  request.set_wantradaips(true);
  request.set_wantclienttopo(true);
  request.set_needzkinfo(true);
  using Reply = rada::ContainerRootLookupResponse;
  Reply reply = Ask<Reply>(cluster.rada(), rada::ContainerRootLookupProc, request);
  EXPECT_EQ(Show(reply.status(), reply.container()), "2 1 0*");
  EXPECT_EQ(reply.container().containerid(), 1);
  EXPECT_EQ(reply.clienttopo(), "/d/r");
  EXPECT_EQ(reply.zkconnectstring(), LocationService::ConnectString);
  ASSERT_EQ(reply.ipports_size(), 3);
  EXPECT_EQ(reply.ipports(1).port(), cluster.rada(2).port());
  EXPECT_EQ(reply.ipports(2).port(), cluster.rada(1).port());
  ASSERT_EQ(reply.unreachableipports_size(), 1);
  EXPECT_EQ(reply.unreachableipports(0).port(), cluster.rada(1).port());

  request.set_rootpath("unheard of");
  EXPECT_EQ(Ask<Reply>(cluster.rada(), rada::ContainerRootLookupProc, request).status(), ENOENT);
  request.clear_rootpath();
  EXPECT_EQ(Ask<Reply>(cluster.rada(), rada::ContainerRootLookupProc, request).status(), 0);
}

TEST(Cluster, FindsMirrorsForThoseThatWantThem) {
  Cluster cluster;
  const int homes = cluster.AddVolume({.name = "homes"});
  const int mirror = cluster.AddVolume(
      {.name = "copy", .sourceVolume = "homes", .sourceCluster = "elsewhere"}, {1});
  struct Case {
    const char* what;
    const char* name;
    bool wantMirror;
    const char* cluster;
    int found, mirrorFound;
    bool isMirror;
  };
  const Case kCases[] = {
      {"writable", "homes", false, "", homes, 0, false},
      {"mirror", "homes", true, "elsewhere", homes, mirror, true},
      {"mirror of another cluster", "homes", true, "nowhere", homes, 0, false},
      {"mirror by its own name", "copy", false, "", mirror, 0, true},
  };
  for (const Case& c : kCases) {
    rada::ContainerRootLookupRequest request;
    request.set_rootpath(c.name);
    request.set_wantmirror(c.wantMirror);
    if (*c.cluster) request.set_srcclustername(c.cluster);
    const auto reply = Ask<rada::ContainerRootLookupResponse>(
        cluster.rada(), rada::ContainerRootLookupProc, request);
    EXPECT_EQ(reply.status(), 0) << c.what;
    EXPECT_EQ(reply.container().containerid(), c.found) << c.what;
    EXPECT_EQ(reply.mirrorcontainers_size(), reply.mirrorvolprops_size()) << c.what;
    const int found = reply.mirrorcontainers_size() ? reply.mirrorcontainers(0).containerid() : 0;
    EXPECT_EQ(found, c.mirrorFound) << c.what;
    EXPECT_EQ(reply.ismirror(), c.isMirror) << c.what;
    EXPECT_EQ(reply.srcclustername(), c.isMirror ? "elsewhere" : "") << c.what;
  }
}

TEST(Cluster, DescribesVolumes) {
  Cluster cluster({.capacityMB = 100});
  const int root =
      cluster.AddVolume({.name = "homes", .mountDir = "/homes", .quotaMB = 10, .usedMB = 12});
  const int more = cluster.AddContainer({}, "homes");

  rada::VolumeLookupRequest lookup;
  lookup.set_rootcid(more);
  lookup.set_needclusterinfo(true);
  const auto found =
      Ask<rada::VolumeLookupResponse>(cluster.rada(), rada::VolumeLookupProc, lookup);
  EXPECT_EQ(found.status(), 0);
  EXPECT_EQ(found.volinfo().volproperties().volumequotasizemb(), 10u);
  EXPECT_EQ(found.volinfo().volquota().volumequotasizemb(), 10);
  EXPECT_EQ(found.volinfo().volquota().volumeusedsizemb(), 12);
  EXPECT_EQ(found.clustercapacitysizemb(), 100u);
  EXPECT_EQ(found.clusteroccupiedsizemb(), 12u);

  rada::VolumePropertiesLookupRequest properties;
  properties.set_volumeid(found.volinfo().volumeid());
  const auto described = Ask<rada::VolumePropertiesLookupResponse>(
      cluster.rada(), rada::VolumePropertiesLookupProc, properties);
  EXPECT_EQ(described.status(), 0);
  EXPECT_EQ(described.volproperties().volumename(), "homes");
  EXPECT_TRUE(described.volproperties().mounted());
  EXPECT_EQ(described.volproperties().mountdirfid().cid(), 1u);

  rada::VolumeContainersMapRequest map;
  map.set_namecontainer(root);
  map.set_numcontainers(1);
  const auto page = [&] {
    return Ask<rada::VolumeContainersMapResponse>(cluster.rada(), rada::VolumeContainersMapProc,
                                                  map);
  };
  EXPECT_EQ(page().containers(0).containerid(), root);
  EXPECT_TRUE(page().hasmorecontainers());
  map.set_startcontainerid(root + 1);
  EXPECT_EQ(page().containers(0).containerid(), more);
  EXPECT_FALSE(page().hasmorecontainers());
}

TEST(Cluster, TakesAndRemovesSnapshots) {
  Cluster cluster;
  cluster.AddVolume({.name = "homes"});
  const int cid = cluster.AddContainer({2}, "homes");
  const Snapshot snapshot = cluster.AddSnapshot("homes", "monday");
  const int copy = snapshot.containers.at(cid);
  EXPECT_GT(copy, 256'000'048);
  EXPECT_EQ(LookUp(cluster, copy), "2*");

  GetRootRequest getRoot;
  getRoot.set_cid(copy);
  const auto statusOf = [&](int server) {
    return PlainClient(cluster.server(server).port())
        .Call<GetRootResponse>(FileServerProgramId, GetRootProc, getRoot)
        .status();
  };
  EXPECT_EQ(statusOf(2), 0);
  EXPECT_EQ(statusOf(1), ENODEV);

  rada::SnapshotRemoveRequest byName, byId;
  byName.set_rwvolumename("homes");
  byName.set_snapshotname("monday");
  byId.set_snapshotid(snapshot.info.snapshotid());
  const auto remove = [&](const rada::SnapshotRemoveRequest& request) {
    return Ask<rada::SnapshotRemoveResponse>(cluster.rada(), rada::SnapshotRemoveProc, request)
        .status();
  };
  EXPECT_EQ(remove(byName), 0);
  EXPECT_EQ(remove(byId), ENOENT);
  EXPECT_EQ(LookUp(cluster, copy), "status 2");
}

TEST(Cluster, HandsCommandsToClientsOnce) {
  Cluster cluster;
  rada::FileServerCommand command;
  command.set_work(rada::FileServerCommand::SERVER_REGISTRATION);
  cluster.location().QueueCommand(command);
  const auto registered = Ask<rada::FileServerRegisterResponse>(
      cluster.rada(), rada::FileServerRegisterProc, rada::FileServerRegisterRequest());
  EXPECT_TRUE(registered.isposixclientsupported());
  EXPECT_EQ(registered.fileservercmds_size(), 1);
  const auto beat = [&] {
    return Ask<rada::FileServerHeartbeatResponse>(cluster.rada(), rada::FileServerHeartbeatProc,
                                                  rada::FileServerHeartbeatRequest());
  };
  EXPECT_EQ(beat().fileservercmds_size(), 0);
  cluster.location().QueueCommand(command);
  EXPECT_EQ(beat().fileservercmds(0).work(), command.work());

  const auto answer =
      PlainClient(cluster.nfsMonitor().port())
          .Call<NFSMonResponse>(NFSServerMonitorProgramId, NFSMonProc, NFSMonRequest());
  EXPECT_EQ(answer.status(), 0);
}

TEST(Cluster, KnowsUsersAndKeys) {
  Cluster cluster({.serverKey = std::string(32, 'k')});
  cluster.location().AddUser({.name = "mary", .uid = 1000, .gids = {100, 10}});
  rada::ResolveUserRequest request;
  const auto resolve = [&](const char* name) {
    request.set_username(name);
    return Ask<rada::ResolveUserResponse>(cluster.rada(), rada::ResolveUserProc, request);
  };
  EXPECT_EQ(resolve("mary").creds().uid(), 1000u);
  EXPECT_THAT(resolve("mary").creds().gids(), ElementsAre(100, 10));
  EXPECT_EQ(resolve("john").status(), ENOENT);
  const auto key = Ask<rada::GetServerKeyResponse>(cluster.rada(), rada::GetServerKeyProc,
                                                   rada::GetServerKeyRequest());
  EXPECT_EQ(key.serverkey().key().size(), 32u);
}

TEST(Cluster, HasAClustersFile) {
  Cluster cluster({.name = "c1", .radas = 2, .addresses = {"127.0.0.1", "127.0.0.2"}});
  ClusterConfParser parser(nullptr);
  const ClusterConfEntry* entry = parser.FindEntry("c1");
  ASSERT_TRUE(entry);
  ASSERT_EQ(entry->vec_.size(), 2u);
  EXPECT_THAT(entry->vec_[1].GetIPs(), ElementsAre(0x7f000001, 0x7f000002));
  EXPECT_EQ(entry->vec_[1].GetPort(), cluster.rada(1).port());
  PlainClient second(cluster.rada(1).port(), "127.0.0.2");
}

TEST(Cluster, IsSecureIfItShouldBe) {
  Cluster cluster({.name = "c1", .secure = true});
  ClusterConfParser(nullptr).FindEntry("c1");
  Security* security = Security::GetSecurityInstance();
  EXPECT_TRUE(security->vorlClusterOptions().IsSecurityEnabled("c1"));
  TicketAndKey ticket;
  ASSERT_EQ(security->GetTicketAndKeyForCluster(ServerKey, "c1", &ticket), 0);
  EXPECT_EQ(ticket.usercreds().uid(), getuid());

  SecureClient client(cluster.server().port(), ticket);
  GetRootRequest request;
  request.set_cid(1);
  const auto reply = client.Call<GetRootResponse>(FileServerProgramId, GetRootProc, request);
  EXPECT_EQ(reply.status(), 0);
  EXPECT_THROW(PlainClient(cluster.server().port())
                   .Call<GetRootResponse>(FileServerProgramId, GetRootProc, request),
               std::runtime_error);

  ASSERT_EQ(security->LoadVorlServerTicketEntries(), 0);
  ASSERT_EQ(security->GetTicketAndKeyForCluster(RadaKey, "c1", &ticket), 0);
  Ticket forMonitor;
  *forMonitor.mutable_usercreds() = ticket.usercreds();
  SecureClient(cluster.nfsMonitor().port(),
               MakeTicket(forMonitor, ticket.userkey().key(), KefsUtilKey));
}

TEST(Cluster, DiesAndRevivesUnderLoad) {
  Cluster cluster;
  std::atomic<bool> done{false};
  std::vector<std::thread> clients;
  for (int i = 0; i < 4; ++i) {
    clients.emplace_back([&, i] {
      while (!done) {
        const int cid = cluster.AddContainer();
        EXPECT_NE(LookUp(cluster, cid), "status 3");
        ReportFailure(cluster, cid, i % 3);
      }
    });
  }
  for (int round = 0; round < 10; ++round) {
    cluster.KillServer(round % 3);
    cluster.rada().WaitForCalls(RadaProgramId, rada::ContainerLookupProc, 10 * round);
    cluster.ReviveServer(round % 3);
  }
  done = true;
  for (std::thread& client : clients) client.join();
  EXPECT_THAT(cluster.rada().Complaints(), testing::IsEmpty());
}

}  // namespace
}  // namespace vorl::fs::standin
