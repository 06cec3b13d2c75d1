#include "fs/client/fileclient/cc/location/cidcache.h"

#include <gmock/gmock.h>

#include <functional>
#include <thread>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/errors.h"
#include "fs/common/install_root_testing.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Ge;
using ::testing::IsEmpty;
using ::testing::Le;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;

void Pass(int seconds) {
  ManualClock::ForGood().Advance(seconds * 1000);
}

// A cluster with nine file servers, which have the numbers 0 to 8.
struct Rig : StandinRig {
  Rig() : StandinRig({.servers = 9}) { clock().TakeSleeps(); }

  // Lets the location service say something else of a container.
  void ForgeInfo(int cid, const std::function<void(rada::ContainerInfo*)>& edit) {
    const auto forge = standin::Change<rada::ContainerLookupResponse>([cid, edit](auto* reply) {
      if (reply->containers(0).containerid() == cid) edit(reply->mutable_containers(0));
    });
    Inject(rada::ContainerLookupProc, {.times = 100, .forge = forge});
  }

  int Lookups() { return Calls(rada::ContainerLookupProc); }
};

// A client, and what happens to its requests.
struct User {
  explicit User(Rig* rig) : cluster(rig->cluster_) { rig->Connect(&client); }

  // The server that a request goes to, or minus the error.
  int Ask(uint32_t cid, bool isUpdate) {
    int err = 0;
    binding = cache.GetBinding(cid, isUpdate, &serverId, &err);
    if (!binding) return -err;
    int number = 0;
    while (cluster.server(number).port() != binding->port_) ++number;
    return number;
  }
  int Read(uint32_t cid) { return Ask(cid, false); }
  int Update(uint32_t cid) { return Ask(cid, true); }

  // These report that the latest request got no answer, or the answer that the container isn't
  // there.
  void NoAnswer(uint32_t cid) { cache.RemoveServer(cid, false, serverId); }
  void Refused(uint32_t cid) { cache.HandleEnodevForCid(cid, binding, false, serverId); }

  // Makes the client believe that a server is down. Uses a container that has nothing to do with
  // the test.
  void Down(int server) {
    const int other = cluster.AddContainer({server, 8});
    ASSERT_EQ(server, Read(other));
    NoAnswer(other);
  }

  standin::Cluster& cluster;
  LocatingClient client{"standin"};
  CidCache& cache = client.cidCache_;
  RpcBinding* binding = nullptr;
  int serverId = 0;
};

