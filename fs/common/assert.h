#pragma once

#include <cstdio>
#include <cstdlib>

// A broken invariant of the library itself ends the process, in release
// builds too: going on would damage somebody's data. Never for bytes from
// outside, nor for what a caller passes: those get an error code.
#define VORL_ASSERT(condition)        \
  (__builtin_expect(!!(condition), 1) \
       ? (void)0                      \
       : ::vorl::fs::AssertionFailed(#condition, __FILE__, __LINE__))

namespace vorl::fs {

[[noreturn, gnu::cold, gnu::noinline]] inline void AssertionFailed(const char* condition,
                                                                   const char* file, int line) {
  fprintf(stderr, "%s:%d: Assertion failed: %s\n", file, line, condition);
  abort();
}

}  // namespace vorl::fs
