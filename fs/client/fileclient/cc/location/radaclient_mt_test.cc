#include "fs/client/fileclient/cc/location/radaclient.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/install_root_testing.h"
#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

using rada::ContainerRootLookupProc;
using rada::ContainerRootLookupRequest;
using rada::ContainerRootLookupResponse;

constexpr uint32_t Localhost = 0x7f000001;
constexpr RadaPolicy Policy = {
    .procedure = ContainerRootLookupProc, .function = "Test", .what = "Test RPC"};

TEST(RadaClient, ServesAllThreadsWhileServersComeAndGo) {
  ManualClock& clock = ManualClock::ForGood();
  SetClusterConfParsingDone();
  ASSERT_GE(RpcThr::Initialize(), 0);
  const TestInstallRoot root;

  ContainerRootLookupResponse all;
  standin::Node nodes[3];
  for (const standin::Node& node : nodes) {
    IPPort* const rada = all.add_ipports();
    rada->add_hosts(Localhost);
    rada->set_port(node.port());
  }
  for (standin::Node& node : nodes) {
    node.Handle<ContainerRootLookupRequest, ContainerRootLookupResponse>(
        RadaProgramId, ContainerRootLookupProc,
        [&](const ContainerRootLookupRequest&, ContainerRootLookupResponse* reply) {
          *reply = all;
        });
  }
  const auto shared = std::make_shared<RadaClient>("one");
  RadaClient& client = *shared;
  client.unreachableRadaDir_ = root.path() + "/radainfo";
  const uint64_t first = uint64_t{Localhost} << 32 | nodes[0].port();
  client.Init(1, &first);
  client.setHardMount(true);

  std::atomic<int> unanswered{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int call = 0; call < 100; ++call) {
        ContainerRootLookupResponse reply;
        if (client.MakeRADARpcCall(Policy, ContainerRootLookupRequest(), &reply) != 0) ++unanswered;
        if (call % 20 == 0) client.TakeRadas(reply);
      }
    });
  }
  for (int round = 0; round < 20; ++round) {
    std::string line = "one";
    for (const standin::Node& node : nodes) line += " 127.0.0.1:" + std::to_string(node.port());
    root.Write("conf/vorl-clusters.conf", line + '\n');
    clock.Advance(601'000);
    nodes[round % 3].Inject(RadaProgramId, ContainerRootLookupProc, {.times = 5, .drop = true});
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(unanswered, 0);
}

}  // namespace
}  // namespace vorl::fs
