#pragma once

#include <poll.h>

#include <csignal>

namespace vorl::fs {

// Whoever writes to a pipe or a terminal waits a second for its reader, and then, `isStuck`, no
// more until that takes something. True if it does, and for what can't be asked. The descriptor
// is asked, not made non-blocking: its flags are the host's.
inline bool AwaitReader(int descriptor, bool isStuck) {
  pollfd out = {.fd = descriptor, .events = POLLOUT, .revents = 0};
  const timespec patience = {isStuck ? 0 : 1, 0};
  sigset_t all;
  sigfillset(&all);  // each signal would begin the wait anew
  return descriptor < 0 || ppoll(&out, 1, &patience, &all) != 0;
}

}  // namespace vorl::fs
