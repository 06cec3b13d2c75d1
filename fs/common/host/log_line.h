#pragma once

#include <string>
#include <string_view>

namespace vorl::fs {

// Writes a line to standard error, headed by the local time. For the RPC layer
// and the security code, whose lines don't go through the trace.
[[gnu::format(printf, 1, 2)]] void LogLine(const char* format, ...);

// Call this in a thread that serves peers: a peer must neither stop the thread nor flood the host's
// log. From now on a line of this thread is dropped if standard error can't take it at once, or if
// there are too many lines. The next line of any thread tells how many were dropped.
void LogWithoutWaiting();
// Sets whether the threads that have called LogWithoutWaiting write at most 10 lines a second, all
// together. At first they do.
void LimitLogLines(bool limited);

// Make this object before you take a lock that other threads need. While it lives, the lines that
// the calling thread has for standard error are kept, and its destructor writes them. So the thread
// never waits for standard error with the lock held. The object does nothing in threads that have
// called LogWithoutWaiting.
class LogAfterwards {
 public:
  LogAfterwards();
  ~LogAfterwards();
  // Writes lines to standard error: at once, or if the calling thread has a LogAfterwards, when
  // that is destroyed.
  static void Write(std::string_view lines);
  LogAfterwards(const LogAfterwards&) = delete;
  LogAfterwards& operator=(const LogAfterwards&) = delete;

 private:
  std::string lines_;
};

// The parts of an IPv4 address in host byte order, as arguments for "%d.%d.%d.%d".
#define IP_ARGS(ip) static_cast<int>((ip) >> 24), (ip) >> 16 & 255, (ip) >> 8 & 255, (ip) & 255
// The parts of an address and a port, from the number that RpcBinding::GetPeer answers, as
// arguments for "%d.%d.%d.%d:%d".
#define PEER_ARGS(peer) \
  IP_ARGS(static_cast<uint32_t>((peer) >> 32)), static_cast<int>((peer) & 65535)

}  // namespace vorl::fs
