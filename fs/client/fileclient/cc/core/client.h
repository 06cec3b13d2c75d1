#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {

// A process's client of one cluster. All front ends share it, and any thread may
// use it.
class ClusterClient final : public CidCacheOwner {
 public:
  // Null for a cluster that is known by an address only.
  explicit ClusterClient(const char* clusterName);
  ClusterClient(const ClusterClient&) = delete;
  ClusterClient& operator=(const ClusterClient&) = delete;

  // Says for whom a request is made: the user that the thread acts for, else the
  // process's own. 0 or an error code; then the request must not be sent, for
  // without an identity it would be made for root.
  int AddCredentials(CredentialsMsg* creds) const override;

  int clientClass() const override { return class_; }
  void SetClientClass(int clientClass) override { class_ = clientClass; }
  std::string userName() const override { return userName_; }

  // Where the cluster's coordination service is; empty until known.
  std::string zkConnectString() const;
  void SetZkConnectString(const std::string& text) override;

  const std::string clusterName_;
  const ProcessIdentity identity_;
  const std::string userName_;  // of the process's user
  const bool dataSecurityOn_;

  // Where it stands, seen from the cluster: bit 1 inside, bit 2 outside.
  std::atomic<int> class_{1};

  // Which generation of procedures the cluster's file servers know.
  std::atomic<bool> useMCProc_{true};
  std::atomic<bool> useSUProc_{true};

  std::atomic<bool> isFuseClient_{false};

  CidCache cidCache_;

 private:
  mutable std::mutex zkMtx_;
  std::string zkConnectString_;  // guarded by zkMtx_
};

}  // namespace vorl::fs
