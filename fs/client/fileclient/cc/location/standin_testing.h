#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/cluster.h"

namespace vorl::fs {

// Moves the tests' clock on by 100 ms, and wakes the RPC thread. That thread reads the tests' clock
// to find calls that have taken too long, but between two looks it sleeps by the real clock.
inline void PassRpcTime() {
  constexpr uint32_t Nobody = INADDR_LOOPBACK;
  static RpcBinding* const binding = RpcBinding::GetBindingTo(1, &Nobody, 1, "");
  ManualClock::ForGood().Advance(100);
  RpcThr::CloseBinding(binding);
}

// As much of a client as it takes to find servers.
class LocatingClient final : public CidCacheOwner {
 public:
  // The user for whom this thread asks. If not set, that is the process's user.
  static inline thread_local std::optional<uid_t> caller;
  static constexpr uid_t Nameless = -1;  // a user without credentials

  explicit LocatingClient(const char* clusterName) : cidCache_(this, clusterName) {}

  int AddCredentials(CredentialsMsg* creds) const override {
    creds->Clear();
    if (caller == Nameless) return EPERM;
    creds->set_uid(caller.value_or(getuid()));
    creds->add_gids(getegid());
    return 0;
  }
  std::string userName() const override { return "tester"; }
  void SetZkConnectString(const std::string& text) override {
    std::lock_guard<std::mutex> hold(zkMtx_);
    zkConnectString_ = text;
  }
  std::string zkConnectString() const {
    std::lock_guard<std::mutex> hold(zkMtx_);
    return zkConnectString_;
  }

  CidCache cidCache_;

 private:
  mutable std::mutex zkMtx_;
  std::string zkConnectString_;  // guarded by zkMtx_
};

// A stand-in cluster for tests of clients that ask its location service. Time
// passes only when a test says so.
struct StandinRig {
  explicit StandinRig(const standin::ClusterOptions& options = {}) : cluster_(options) {
    clock();
    EXPECT_GE(RpcThr::Initialize(), 0);
    SetClusterConfParsingDone();
  }

  static ManualClock& clock() { return ManualClock::ForGood(); }

  void Connect(LocatingClient* client, bool dontCache = false) {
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
