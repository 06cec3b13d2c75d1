#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/security/key_store.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {

// The tickets that this process holds: of each type one for each cluster. Any
// thread may use it, and it never reads a file.
class TicketAndKeyStore {
 public:
  // In place of the cluster's last one. 0, or EINVAL for a type that doesn't exist.
  int SetTicketAndKey(int keyType, const std::string& clusterName,
                      const TicketAndKey& ticketAndKey);

  // 0, ENOENT if there is none, or EINVAL for a type that doesn't exist.
  int GetTicketAndKeyForCluster(int keyType, std::string_view clusterName,
                                TicketAndKey* ticketAndKey) const;
  // The same by number; 0 is the cluster that came last.
  int GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                           TicketAndKey* ticketAndKey) const;

  // For each cluster whose ClusterKey ticket is here.
  void UseClusterTicketAsServerTicket();

 private:
  struct TicketAndKeyInfo {
    std::string clusterName;
    TicketAndKey ticketAndKey;
  };

  void SetLocked(int keyType, const std::string& clusterName, const TicketAndKey& ticketAndKey);

  mutable std::mutex mtx_;
  std::vector<TicketAndKeyInfo> ticketAndKeyInfo_[ServerKeyTypeMax];  // guarded by mtx_
};

}  // namespace vorl::fs
