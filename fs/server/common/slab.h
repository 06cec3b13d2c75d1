#pragma once

#include "fs/common/assert.h"
#include "fs/common/host/thread_id.h"

namespace vorl::fs {

// Recycles objects of one type, so that a busy thread soon allocates none.
//
// Used by one thread, or under a lock. T has a member `T* next`, which belongs
// to the slab while the object is free. An object comes back from Allocate as
// it was given to Free, with the memory that it holds.
//
// Slabs are mostly global, and their threads outlive main(): hence no
// destructor. Whoever owns one for a shorter time calls Shrink at its end.
template <class T>
class Slab {
 public:
  // Bytes of free objects that a burst may leave behind.
  static constexpr int DefaultMaxFreeSize = 0x100000;
  static constexpr int maxFreeCount_ = DefaultMaxFreeSize / sizeof(T);

  T* Allocate() {
    ++activeCount_;
    if (!availp_) return new T;
    --availCount_;
    T* object = availp_;
    availp_ = object->next;
    return object;
  }

  void Free(T* object) {
    VORL_ASSERT(activeCount_ > 0);
    --activeCount_;
    if (availCount_ >= maxFreeCount_) {
      delete object;
      return;
    }
    ++availCount_;
    object->next = availp_;
    availp_ = object;
  }

  // Destroys all free objects.
  void Shrink() {
    while (availp_) {
      T* object = availp_;
      availp_ = object->next;
      delete object;
    }
    availCount_ = 0;
  }

  int activeCount() const { return activeCount_; }
  int availCount() const { return availCount_; }

 private:
  T* availp_ = nullptr;
  int activeCount_ = 0;  // handed out
  int availCount_ = 0;   // free
};

// A slab for each instance, so that each RPC thread has its own.
template <class T>
class ISlab {
 public:
  Slab<T>& Mine() { return islabs_[MyInstanceId()]; }

 private:
  Slab<T> islabs_[MaxInstances];
};

}  // namespace vorl::fs