TEST(CidCache, ChoosesTheServer) {
  using Info = rada::ContainerInfo;
  const struct {
    const char* what;
    std::function<void(Info*)> edit;  // changes the answer, which has the master 1, then 0 and 2
    std::function<void(User&, int cid)> before;
    int read, update;
  } kCases[] = {
      {"the nearest for reads, the master for updates", {}, {}, 0, 1},
      {"the nearest after a move",
       {},
       [](User& user, int) { user.cache.setMyTopology("/d/r/s0/s1/s2"); },
       2,
       1},
      {"none that is down", {}, [](User& user, int) { user.Down(0); }, 1, 1},
      {"one that was down for 5 minutes, if it is still listed",
       {},
       [](User& user, int) {
         user.Down(0);
         Pass(300);
       },
       0,
       1},
      {"none that is slow",
       {},
       [](User& user, int cid) {
         user.Read(cid);
         user.cache.MarkSlow(user.serverId);
       },
       1,
       1},
      {"a slow one, if others don't reach the rest",
       [](Info* info) {
         for (int i : {1, 2}) *info->add_unreachableservers() = info->aservers(i);
       },
       [](User& user, int cid) {
         user.Read(cid);
         user.cache.MarkSlow(user.serverId);
       },
       2, 1},
      {"none that has refused 10 seconds ago",
       {},
       [](User& user, int cid) {
         user.Read(cid);
         user.Refused(cid);
         Pass(10);
       },
       1,
       1},
      {"one that has refused a minute ago",
       {},
       [](User& user, int cid) {
         user.Read(cid);
         user.Refused(cid);
         Pass(61);
       },
       0,
       1},
      {"the master, if no replica is left",
       [](Info* info) { info->mutable_aservers()->DeleteSubrange(0, 1); },
       [](User& user, int) {
         user.Down(0);
         user.Down(2);
       },
       1, 1},
      {"one that others don't reach comes last",
       [](Info* info) {
         info->mutable_aservers()->SwapElements(1, 2);
         *info->add_unreachableservers() = info->aservers(2);
       },
       {},
       1,
       1},
      {"none without an address",
       [](Info* info) { info->mutable_aservers(1)->clear_ips(); },
       {},
       1,
       1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({1, 0, 2});
    if (c.edit) rig.ForgeInfo(cid, c.edit);
    if (c.before) c.before(user, cid);
    EXPECT_EQ(c.read, user.Read(cid));
    EXPECT_EQ(c.update, user.Update(cid));
    EXPECT_THAT(ManualClock::ForGood().TakeSleeps(), IsEmpty());
  }
}

TEST(CidCache, TellsServersApartWithoutAsking) {
  Rig rig;
  User user(&rig), other(&rig);
  const int cids[] = {rig.cluster_.AddContainer({1, 0}), rig.cluster_.AddContainer({1, 2}),
                      rig.cluster_.AddContainer({2, 0})};
  const auto name = [&](int i, bool isUpdate) { return user.cache.ServerOf(cids[i], isUpdate); };
  const int lookups = rig.Lookups();
  EXPECT_NE(name(0, true), name(1, true)) << "not known yet";
  EXPECT_EQ(lookups, rig.Lookups());

  for (const int cid : cids) user.Update(cid);
  other.Update(cids[0]);
  EXPECT_EQ(name(0, true), name(1, true));
  EXPECT_NE(name(0, true), name(2, true));
  EXPECT_EQ(name(0, false), name(2, false));
  EXPECT_EQ(name(0, true), other.cache.ServerOf(cids[0], true));
  user.Down(1);
  EXPECT_EQ(name(0, true), name(1, true));
  EXPECT_EQ(name(1, false), name(2, true));
}

// Each cluster numbers its own containers.
TEST(CidCache, ABusyContainerHasANameOfItsOwnInItsCluster) {
  Rig rig, second;
  User user(&rig), other(&second);
  const int cid = rig.cluster_.AddContainer({1}), neighbour = rig.cluster_.AddContainer({1});
  ASSERT_EQ(cid, second.cluster_.AddContainer({1}));
  for (const int known : {cid, neighbour}) user.Update(known);
  other.Update(cid);
  const ServerName server = user.cache.ServerOf(cid, true);
  const ServerName there = other.cache.ServerOf(cid, true);
  const ServerName busy = user.cache.busyPlaces().Add(cid, 0);
  EXPECT_EQ(busy, user.cache.ServerOf(cid, true));
  EXPECT_EQ(server, user.cache.ServerOf(neighbour, true));
  EXPECT_EQ(there, other.cache.ServerOf(cid, true));
  user.cache.busyPlaces().Remove(busy);
  EXPECT_EQ(server, user.cache.ServerOf(cid, true));
}

TEST(CidCache, SticksToANewMasterForHalfAnHour) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({1, 0, 2});
  ASSERT_EQ(1, user.Update(cid));
  rig.cluster_.KillServer(1);
  rig.cluster_.PlaceContainer(cid, {2, 0});
  const int former = user.serverId;
  EXPECT_EQ(0, user.cache.ReportNodeFailure(cid, user.binding, former));
  EXPECT_FALSE(user.cache.IsServerAlive(former)) << "other containers needn't find out";
  EXPECT_EQ(2, user.Update(cid));
  Pass(1799);
  EXPECT_EQ(2, user.Read(cid)) << "others may lag behind";
  Pass(1);
  EXPECT_EQ(0, user.Read(cid));
}

// Every look-up of a volume's name brings the location of its root.
TEST(CidCache, ALocationThatComesAgainStaysPinnedAndSticking) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddVolume({.name = "v"}, {1, 0, 2});
  const auto comesAgain = [&] {
    uint32_t root = 0;
    user.cache.RemoveVolume("v");
    EXPECT_EQ(0, user.cache.GetCidForVolume("v", VolLinkAttrTypeWritable, &root, nullptr));
  };
  ASSERT_EQ(1, user.Update(cid));
  rig.cluster_.KillServer(1);
  rig.cluster_.PlaceContainer(cid, {2, 0});
  EXPECT_EQ(0, user.cache.ReportNodeFailure(cid, user.binding, user.serverId));
  comesAgain();
  EXPECT_EQ(2, user.Read(cid));

  user.cache.setNoDelete(cid, true);
  comesAgain();
  const int lookups = rig.Lookups();
  user.cache.RemoveEntryForCid(cid);
  EXPECT_EQ(2, user.Read(cid));
  EXPECT_EQ(lookups, rig.Lookups());
}

