#include "fs/common/host/background_thread.h"

#include <pthread.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <new>
#include <system_error>
#include <utility>

namespace vorl::fs {
namespace {

// A new thread starts with the mask of its maker.
class SignalsBlocked {
 public:
  SignalsBlocked() {
    sigset_t blocked;
    sigfillset(&blocked);
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT}) {
      sigdelset(&blocked, fault);
    }
    pthread_sigmask(SIG_SETMASK, &blocked, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

void* RunAndDelete(void* function) {
  const std::unique_ptr<std::function<void()>> run(static_cast<std::function<void()>*>(function));
  (*run)();
  return nullptr;
}

}  // namespace

int StartBackgroundThread(std::function<void()> run, std::thread* thread) {
  const SignalsBlocked blocked;
  try {
    *thread = std::thread(std::move(run));
  } catch (const std::system_error& e) {
    return e.code().value();
  } catch (const std::bad_alloc&) {
    return ENOMEM;
  }
  return 0;
}

int StartDetachedThread(std::function<void()> run, size_t stackBytes) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  pthread_attr_setstacksize(&attributes, stackBytes);  // if not, the default stays

  const SignalsBlocked blocked;
  auto* function = new (std::nothrow) std::function<void()>(std::move(run));
  pthread_t thread;
  const int err = function ? pthread_create(&thread, &attributes, RunAndDelete, function) : ENOMEM;
  if (err) delete function;
  pthread_attr_destroy(&attributes);
  return err;
}

}  // namespace vorl::fs
