#include "fs/common/host/at_thread_end.h"

#include <climits>
#include <utility>

namespace vorl::fs {

// Made when the library is loaded. If its first use made it, the process could be forked at that
// moment, and the child would wait forever for a thread that it doesn't have.
const pthread_key_t AtThreadEnd::first_ = [] {
  pthread_key_t key;
  return pthread_key_create(&key, EndThread) == 0 ? key : PTHREAD_KEYS_MAX;
}();

bool AtThreadEnd::Enlist() {
  next_ = static_cast<AtThreadEnd*>(pthread_getspecific(first_));
  return isArmed_ = pthread_setspecific(first_, this) == 0;
}

// A function may arm an object again whose own turn is already over. Then the system calls
// EndThread once more, with that object.
void AtThreadEnd::EndThread(void* first) {
  for (auto* each = static_cast<AtThreadEnd*>(first); each;) {
    AtThreadEnd* const next = each->next_;
    each->isArmed_ = false;
    each->function_();
    each = next;
  }
}

}  // namespace vorl::fs