// The container moves from the servers 1, 0 and 2 to server 3. All four stay alive.
TEST(CidCache, FindsAContainerThatHasMoved) {
  using Step = std::function<void(User&, int cid)>;
  const Step pin = [](User& user, int cid) { user.cache.setNoDelete(cid, true); };
  const Step failOver = [](User& user, int cid) {
    user.Update(cid);
    user.cluster.KillServer(1);
    user.cluster.PlaceContainer(cid, {2, 0});
    user.cache.ReportNodeFailure(cid, user.binding, user.serverId);
  };
  const Step pinnedFailOver = [&](User& user, int cid) {
    failOver(user, cid);
    pin(user, cid);
  };
  const auto report = [](bool isUpdate, bool refused) -> Step {
    return [=](User& user, int cid) {
      user.Ask(cid, isUpdate);
      EXPECT_EQ(0, user.cache.ReportNodeFailure(cid, user.binding, user.serverId, refused));
    };
  };
  const auto refuseReads = [](int count) -> Step {
    return [=](User& user, int cid) {
      for (int i = 0; i < count; ++i) {
        user.Read(cid);
        user.Refused(cid);
      }
    };
  };
  const Step refuseUpdate = [](User& user, int cid) {
    user.Update(cid);
    user.cache.HandleEnodevForCid(cid, user.binding, true, user.serverId);
  };
  const Step drop = [](User& user, int cid) { user.cache.RemoveEntryForCid(cid); };
  const struct {
    const char* what;
    Step before, after;  // the move
    int read;
  } kCases[] = {
      {"the location is dropped", {}, drop, 3},

      {"the master refuses, and is reported", {}, report(true, true), 3},
      {"it was only silent", {}, report(true, false), 0},
      {"who refuses isn't the master", {}, report(false, true), 0},
      {"the master of a pinned one refuses", pin, report(true, true), 0},
      {"a new master refuses", failOver, report(true, true), 3},
      {"a new master was only silent", failOver, report(true, false), 2},

      {"the master doesn't have it for an update", {}, refuseUpdate, 3},
      {"nor the master of a pinned one", pin, refuseUpdate, 0},
      {"two replicas don't have it", {}, refuseReads(2), 2},
      {"no replica has it", {}, refuseReads(3), 3},
      {"none but one that is down", [](User& user, int) { user.Down(2); }, refuseReads(2), 3},
      {"the first to say so is the only one alive",
       [](User& user, int) {
         user.Down(0);
         user.Down(2);
       },
       refuseReads(1), 1},
      {"no replica of a pinned one has it", pin, refuseReads(3), 0},
      {"a new master doesn't have it", failOver, refuseReads(1), 3},
      {"nor the new master of a pinned one", pinnedFailOver, refuseReads(1), 2},
      {"a late answer of another replica", failOver,
       [](User& user, int cid) {
         user.Read(user.cluster.AddContainer({0}));
         user.Refused(cid);
       },
       2},

      {"pinned in time", pin, [](User&, int) { Pass(expireCidCacheInSecs + 1); }, 0},
      {"pinned too late", [](User&, int) { Pass(expireCidCacheInSecs + 1); }, pin, 3},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({1, 0, 2});
    ASSERT_EQ(0, user.Read(cid));
    if (c.before) c.before(user, cid);
    rig.cluster_.PlaceContainer(cid, {3});
    c.after(user, cid);
    EXPECT_EQ(c.read, user.Read(cid));
  }
}

TEST(CidCache, AVolumeNameGoesWithItsLocation) {
  Rig rig;
  User user(&rig);
  const uint32_t cid = rig.cluster_.AddVolume({.name = "v"}, {0, 1});
  const auto lookupsOfTheName = [&] {
    const int before = rig.Calls(rada::ContainerRootLookupProc);
    uint32_t root = 0;
    EXPECT_EQ(0, user.cache.GetCidForVolume("v", VolLinkAttrTypeWritable, &root, nullptr));
    EXPECT_EQ(cid, root);
    return rig.Calls(rada::ContainerRootLookupProc) - before;
  };
  EXPECT_EQ(1, lookupsOfTheName());
  EXPECT_EQ(0, lookupsOfTheName());
  user.cache.RemoveEntryForCid(cid);
  EXPECT_EQ(1, lookupsOfTheName());

  for (int i = 0; i < 2; ++i) {
    user.Read(cid);
    user.Refused(cid);
  }
  rig.Inject(rada::ContainerLookupProc, {.status = ENOENT});
  EXPECT_EQ(-ENOENT, user.Read(cid));
  EXPECT_EQ(1, lookupsOfTheName()) << "another volume may have the name by now";

  ASSERT_EQ(0, user.Update(cid));
  rig.Inject(rada::ContainerOnFileServerFailProc, {.status = ENOENT});
  EXPECT_EQ(ENOENT, user.cache.ReportNodeFailure(cid, user.binding, user.serverId));
  EXPECT_EQ(1, lookupsOfTheName()) << "the same, heard after a failure";

  user.cache.setNoDelete(cid, true);
  user.cache.RemoveEntryForCid(cid);
  EXPECT_EQ(0, lookupsOfTheName()) << "pinned";
}

TEST(CidCache, AsksInTheNameOfTheCallingThread) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0, 1});
  const auto as = [](uid_t uid, const std::function<void()>& work) {
    std::thread([&] {
      LocatingClient::caller = uid;
      work();
    }).join();
  };
  const auto report = [&] {
    return user.cache.ReportNodeFailure(cid, user.binding, user.serverId);
  };
  as(4711, [&] { EXPECT_EQ(0, user.Update(cid)); });
  as(4712, [&] { EXPECT_EQ(0, report()); });
  EXPECT_EQ(4711u,
            rig.LastRequest<rada::ContainerLookupRequest>(rada::ContainerLookupProc).creds().uid());
  EXPECT_EQ(4712u, rig.LastRequest<rada::ContainerOnFileServerFailRequest>(
                          rada::ContainerOnFileServerFailProc)
                       .creds()
                       .uid());

  // A request without credentials would be root's, so none may be sent.
  user.cache.RemoveEntryForCid(cid);
  as(LocatingClient::Nameless, [&] {
    EXPECT_EQ(EPERM, report());
    EXPECT_EQ(-EPERM, user.Update(cid));
  });
  EXPECT_EQ(1, rig.Lookups());
  EXPECT_EQ(1, rig.Calls(rada::ContainerOnFileServerFailProc));
}

