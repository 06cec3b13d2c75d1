#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/clock.h"

namespace vorl::fs {

// Settings of the location caches of all clients of the process. Clients set them as they start.
// Times are in seconds.

inline constinit std::atomic<uint32_t> expireCidCacheInSecs{43200};  // 0: never
inline constinit std::atomic<bool> disableHardMount{false};
inline constinit std::atomic<uint32_t> onMasterFailoverTimeout{1800};
inline constinit std::atomic<uint32_t> radaRereadPeriodInSec{600};

inline void SetExpireCidCacheInSecs(uint32_t seconds) {
  expireCidCacheInSecs = seconds;
}
inline void DisableHardMount(bool disable) {
  disableHardMount = disable;
}

// Whether an answer that was stored at `addedTime` has to be asked for again.
inline bool HasExpired(uint32_t addedTime, uint32_t now = Clock::Get().WallSeconds()) {
  const uint64_t lifetime = expireCidCacheInSecs;
  return lifetime != 0 && addedTime + lifetime < now;
}

}  // namespace vorl::fs
