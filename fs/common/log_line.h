#pragma once

namespace vorl::fs {

// Writes a line to standard error, headed by the local time. For the RPC layer
// and the security code, whose lines don't go through the trace.
[[gnu::format(printf, 1, 2)]] void LogLine(const char* format, ...);

}  // namespace vorl::fs
