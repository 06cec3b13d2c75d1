#include "fs/client/fileclient/cc/location/volcache.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using rada::ContainerRootLookupProc;
using rada::ContainerRootLookupRequest;
using rada::ContainerRootLookupResponse;
using standin::Fault;

class VolCacheTest : public StandinTest {
 protected:
  // How many look-ups of volumes the location service got since this was last called.
  int NewCalls() {
    const int former = std::exchange(calls_, Calls(ContainerRootLookupProc));
    return calls_ - former;
  }

 private:
  int calls_ = 0;
};

// Answers the root container of a volume, or minus the error.
int Find(LocatingClient* client, const char* volume,
         VolLinkAttributeType vtype = VolLinkAttrTypeWritable, uint32_t within = 0) {
  FidMsg parent;
  parent.set_cid(within);
  uint32_t cid = 0;
  const int err =
      client->cidCache_.GetCidForVolume(volume, vtype, &cid, within ? &parent : nullptr);
  return err ? -err : static_cast<int>(cid);
}

TEST_F(VolCacheTest, LearnsFromTheFirstAnswer) {
  LocatingClient client("standin");
  Connect(&client);
  const ContainerRootLookupRequest first =
      LastRequest<ContainerRootLookupRequest>(ContainerRootLookupProc);
  EXPECT_TRUE(first.wantmirror() && first.wantclienttopo() && first.needzkinfo() &&
              first.wantradaips());
  EXPECT_EQ(getuid(), first.creds().uid());
  EXPECT_EQ("/d/r", client.cidCache_.myTopology());
  EXPECT_EQ(standin::LocationService::ConnectString, client.zkConnectString());

  cluster_.AddVolume({.name = "home"});
  Find(&client, "home");
  ContainerRootLookupRequest next;
  next.set_rootpath("home");
  next.set_wantmirror(false);
  *next.mutable_creds() = first.creds();
  EXPECT_EQ(next.SerializeAsString(),
            LastRequest<ContainerRootLookupRequest>(ContainerRootLookupProc).SerializeAsString());
}

TEST_F(VolCacheTest, LearnsWhomElseItCanAsk) {
  standin::Node other;
  other.Handle<ContainerRootLookupRequest, ContainerRootLookupResponse>(
      RadaProgramId, ContainerRootLookupProc,
      [](const ContainerRootLookupRequest&, auto* reply) { reply->set_status(EACCES); });
  Forge<ContainerRootLookupResponse>(ContainerRootLookupProc, [&other](auto* reply) {
    IPPort* const address = reply->add_ipports();
    address->add_hosts(INADDR_LOOPBACK);
    address->set_port(other.port());
  });
  LocatingClient client("standin");
  Connect(&client);
  cluster_.KillRada(0);
  EXPECT_EQ(-EACCES, Find(&client, "home"));
}

TEST_F(VolCacheTest, AsksOnceForEachVolume) {
  LocatingClient client("standin");
  Connect(&client);
  NewCalls();
  const int home = cluster_.AddVolume({.name = "home"});
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(1, NewCalls());
  int err = 0, server = 0;
  EXPECT_TRUE(client.cidCache_.GetBinding(home, true, &server, &err));
  EXPECT_EQ(0, cluster_.rada().Calls(RadaProgramId, rada::ContainerLookupProc));

  client.cidCache_.RemoveVolume("ho");
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(0, NewCalls());
  client.cidCache_.RemoveVolume("home");
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(1, NewCalls());

  clock().Advance(uint64_t{expireCidCacheInSecs} * 1000);
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(0, NewCalls());
  clock().Advance(1000);
  EXPECT_EQ(home, Find(&client, "home"));
  EXPECT_EQ(1, NewCalls());
}

// A link that is made anew may lead to another volume of the same name.
TEST_F(VolCacheTest, AsksOnceForEachLink) {
  LocatingClient client("standin");
  Connect(&client);
  const uint32_t home = cluster_.AddVolume({.name = "home"});
  FidMsg link;
  NewCalls();
  for (const uint32_t uniq : {1, 2}) {
    link.set_uniq(uniq);
    for (int i = 0; i < 2; ++i) {
      uint32_t cid = 0;
      EXPECT_EQ(0, client.cidCache_.GetCidForVolume("home", VolLinkAttrTypeDefault, &cid, &link));
      EXPECT_EQ(home, cid);
    }
    EXPECT_EQ(1, NewCalls());
  }
}

TEST_F(VolCacheTest, KeepsNothingIfToldSo) {
  LocatingClient client("standin");
  Connect(&client, /*dontCache=*/true);
  const int home = cluster_.AddVolume({.name = "home"});
  NewCalls();
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(home, Find(&client, "home"));
    EXPECT_EQ(1, NewCalls());
  }
}

TEST_F(VolCacheTest, KeepsNoFailure) {
  LocatingClient client("standin");
  Connect(&client);
  NewCalls();
  cluster_.AddVolume({.name = "home"});
  const struct {
    const char* what;
    void (*forge)(ContainerRootLookupResponse*);
    int result;
  } kCases[] = {
      {"unknown", [](auto* reply) { reply->set_status(ENOENT); }, -ENOENT},
      {"another error", [](auto* reply) { reply->set_status(EACCES); }, -EACCES},
      {"no container", [](auto* reply) { reply->clear_container(); }, -ENOENT},
      {"container 0", [](auto* reply) { reply->mutable_container()->set_containerid(0); }, -ENOENT},
      {"no servers", [](auto* reply) { reply->mutable_container()->clear_aservers(); }, -EAGAIN},
  };
  for (const auto& c : kCases) {
    Forge<ContainerRootLookupResponse>(ContainerRootLookupProc, c.forge);
    EXPECT_EQ(c.result, Find(&client, "home")) << c.what;
    EXPECT_EQ(1, NewCalls()) << c.what;
  }
  EXPECT_LT(0, Find(&client, "home"));
  EXPECT_EQ(-ENOENT, Find(&client, "home", static_cast<VolLinkAttributeType>(3)));
}

