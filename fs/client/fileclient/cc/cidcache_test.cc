#include "fs/client/fileclient/cc/cidcache.h"

#include <gmock/gmock.h>

#include <functional>

#include "fs/client/fileclient/cc/cidcache_testing.h"
#include "fs/client/fileclient/cc/locationsettings.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Ge;
using ::testing::IsEmpty;
using ::testing::Le;
using ::testing::SizeIs;

constexpr uint32_t Cid = 2049;
constexpr uint32_t SnapCid = 256000100;

// The RPC thread looks at it until the process ends.
ManualClock& TestClock() {
  static ManualClock& clock = *new ManualClock;
  return clock;
}
void Pass(int seconds) {
  TestClock().Advance(seconds * 1000);
}

// A client, and what happens to its requests.
struct User {
  explicit User(TestRada* rada = nullptr) {
    if (rada) rada->Connect(&client);
  }

  // The port where a request goes, or minus the error.
  int Ask(uint32_t cid, bool isUpdate) {
    int err = 0;
    binding = cache.GetBinding(cid, isUpdate, &serverId, &err);
    return binding ? binding->port_ : -err;
  }
  int Read(uint32_t cid = Cid) { return Ask(cid, false); }
  int Update(uint32_t cid = Cid) { return Ask(cid, true); }

  // The latest request got no answer, or the one that the container isn't there.
  void NoAnswer(uint32_t cid = Cid) { cache.RemoveServer(cid, false, serverId); }
  void Refused(uint32_t cid = Cid) { cache.HandleEnodevForCid(cid, binding, false, serverId); }

  ClusterClient client{"a"};
  CidCache& cache = client.cidCache_;
  RpcBinding* binding = nullptr;
  int serverId = 0;
};

struct Rig {
  Rig() { TestClock().TakeSleeps(); }

  // The client learns it from a container that has nothing to do with the test.
  void Down(int port) {
    constexpr uint32_t Other = 5000;
    rada.Place(Other, {{port, 99}});
    user.cache.RemoveEntryForCid(Other);
    ASSERT_EQ(port, user.Read(Other));
    user.NoAnswer(Other);
  }

  TestRada rada;
  User user{&rada};
};

TEST(CidCache, ChoosesTheServer) {
  const struct {
    const char* what;
    TestRada::Container container;
    std::function<void(Rig&)> before;
    int read, update;
  } kCases[] = {
      {"the first for reads, the master for updates", {{1, 2, 3}, 2}, {}, 1, 2},
      {"the nearest for reads",
       {{1, 2, 3}, 2},
       [](Rig& rig) { rig.user.cache.setMyTopology("/rack3/me"); },
       3,
       2},
      {"not one that is down", {{1, 2, 3}, 2}, [](Rig& rig) { rig.Down(1); }, 2, 2},
      {"one that was down for 5 minutes, if it is still listed",
       {{1, 2, 3}, 2},
       [](Rig& rig) {
         rig.Down(1);
         Pass(300);
       },
       1,
       2},
      {"not one that has refused 10 seconds ago",
       {{1, 2, 3}, 2},
       [](Rig& rig) {
         rig.user.Read();
         rig.user.Refused();
         Pass(10);
       },
       2,
       2},
      {"one that has refused a minute ago",
       {{1, 2, 3}, 2},
       [](Rig& rig) {
         rig.user.Read();
         rig.user.Refused();
         Pass(61);
       },
       1,
       2},
      {"the master, if no replica is left", {{1}, 4}, [](Rig& rig) { rig.Down(1); }, 4, 4},
      {"even one that only this client reaches",
       {{1, 2}, 2, 1},
       [](Rig& rig) { rig.Down(1); },
       2,
       2},
      {"none without an address", {{0, 2, 3}, 3}, {}, 2, 3},
      {"for half an hour the new master only",
       {{1, 2, 3}, 2},
       [](Rig& rig) {
         rig.rada.Kill(2);
         rig.rada.Place(Cid, {{3, 1, 2}, 2});
         rig.user.Update();
         EXPECT_EQ(0, rig.user.cache.ReportNodeFailure(Cid, rig.user.binding, rig.user.serverId));
         rig.rada.Place(Cid, {});
         Pass(1799);
       },
       3,
       3},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    rig.rada.Place(Cid, c.container);
    if (c.before) c.before(rig);
    EXPECT_EQ(c.read, rig.user.Read());
    EXPECT_EQ(c.update, rig.user.Update());
    EXPECT_THAT(TestClock().TakeSleeps(), IsEmpty());
  }
}

