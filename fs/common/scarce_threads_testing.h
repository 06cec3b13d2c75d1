#pragma once

#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>

// For a test program of one source file: any of its threads can be refused new threads at will.

// How many more threads the calling thread may start; below 0, any number.
static thread_local constinit int threadsLeft = -1;

// Visible, so that the threads of the C++ library are started through this function, too.
extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread,
                                                             const pthread_attr_t* attr,
                                                             void* (*run)(void*),
                                                             void* arg) noexcept {
  if (threadsLeft == 0) return EAGAIN;
  if (threadsLeft > 0) --threadsLeft;
  const auto real = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  return real(thread, attr, run, arg);
}
