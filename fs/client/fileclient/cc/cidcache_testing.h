#pragma once

#include <errno.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/cluster_options.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

namespace vorl::fs {

// A location service that says what a test tells it. Servers are ports of this
// host; nobody needs to listen there.
class TestRada {
 public:
  struct Container {
    std::vector<int> servers;
    int master = 0;
    int unreachable = 0;  // the last ones
  };

  static constexpr uint32_t RootCid = 1;

  TestRada() {
    RpcThr::Initialize();
    SetClusterConfParsingDone();
    Place(RootCid, {{1}, 1});
    node.Handle<rada::ContainerRootLookupRequest, rada::ContainerRootLookupResponse>(
        RadaProgramId, rada::ContainerRootLookupProc,
        [this](const rada::ContainerRootLookupRequest&, rada::ContainerRootLookupResponse* reply) {
          reply->set_status(0);
          *reply->mutable_container() = Info(RootCid);
        });
    node.Handle<rada::ContainerLookupRequest, rada::ContainerLookupResponse>(
        RadaProgramId, rada::ContainerLookupProc,
        [this](const rada::ContainerLookupRequest& request, rada::ContainerLookupResponse* reply) {
          node.Sleep(millis);
          const rada::ContainerInfo info = Info(request.containerid(0));
          reply->set_status(info.has_containerid() ? 0 : ENOENT);
          *reply->add_containers() = info;
        });
    node.Handle<rada::ContainerOnFileServerFailRequest, rada::ContainerOnFileServerFailResponse>(
        RadaProgramId, rada::ContainerOnFileServerFailProc,
        [this](const rada::ContainerOnFileServerFailRequest& request,
               rada::ContainerOnFileServerFailResponse* reply) {
          const bool dead = Bury(request.containerid(), request.fileserver().port());
          reply->set_status(dead ? 0 : EAGAIN);
          if (dead) *reply->mutable_container() = Info(request.containerid());
        });
  }

  void Connect(ClusterClient* client) {
    const uint64_t address = uint64_t{0x7f000001} << 32 | node.port();
    uint32_t rootCid = 0;
    client->cidCache_.Init("vorl.cluster.root", 1, &address, &rootCid, false);
  }

  void Place(uint32_t cid, const Container& container) {
    std::lock_guard<std::mutex> hold(mtx_);
    containers_[cid] = container;
  }

  // What is reported of them turns out to be true.
  void Kill(int port) {
    std::lock_guard<std::mutex> hold(mtx_);
    dead_.insert(port);
  }

  int Lookups() const { return node.Calls(RadaProgramId, rada::ContainerLookupProc); }
  int Reports() const { return node.Calls(RadaProgramId, rada::ContainerOnFileServerFailProc); }

  standin::Node node;
  std::atomic<int> millis{0};  // that a look-up takes

 private:
  static void Describe(int port, Server* server) {
    server->add_ips()->set_host(0x7f000001);
    server->mutable_ips(0)->set_port(port);
    server->mutable_ips(0)->set_hostname("node" + std::to_string(port));
    server->set_topology("/rack" + std::to_string(port) + "/node");
  }

  // Without an id if nobody knows it.
  rada::ContainerInfo Info(uint32_t cid) {
    std::lock_guard<std::mutex> hold(mtx_);
    rada::ContainerInfo info;
    const auto found = containers_.find(cid);
    if (found == containers_.end()) return info;
    const Container& container = found->second;
    info.set_containerid(cid);
    for (int port : container.servers) Describe(port, info.add_aservers());
    for (int i = 0; i < container.unreachable; ++i) info.add_unreachableservers();
    if (container.master) Describe(container.master, info.mutable_mserver());
    return info;
  }

  bool Bury(uint32_t cid, int port) {
    std::lock_guard<std::mutex> hold(mtx_);
    if (dead_.count(port) == 0) return false;
    Container& container = containers_[cid];
    std::erase(container.servers, port);
    if (container.master == port && !container.servers.empty()) {
      container.master = container.servers.front();
    }
    return true;
  }

  std::mutex mtx_;
  std::map<uint32_t, Container> containers_;  // guarded by mtx_
  std::set<int> dead_;                        // too
};

}  // namespace vorl::fs
