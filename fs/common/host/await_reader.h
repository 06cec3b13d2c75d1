#pragma once

#include <poll.h>

#include <cerrno>
#include <csignal>

#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// Call this before you write to a pipe or a terminal. Waits until its reader makes room, for a
// second at most. If an earlier call has already waited in vain, pass `isStuck`: then this one
// doesn't wait.
//
// Answers false if there is no room, so that a write would block. Answers true if there is room, or
// if a write would fail at once. The descriptor isn't made non-blocking instead, for its flags
// belong to the host.
inline bool AwaitReader(int descriptor, bool isStuck) {
  pollfd out = {.fd = descriptor, .events = POLLOUT, .revents = 0};
  const timespec patience = {isStuck ? 0 : 1, 0};
  sigset_t all;
  sigfillset(&all);  // a signal would end the wait too early
  const NoCancellation untilItWrites;
  return descriptor < 0 || ppoll(&out, 1, &patience, &all) != 0;
}

// While this object lives, a write of the calling thread to a pipe without a reader fails, and no
// signal ends the host. Nor can the thread be cancelled. Make the object just for the write, and
// destroy it before errno changes: the destructor learns from errno whether the write has raised a
// signal.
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
