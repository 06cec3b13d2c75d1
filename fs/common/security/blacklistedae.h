#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

namespace vorl::fs {

// The blacklist: users whose tickets no longer count if they were made up to a
// certain time, in ms since the epoch. Any thread may use it.
class AeHashTable {
 public:
  // Sets the times of these users, but never to an earlier one. `reinit` first
  // removes all users that are in the list.
  void Update(const uint32_t* ids, const uint64_t* blacklistTimes, int count, bool reinit);
  void Remove(const uint32_t* ids, int count);
  uint64_t GetBlacklistTime(uint32_t id) const;  // 0 if the user isn't listed

 private:
  mutable std::mutex mtx_;
  std::unordered_map<uint32_t, uint64_t> table_;  // guarded by mtx_
};

}  // namespace vorl::fs
