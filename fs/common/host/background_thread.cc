#include "fs/common/host/background_thread.h"

#include <link.h>

#include <cerrno>
#include <csignal>
#include <memory>
#include <new>
#include <span>

namespace vorl::fs {
namespace {

constinit thread_local bool t_isOfLibrary = false;

// Blocks the signals of the calling thread while this object lives. A thread that is made meanwhile
// starts with them blocked.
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
  t_isOfLibrary = true;
  (*run)();
  return nullptr;
}

// The size of the thread-local storage of the program and all libraries that it has loaded.
size_t ThreadLocalBytes() {
  size_t bytes = 0;
  dl_iterate_phdr(
      [](dl_phdr_info* object, size_t, void* sum) {
        for (const ElfW(Phdr) & segment : std::span(object->dlpi_phdr, object->dlpi_phnum)) {
          if (segment.p_type != PT_TLS) continue;
          *static_cast<size_t*>(sum) += segment.p_memsz + segment.p_align;
        }
        return 0;
      },
      &bytes);
  return bytes;
}

// Counted once, when this library is loaded: in a forked child, dl_iterate_phdr may wait for ever
// for a lock. Libraries that the program loads later don't count, for their thread-local storage
// lies outside of the stacks.
const size_t threadLocalBytes = ThreadLocalBytes();

int Start(std::function<void()> run, size_t stackBytes, int detachState, pthread_t* thread) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, detachState);
  if (stackBytes == DefaultStack) pthread_attr_getstacksize(&attributes, &stackBytes);
  // The system puts the thread's thread-local storage into its stack. The host program may have so
  // much of it that too little stack would be left.
  pthread_attr_setstacksize(&attributes, stackBytes + threadLocalBytes);

  const SignalsBlocked blocked;
  auto* function = new (std::nothrow) std::function<void()>(std::move(run));
  const int err = function ? pthread_create(thread, &attributes, RunAndDelete, function) : ENOMEM;
  if (err) delete function;
  pthread_attr_destroy(&attributes);
  return err;
}

}  // namespace

bool IsThreadOfLibrary() {
  return t_isOfLibrary;
}

int StartBackgroundThread(std::function<void()> run, BackgroundThread* thread) {
  pthread_t id;
  const int err = Start(std::move(run), DefaultStack, PTHREAD_CREATE_JOINABLE, &id);
  if (!err) thread->id_ = id;
  return err;
}

int StartDetachedThread(std::function<void()> run, size_t stackBytes) {
  pthread_t id;
  return Start(std::move(run), stackBytes, PTHREAD_CREATE_DETACHED, &id);
}

}  // namespace vorl::fs
