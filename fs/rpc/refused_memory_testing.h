#pragma once

#include <atomic>
#include <cstddef>
#include <cstdlib>

#include "fs/common/replaced_new_testing.h"

// Include this in one file of a test program. It lets the library's own threads run out of memory.

// 1: the next allocation of those threads fails; 2: the one after it, and so on. 0: none does.
inline std::atomic<int> g_untilRefused{0};
// Whether all allocations after the refused one fail too.
inline std::atomic<bool> g_lasts{false};

static void* AllocateIfAllowed(size_t size) {
  const auto isRefused = [] {
    if (g_untilRefused <= 0) return false;
    if (g_untilRefused == 1 && g_lasts) return true;
    return --g_untilRefused == 0;
  };
  return IsLibraryThread() && isRefused() ? nullptr : malloc(size);
}
