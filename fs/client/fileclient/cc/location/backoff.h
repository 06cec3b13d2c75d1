#pragma once

#include <cstdint>

#include "fs/common/trace/trace_tables.h"

namespace vorl::fs {

// These functions sleep between two tries of a request. `module` is the caller's trace module,
// under which the sleep is logged.

// Sleeps for a second. On a hard mount, where requests are tried for ever, it sleeps for `numTries`
// seconds, but 90 at most.
void RadaBackoff(int numTries, bool isHardMount, uint8_t module = TraceModule::Client);

// Call this before a request goes on to another server of the location service. Sleeps for a second
// until all servers have been tried, and then like RadaBackoff.
void RadaFastBackoff(bool allRadasChecked, int numTries, bool isHardMount,
                     uint8_t module = TraceModule::Client);

// Sleeps for a random time from `min` to `max` ms, so that clients that failed together don't
// return together.
void RadaRandomMilliBackoff(uint64_t min, uint64_t max, uint8_t module = TraceModule::Client);

}  // namespace vorl::fs
