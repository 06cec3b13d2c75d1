/*
 * Starts a thread in which all signals are blocked except those of faults. The caller's own mask
 * is changed for the creation and then put back, also if a system_error ends it.
 */
#include "fs/common/background_thread.h"

#include <csignal>
#include <system_error>
#include <utility>

namespace vorl::fs {

int StartBackgroundThread(std::function<void()> run, std::thread* thread) {
  sigset_t blocked, before;
  sigfillset(&blocked);
  for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT}) {
    sigdelset(&blocked, fault);
  }
  // A new thread starts with the mask of its maker.
  pthread_sigmask(SIG_SETMASK, &blocked, &before);
  // Answers 0, or the code from the exception that std::thread throws.
  int err = 0;
  try {
    *thread = std::thread(std::move(run));
  } catch (const std::system_error& e) {
    err = e.code().value();
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return err;
}

}  // namespace vorl::fs