TEST_F(VolCacheTest, AsksTheCallerToComeBackWhileThereIsNoMaster) {
  LocatingClient client("standin");
  Connect(&client);
  client.cidCache_.setHardMount(false);
  disableHardMount = true;
  Inject(ContainerRootLookupProc, {.times = 100, .status = ESRCH});
  EXPECT_EQ(-EAGAIN, Find(&client, "home"));
  disableHardMount = false;
}

TEST_F(VolCacheTest, FollowsLinksOfMirrorsToMirrors) {
  LocatingClient client("standin");
  Connect(&client);
  const int home = cluster_.AddVolume({.name = "home"});
  const int copy =
      cluster_.AddVolume({.name = "home.copy", .sourceVolume = "home", .sourceCluster = "far"});
  const int parentCopy =
      cluster_.AddVolume({.name = "parent.copy", .sourceVolume = "parent", .sourceCluster = "far"});
  const int parent = cluster_.AddVolume({.name = "parent"});
  ASSERT_EQ(parentCopy, Find(&client, "parent", VolLinkAttrTypeMirror));
  const struct {
    const char* what;
    VolLinkAttributeType type;
    int within;
    int found;
  } kCases[] = {
      {"writable", VolLinkAttrTypeWritable, 0, home},
      {"writable within a mirror", VolLinkAttrTypeWritable, parentCopy, home},
      {"mirror", VolLinkAttrTypeMirror, 0, copy},
      {"mirror within another mirror", VolLinkAttrTypeMirror, parentCopy, copy},
      {"default", VolLinkAttrTypeDefault, 0, home},
      {"default within a volume", VolLinkAttrTypeDefault, parent, home},
      {"default within a mirror", VolLinkAttrTypeDefault, parentCopy, copy},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(c.found, Find(&client, "home", c.type, c.within)) << c.what;
  }
}

TEST_F(VolCacheTest, TakesACopyThatIsUp) {
  LocatingClient client("standin");
  Connect(&client);
  const int home = cluster_.AddVolume({.name = "home"});
  const struct {
    const char* what;
    bool isListed, hasOtherMirror;
    const char* source = "standin";
    int err = 0;
  } kCases[] = {
      {"another mirror, if the nearest has no servers", false, true},
      {"another mirror, if the nearest one's servers are down", true, true},
      {"the volume, if its mirror has no servers", false, false},
      {"the volume, if its mirror's servers are down", true, false},
      {"no other volume of the same name", false, false, "far", EAGAIN},
  };
  for (const auto& c : kCases) {
    Forge<ContainerRootLookupResponse>(ContainerRootLookupProc, [c](auto* reply) {
      rada::ContainerInfo* const down = reply->add_mirrorcontainers();
      down->set_containerid(7);
      reply->set_srcclustername(c.source);
      if (c.isListed) {
        *down->mutable_aservers() = reply->container().aservers();
        *down->mutable_unreachableservers() = down->aservers();
      }
      if (c.hasOtherMirror) reply->add_mirrorcontainers()->Swap(reply->mutable_container());
    });
    client.cidCache_.RemoveVolume("home");
    EXPECT_EQ(c.err ? -c.err : home, Find(&client, "home", VolLinkAttrTypeMirror)) << c.what;
  }
}

// Lets `count` threads look up the same volume at the same time. Answers what each of them got.
std::vector<int> FindTogether(LocatingClient* client, int count) {
  std::vector<int> found(count);
  std::vector<std::thread> threads;
  for (int& result : found) {
    threads.emplace_back([&result, client] { result = Find(client, "home"); });
  }
  for (std::thread& thread : threads) thread.join();
  return found;
}

TEST_F(VolCacheTest, OneAsksForAll) {
  constexpr int Threads = 32;
  const int home = cluster_.AddVolume({.name = "home"});
  for (const bool dontCache : {false, true}) {
    LocatingClient client("standin");
    Connect(&client, dontCache);
    const struct {
      const char* what;
      Fault fault;
      int result;
    } kCases[] = {
        {"answers", {.delayMillis = 200}, home},
        {"knows nothing", {.times = Threads, .status = ENOENT}, -ENOENT},
        {"names no server",
         {.times = Threads, .forge = standin::Change<ContainerRootLookupResponse>([](auto* reply) {
                              reply->mutable_container()->clear_aservers();
                            })},
         -EAGAIN},
        {"dies once", {.delayMillis = 200, .drop = true}, home},
    };
    for (const auto& c : kCases) {
      SCOPED_TRACE(c.what);
      client.cidCache_.RemoveVolume("home");
      NewCalls();
      Inject(ContainerRootLookupProc, c.fault);
      EXPECT_EQ(std::vector<int>(Threads, c.result), FindTogether(&client, Threads));
      const int calls = NewCalls();
      if (c.result < 0) {
        EXPECT_LE(calls, Threads) << "each tries it itself";
      } else if (dontCache) {
        EXPECT_LT(calls, Threads) << "those who come later ask again";
      } else {
        EXPECT_EQ(c.fault.drop ? 2 : 1, calls);
      }
      cluster_.rada().Heal();
    }
  }
}

}  // namespace
}  // namespace vorl::fs
