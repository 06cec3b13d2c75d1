#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vorl::fs {

// Of the calling thread, from 1: spreads threads over counters that they would else share.
unsigned NumberOfThread();

// Counts work that points at its owner, so that the owner can wait for the last of it. Ending
// is the last thing that such work may do with the owner. Any thread may call.
class WorkCount {
 public:
  void Begin();
  void End();
  void WaitForNone();

 private:
  std::mutex mtx_;  // innermost
  std::condition_variable none_;
  int64_t count_ = 0;  // guarded by mtx_
};

// The same for the calls of many threads, which share no counter while the door is open.
class CallCount {
  struct alignas(64) Stripe {
    std::atomic<uint64_t> calls{0};
  };

 public:
  class Call {
   public:
    explicit Call(CallCount* count);
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    // False if the door is shut.
    explicit operator bool() const { return stripe_ != nullptr; }

   private:
    CallCount* const count_;
    Stripe* stripe_;
  };

  // Once.
  void Shut();
  // After that.
  void WaitForNone() { busyStripes_.WaitForNone(); }

 private:
  static constexpr uint64_t IsShut = uint64_t{1} << 63;
  static constexpr unsigned Stripes = 16;

  Stripe stripes_[Stripes];
  WorkCount busyStripes_;
};

}  // namespace vorl::fs
