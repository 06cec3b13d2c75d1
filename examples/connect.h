#pragma once

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/common/errors.h"

namespace vorl::fs {

// Ends the program with a message if `err` isn't 0. `what` says what has failed.
inline void Must(int err, const char* what) {
  if (!err) return;
  printf("  Can't %s: %s\n", what, STRERROR(err));
  exit(1);
}

// Connects to the first cluster in the clusters file. Ends the program if that fails.
inline std::unique_ptr<ClusterClient> Connect() {
  FCClusterConfParser clusters;
  const auto radas = clusters.GetClusterHostPorts(clusters.GetDefaultClusterEntry());
  int err;
  std::unique_ptr<ClusterClient> client(
      ClusterClient::GetClient(clusters.GetDefaultClusterName(), {.ips = radas}, &err));
  if (!client) {
    printf("No cluster: %s\n", STRERROR(err));
    exit(1);
  }
  return client;
}

}  // namespace vorl::fs
