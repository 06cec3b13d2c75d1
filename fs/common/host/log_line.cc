#include "fs/common/host/log_line.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>

#include "fs/common/clock.h"
#include "fs/common/host/await_reader.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/local_time.h"

namespace vorl::fs {
namespace {

constexpr uint64_t LinesASecond = 10;

constinit thread_local bool t_neverWaits = false;
constinit thread_local std::string* t_afterwards = nullptr;
constinit std::atomic<bool> g_limited{true};
constinit std::atomic<uint64_t> g_dropped{0};
constinit std::atomic<bool> g_isStuck{false};

// A thread that has called LogWithoutWaiting holds this lock from the moment it
// asks whether standard error has room until it has written its line. Otherwise
// two such threads could count on the same room.
constinit std::mutex g_turnMtx;
uint64_t g_counted = 0;                  // lines written under the limit; guarded by g_turnMtx
uint64_t g_countedMillis[LinesASecond];  // when the last 10 of them were written; also guarded

bool MayWriteLocked() {
  // Asks the descriptor instead of making it non-blocking: its flags belong to
  // the host.
  pollfd out = {.fd = StandardError(), .events = POLLOUT, .revents = 0};
  if (poll(&out, 1, 0) != 1 || !(out.revents & POLLOUT)) return false;
  if (!g_limited) return true;
  const uint64_t now = Clock::Get().SteadyMillis();
  uint64_t& oldest = g_countedMillis[g_counted % LinesASecond];
  if (g_counted >= LinesASecond && now - oldest < 1000) return false;
  oldest = now;
  ++g_counted;
  return true;
}

bool IsTaken() {
  g_isStuck = !AwaitReader(StandardError(), t_neverWaits || g_isStuck);
  return !g_isStuck;
}

}  // namespace

LogAfterwards::LogAfterwards() {
  if (!t_neverWaits && !t_afterwards) t_afterwards = &lines_;
}

LogAfterwards::~LogAfterwards() {
  if (t_afterwards != &lines_) return;
  t_afterwards = nullptr;
  if (!lines_.empty()) Write(lines_);
}

void LogAfterwards::Write(std::string_view lines) {
  // If there is no memory to keep the lines, they are dropped.
  if (t_afterwards && CodeOf([lines] { return t_afterwards->append(lines), 0; }) == 0) return;
  // If a pipe has any room, it has room for a page. So no piece waits for a reader.
  constexpr size_t Page = 4096;
  while (!t_afterwards && !lines.empty() && IsTaken()) {
    const size_t wholeLines = lines.rfind('\n', Page - 1) + 1;
    const std::string_view piece = lines.substr(0, wholeLines > 0 ? wholeLines : Page);
    WriteAll(StandardError(), piece);
    lines.remove_prefix(piece.size());
  }
  g_dropped += std::count(lines.begin(), lines.end(), '\n');
}

void LogWithoutWaiting() {
  t_neverWaits = true;
}

void LimitLogLines(bool limited) {
  g_limited = limited;
}

// Writes each line with a single call of write(), and not to the host's
// `stderr`, so that lines of several threads don't mix.
void LogLine(const char* format, ...) {
  std::unique_lock<std::mutex> turn(g_turnMtx, std::defer_lock);
  if (t_neverWaits) {
    turn.lock();
    if (!MayWriteLocked()) {
      ++g_dropped;
      return;
    }
  }
  const timeval now = Clock::Get().WallTime();
  tm t;
  vorl_localtime_r(now.tv_sec, &t);
  char line[1024];
  size_t length = snprintf(line, sizeof line, "%04u-%02u-%02u %02u:%02u:%02u,%04lu ",
                           t.tm_year + 1900u, t.tm_mon + 1u, t.tm_mday + 0u, t.tm_hour + 0u,
                           t.tm_min + 0u, t.tm_sec + 0u, now.tv_usec / 100ul);
  if (const uint64_t dropped = t_afterwards || IsTaken() ? g_dropped.exchange(0) : 0) {
    length +=
        snprintf(line + length, sizeof line - length, "(%" PRIu64 " lines dropped) ", dropped);
  }
  va_list args;
  va_start(args, format);
  length += vsnprintf(line + length, sizeof line - length, format, args);
  va_end(args);
  if (length >= sizeof line) {
    length = sizeof line;
    line[length - 1] = '\n';
  }
  LogAfterwards::Write({line, length});
}

}  // namespace vorl::fs