TEST(CidCache, MountsHardUnlessThatIsDisabled) {
  Rig rig;
  for (const bool disable : {true, false}) {
    DisableHardMount(disable);
    EXPECT_EQ(!disable, User(&rig).cache.isHardMount());
  }
}

TEST(CidCache, AStartGoesPastDeadLocationServersAtOnce) {
  StandinRig rig({.radas = 3});
  uint64_t radas[3];
  for (int i = 0; i < 3; ++i)
    radas[i] = uint64_t{INADDR_LOOPBACK} << 32 | rig.cluster_.rada(i).port();
  const auto start = [&](bool hard) {
    LocatingClient client("standin");
    client.cidCache_.rada().unreachableRadaDir_ =
        rig.cluster_.installRoot().path() + "/none/" + (hard ? "hard" : "soft");
    client.cidCache_.setHardMount(hard);
    rig.clock().TakeSleeps();
    uint32_t root = 0;
    return client.cidCache_.Init("vorl.cluster.root", 3, radas, &root, false);
  };
  rig.cluster_.KillRada(0);
  rig.cluster_.KillRada(1);
  EXPECT_EQ(0, start(true));
  EXPECT_THAT(rig.clock().TakeSleeps(), SizeIs(2)) << "a hard mount takes its time";
  EXPECT_EQ(0, start(false));
  EXPECT_THAT(rig.clock().TakeSleeps(), IsEmpty());
  rig.cluster_.KillRada(2);
  EXPECT_NE(0, start(false));
  EXPECT_THAT(rig.clock().TakeSleeps(), ElementsAre(5000)) << "all have failed";
}

TEST(CidCache, SaysWhyThereIsNoServer) {
  const struct {
    const char* what;
    std::function<void(rada::ContainerInfo*)> edit;
    int read, update;
  } kCases[] = {
      {"no servers", [](auto* info) { info->clear_aservers(); }, -ENOENT, -ENOENT},
      {"all are down", [](auto* info) { info->mutable_aservers()->Swap(info->mutable_iservers()); },
       -EAGAIN, -EAGAIN},
      {"no address",
       [](auto* info) {
         for (Server& server : *info->mutable_aservers()) server.clear_ips();
       },
       -ENOENT, -ENOENT},
      {"no master", [](auto* info) { info->clear_mserver(); }, 0, -EAGAIN},
      {"a master without an address", [](auto* info) { info->mutable_mserver()->clear_ips(); }, 0,
       -EAGAIN},
      {"a snapshot, which never has a master",
       [](auto* info) {
         info->clear_mserver();
         info->set_snapshotid(1);
       },
       0, -ENOENT},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    User user(&rig);
    user.cache.setHardMount(false);
    const int cid = rig.cluster_.AddContainer({0, 1});
    rig.ForgeInfo(cid, c.edit);
    EXPECT_EQ(c.read, user.Read(cid));
    EXPECT_EQ(c.update, user.Update(cid));
  }
  Rig rig;
  User user(&rig);
  EXPECT_EQ(-ENOENT, user.Read(4711)) << "unknown";
  EXPECT_EQ(-EINVAL, user.Read(0));
}

TEST(CidCache, AReadGoesSomewhereEvenIfAllAreDown) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0, 1});
  ASSERT_EQ(0, user.Read(cid));
  user.Down(0);
  Pass(1);
  user.Down(1);
  const int lookups = rig.Lookups();
  EXPECT_EQ(0, user.Read(cid));
  EXPECT_EQ(lookups + 1, rig.Lookups()) << "it asks whether they have moved";

  Pass(1);
  user.NoAnswer(cid);
  EXPECT_EQ(1, user.Read(cid)) << "each gets its turn";
  EXPECT_EQ(lookups + 2, rig.Lookups());
  EXPECT_THAT(ManualClock::ForGood().TakeSleeps(), IsEmpty());
}

TEST(CidCache, ASoftMountStopsAskingForServersThatNobodyReaches) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  for (const bool isListed : {true, false}) {
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0});
    user.Down(0);
    rig.cluster_.SetSeen(0, standin::Seen::Unreachable);
    if (!isListed) {
      rig.ForgeInfo(cid,
                    [](auto* info) { info->mutable_aservers()->Swap(info->mutable_iservers()); });
    }
    user.cache.setHardMount(false);
    const int lookups = rig.Lookups();
    testing::internal::CaptureStderr();
    EXPECT_EQ(-EAGAIN, user.Read(cid));
    GT.load()->Flush();
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(isListed, log.find("no master now. Calls that need one fail") == std::string::npos);
    EXPECT_EQ(lookups + 3, rig.Lookups());
    EXPECT_THAT(ManualClock::ForGood().TakeSleeps(),
                AllOf(SizeIs(2), Each(AllOf(Ge(100u), Le(500u)))));
  }
}

