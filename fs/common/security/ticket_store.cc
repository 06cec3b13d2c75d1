/*
 * Keeps tickets in memory in one list per key type, with at most one entry per cluster, found by a
 * linear search for the name. Methods that are given a key type check it first, since it indexes
 * the array of lists, and then hold the mutex for the rest of the call. Getters copy the ticket
 * out under that lock, so no caller keeps a pointer into a list.
 */
#include "fs/common/security/ticket_store.h"

#include <algorithm>
#include <cerrno>

namespace vorl::fs {
namespace {

template <class Entries>
auto FindCluster(Entries& entries, std::string_view clusterName) {
  return std::find_if(entries.begin(), entries.end(),
                      [=](const auto& entry) { return entry.clusterName == clusterName; });
}

}  // namespace

int TicketAndKeyStore::SetTicketAndKey(int keyType, const std::string& clusterName,
                                       const TicketAndKey& ticketAndKey) {
  if (!IsServerKeyType(keyType)) return EINVAL;
  std::lock_guard<std::mutex> hold(mtx_);
  SetLocked(keyType, clusterName, ticketAndKey);
  return 0;
}

// The caller must hold mtx_ and have checked keyType. A cluster that already has a ticket keeps
// its place in the list, so an update doesn't change the numbers that GetTicketAndKeyEntry goes
// by.
void TicketAndKeyStore::SetLocked(int keyType, const std::string& clusterName,
                                  const TicketAndKey& ticketAndKey) {
  auto& entries = ticketAndKeyInfo_[keyType];
  const auto found = FindCluster(entries, clusterName);
  if (found == entries.end()) {
    entries.push_back({clusterName, ticketAndKey});
  } else {
    found->ticketAndKey = TicketAndKey(ticketAndKey);
  }
}

int TicketAndKeyStore::GetTicketAndKeyForCluster(int keyType, std::string_view clusterName,
                                                 TicketAndKey* ticketAndKey) const {
  if (!IsServerKeyType(keyType)) return EINVAL;
  std::lock_guard<std::mutex> hold(mtx_);
  const auto& entries = ticketAndKeyInfo_[keyType];
  const auto found = FindCluster(entries, clusterName);
  if (found == entries.end()) return ENOENT;
  *ticketAndKey = found->ticketAndKey;
  return 0;
}

int TicketAndKeyStore::GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                                            TicketAndKey* ticketAndKey) const {
  if (!IsServerKeyType(keyType)) return EINVAL;
  std::lock_guard<std::mutex> hold(mtx_);
  const auto& entries = ticketAndKeyInfo_[keyType];
  if (entryIndex < 0 || static_cast<size_t>(entryIndex) >= entries.size()) return ENOENT;
  // With 3 entries, entryIndex 0 reads entries[2] and 2 reads entries[0]. The check above keeps
  // the subtraction from wrapping.
  const TicketAndKeyInfo& entry = entries[entries.size() - 1 - entryIndex];
  *clusterName = entry.clusterName;
  *ticketAndKey = entry.ticketAndKey;
  return 0;
}

void TicketAndKeyStore::UseClusterTicketAsServerTicket() {
  std::lock_guard<std::mutex> hold(mtx_);
  // SetLocked may grow the ServerKey list, but the loop walks the ClusterKey list, so its
  // iterators stay valid. It is called directly because mtx_ is already held and can't be locked
  // twice.
  for (const TicketAndKeyInfo& entry : ticketAndKeyInfo_[ClusterKey]) {
    SetLocked(ServerKey, entry.clusterName, entry.ticketAndKey);
  }
}

}  // namespace vorl::fs
