#pragma once

#include <condition_variable>
#include <mutex>
#include <utility>

namespace vorl::fs {

// The threads that wait for one thing, such as one entry of a table. Each waits on a condition of
// its own, so WakeAll wakes no others.
//
// Guarded by the lock that Wait gets.
class WaitList {
 public:
  // Waits for the next WakeAll, and releases `lock` meanwhile. So check everything again
  // afterwards.
  void Wait(std::unique_lock<std::mutex>& lock) {
    Waiter self{first_};
    first_ = &self;
    self.cond.wait(lock, [&self] { return self.woken; });
  }

  void WakeAll() {
    for (Waiter *waiter = std::exchange(first_, nullptr), *next; waiter; waiter = next) {
      next = waiter->next;
      waiter->woken = true;
      waiter->cond.notify_one();
    }
  }

 private:
  // On the waiting thread's stack.
  struct Waiter {
    Waiter* next;
    bool woken = false;
    std::condition_variable cond = {};
  };

  Waiter* first_ = nullptr;
};

}  // namespace vorl::fs
