#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <new>

#include "fs/common/replaced_new_testing.h"

// For a test program with one source file, which can let its threads run out of memory at will.

// How many more allocations of the calling thread succeed.
static thread_local int64_t allocationsLeft = INT64_MAX;
// In all threads, each allocation of exactly this size fails.
inline std::atomic<size_t> unaffordable = SIZE_MAX;

static void* AllocateIfAllowed(size_t size) {
  void* const memory = allocationsLeft > 0 && size != unaffordable ? malloc(size) : nullptr;
  if (memory) --allocationsLeft;
  return memory;
}

namespace vorl::fs {

// Calls `call` again and again until it succeeds, with memory for one allocation more each time.
// Every call that fails has to answer ENOMEM.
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
