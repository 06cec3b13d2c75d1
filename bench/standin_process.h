#pragma once

#include <netinet/in.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "fs/client/fileclient/cc/core/client.h"
#include "testing/cluster/standin_process.h"

namespace vorl::bench {

inline void Must(bool done, const char* what) {
  if (done) return;
  fprintf(stderr, "bench: %s\n", what);
  exit(1);
}

// The stand-in cluster of a benchmark. Connect() makes clients of it.
class StandinProcess : public fs::standin::StandinProcess {
 public:
  using Cluster = fs::standin::Cluster;
  using fs::standin::StandinProcess::StandinProcess;

  std::unique_ptr<fs::ClusterClient> Connect(fs::ClusterClientInitParams* params = nullptr) {
    const uint64_t rada = uint64_t{INADDR_LOOPBACK} << 32 |
                          Run([](Cluster& cluster) { return cluster.rada().port(); });
    std::unique_ptr<fs::ClusterClient> client(fs::ClusterClient::GetClient(
        options().name.c_str(), {.ips = {&rada, 1}, .clientInitParams = params}));
    Must(client != nullptr, "no client");
    return client;
  }
};

}  // namespace vorl::bench
