#pragma once

namespace vorl::fs {

// Codes that errno doesn't have, or has with another meaning here.
enum PlatformError {
  ServerAsksToRetry = 119,
  PathLeavesCluster = 136,
  RegionTooSmall = 137,
  NoTicket = 20020,
  InvalidTicket = 20021,
};

// Of a request whose sender isn't let in: it lies neither with the server nor the request.
constexpr bool IsOfTicket(int code) {
  return code == NoTicket || code == InvalidTicket;
}

// The text of an error code, whatever its sign. Never null.
const char* STRERROR(int code);

}  // namespace vorl::fs
