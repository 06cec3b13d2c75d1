#pragma once

#include <cstdio>
#include <cstdlib>

// If `condition` is false, an invariant of the library itself is broken. This
// ends the process, in release builds too: going on would damage somebody's
// data. Don't use it to check bytes from outside or what a caller passes: those
// get an error code.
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
