#include "fs/common/errors.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>

namespace vorl::fs {

const char* STRERROR(int code) noexcept {
  const int positive = code == INT_MIN ? code : abs(code);
  switch (positive) {
    case ESTALE:
      return "Stale File handle";
    case PathLeavesCluster:
      return "Path has symlinks to another cluster";
    case RegionTooSmall:
      return "Invalid region size, needs to be at least 256MB";
    case NoTicket:
      return "No ticket to communicate with the server";
    case InvalidTicket:
      return "Invalid ticket used to communicate with the server";
    default:
      return strerror(positive);
  }
}

}  // namespace vorl::fs
