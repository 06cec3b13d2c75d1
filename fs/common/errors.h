#pragma once

namespace vorl::fs {

// Error codes that errno doesn't have, or uses for something else.
enum PlatformError {
  ServerAsksToRetry = 119,
  PathLeavesCluster = 136,
  RegionTooSmall = 137,
  NoTicket = 20020,
  InvalidTicket = 20021,
};

// Whether a request failed because its sender has no valid ticket. Then neither the server nor the
// request itself is at fault.
constexpr bool IsOfTicket(int code) {
  return code == NoTicket || code == InvalidTicket;
}

// The text of an error code, whatever its sign. Never null.
const char* STRERROR(int code) noexcept;

}  // namespace vorl::fs
