#pragma once

#include <cstdint>

#include "fs/common/trace/trace_tables.h"

namespace vorl::fs {

// The sleeps between two tries of a request. `module` is that of the caller, for
// the trace.

// A second; on a hard mount, which tries for ever, one more for each try, up to
// 90.
void RadaBackoff(int numTries, bool isHardMount, uint8_t module = TraceModule::Client);

// Between two servers of the location service: a second until each has been
// tried.
void RadaFastBackoff(bool allRadasChecked, int numTries, bool isHardMount,
                     uint8_t module = TraceModule::Client);

// From `min` to `max` ms, so that clients that failed together don't return
// together.
void RadaRandomMilliBackoff(uint64_t min, uint64_t max, uint8_t module = TraceModule::Client);

}  // namespace vorl::fs
