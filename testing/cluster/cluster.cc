#include "testing/cluster/cluster.h"

#include "fs/proto/nfsmon.pb.h"

namespace vorl::fs::standin {

Cluster::Cluster(const ClusterOptions& options)
    : options_(options), location_(this, {options.capacityMB, options.serverKey}), files_(this) {
  for (int i = 0; i < options.radas; ++i) {
    radas_.push_back(std::make_unique<Node>(NodeOptions{.addresses = options.addresses}));
    location_.Serve(radas_.back().get(), options.addresses);
  }
  for (int i = 0; i < options.servers; ++i) {
    servers_.push_back(std::make_unique<Node>(NodeOptions{.addresses = options.addresses}));
    files_.Serve(servers_.back().get(), AddServer(options.addresses, servers_.back()->port()));
  }
  nfsMonitor_.Handle<NFSMonRequest, NFSMonResponse>(
      NFSServerMonitorProgramId, NFSMonProc,
      [](const NFSMonRequest&, NFSMonResponse* reply) { reply->set_status(0); });

  AddVolume({.name = VorlClusterDefaults().clusterrootname(), .mountDir = "/"});
  installRoot_.Write("conf/vorl-clusters.conf", ClustersFileLine());
  installRoot_.Write("hostname", "localhost\n");
}

std::string Cluster::ClustersFileLine() const {
  std::string line = options_.name;
  for (const auto& rada : radas_) {
    char separator = ' ';
    for (const std::string& address : options_.addresses) {
      line += separator + address + ':' + std::to_string(rada->port());
      separator = ';';
    }
  }
  return line + '\n';
}

// Clients notice a death at once, and ask: the location service has to know it
// before it happens.
void Cluster::KillServer(int number, Seen as) {
  SetSeen(number, as);
  server(number).Stop();
}

void Cluster::KillRada(int number, Seen as) {
  location_.SetSeen(number, as);
  rada(number).Stop();
}

void Cluster::ReviveServer(int number) {
  server(number).Start();
  SetSeen(number, Seen::Alive);
}

void Cluster::ReviveRada(int number) {
  rada(number).Start();
  location_.SetSeen(number, Seen::Alive);
}

}  // namespace vorl::fs::standin
