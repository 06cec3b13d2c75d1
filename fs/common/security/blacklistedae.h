#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

namespace vorl::fs {

// Users whose tickets no longer count, and since when: in ms since the epoch.
// Any thread may use it.
class AeHashTable {
 public:
  // A user's time never goes back. With `reinit` the others are forgotten.
  void Update(const uint32_t* ids, const uint64_t* blacklistTimes, int count, bool reinit);
  void Remove(const uint32_t* ids, int count);
  uint64_t GetBlacklistTime(uint32_t id) const;  // 0 if it isn't here

 private:
  mutable std::mutex mtx_;
  std::unordered_map<uint32_t, uint64_t> table_;  // guarded by mtx_
};

}  // namespace vorl::fs
