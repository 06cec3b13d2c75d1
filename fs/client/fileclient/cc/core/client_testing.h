#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <memory>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/manual_clock.h"
#include "fs/common/security/clusterconf.h"
#include "testing/cluster/cluster.h"

namespace vorl::fs {

// A stand-in cluster and a client of it, on a hard mount. Time passes only when the client sleeps,
// or when a test says so. If a cluster's name was secure once, it stays secure in this process.
struct ClientRig {
  explicit ClientRig(const standin::ClusterOptions& options = {})
      : options_(options), cluster_(options) {
    clock();
    EXPECT_EQ(0, StartClientProcess(nullptr, nullptr, true));
    // The process reads the clusters file by itself only once, for its first rig. So read this
    // rig's file here.
    ClusterConfParser(nullptr).FindEntry(options.name.c_str());
    client_ = Connect();
    clock().TakeSleeps();
  }

  static ManualClock& clock() { return ManualClock::ForGood(); }

  // Another client of the same cluster.
  std::unique_ptr<ClusterClient> Connect(bool dontCache = false) {
    std::vector<uint64_t> radas;
    for (int i = 0; i < options_.radas; ++i) {
      radas.push_back(uint64_t{INADDR_LOOPBACK} << 32 | cluster_.rada(i).port());
    }
    auto client = std::make_unique<ClusterClient>(options_.name.c_str());
    client->cidCache_.rada().unreachableRadaDir_ = cluster_.installRoot().path() + "/radainfo";
    EXPECT_EQ(0, client->Init({.ips = radas, .dontCache = dontCache}));
    return client;
  }

  // Answers how many such calls all file servers together have had.

  int Calls(int procedure, int program = FileServerProgramId) {
    int calls = 0;
    for (int i = 0; i < options_.servers; ++i) {
      calls += cluster_.server(i).Calls(program, procedure);
    }
    return calls;
  }
  // Gives the fault to each file server. Each server shows it as often as `fault` says.
  void Inject(int procedure, const standin::Fault& fault, int program = FileServerProgramId) {
    for (int i = 0; i < options_.servers; ++i) cluster_.server(i).Inject(program, procedure, fault);
  }
  template <class Reply>
  void Forge(int procedure, std::function<void(Reply*)> change, int times = 1) {
    Inject(procedure, {.times = times, .forge = standin::Change<Reply>(std::move(change))});
  }
  void Heal() {
    for (int i = 0; i < options_.servers; ++i) cluster_.server(i).Heal();
  }
  // Answers the requests that the file servers have had: server by server, and for each in the
  // order of their arrival.
  template <class Request>
  std::vector<Request> Requests(int procedure, int program = FileServerProgramId) {
    std::vector<Request> requests;
    for (int i = 0; i < options_.servers; ++i) {
      for (const standin::Request& call : cluster_.server(i).Log()) {
        if (call.program != program || call.procedure != procedure) continue;
        requests.emplace_back().ParseFromString(call.message);
      }
    }
    return requests;
  }

  const standin::ClusterOptions options_;
  standin::Cluster cluster_;
  std::unique_ptr<ClusterClient> client_;
};

class ClientTest : public testing::Test, protected ClientRig {};

// A user for a ThreadIdentity. The user's only group has the same number.
inline std::shared_ptr<const currentUserInfo> TestUser(uid_t uid, const char* grant = "") {
  auto user = std::make_shared<currentUserInfo>();
  user->userID = uid;
  user->groupIDList = {uid};
  user->encryptedImpersonationMsg = grant;
  return user;
}

}  // namespace vorl::fs
