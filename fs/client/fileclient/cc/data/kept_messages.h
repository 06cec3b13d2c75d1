#pragma once

#include <new>
#include <utility>

#include "fs/common/host/at_thread_end.h"

namespace vorl::fs {

// Keeps the memory of two protobuf messages for the calling thread's next request, for a message
// allocates each of its parts anew. `First` and `Second` may also be lists of messages.
//
//   Kept::Take(&request, &reply);              // both are empty, and stay so
//   if (Send(request, &reply) == 0) Kept::Keep(&request, &reply);
template <class First, class Second>
class KeptMessages {
 public:
  static void Take(First* first, Second* second) {
    if (kept_) kept_->Swap(first, second);
  }
  // Empties both messages. Call this only after a success: if memory has run short, a message may
  // be half made, and can't even be cleared.
  static void Keep(First* first, Second* second) {
    if (!kept_ && freeKept_.Arm()) kept_ = new (std::nothrow) Pair;
    if (!kept_) return;
    first->Clear();
    second->Clear();
    kept_->Swap(first, second);
  }

 private:
  struct Pair {
    void Swap(First* otherFirst, Second* otherSecond) {
      first.Swap(otherFirst);
      second.Swap(otherSecond);
    }
    First first;
    Second second;
  };

  static inline constinit thread_local Pair* kept_ = nullptr;
  static inline constinit thread_local AtThreadEnd freeKept_{
      [] { delete std::exchange(kept_, nullptr); }};
};

}  // namespace vorl::fs