TEST(CidCache, AHardMountAsksUntilThereIsAServer) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  using Info = rada::ContainerInfo;
  const auto says = [](void (*edit)(Info*)) {
    return standin::Fault{.forge = standin::Change<rada::ContainerLookupResponse>(
                              [edit](auto* reply) { edit(reply->mutable_containers(0)); })};
  };
  const struct {
    const char* what;
    standin::Fault fault;
    bool isUpdate;
    bool hasMaster = false;
  } kCases[] = {
      {"nobody reaches them",
       says([](Info* info) { *info->add_unreachableservers() = info->aservers(0); }), false, true},
      {"all are down",
       says([](Info* info) { info->mutable_aservers()->Swap(info->mutable_iservers()); }), false},
      {"none is the master yet", says([](Info* info) { info->clear_mserver(); }), true},
      {"the location service is busy", {.status = ServerAsksToRetry}, false},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0});
    user.Down(0);
    standin::Fault fault = c.fault;
    if (!c.isUpdate) {
      fault.times = 99;
      rig.Inject(rada::ContainerLookupProc, fault);
      const Impatience hurry;
      EXPECT_EQ(-EAGAIN, user.Read(cid));
      EXPECT_THAT(ManualClock::ForGood().TakeSleeps(), IsEmpty());
      rig.cluster_.rada().Heal();
    }
    fault.times = 5;
    rig.Inject(rada::ContainerLookupProc, fault);
    const int lookups = rig.Lookups();
    testing::internal::CaptureStderr();
    EXPECT_EQ(0, user.Ask(cid, c.isUpdate));
    GT.load()->Flush();
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(log.find("has no master"), log.rfind("has no master")) << "the log says it once";
    EXPECT_EQ(c.hasMaster, log.find("is served again") == std::string::npos);
    EXPECT_EQ(lookups + 6, rig.Lookups());
    EXPECT_THAT(ManualClock::ForGood().TakeSleeps(), SizeIs(5));
  }
}

TEST(CidCache, TheLogForgetsAContainerThatWasRemoved) {
  ASSERT_EQ(0, InitGT(nullptr, nullptr, 64));
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0});
  const auto hideMaster = standin::Change<rada::ContainerLookupResponse>(
      [](auto* reply) { reply->mutable_containers(0)->clear_mserver(); });
  rig.Inject(rada::ContainerLookupProc, {.forge = hideMaster});
  rig.Inject(rada::ContainerLookupProc, {.status = ENOENT});
  testing::internal::CaptureStderr();
  EXPECT_EQ(-ENOENT, user.Update(cid));
  EXPECT_EQ(0, user.Update(cid)) << "another one has its number now";
  GT.load()->Flush();
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("has no master"), std::string::npos);
  EXPECT_EQ(log.find("is served again"), std::string::npos);
}

TEST(CidCache, OnlyUpdatesWaitForAMaster) {
  Rig rig;
  User user(&rig);
  user.cache.setHardMount(false);
  const int cid = rig.cluster_.AddVolume({.name = "v"}, {0, 1});
  const int snapCid = rig.cluster_.AddSnapshot("v", "s").containers.at(cid);
  user.cache.AddSnapMapEntry(snapCid, cid);
  rig.ForgeInfo(cid, [](rada::ContainerInfo* info) { info->clear_mserver(); });
  for (const int lookups : {3, 5}) {
    ManualClock::ForGood().Advance(99);
    EXPECT_EQ(-EAGAIN, user.Update(cid));
    EXPECT_EQ(0, user.Read(cid));
    EXPECT_EQ(lookups, rig.Lookups()) << "the second call comes right after a question";
  }
  EXPECT_NE(user.cache.ServerOf(cid, false), user.cache.ServerOf(cid, true))
      << "other work for this server would wait, too";
  EXPECT_EQ(-ENOENT, user.Update(snapCid)) << "callers then try a read";
}

TEST(CidCache, AnUpdateReportsAMasterThatIsDown) {
  const struct {
    const char* what;
    bool dead;
    int status;  // what the location service answers to the report
    int update;
    size_t sleeps;
    bool isNamed = false;  // the answer to the report names this server as the master
    int reports = 1;
  } kCases[] = {
      {"dead: another one takes over", true, 0, 1, 1},
      // No sleep here: meanwhile other threads might find the server down again, and so on for
      // ever.
      {"alive after all", false, 0, 0, 0},
      {"restarted, and the master again", false, 0, 0, 0, true},
      {"the location service is busy", true, ServerAsksToRetry, 1, 2, false, 2},
      {"the report fails", true, EPERM, -EPERM, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0, 1});
    ASSERT_EQ(0, user.Update(cid));
    user.Down(0);
    if (c.dead) rig.cluster_.KillServer(0);
    if (c.status) {
      rig.Inject(rada::ContainerOnFileServerFailProc, {.status = c.status});
    }
    if (c.isNamed) {
      rig.Forge<rada::ContainerOnFileServerFailResponse>(
          rada::ContainerOnFileServerFailProc, [&](auto* reply) {
            reply->set_status(rig.cluster_.Locate(cid, reply->mutable_container()));
          });
    }
    EXPECT_EQ(c.update, user.Update(cid));
    EXPECT_EQ(c.reports, rig.Calls(rada::ContainerOnFileServerFailProc));
    EXPECT_THAT(ManualClock::ForGood().TakeSleeps(), SizeIs(c.sleeps));
  }
}

