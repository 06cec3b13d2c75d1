#pragma once

#include <cstdint>

namespace vorl::fs {

// An application may use any producer and any consumer in a callback of another. What a thread
// would wait for there may, by way of however many others, be waiting for this very callback:
//
//   a callback of P  -- destroys -->  C  -- has a callback, which flushes -->  P
//
// So what others may wait for is a scope, and who waits asks first whether that closes a circle.

// Stands around each call of a producer or consumer into the application, and around a consumer's
// turn to change its subscription.
class CallbackScope {
 public:
  enum Kind { OfProducer, OfConsumer, OfTurn };

  // `awaited` is only compared: it may be gone before the scope ends.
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

// Stands around a thread's wait for all scopes of `awaited`.
class WaitForCallbacks {
 public:
  explicit WaitForCallbacks(const void* awaited) : awaited_(awaited) {
    if (scope_) Enter(scope_->Includes(awaited));
  }
  // For scopes of other threads only. No wait for `ended` counts any more.
  WaitForCallbacks(const void* awaited, const void* ended) : awaited_(awaited), ended_(ended) {
    if (scope_) Enter(false);
  }
  ~WaitForCallbacks() {
    if (scope_ && !closesCircle_) Leave();
  }
  WaitForCallbacks(const WaitForCallbacks&) = delete;
  WaitForCallbacks& operator=(const WaitForCallbacks&) = delete;

  // Then the thread must not wait: one of those scopes would, in the end, wait for it.
  bool closesCircle() const { return closesCircle_; }

 private:
  void Enter(bool waitsForItself);
  void Leave();
  bool LeadsBackLocked(const void* awaited) const;

  // Nobody waits for a thread that is in none.
  const CallbackScope* const scope_ = CallbackScope::innermost_;
  const void* const awaited_;
  const void* const ended_ = nullptr;
  bool closesCircle_ = false;
  WaitForCallbacks* next_ = nullptr;
  uint64_t lastSearch_ = 0;  // that has come by
};

}  // namespace vorl::fs
