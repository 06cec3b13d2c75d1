#pragma once

#include "fs/common/assert.h"
#include "fs/common/host/thread_id.h"

namespace vorl::fs {

// Reuses objects of one type, so that a busy thread soon allocates none.
//
// Only one thread may use a slab, unless a lock guards it. T has a member `T*
// next`, which belongs to the slab while the object is free. Allocate answers
// objects as they were given to Free, with the memory that they hold.
//
// Most slabs are global, and threads use them even after main(). So a slab has
// no destructor. If one lives for a shorter time, its owner has to call Shrink
// at the end.
template <class T>
class Slab {
 public:
  // The slab keeps free objects of this many bytes at most.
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
