#pragma once

#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <mutex>
#include <new>
#include <string>
#include <utility>

// For a test program of one source file. Lets each place in the code that asks the system for
// memory, a descriptor or a thread fail once:
//
//   void SweepExists() {
//     const hdfsFS fs = hdfsConnect("default", 0);  // nothing fails here
//     for (Sweep sweep; sweep.Next();) {            // until a run has met no new place
//       sweep.Run([&] { return hdfsExists(fs, "/file") ? errno : 0; });
//     }
//   }
//   const std::string fault = sweep::RunInProcess(SweepExists);
namespace vorl::fs::sweep {

struct Stack {
  void* frames[16];
  int depth = 0;
};

// A place is a stack of calls, on any thread. Its name is the same each time this program runs.
struct Place {
  uint32_t name = 0;
  Stack stack = {};
  const char* function = "";  // the system's function that failed there
  int code = 0;               // the error code of that function
};

// Shared by this program and the processes that it starts.
struct Board {
  uint32_t failed[1 << 14] = {};  // a hash table of the names of places
  int numFailed = 0;
  Place last, before;    // the last two places that have failed in the current process
  char fault[200] = "";  // what has ended the process
  Stack end = {};        // where a signal has ended it
};
inline Board* const board =
    new (mmap(nullptr, sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
        Board;

// If set, only the places with these names fail. This repeats a fault.
inline const char* const chosen = getenv("VORL_SWEEP");

inline std::atomic<bool> isArmed = false;     // the next new place is to fail
inline std::atomic<bool> staysArmed = false;  // after that, each other new place is to fail, too
inline std::mutex mtx;                        // held while a place is chosen
inline thread_local constinit bool isSpared = false;

inline Stack TakeStack() {
  Stack stack;
  stack.depth = backtrace(stack.frames, std::size(stack.frames));
  return stack;
}

inline std::string TextOf(uint32_t name) {
  char text[10];
  snprintf(text, sizeof text, "%08x", name);
  return text;
}

// Answers a hash of where the stack's functions lie in their libraries.
inline uint32_t NameOf(const Stack& stack) {
  uint64_t name = 14695981039346656037u;
  for (int i = 0; i < stack.depth; ++i) {
    dl_find_object library = {};
    _dl_find_object(stack.frames[i], &library);
    name ^= static_cast<char*>(stack.frames[i]) - static_cast<char*>(library.dlfo_map_start);
    name *= 1099511628211u;
  }
  return name >> 32 | 1;
}

// Notes that a place fails. Answers false if it has failed before.
inline bool EnterLocked(uint32_t name) {
  size_t at = name % std::size(board->failed);
  while (board->failed[at] && board->failed[at] != name) ++at %= std::size(board->failed);
  return std::exchange(board->failed[at], name) != name;
}

// Answers whether `function` has to fail now. If so, errno has the code.
inline bool Fails(const char* function, int code) {
  if (!isArmed || isSpared) return false;
  isSpared = true;
  const Stack stack = TakeStack();
  const uint32_t name = NameOf(stack);
  const bool isChosen = !chosen || strstr(chosen, TextOf(name).c_str());
  std::unique_lock<std::mutex> lock(mtx);
  const bool fails = isArmed && isChosen && EnterLocked(name);
  if (fails) {
    isArmed = staysArmed.load();
    ++board->numFailed;
    board->before = std::exchange(board->last, {name, stack, function, code});
  }
  lock.unlock();
  isSpared = false;
  if (fails) errno = code;
  return fails;
}

}  // namespace vorl::fs::sweep

// These functions replace the C library's own, also in other libraries.
extern "C" {
#pragma GCC visibility push(default)
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);

void* malloc(size_t size) {
  return vorl::fs::sweep::Fails("malloc", ENOMEM) ? nullptr : __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
  return vorl::fs::sweep::Fails("calloc", ENOMEM) ? nullptr : __libc_calloc(count, size);
}
void* realloc(void* old, size_t size) {
  return vorl::fs::sweep::Fails("realloc", ENOMEM) ? nullptr : __libc_realloc(old, size);
}
void* aligned_alloc(size_t alignment, size_t size) {
  if (vorl::fs::sweep::Fails("aligned_alloc", ENOMEM)) return nullptr;
  return __libc_memalign(alignment, size);
}
int posix_memalign(void** memory, size_t alignment, size_t size) {
  if (vorl::fs::sweep::Fails("posix_memalign", ENOMEM)) return ENOMEM;
  return (*memory = __libc_memalign(alignment, size)) ? 0 : ENOMEM;
}

#define REAL(function) reinterpret_cast<decltype(&function)>(dlsym(RTLD_NEXT, #function))

int socket(int domain, int type, int protocol) noexcept {
  if (vorl::fs::sweep::Fails("socket", EMFILE)) return -1;
  return REAL(socket)(domain, type, protocol);
}
int epoll_ctl(int epoll, int change, int descriptor, epoll_event* event) noexcept {
  if (vorl::fs::sweep::Fails("epoll_ctl", ENOMEM)) return -1;
  return REAL(epoll_ctl)(epoll, change, descriptor, event);
}
int eventfd(unsigned value, int flags) noexcept {
  if (vorl::fs::sweep::Fails("eventfd", EMFILE)) return -1;
  return REAL(eventfd)(value, flags);
}
int open(const char* path, int flags, ...) {
  if (vorl::fs::sweep::Fails("open", EMFILE)) return -1;
  va_list rest;
  va_start(rest, flags);
  const mode_t mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
  va_end(rest);
  return REAL(open)(path, flags, mode);
}
int pthread_create(pthread_t* thread, const pthread_attr_t* attr, void* (*run)(void*),
                   void* arg) noexcept {
  if (vorl::fs::sweep::Fails("pthread_create", EAGAIN)) return EAGAIN;
  // The real function's own allocations don't fail: it would answer the same code then.
  vorl::fs::sweep::isSpared = true;
  const int err = REAL(pthread_create)(thread, attr, run, arg);
  vorl::fs::sweep::isSpared = false;
  return err;
}
#undef REAL
#pragma GCC visibility pop
}

namespace vorl::fs::sweep {

// Call this if an operation has broken a promise. Ends its process.
[[noreturn]] inline void Fail(const char* what, int code) {
  snprintf(board->fault, sizeof board->fault, "%s: %s", what, strerror(abs(code)));
  _exit(1);
}
inline void Must(bool isKept, const char* otherwise) {
  if (!isKept) Fail(otherwise, 0);
}

// The runs of one operation, in one process.
class Sweep {
 public:
  // If `anyFailure` isn't 0, the operation may answer this code for any failure.
  explicit Sweep(int anyFailure = 0) : anyFailure_(anyFailure) {}

