/*
 * Checks that AwaitJavaMemory calls `make` again both after a std::bad_alloc and after a false,
 * until it returns true.
 */
#include "baseutils/src/cc/await_java_memory.h"

#include <gtest/gtest.h>

#include <new>

namespace vorl::fs {
namespace {

TEST(AwaitJavaMemory, WaitsForJavasMemoryAndForItsOwn) {
  int calls = 0;
  AwaitJavaMemory([&calls] {
    if (++calls == 1) throw std::bad_alloc();
    return calls == 3;
  });
  EXPECT_EQ(calls, 3);
}

}  // namespace
}  // namespace vorl::fs
