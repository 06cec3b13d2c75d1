#pragma once

#include <cstdint>
#include <ctime>

#include "fs/common/host/vorl_host.h"

namespace vorl::fs {

// Calendar time in a named zone.
//
// The C library knows one zone at a time, that of the environment variable TZ.
// So the functions below heed the name of a zone only if the process has called
// vorl_localtime_init; from then on each conversion changes TZ. In all other
// processes they ignore the name and use the process's own zone.

// Like localtime_r and mktime. If `zone` is null, the system's zone is used.
tm* vorl_localtime_r(const char* zone, time_t time, tm* result);
tm* vorl_localtime_r(time_t time, tm* result);
time_t vorl_mktime(const char* zone, tm* calendar);

// The local time of day in milliseconds, and the local date in days since the
// epoch. Both divide with rounding toward zero, also for times before the
// epoch: stored rows hold such values, so this has to stay.
int64_t timestamp_to_time(int64_t millis, const char* zone);
int64_t timestamp_to_date(int64_t millis, const char* zone);

}  // namespace vorl::fs
