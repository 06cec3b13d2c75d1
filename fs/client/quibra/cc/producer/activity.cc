#include "fs/client/quibra/cc/producer/activity.h"

#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vorl::fs {

unsigned NumberOfThread() {
  static std::atomic<unsigned> threads{0};
  thread_local unsigned thread = 0;
  if (thread == 0) thread = ++threads;
  return thread;
}

void WorkCount::Begin() {
  std::lock_guard<std::mutex> hold(mtx_);
  ++count_;
}

void WorkCount::End() {
  std::lock_guard<std::mutex> hold(mtx_);
  if (--count_ == 0) none_.notify_all();
}

void WorkCount::WaitForNone() {
  const WriteQueue::BlockingScope blocking;
  std::unique_lock<std::mutex> lock(mtx_);
  none_.wait(lock, [this] { return count_ == 0; });
}

CallCount::Call::Call(CallCount* count) : count_(count) {
  stripe_ = &count->stripes_[NumberOfThread() % Stripes];
  for (uint64_t calls = stripe_->calls.load(std::memory_order_relaxed); !(calls & IsShut);) {
    if (stripe_->calls.compare_exchange_weak(calls, calls + 1)) return;
  }
  stripe_ = nullptr;
}

CallCount::Call::~Call() {
  if (stripe_ && --stripe_->calls == IsShut) count_->busyStripes_.End();
}

void CallCount::Shut() {
  for (Stripe& stripe : stripes_) {
    busyStripes_.Begin();
    if (stripe.calls.fetch_or(IsShut) == 0) busyStripes_.End();
  }
}

}  // namespace vorl::fs
