#pragma once

#include <cstdint>
#include <ctime>

#include "fs/common/host/vorl_host.h"

namespace vorl::fs {

// Calendar time in a named zone.
//
// The C library knows one zone at a time, that of the environment variable TZ.
// So the names count only in a process that has called vorl_localtime_init,
// and such a process has its TZ changed by each conversion. Everywhere else a
// zone's name is ignored and the process's own zone holds.

// Like localtime_r and mktime. A null zone is the system's.
tm* vorl_localtime_r(const char* zone, time_t time, tm* result);
tm* vorl_localtime_r(time_t time, tm* result);
time_t vorl_mktime(const char* zone, tm* calendar);

// The local time of day in milliseconds and the local date in days since the
// epoch. Stored rows hold both: before the epoch they round toward zero.
int64_t timestamp_to_time(int64_t millis, const char* zone);
int64_t timestamp_to_date(int64_t millis, const char* zone);

}  // namespace vorl::fs
