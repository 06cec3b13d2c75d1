#pragma once

#include <poll.h>

#include <cerrno>
#include <csignal>

#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// Whoever writes to a pipe or a terminal waits a second for its reader, and then, `isStuck`, no
// more until that takes something. True if it does, and for what can't be asked. The descriptor
// is asked, not made non-blocking: its flags are the host's.
inline bool AwaitReader(int descriptor, bool isStuck) {
  pollfd out = {.fd = descriptor, .events = POLLOUT, .revents = 0};
  const timespec patience = {isStuck ? 0 : 1, 0};
  sigset_t all;
  sigfillset(&all);  // each signal would begin the wait anew
  const NoCancellation untilItWrites;
  return descriptor < 0 || ppoll(&out, 1, &patience, &all) != 0;
}

// While it lives, a write of this thread to a pipe whose reader has gone fails, and doesn't end the
// host. It stands around nothing else, and goes before errno changes. Nor does a line end a thread
// that is to be cancelled.
class PipeSignalBlocked {
 public:
  PipeSignalBlocked() {
    sigemptyset(&signal_);
    sigaddset(&signal_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signal_, &before_);
  }
  ~PipeSignalBlocked() {
    const int err = errno;
    if (err == EPIPE && !sigismember(&before_, SIGPIPE)) {
      const timespec now = {};
      while (sigtimedwait(&signal_, nullptr, &now) < 0 && errno == EINTR) continue;
    }
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = err;
  }
  PipeSignalBlocked(const PipeSignalBlocked&) = delete;
  PipeSignalBlocked& operator=(const PipeSignalBlocked&) = delete;

 private:
  const NoCancellation untilItIsWritten_;
  sigset_t signal_, before_;
};

}  // namespace vorl::fs