// What the location service says while an update waits.
TEST(CidCache, AWaitingUpdateEndsWithItsMountOrItsContainer) {
  for (const bool isRemoved : {false, true}) {
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0, 1});
    int asked = 0;
    rig.Inject(
        rada::ContainerLookupProc,
        {.times = 100, .forge = standin::Change<rada::ContainerLookupResponse>([&](auto* reply) {
                         reply->mutable_containers(0)->clear_mserver();
                         if (++asked < 5) return;
                         if (isRemoved) {
                           reply->set_status(ENOENT);
                         } else {
                           user.cache.setHardMount(false);
                         }
                       })});
    EXPECT_EQ(isRemoved ? -ENOENT : -EAGAIN, user.Update(cid));
    EXPECT_GE(6, rig.Lookups());
  }
}

TEST(CidCache, ReadsGoOnWhileAnUpdateWaits) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0, 1});
  rig.ForgeInfo(cid, [](rada::ContainerInfo* info) { info->clear_mserver(); });
  ASSERT_EQ(0, user.Read(cid));
  rig.cluster_.rada().Heal();
  int known = 0;
  rig.Inject(rada::ContainerLookupProc,
             {.times = 3, .forge = standin::Change<rada::ContainerLookupResponse>([&](auto* reply) {
                            reply->set_status(ServerAsksToRetry);
                            known += !user.cache.GetKnownBindings(cid, false).empty();
                          })});
  EXPECT_EQ(0, user.Update(cid));
  EXPECT_EQ(3, known);
}

TEST(CidCache, ReadsNeedNoMaster) {
  Rig rig;
  User user(&rig);
  user.cache.setHardMount(false);
  const int cid = rig.cluster_.AddContainer({0, 1});
  ASSERT_EQ(0, user.Read(cid));
  rig.cluster_.KillServer(0);
  user.cache.ReportNodeFailure(cid, user.binding, user.serverId);
  const int lookups = rig.Lookups();
  EXPECT_EQ(1, user.Read(cid));
  EXPECT_EQ(lookups, rig.Lookups()) << "the report has told where the others are";
}

TEST(CidCache, ReadsKeepAwayFromADeadServerThatIsStillTheMaster) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0, 1});
  ASSERT_EQ(0, user.Read(cid));
  user.NoAnswer(cid);
  rig.Forge<rada::ContainerOnFileServerFailResponse>(
      rada::ContainerOnFileServerFailProc, [&](auto* reply) {
        reply->set_status(rig.cluster_.Locate(cid, reply->mutable_container()));
      });
  EXPECT_EQ(0, user.Update(cid));
  EXPECT_EQ(1, user.Read(cid));
}

TEST(CidCache, ACopyWithoutMasterStaysKnownAsOne) {
  for (const bool isSnap : {false, true}) {
    SCOPED_TRACE(isSnap);
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0});
    rig.ForgeInfo(cid, [isSnap](rada::ContainerInfo* info) {
      isSnap ? info->set_snapshotid(1) : info->set_mirrorcontainer(1);
      info->clear_mserver();
    });
    for (const int lookups : {1, 2}) {
      for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(-ENOENT, user.Update(cid));
        EXPECT_TRUE(user.cache.IsSnapOrMirror(cid));
        EXPECT_EQ(0, user.Read(cid));
      }
      EXPECT_EQ(lookups, rig.Lookups());
      Pass(1);
    }
    rig.cluster_.rada().Heal();
    // A mirror may have a master by now. So no update relies on what was known before.
    rig.Inject(rada::ContainerLookupProc, {.times = 2, .status = EACCES});
    for (int i = 0; i < 2 && !isSnap; ++i) EXPECT_EQ(-EACCES, user.Update(cid));
    rig.cluster_.rada().Heal();
    EXPECT_EQ(0, user.Update(cid));
  }
}

// The location service has answered the report, but doesn't know yet which server takes over. So
// the update must wait.
TEST(CidCache, AnUpdateWaitsForTheNewMaster) {
  for (const bool isKnown : {false, true}) {
    Rig rig;
    User user(&rig);
    const int cid = rig.cluster_.AddContainer({0, 1});
    if (isKnown) user.Read(cid);
    user.Down(0);
    rig.Forge<rada::ContainerOnFileServerFailResponse>(
        rada::ContainerOnFileServerFailProc, [&](auto* reply) {
          reply->set_status(rig.cluster_.Locate(cid, reply->mutable_container()));
          reply->mutable_container()->clear_mserver();
          rig.cluster_.SetSeen(0, standin::Seen::Dead);
        });
    EXPECT_EQ(1, user.Update(cid)) << isKnown;
  }
}

TEST(CidCache, APinnedLocationIsLookedUpAgainOnceItsServersAreDown) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({0});
  ASSERT_EQ(0, user.Read(cid));
  user.cache.setNoDelete(cid, true);
  rig.cluster_.PlaceContainer(cid, {1});
  user.cache.RemoveEntryForCid(cid);
  EXPECT_EQ(0, user.Read(cid)) << "pinned";
  user.Down(0);
  EXPECT_EQ(1, user.Read(cid));
}

