#pragma once

namespace vorl::fs {

// Fetches the cache line that the caller is about to write, even if another processor has it in its
// cache. __builtin_prefetch(line, 1) isn't enough on x86: compilers don't rely on the instruction
// prefetchw there, and fetch a copy that can only be read, so the write has to wait once more.
// Processors that don't know prefetchw ignore it.
inline void PrefetchToWrite(const void* line) {
#ifdef __x86_64__
  asm volatile("prefetchw %0" : : "m"(*static_cast<const char*>(line)));
#else
  __builtin_prefetch(line, 1);
#endif
}

}  // namespace vorl::fs
