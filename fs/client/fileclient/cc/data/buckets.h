#pragma once

#include <array>
#include <cstddef>
#include <mutex>

namespace vorl::fs {

// The chains of a hash table that many threads search at once and few change. The entries are
// linked through their member `Next`.
//
// A thread that changes the table holds a mutex of the table's owner, and may then search without
// another lock. All other threads search under LockOf(bucket), so they rarely wait for each other.
template <class T, T* T::* Next, size_t Count>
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

  // `member` must be in this bucket.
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
