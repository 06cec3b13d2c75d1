#pragma once

namespace vorl::fs {

// Gets the cache line that the caller is about to write, from another processor's cache if need
// be. __builtin_prefetch(line, 1) gets a copy to read, which the write has to wait for again:
// compilers don't take prefetchw for granted. Processors without it do nothing.
inline void PrefetchToWrite(const void* line) {
#ifdef __x86_64__
  asm volatile("prefetchw %0" : : "m"(*static_cast<const char*>(line)));
#else
  __builtin_prefetch(line, 1);
#endif
}

}  // namespace vorl::fs
