#pragma once

#include <cerrno>

namespace vorl::fs {

// Whether an error code means that the process or the host is short of descriptors or memory. The
// same call may work the next time, so callers must conclude nothing else from its failure.
constexpr bool IsShortage(int code) {
  return code == EMFILE || code == ENFILE || code == ENOMEM || code == ENOBUFS;
}

}  // namespace vorl::fs
