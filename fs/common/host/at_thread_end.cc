#include "fs/common/host/at_thread_end.h"

#include <climits>
#include <utility>

namespace vorl::fs {

// Made as the library is loaded. If a thread made it later, a child that is forked meanwhile would
// wait for it for ever.
const pthread_key_t AtThreadEnd::first_ = [] {
  pthread_key_t key;
  return pthread_key_create(&key, EndThread) == 0 ? key : PTHREAD_KEYS_MAX;
}();

bool AtThreadEnd::Enlist() {
  next_ = static_cast<AtThreadEnd*>(pthread_getspecific(first_));
  return isArmed_ = pthread_setspecific(first_, this) == 0;
}

// A function may arm again what has been called.
void AtThreadEnd::EndThread(void* first) {
  for (auto* each = static_cast<AtThreadEnd*>(first); each;) {
    AtThreadEnd* const next = each->next_;
    each->isArmed_ = false;
    each->function_();
    each = next;
  }
}

}  // namespace vorl::fs
