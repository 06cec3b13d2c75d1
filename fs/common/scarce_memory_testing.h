#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <new>

#include "fs/common/replaced_new_testing.h"

// For a test program of one source file: any of its threads can run out of memory at will.

// How many allocations this thread has left.
static thread_local int64_t allocationsLeft = INT64_MAX;
// No thread gets just so many bytes at once.
inline std::atomic<size_t> unaffordable = SIZE_MAX;

static void* AllocateIfAllowed(size_t size) {
  void* const memory = allocationsLeft > 0 && size != unaffordable ? malloc(size) : nullptr;
  if (memory) --allocationsLeft;
  return memory;
}

namespace vorl::fs {

// Repeats a call with memory for one allocation more each time, until it succeeds. Before that
// it must answer ENOMEM.
template <class Call>
void InScarcity(const char* what, Call call) {
  for (int affordable = 0; affordable < 1000; ++affordable) {
    allocationsLeft = affordable;
    const int err = call();
    allocationsLeft = INT64_MAX;
    if (err == 0) return;
    ASSERT_EQ(err, ENOMEM) << what << " with " << affordable << " allocations";
  }
  FAIL() << what << " never succeeds";
}
#define IN_SCARCITY(call) vorl::fs::InScarcity(#call, [&] { return call; })

}  // namespace vorl::fs
