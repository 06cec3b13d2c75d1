#pragma once

#include <pthread.h>

#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <new>

// For one file of a test program, which says who gets memory: all forms of `new` ask it.
static void* AllocateIfAllowed(size_t size);

// The library's own threads take no signals, unlike callers and the stand-in's servers.
inline bool IsLibraryThread() {
  static thread_local const bool takesNone = [] {
    sigset_t blocked;
    pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
    return sigismember(&blocked, SIGUSR1) == 1;
  }();
  return takesNone;
}

// Shared libraries use them too, or they would free with another's `delete`.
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
// Protobuf loses a message for which it finds no place.
extern "C" const char* __asan_default_options() {
  return "detect_leaks=0";
}
#endif

#pragma GCC visibility pop
