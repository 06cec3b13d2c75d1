#pragma once

#include <cstdint>

#include "fs/common/stats.h"

namespace vorl::fs {

// The counters of this process. Any thread may count, even before the library has started.
Stats& clientStats();
// From now on, the process counts in `stats`, where tools can read the counters. Earlier counts
// aren't copied.
void SetClientStats(Stats* stats);

void ClientStatsRpcStart(uint16_t progId, uint16_t procId);
void ClientStatsRpcEnd(uint16_t progId, uint16_t procId);

}  // namespace vorl::fs
