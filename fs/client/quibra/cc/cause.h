#pragma once

#include <cerrno>
#include <cstdlib>

namespace vorl::fs {

// The positive code of `err`, the result of a request to a table. There -ENOENT says that a
// container has no server just now. It must not be taken for a missing stream or record.
inline int CauseOf(int err) {
  return err == -ENOENT ? EHOSTUNREACH : std::abs(err);
}

}  // namespace vorl::fs