TEST(CidCache, ASnapshotIsReadFromAnotherReplica) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddVolume({.name = "v"}, {0, 1});
  const int snapCid = rig.cluster_.AddSnapshot("v", "s").containers.at(cid);
  user.cache.AddSnapMapEntry(snapCid, cid);
  EXPECT_TRUE(user.cache.IsSnapOrMirror(snapCid));
  ASSERT_EQ(0, user.Read(snapCid));
  user.NoAnswer(snapCid);
  EXPECT_EQ(1, user.Read(snapCid));
  EXPECT_EQ(1, user.cache.ValidNumFileServers(snapCid));

  // Once the snapshot's container isn't where the original is, it is looked up by itself.
  user.Refused(snapCid);
  EXPECT_EQ(1, user.cache.ValidNumFileServers(snapCid)) << "worth a try";
  const int lookups = rig.Lookups();
  EXPECT_EQ(1, user.Read(snapCid));
  EXPECT_EQ(lookups + 1, rig.Lookups());
}

TEST(CidCache, ASnapshotStandsForItsOriginal) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddVolume({.name = "v"}, {0, 1});
  const int snapCid = rig.cluster_.AddSnapshot("v", "s").containers.at(cid);
  user.cache.AddSnapMapEntry(snapCid, cid);
  ASSERT_EQ(0, user.Update(cid));
  rig.cluster_.PlaceContainer(cid, {2, 3});
  int err = 0;
  ASSERT_FALSE(user.cache.GetAllBindings(snapCid, false, &err).empty());
  std::vector<uint16_t> ports;
  EXPECT_EQ(0, user.cache.GetHostsPortsForCid(snapCid, nullptr, &ports, nullptr, nullptr));
  EXPECT_THAT(ports, SizeIs(2));
  EXPECT_EQ(1, rig.Lookups());

  user.cache.RemoveEntryForCid(snapCid);
  ASSERT_EQ(2, user.Update(cid));

  rig.cluster_.KillServer(2);
  EXPECT_EQ(0, user.cache.ReportNodeFailure(snapCid, user.binding, user.serverId));
  EXPECT_EQ(cid, rig.LastRequest<rada::ContainerOnFileServerFailRequest>(
                        rada::ContainerOnFileServerFailProc)
                     .containerid());
  EXPECT_EQ(3, user.Update(cid));
}

TEST(CidCache, ASnapshotIsAskedForAtThePortOfItsOriginal) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({5});
  rig.ForgeInfo(cid, [&](rada::ContainerInfo* info) {
    info->mutable_aservers(0)->add_secondaryports(rig.cluster_.server(6).port());
  });
  for (const uint32_t snapCid : {300'000'000, 300'000'001}) {
    user.cache.AddSnapMapEntry(snapCid, cid);
    EXPECT_EQ(5 + cid % 2, user.Read(snapCid)) << snapCid;
  }
}

TEST(CidCache, ClientsOfTheSameServersKeepApart) {
  Rig rig;
  User one(&rig), other(&rig);
  const int near = rig.cluster_.AddContainer({0, 1, 2}), far = rig.cluster_.AddContainer({2, 3});
  ASSERT_EQ(0, one.Read(near));
  ASSERT_EQ(2, other.Read(far));
  rig.cluster_.KillServer(0, standin::Seen::Alive);

  // Each client knows the dead server under a number of its own.
  for (User* user : {&one, &other}) {
    ASSERT_EQ(0, user->Read(near));
    user->NoAnswer(near);
    EXPECT_FALSE(user->cache.IsServerAlive(user->serverId));
    EXPECT_EQ(1, user->Read(near));
    EXPECT_TRUE(user->cache.IsServerAlive(user->serverId));
    EXPECT_EQ(2, user->Read(far));
    EXPECT_TRUE(user->cache.IsServerAlive(user->serverId));
  }
}

