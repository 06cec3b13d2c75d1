/*
 * Keeps the latest blacklist time of each user in a hash table, with every access under one mutex.
 */
#include "fs/common/security/blacklistedae.h"

#include <algorithm>

namespace vorl::fs {

void AeHashTable::Update(const uint32_t* ids, const uint64_t* blacklistTimes, int count,
                         bool reinit) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (reinit) table_.clear();
  for (int i = 0; i < count; ++i) {
    uint64_t& time = table_[ids[i]];
    // A new user starts at 0, so any time wins; after 500, an update to 300 leaves 500.
    time = std::max(time, blacklistTimes[i]);
  }
}

void AeHashTable::Remove(const uint32_t* ids, int count) {
  std::lock_guard<std::mutex> hold(mtx_);
  for (int i = 0; i < count; ++i) table_.erase(ids[i]);
}

uint64_t AeHashTable::GetBlacklistTime(uint32_t id) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = table_.find(id);
  return found == table_.end() ? 0 : found->second;
}

}  // namespace vorl::fs