TEST(CidCache, SaysWhyThereIsNoServer) {
  const struct {
    const char* what;
    TestRada::Container container;
    int read, update;
  } kCases[] = {
      {"no servers", {{}, 1}, -ENOENT, -ENOENT},
      {"no addresses", {{0, 0}, 0}, -ENOENT, -ENOENT},
      {"no master", {{1, 2}, 0}, 1, -ENOENT},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    Rig rig;
    rig.rada.Place(Cid, c.container);
    EXPECT_EQ(c.read, rig.user.Read());
    EXPECT_EQ(c.update, rig.user.Update());
  }
  Rig rig;
  EXPECT_EQ(-ENOENT, rig.user.Read(4711)) << "unknown";
  EXPECT_EQ(-EINVAL, rig.user.Read(0));
}

TEST(CidCache, AReadGoesSomewhereEvenIfAllAreDown) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}});
  ASSERT_EQ(1, rig.user.Read());
  rig.Down(1);
  Pass(1);
  rig.Down(2);
  const int lookups = rig.rada.Lookups();
  EXPECT_EQ(1, rig.user.Read());
  EXPECT_EQ(lookups + 1, rig.rada.Lookups()) << "it asks whether they have moved";

  Pass(1);
  rig.user.NoAnswer();
  EXPECT_EQ(2, rig.user.Read()) << "each gets its turn";
  EXPECT_EQ(lookups + 2, rig.rada.Lookups());
  EXPECT_THAT(TestClock().TakeSleeps(), IsEmpty());
}

TEST(CidCache, ASoftMountStopsAskingForServersThatNobodyReaches) {
  Rig rig;
  rig.Down(1);
  rig.rada.Place(Cid, {{1}, 0, 1});
  rig.user.cache.setHardMount(false);
  const int lookups = rig.rada.Lookups();
  EXPECT_EQ(-EAGAIN, rig.user.Read());
  EXPECT_EQ(lookups + 3, rig.rada.Lookups());
  EXPECT_THAT(TestClock().TakeSleeps(), AllOf(SizeIs(2), Each(AllOf(Ge(100u), Le(500u)))));
}

TEST(CidCache, AnUpdateGetsANewMasterForADeadOne) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}, 1});
  rig.Down(1);
  rig.rada.Kill(1);
  EXPECT_EQ(2, rig.user.Update());
  EXPECT_EQ(1, rig.rada.Reports());
  EXPECT_THAT(TestClock().TakeSleeps(), SizeIs(1));
}

TEST(CidCache, AnUpdateGoesToAMasterThatIsAliveAfterAll) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}, 1});
  rig.Down(1);
  EXPECT_EQ(1, rig.user.Update());
  EXPECT_EQ(1, rig.user.Read());
}

TEST(CidCache, AnUpdateEndsWithTheErrorOfItsReport) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}, 1});
  rig.Down(1);
  rig.rada.node.Inject(RadaProgramId, rada::ContainerOnFileServerFailProc, {.status = EPERM});
  EXPECT_EQ(-EPERM, rig.user.Update());
  EXPECT_EQ(1, rig.rada.Reports());
}

TEST(CidCache, ASnapshotIsReadFromAnotherReplica) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}, 1});
  rig.user.cache.AddSnapMapEntry(SnapCid, Cid);
  EXPECT_TRUE(rig.user.cache.IsSnapOrMirror(SnapCid));
  ASSERT_EQ(1, rig.user.Read(SnapCid));
  rig.user.NoAnswer(SnapCid);
  EXPECT_EQ(2, rig.user.Read(SnapCid));
  EXPECT_EQ(1, rig.user.cache.ValidNumFileServers(SnapCid));

  // It isn't where its original is.
  rig.rada.Place(SnapCid, {{3}});
  rig.user.Refused(SnapCid);
  EXPECT_EQ(1, rig.user.cache.ValidNumFileServers(SnapCid)) << "still to be looked up";
  EXPECT_EQ(3, rig.user.Read(SnapCid));
  EXPECT_EQ(2, rig.user.Read(Cid));
}

