#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vorl::fs {

// The calling thread's number, from 1 on. Use it to spread threads over several counters, so that
// they don't hold each other up at one.
unsigned NumberOfThread();

// Counts pieces of work that use the owner of this object, so that the owner can wait for the end
// of them all. After End(), the work must not touch the owner any more. Any thread may call.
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

// The same for calls that many threads make at once. They are counted in several places, so that
// threads don't hold each other up.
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

    // False after Shut(): then the call must be refused.
    explicit operator bool() const { return stripe_ != nullptr; }

   private:
    CallCount* const count_;
    Stripe* stripe_;
  };

  // Lets no more calls begin. May be called only once.
  void Shut();
  // Waits until all calls have ended. May be called only after Shut().
  void WaitForNone() { busyStripes_.WaitForNone(); }

 private:
  static constexpr uint64_t IsShut = uint64_t{1} << 63;
  static constexpr unsigned Stripes = 16;

  Stripe stripes_[Stripes];
  WorkCount busyStripes_;
};

}  // namespace vorl::fs
