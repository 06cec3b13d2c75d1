#pragma once

#include <cerrno>

namespace vorl::fs {

// Whether an error code means that the process or the host is short of descriptors or memory. The
// same call may work the next time, so its failure says nothing about what it was for.
constexpr bool IsShortage(int code) {
  return code == EMFILE || code == ENFILE || code == ENOMEM || code == ENOBUFS;
}

}  // namespace vorl::fs