TEST(CidCache, WithoutALocationServiceNothingIsForgotten) {
  constexpr uint32_t Cid = 2049;
  LocatingClient client("standin");
  CidCache& cache = client.cidCache_;
  cache.Init(Cid, 0x7f000001, 5660, "here");
  EXPECT_TRUE(cache.isHardMount());
  int row = 0, err = 0;
  for (int i = 0; i < 3; ++i) {
    Pass(50'000);
    RpcBinding* const binding = cache.GetBinding(Cid, i == 1, &row, &err);
    ASSERT_NE(nullptr, binding);
    EXPECT_EQ(5660, binding->port_);
    cache.RemoveServer(Cid, false, row);
    cache.HandleEnodevForCid(Cid, binding, true, row);
    cache.RemoveEntryForCid(Cid);
    cache.setNoDelete(Cid, false);
    EXPECT_EQ(EPIPE, cache.ReportNodeFailure(Cid, binding, row));
    EXPECT_TRUE(cache.IsServerAlive(row));
  }
  EXPECT_EQ(nullptr, cache.GetBinding(Cid + 1, false, &row, &err));
  EXPECT_EQ(EPIPE, err);
}

// Seen from outside, an address that equals one of this host's probably belongs to another host.
TEST(CidCache, OnlyAClientInsideTheNetworkPrefersItsOwnHost) {
  constexpr uint32_t Cid = 2050, Elsewhere = 0x0a000001;
  const TestInstallRoot root;
  root.Write("conf/vorl-clusters.conf", "standin 10.0.0.1:7222\n");
  FCClusterConfParser table;
  ccp = &table;
  for (const int clientClass : {INTERNAL_ONLY, EXTERNAL_ONLY}) {
    LocatingClient client("standin");
    rada::ContainerRootLookupResponse reply;
    IPPort* const rada =
        clientClass == INTERNAL_ONLY ? reply.add_ipports() : reply.add_externalipports();
    rada->add_hosts(Elsewhere);
    rada->set_port(7222);
    ASSERT_EQ(clientClass, client.cidCache_.rada().TakeRadas(reply));
    const uint32_t ips[] = {Elsewhere, INADDR_LOOPBACK};
    const uint16_t port = 5700 + clientClass, ports[] = {port, port};
    RpcBinding* const first =
        client.cidCache_.AddEntriesForCid(Cid, 2, ips, ports, /*isUpdate=*/false);
    ASSERT_NE(nullptr, first);
    EXPECT_EQ(clientClass == INTERNAL_ONLY ? INADDR_LOOPBACK : Elsewhere, first->LowestPeerIp());
  }
  ccp = nullptr;
}

TEST(CidCache, ANewClientAlsoUsesTheSideWhereAServerHasAnswered) {
  StandinRig rig;
  rig.cluster_.installRoot().Write("conf/vorl-clusters.conf", "standin 10.0.0.1:7222\n");
  FCClusterConfParser table;
  ccp = &table;
  rada::ContainerRootLookupResponse reply;
  reply.add_externalipports()->add_hosts(0x0a000001);
  reply.mutable_externalipports(0)->set_port(7222);
  LocatingClient before("standin"), after("standin");
  ASSERT_EQ(EXTERNAL_ONLY, before.cidCache_.rada().TakeRadas(reply));
  rig.Connect(&after);
  EXPECT_EQ(INTERNAL_EXTERNAL_BOTH, after.cidCache_.rada().getIPType());
  ccp = nullptr;
}

TEST(CidCache, TakesOverWhatACallerHasLearnt) {
  constexpr uint32_t Cid = 4711;  // the location service doesn't know it
  Rig rig;
  User user(&rig);
  const uint32_t ips[] = {INADDR_LOOPBACK, INADDR_LOOPBACK};
  const uint16_t ports[] = {static_cast<uint16_t>(rig.cluster_.server(3).port()),
                            static_cast<uint16_t>(rig.cluster_.server(4).port())};
  RpcBinding* const master = user.cache.AddEntriesForCid(Cid, 2, ips, ports, true);
  ASSERT_NE(nullptr, master);
  EXPECT_EQ(ports[0], master->port_);
  EXPECT_EQ(3, user.Update(Cid));
  const int first = user.Read(Cid);
  user.NoAnswer(Cid);
  EXPECT_THAT((std::vector{first, user.Read(Cid)}), UnorderedElementsAre(3, 4));
  EXPECT_EQ(0, rig.Lookups());
  EXPECT_EQ(nullptr, user.cache.AddEntriesForCid(Cid + 1, 0, nullptr, nullptr, true));
}

TEST(CidCache, TellsWhereTheDataLies) {
  Rig rig;
  User user(&rig);
  const int cid = rig.cluster_.AddContainer({8, 0, 1, 2, 3, 4, 5, 6, 7});
  std::vector<std::string> names;
  std::vector<uint16_t> ports;
  const char* master = nullptr;
  uint16_t masterPort = 0;
  ASSERT_EQ(0, user.cache.GetHostsPortsForCid(cid, &names, &ports, &master, &masterPort));
  ASSERT_THAT(ports, SizeIs(7)) << "more don't count";
  EXPECT_EQ(rig.cluster_.server(6).port(), ports[6]);
  EXPECT_THAT(names, AllOf(SizeIs(7), Each("localhost")));
  EXPECT_STREQ("localhost", master);
  EXPECT_EQ(rig.cluster_.server(8).port(), masterPort);

  std::vector<uint64_t> ipPorts;
  ASSERT_EQ(0, user.cache.GetIpPortsForCid(cid, &ipPorts));
  EXPECT_EQ(uint64_t{0x7f000001} << 32 | ports[0], ipPorts.at(0));
  EXPECT_EQ(-ENOENT, user.cache.GetIpPortsForCid(4711, &ipPorts));
}

TEST(CidCache, AllContainersOfAServerShareItsBindings) {
  Rig rig;
  User user(&rig);
  const int one = rig.cluster_.AddContainer({0, 1}), two = rig.cluster_.AddContainer({0, 2});
  int err = 0;
  const ServerBindings bindings = user.cache.GetAllBindings(one, true, &err);
  ASSERT_EQ(1u, bindings.size());
  EXPECT_EQ(rig.cluster_.server(0).port(), bindings[0]->port_);
  EXPECT_EQ(bindings.data(), user.cache.GetAllBindings(two, true, &err).data());
  EXPECT_TRUE(user.cache.GetAllBindings(0, true, &err).empty());
  EXPECT_EQ(EINVAL, err);
}

}  // namespace
}  // namespace vorl::fs
