#pragma once

#include <string>
#include <string_view>

namespace vorl::fs {

// Writes a line to standard error, headed by the local time. For the RPC layer
// and the security code, whose lines don't go through the trace.
[[gnu::format(printf, 1, 2)]] void LogLine(const char* format, ...);

// For threads that serve peers, who must neither stop them nor flood the host's
// log. From now on the calling thread drops a line that standard error can't take
// at once, and those beyond the limit. The next line of any thread tells how many.
void LogWithoutWaiting();
// Whether those threads together write at most 10 lines a second, as they do at first.
void LimitLogLines(bool limited);

// For who takes a lock that others need: what the calling thread writes meanwhile comes
// out at the end, so make it before the lock. Threads that never wait aren't concerned.
class LogAfterwards {
 public:
  LogAfterwards();
  ~LogAfterwards();
  // Lines for standard error: at once, or at the end of the calling thread's.
  static void Write(std::string_view lines);
  LogAfterwards(const LogAfterwards&) = delete;
  LogAfterwards& operator=(const LogAfterwards&) = delete;

 private:
  std::string lines_;
};

// An IPv4 address in host byte order, for "%d.%d.%d.%d".
#define IP_ARGS(ip) static_cast<int>((ip) >> 24), (ip) >> 16 & 255, (ip) >> 8 & 255, (ip)&255
// With the port, as RpcBinding::GetPeer answers them: for "%d.%d.%d.%d:%d".
#define PEER_ARGS(peer) IP_ARGS(static_cast<uint32_t>((peer) >> 32)), static_cast<int>((peer)&65535)

}  // namespace vorl::fs
