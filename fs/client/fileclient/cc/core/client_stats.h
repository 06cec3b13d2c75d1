#pragma once

#include <cstdint>

#include "fs/common/stats.h"

namespace vorl::fs {

// The counters of this process. Any thread may count, also before the start.
Stats& clientStats();
// Moves them to where tools can read them. What was counted before is left behind.
void SetClientStats(Stats* stats);

void ClientStatsRpcStart(uint16_t progId, uint16_t procId);
void ClientStatsRpcEnd(uint16_t progId, uint16_t procId);

}  // namespace vorl::fs
