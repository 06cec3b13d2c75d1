#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/cluster_options.h"
#include "fs/common/manual_clock.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/cluster.h"

namespace vorl::fs {

// A stand-in cluster for tests of clients that ask its location service. Time
// passes only when a test says so.
struct StandinRig {
  explicit StandinRig(const standin::ClusterOptions& options = {}) : cluster_(options) {
    clock();
    EXPECT_GE(RpcThr::Initialize(), 0);
    SetClusterConfParsingDone();
  }

  static ManualClock& clock() { return ManualClock::ForGood(); }

  void Connect(ClusterClient* client, bool dontCache = false) {
    const uint64_t rada = uint64_t{INADDR_LOOPBACK} << 32 | cluster_.rada().port();
    uint32_t root = 0;
    client->cidCache_.rada().unreachableRadaDir_ = cluster_.installRoot().path() + "/radainfo";
    ASSERT_EQ(0, client->cidCache_.Init("vorl.cluster.root", 1, &rada, &root, dontCache));
    ASSERT_EQ(1, root);
  }

  int Calls(int procedure) { return cluster_.rada().Calls(RadaProgramId, procedure); }
  void Inject(int procedure, const standin::Fault& fault) {
    cluster_.rada().Inject(RadaProgramId, procedure, fault);
  }
  template <class Reply>
  void Forge(int procedure, std::function<void(Reply*)> change) {
    Inject(procedure, {.forge = standin::Change<Reply>(std::move(change))});
  }

  // The latest request of a procedure.
  template <class Request>
  Request LastRequest(int procedure) {
    Request request;
    for (const standin::Request& call : cluster_.rada().Log()) {
      if (call.procedure == procedure) request.ParseFromString(call.message);
    }
    return request;
  }

  standin::Cluster cluster_;
};

class StandinTest : public testing::Test, protected StandinRig {};

}  // namespace vorl::fs
