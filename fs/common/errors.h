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

// The text of an error code, whatever its sign. Never null.
const char* STRERROR(int code);

}  // namespace vorl::fs
