#pragma once

#include <cstdint>

namespace vorl::fs {

// In a callback of one producer or consumer, the application may use all others. There its thread
// may have to wait for another thread, and that thread may be waiting for this very callback,
// directly or by way of others:
//
//   a callback of P  -- destroys -->  C  -- has a callback, which flushes -->  P
//
// So everything that other threads may wait for is a CallbackScope. A thread that is about to wait
// makes a WaitForCallbacks first, which tells whether the wait would close such a circle.

// Stands around each call of a producer or consumer into the application, and around a consumer's
// turn to change its subscription.
class CallbackScope {
 public:
  enum Kind { OfProducer, OfConsumer, OfTurn };

  // `awaited` stands for what other threads wait for. It is only compared, so the object may be
  // gone before the scope ends.
  CallbackScope(const void* awaited, Kind kind)
      : awaited_(awaited), kind_(kind), outer_(innermost_) {
    innermost_ = this;
  }
  ~CallbackScope() { innermost_ = outer_; }
  CallbackScope(const CallbackScope&) = delete;
  CallbackScope& operator=(const CallbackScope&) = delete;

  static bool IsInAny() { return innermost_ != nullptr; }
  static bool IsInAny(Kind kind) {
    const CallbackScope* scope = innermost_;
    while (scope && scope->kind_ != kind) scope = scope->outer_;
    return scope != nullptr;
  }

 private:
  friend class WaitForCallbacks;

  bool Includes(const void* awaited) const {
    return awaited_ == awaited || (outer_ && outer_->Includes(awaited));
  }

  static inline thread_local const CallbackScope* innermost_ = nullptr;

  const void* const awaited_;
  const Kind kind_;
  const CallbackScope* const outer_;
};

// A thread that is going to wait until all scopes with this `awaited` have ended makes one of these
// first, and keeps it until the wait is over.
class WaitForCallbacks {
 public:
  explicit WaitForCallbacks(const void* awaited) : awaited_(awaited) {
    if (scope_) Enter(scope_->Includes(awaited));
  }
  // For a thread that waits only for the scopes of other threads, not for its own. Threads that
  // still wait for `ended` are just being woken, so their waits don't count.
  WaitForCallbacks(const void* awaited, const void* ended) : awaited_(awaited), ended_(ended) {
    if (scope_) Enter(false);
  }
  ~WaitForCallbacks() {
    if (scope_ && !closesCircle_) Leave();
  }
  WaitForCallbacks(const WaitForCallbacks&) = delete;
  WaitForCallbacks& operator=(const WaitForCallbacks&) = delete;

  // If this is true, the thread must not wait: one of the scopes would in the end be waiting for
  // this thread.
  bool closesCircle() const { return closesCircle_; }

 private:
  void Enter(bool waitsForItself);
  void Leave();
  bool LeadsBackLocked(const void* awaited) const;

  // The thread's innermost scope. If it is null, no other thread can be waiting for this one, and
  // there is nothing to check.
  const CallbackScope* const scope_ = CallbackScope::innermost_;
  const void* const awaited_;
  const void* const ended_ = nullptr;
  bool closesCircle_ = false;
  WaitForCallbacks* next_ = nullptr;
  uint64_t lastSearch_ = 0;  // the last search that has looked at this wait
};

}  // namespace vorl::fs
