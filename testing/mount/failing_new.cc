// Linked into a vorl-mount for tests, this lets one `new` fail after each SIGUSR2: after the first
// signal the next `new`, after the second signal the second next, and so on. It is the `new` of the
// library, too.

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <new>

namespace {

std::atomic<int> signals, untilRefused;  // 1: the next `new` is refused

[[maybe_unused]] const auto former = signal(SIGUSR2, [](int) { untilRefused = ++signals; });

}  // namespace

// The other kinds of `new` stay the address sanitizer's, so it would find fault with the mixture.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
  return "alloc_dealloc_mismatch=0";
}

void* operator new(size_t size) {
  const bool refused = untilRefused > 0 && --untilRefused == 0;
  void* const memory = refused ? nullptr : malloc(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}

void operator delete(void* memory) noexcept {
  free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  free(memory);
}
