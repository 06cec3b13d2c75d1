#pragma once

// A pool marks its free memory with these, so that the address sanitizer reports any other code
// that touches it. Without the sanitizer they do nothing.
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(place, size)
#define ASAN_UNPOISON_MEMORY_REGION(place, size)
#endif
