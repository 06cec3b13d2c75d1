#pragma once

#include <cerrno>

namespace vorl::fs {

// Of a process or host that lacks descriptors or memory. What failed for it may work the next
// time, so nothing is concluded from it.
constexpr bool IsShortage(int code) {
  return code == EMFILE || code == ENFILE || code == ENOMEM || code == ENOBUFS;
}

}  // namespace vorl::fs
