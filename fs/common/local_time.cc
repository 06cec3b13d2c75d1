/*
 * Converts between epoch time and calendar time in a named zone by setting the environment
 * variable TZ before each call of the C library. Conversions go through InZone, which holds one
 * mutex from the change of TZ until the result is there. vorl_localtime_init switches this on and
 * stores the zone for the overload that takes none.
 */
#include "fs/common/local_time.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

std::atomic<bool> useSpinLockForTZ{false};
std::mutex spinlock;  // guards TZ and the C library's zone; sleeps, for tzset reads a file
char* defaultTimezone = nullptr;

// Runs `convert` in the given zone, or in the process's own if the process
// hasn't called vorl_localtime_init.
template <class Convert>
auto InZone(const char* zone, Convert convert) {
  if (!useSpinLockForTZ) return convert();
  std::lock_guard<std::mutex> hold(spinlock);
  if (zone) {
    setenv("TZ", zone, 1);
  } else {
    unsetenv("TZ");
  }
  tzset();
  // This has to run under the lock, for localtime_r and mktime use the zone that tzset has just
  // set for the whole process.
  return convert();
}

std::string SystemZone() {
  std::string zone;
  ReadTextFile("/etc/timezone", &zone);
  // Without a newline, find answers npos, and the whole text stays.
  zone.resize(std::min(zone.size(), zone.find('\n')));
  if (!zone.empty()) return zone;

  char link[256];
  const ssize_t length = readlink("/etc/localtime", link, sizeof(link) - 1);
  // readlink adds no final zero and answers -1 on failure, which leaves the target empty. A link
  // to /usr/share/zoneinfo/Europe/Paris gives Europe/Paris.
  const std::string_view target(link, length > 0 ? length : 0);
  constexpr std::string_view Folder = "zoneinfo/";
  const size_t at = target.find(Folder);
  return at == target.npos ? "" : std::string(target.substr(at + Folder.size()));
}

}  // namespace

tm* vorl_localtime_r(const char* zone, time_t time, tm* result) {
  return InZone(zone, [&] { return localtime_r(&time, result); });
}

tm* vorl_localtime_r(time_t time, tm* result) {
  return vorl_localtime_r(defaultTimezone, time, result);
}

time_t vorl_mktime(const char* zone, tm* calendar) {
  return InZone(zone, [&] { return mktime(calendar); });
}

int64_t timestamp_to_time(int64_t millis, const char* zone) {
  tm local;
  vorl_localtime_r(zone, millis / 1000, &local);
  return (local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec) * 1000 + millis % 1000;
}

int64_t timestamp_to_date(int64_t millis, const char* zone) {
  const time_t seconds = millis / 1000;
  tm local;
  vorl_localtime_r(zone, seconds, &local);
  return (seconds + local.tm_gmtoff) / 86400;
}

}  // namespace vorl::fs

void vorl_localtime_init() {
  using namespace vorl::fs;
  useSpinLockForTZ = true;
  const std::string zone = SystemZone();
  // Without a name defaultTimezone stays null, so InZone unsets TZ and the C library uses its own
  // default.
  if (zone.empty()) {
    puts("Unable to find out the local timezone string for TZ");
    return;
  }
  defaultTimezone = strdup(zone.c_str());
  printf("vorl_localtime_init default timezone set to %s\n", defaultTimezone);
}
