#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/security/key_store.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {

// The tickets that this process holds: for each cluster one of each type. Any thread may use this
// class, for it never reads a file.
class TicketAndKeyStore {
 public:
  // Stores a ticket, in place of the one that the cluster has had. Answers 0, or EINVAL if the type
  // doesn't exist.
  int SetTicketAndKey(int keyType, const std::string& clusterName,
                      const TicketAndKey& ticketAndKey);

  // Answers 0, ENOENT if there is no such ticket, or EINVAL if the type doesn't exist.
  int GetTicketAndKeyForCluster(int keyType, std::string_view clusterName,
                                TicketAndKey* ticketAndKey) const;
  // Like GetTicketAndKeyForCluster, but finds the cluster by a number. 0 is the cluster that was
  // added last.
  int GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                           TicketAndKey* ticketAndKey) const;

  // Copies the ClusterKey ticket of each cluster that has one, and stores the copy as the cluster's
  // ServerKey ticket.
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
