#pragma once

#include <pthread.h>

#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <new>

// Replaces `new` and `delete` in a test program. One of its source files includes this header, and
// defines this function: all forms of `new` call it, and fail if it answers null.
static void* AllocateIfAllowed(size_t size);

// Whether the calling thread is one of the library's own. Those block the signals of the host,
// unlike the threads that call the library and those of the stand-in cluster's servers.
inline bool IsLibraryThread() {
  static thread_local const bool takesNone = [] {
    sigset_t blocked;
    pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
    return sigismember(&blocked, SIGUSR1) == 1;
  }();
  return takesNone;
}

// Visible to shared libraries, too. Otherwise these would free memory with a `delete` that doesn't
// belong to the `new` that it came from.
#pragma GCC visibility push(default)

[[gnu::noinline]] void* operator new(size_t size) {
  void* const memory = AllocateIfAllowed(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return AllocateIfAllowed(size);
}
void* operator new[](size_t size) {
  return operator new(size);
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return AllocateIfAllowed(size);
}

[[gnu::noinline]] void operator delete(void* memory) noexcept {
  free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  operator delete(memory);
}
void operator delete(void* memory, const std::nothrow_t&) noexcept {
  operator delete(memory);
}
void operator delete[](void* memory) noexcept {
  operator delete(memory);
}
void operator delete[](void* memory, size_t) noexcept {
  operator delete(memory);
}
void operator delete[](void* memory, const std::nothrow_t&) noexcept {
  operator delete(memory);
}

#ifdef __SANITIZE_ADDRESS__
// If protobuf has no memory to add a new message to a list, it never frees that message. That is no
// fault of the test, so the sanitizer doesn't look for leaks.
extern "C" const char* __asan_default_options() {
  return "detect_leaks=0";
}
#endif

#pragma GCC visibility pop
