#include <gtest/gtest.h>

#include <cerrno>
#include <set>
#include <vector>

#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/rpc/binding_instance.h"
#include "fs/rpc/rpc_binding.h"

// There is no RPC thread here: each test does its work.
namespace vorl::fs {
namespace {

const bool g_sought = (SetClusterConfSought(), true);

RpcBinding* Bind(std::vector<uint32_t> ips, uint16_t port, const RpcBinding::Options& options = {},
                 const char* clusterName = "a") {
  return RpcBinding::GetBindingTo(ips.size(), ips.data(), port, clusterName, options);
}

TEST(Binding, OneForEachService) {
  RpcBinding* first = Bind({11, 12}, 1);
  EXPECT_EQ(first->GetPeer(), uint64_t{11} << 32 | 1);
  const struct {
    const char* what;
    RpcBinding* other;
    bool same;
  } kCases[] = {
      {"the same", Bind({11, 12}, 1), true},
      {"one of its addresses", Bind({12}, 1), true},
      {"under another cluster's name", Bind({12}, 1, {}, "b"), true},
      {"another port", Bind({11}, 2), false},
      {"another address", Bind({13}, 1), false},
      {"behind another translated address", Bind({11}, 1, {.natIp = 5}), false},
      {"with a listening port of its own", Bind({11}, 1, {.listenPort = 7}), false},
      {"told apart by host ids", Bind({11}, 1, {.flags = RpcBinding::TellPeersApart}), false},
      {"a peer that claims the address", Bind({11}, 1, {.isAnon = true}), false},
  };
  for (const auto& c : kCases) EXPECT_EQ(c.other == first, c.same) << c.what;

  const RpcBinding::Options known = {.flags = RpcBinding::TellPeersApart, .peerId = 1};
  const RpcBinding::Options other = {.flags = RpcBinding::TellPeersApart, .peerId = 2};
  const RpcBinding::Options unknown = {.flags = RpcBinding::TellPeersApart};
  RpcBinding* one = Bind({20}, 1, known);
  EXPECT_NE(one, Bind({20}, 1, other));
  EXPECT_EQ(one, Bind({20}, 1, unknown));
}

// Another cluster's location service may give the addresses of this cluster's servers.
TEST(Binding, ASecureOneIsForItsOwnClusterOnly) {
  for (const char* cluster : {"secure", "other"}) ParseClusterOptions(cluster, "secure=true");
  SetClusterConfParsingDone();
  RpcBinding* own = Bind({71, 72}, 1, {}, "secure");
  for (const char* stranger : {"other", "plain"}) {
    RpcBinding* binding = Bind({72, 71, 73}, 1, {}, stranger);
    EXPECT_NE(binding, own) << stranger;
    EXPECT_EQ(binding->numIps_, 3) << stranger;
  }
  EXPECT_EQ(Bind({72}, 1, {}, "secure"), own);
  EXPECT_EQ(Bind({72}, 1, {}, nullptr), own);
}

TEST(Binding, LearnsAddresses) {
  RpcBinding* binding = Bind({31, 31, 32}, 1);
  EXPECT_EQ(binding->numIps_, 2);
  EXPECT_EQ(Bind({32, 33}, 1)->numIps_, 2) << "as many as it has";
  EXPECT_EQ(Bind({32, 33, 34}, 1), binding);
  EXPECT_EQ(binding->numIps_, 4);
  EXPECT_EQ(Bind({34}, 1), binding);

  std::vector<uint32_t> many = {34};
  for (uint32_t ip = 100; ip < 130; ++ip) many.push_back(ip);
  EXPECT_EQ(Bind(many, 1), binding);
  EXPECT_EQ(binding->numIps_, RpcBinding::MaxIps);
}

int g_err;

void Fill(RpcWorkArea* wa, uint64_t timeoutMillis) {
  g_err = -1;
  wa->timeoutMillis_ = timeoutMillis;
  wa->doneCB_ = [](void*, int err) { g_err = err; };
}

TEST(Binding, RestsAfterAnAnonymousPeerHasGone) {
  ManualClock clock;
  RpcBinding* binding = Bind({41}, 1, {.isAnon = true});
  RpcWorkArea wa;
  Fill(&wa, 1000);
  binding->NewCall(&wa);
  EXPECT_EQ(g_err, EADDRNOTAVAIL);
  EXPECT_NE(Bind({41}, 1, {.isAnon = true}), binding);

  clock.Advance(900'000);
  RpcBindingInstance::Get().RecycleUnusables();
  EXPECT_EQ(binding->connectState(), RpcBinding::Unusable);
  clock.Advance(1);
  RpcBindingInstance::Get().RecycleUnusables();
  EXPECT_EQ(Bind({42}, 1), binding);
  EXPECT_EQ(binding->connectState(), RpcBinding::Disconnect);
}

// Strangers may connect and go as fast as they like, which must not fill the memory.
TEST(Binding, FewRestAtATime) {
  ManualClock clock;
  std::set<RpcBinding*> bindings;
  for (int i = 0; i < 60'000; ++i) {
    RpcBinding* binding = Bind({61}, 1, {.isAnon = true});
    bindings.insert(binding);
    RpcWorkArea wa;
    Fill(&wa, 1000);
    binding->NewCall(&wa);
    RpcBindingInstance::Get().RecycleUnusables();
  }
  EXPECT_GE(bindings.size(), 50'000u);
  EXPECT_LT(bindings.size(), 51'000u);
}

TEST(CallTimer, EndsCallsNoEarlierThanDue) {
  const struct {
    uint64_t millis;
    int runs;
  } kCases[] = {{30'000, 301}, {0, 2}, {99, 2}, {300'000, 3001}, {1'000'000, 3001}};
  RpcBinding* binding = Bind({51}, 1);
  for (const auto& c : kCases) {
    CallTimer timer;
    // `before` is due a whole turn of the wheel after its slot first comes, and must not end
    // earlier.
    RpcWorkArea before, wa;
    for (RpcWorkArea* one : {&before, &wa}) {
      Fill(one, one == &before ? 300'000 : c.millis);
      one->callBinding = binding;
      timer.RememberWA(one);
    }
    int runs = 0;
    for (; g_err != ETIMEDOUT; ++runs) timer.RunCallTimer();
    EXPECT_EQ(runs, c.runs) << c.millis;
    before.Complete(0);
  }
}

}  // namespace
}  // namespace vorl::fs