  bool Next() const { return !isOver_; }

  // Runs `operation`. It must answer 0, or the error code with which a place has failed in this
  // run. What `operation` itself allocates can fail, too.
  template <class Operation>
  int Run(const Operation& operation) {
    alarm(LimitSeconds);
    isArmed = true;
    const int err = operation();
    const bool hasMetNone = isArmed.exchange(false);
    isOver_ = hasMetNone && (!chosen || ++numIdleRuns_ == 100);
    if (err && hasMetNone) Fail("nothing fails any more, but the operation does", err);
    if (err && err != anyFailure_ && abs(err) != board->last.code) Fail("another code", err);
    return err;
  }

 private:
  // A run that takes longer fails.
  static constexpr int LimitSeconds = 5;

  const int anyFailure_;
  bool isOver_ = false;
  int numIdleRuns_ = 0;
};

// Answers the library's functions in the stack, one in each line, the innermost first.
inline std::string Describe(const Stack& stack) {
  std::string command, text;
  for (int i = 0; i < stack.depth; ++i) {
    Dl_info at;
    if (!dladdr(stack.frames[i], &at) || !strstr(at.dli_fname, "libvorlclient")) continue;
    if (command.empty()) command = std::string("addr2line -fe ") + at.dli_fname;
    char offset[20];
    snprintf(offset, sizeof offset, " %#tx",
             static_cast<char*>(stack.frames[i]) - static_cast<char*>(at.dli_fbase) - 1);
    command += offset;
  }
  if (command.empty()) return "    none of the library's functions\n";
  command += " | sed -n 'p;n' | c++filt -p | sed 's/<.*>//'";
  FILE* const names = popen(command.c_str(), "r");
  for (char name[1000]; fgets(name, sizeof name, names);) text += "    " + std::string(name);
  pclose(names);
  return text;
}

inline void OnSignal(int number) {
  isSpared = true;
  board->end = TakeStack();
  snprintf(board->fault, sizeof board->fault, "%s", strsignal(number));
  _exit(1);
}

// Runs `operation` in a process of its own. The calling process must not have used the library.
// Answers an empty text, or how the new process has failed. A place that has failed once doesn't
// fail again in later processes.
template <class Operation>
std::string RunInProcess(const Operation& operation) {
  board->last = board->before = {};
  board->end = {};
  const pid_t process = fork();
  if (process == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (const int number : {SIGABRT, SIGALRM, SIGBUS, SIGFPE, SIGSEGV}) signal(number, OnSignal);
    operation();
    _exit(0);
  }
  int status = -1;
  waitpid(process, &status, 0);
  if (status == 0) return "";
  std::string text = std::string(board->fault) + "\n", names;
  if (board->end.depth) text += Describe(board->end);
  for (const Place* place : {&board->last, &board->before}) {
    if (!place->name) continue;
    text += "  after " + std::string(place->function) + " had failed in\n" + Describe(place->stack);
    names += " " + TextOf(place->name);
  }
  return names.empty() ? text : text + "  To repeat it: VORL_SWEEP='" + names.substr(1) + "'";
}

}  // namespace vorl::fs::sweep
