#include "fs/common/log_line.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>

#include "fs/common/clock.h"
#include "fs/common/local_time.h"

namespace vorl::fs {

// One write for a line, past the host's own buffers, so that lines of several
// threads don't mix.
void LogLine(const char* format, ...) {
  const timeval now = Clock::Get().WallTime();
  tm t;
  vorl_localtime_r(now.tv_sec, &t);
  char line[1024];
  size_t length = snprintf(line, sizeof line, "%04u-%02u-%02u %02u:%02u:%02u,%04lu ",
                           t.tm_year + 1900u, t.tm_mon + 1u, t.tm_mday + 0u, t.tm_hour + 0u,
                           t.tm_min + 0u, t.tm_sec + 0u, now.tv_usec / 100ul);
  va_list args;
  va_start(args, format);
  length += vsnprintf(line + length, sizeof line - length, format, args);
  va_end(args);
  if (length >= sizeof line) {
    length = sizeof line;
    line[length - 1] = '\n';
  }
  [[maybe_unused]] const ssize_t ignored = write(STDERR_FILENO, line, length);
}

}  // namespace vorl::fs
