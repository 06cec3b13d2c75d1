#pragma once

#include <cerrno>
#include <cstdlib>

namespace vorl::fs {

// The positive code of a table's request. Its -ENOENT says that a container has no server just now,
// which must not pass for a missing stream or record.
inline int CauseOf(int err) {
  return err == -ENOENT ? EHOSTUNREACH : std::abs(err);
}

}  // namespace vorl::fs