TEST(CidCache, ClientsOfTheSameServersKeepApart) {
  Rig rig;
  User other(&rig.rada);
  rig.rada.Place(Cid, {{1, 2, 3}, 1});
  rig.rada.Place(Cid + 1, {{3, 2, 1}, 3});
  ASSERT_EQ(1, rig.user.Read(Cid));
  ASSERT_EQ(3, other.Read(Cid + 1));

  // Both meet the same dead server, under numbers of their own.
  for (User* user : {&rig.user, &other}) {
    ASSERT_EQ(1, user->Read(Cid));
    user->NoAnswer();
    EXPECT_FALSE(user->cache.IsServerAlive(user->serverId));
    EXPECT_EQ(2, user->Read(Cid));
    EXPECT_TRUE(user->cache.IsServerAlive(user->serverId));
    EXPECT_EQ(3, user->Read(Cid + 1));
  }
}

TEST(CidCache, WithoutALocationServiceNothingIsForgotten) {
  TestRada rpcStarted;
  User user;
  user.cache.Init(Cid, 0x7f000001, 5660, "here");
  EXPECT_TRUE(user.cache.isHardMount());
  for (int i = 0; i < 3; ++i) {
    Pass(50'000);
    ASSERT_EQ(5660, user.Read());
    user.NoAnswer();
    user.Refused();
    user.cache.RemoveEntryForCid(Cid);
    user.cache.setNoDelete(Cid, false);
    ASSERT_EQ(5660, user.Update());
    EXPECT_EQ(EPIPE, user.cache.ReportNodeFailure(Cid, user.binding, user.serverId));
    EXPECT_TRUE(user.cache.IsServerAlive(user.serverId));
  }
  EXPECT_EQ(-EPIPE, user.Read(Cid + 1));
}

TEST(CidCache, TellsWhereTheDataLies) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2, 3, 4, 5, 6, 7, 8, 9}, 9});
  std::vector<std::string> names;
  std::vector<uint16_t> ports;
  const char* master = nullptr;
  uint16_t masterPort = 0;
  ASSERT_EQ(0, rig.user.cache.GetHostsPortsForCid(Cid, &names, &ports, &master, &masterPort));
  EXPECT_THAT(ports, ElementsAre(1, 2, 3, 4, 5, 6, 7));
  EXPECT_THAT(names, ElementsAre("node1", "node2", "node3", "node4", "node5", "node6", "node7"));
  EXPECT_STREQ("node9", master);
  EXPECT_EQ(9, masterPort);

  std::vector<uint64_t> ipPorts;
  ASSERT_EQ(0, rig.user.cache.GetIpPortsForCid(Cid, &ipPorts));
  EXPECT_EQ(uint64_t{0x7f000001} << 32 | 1, ipPorts.at(0));
  EXPECT_EQ(-ENOENT, rig.user.cache.GetIpPortsForCid(4711, &ipPorts));
}

TEST(CidCache, AllContainersOfAServerShareItsBindings) {
  Rig rig;
  rig.rada.Place(Cid, {{1, 2}, 1});
  rig.rada.Place(Cid + 1, {{2, 1}, 1});
  int count = 0, err = 0;
  RpcBinding* const* const bindings = rig.user.cache.GetAllBindings(Cid, true, &count, &err);
  ASSERT_NE(nullptr, bindings);
  EXPECT_EQ(1, count);
  EXPECT_EQ(1, bindings[0]->port_);
  EXPECT_EQ(bindings, rig.user.cache.GetAllBindings(Cid + 1, true, &count, &err));
  EXPECT_EQ(nullptr, rig.user.cache.GetAllBindings(0, true, &count, &err));
  EXPECT_EQ(EINVAL, err);
}

}  // namespace
}  // namespace vorl::fs
