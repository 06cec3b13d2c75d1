#pragma once

#include <array>
#include <cstddef>
#include <mutex>

namespace vorl::fs {

// The chains of a hash table that many threads search at once and few change. Its
// members link themselves through `Next`.
//
// Whoever changes it holds a mutex of the table's owner, and with that may search,
// too. All others search under LockOf(bucket), and so rarely meet.
template <class T, T* T::*Next, size_t Count>
class Buckets {
 public:
  std::mutex& LockOf(size_t bucket) const { return stripes_[bucket % stripes_.size()].mtx; }

  template <class Matches>
  T* Find(size_t bucket, Matches matches) const {
    T* member = heads_[bucket];
    while (member && !matches(*member)) member = member->*Next;
    return member;
  }

  void Add(size_t bucket, T* member) {
    std::lock_guard<std::mutex> hold(LockOf(bucket));
    member->*Next = heads_[bucket];
    heads_[bucket] = member;
  }

  // It must be there.
  void Remove(size_t bucket, T* member) {
    std::lock_guard<std::mutex> hold(LockOf(bucket));
    T** link = &heads_[bucket];
    while (*link != member) link = &((*link)->*Next);
    *link = member->*Next;
    member->*Next = nullptr;
  }

 private:
  struct alignas(64) Stripe {
    std::mutex mtx;
  };

  std::array<T*, Count> heads_ = {};
  mutable std::array<Stripe, 509> stripes_;
};

}  // namespace vorl::fs
