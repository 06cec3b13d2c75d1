#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// Looks up again who users are, on a thread of its own: the location service may not answer
// for hours, and the host's directory neither.
//
// Part of a client, whose end waits for the look-up under way. Any thread may use it.
class UserLookups {
 public:
  // They run one after the other. False if there is no thread for it.
  bool Enqueue(std::function<void()> lookup);

 private:
  void Run();

  std::mutex mtx_;
  std::deque<std::function<void()>> queue_;  // guarded by mtx_
  ClientThread thread_;                      // ends first
};

// Who a user is that a handle or connection has been made for. Groups change and grants
// expire, so an answer is good for as long as users' groups are cached. Then he is looked up
// anew, and the old answer holds until there is another.
//
// His handle's; a look-up under way may outlive it. Any thread may use it.
template <class Answer>
class NamedUser {
 public:
  using LookUp = std::function<std::shared_ptr<Answer>()>;  // null if it fails

  // `first` is what `lookUp` has just answered. Both live as long as the client.
  NamedUser(UserLookups* lookups, std::shared_ptr<Answer> first, LookUp lookUp)
      : lookups_(lookups), state_(std::make_shared<State>()) {
    state_->lookUp = std::move(lookUp);
    state_->answer = std::move(first);
    state_->renewAt = Clock::Get().SteadyMillis() + LifetimeMillis();
  }

  // Takes a few seconds at most.
  std::shared_ptr<Answer> Get() const {
    State& state = *state_;
    std::unique_lock<std::mutex> lock(state.mtx);
    const uint64_t now = Clock::Get().SteadyMillis();
    if (now < state.renewAt) return state.answer;
    if (!state.isAsking) {
      state.waitUntil = now + PatienceMillis;
      state.isAsking = lookups_->Enqueue([state = state_] { Renew(*state); });
      if (!state.isAsking) state.renewAt = now + RetryMillis;
    }
    if (now < state.waitUntil) {
      const auto hasEnded = [&state] { return !state.isAsking; };
      // Most end within this, and get it too where a test's clock lets no wait last.
      if (state.ended.wait_for(lock, std::chrono::milliseconds(500), hasEnded)) return state.answer;
      const uint64_t since = Clock::Get().SteadyMillis();
      Clock::Get().WaitFor(lock, state.ended, std::max(state.waitUntil, since) - since, hasEnded);
    }
    return state.answer;
  }

 private:
  static constexpr uint64_t PatienceMillis = 3000;
  static constexpr uint64_t RetryMillis = 30'000;

  struct State {
    LookUp lookUp;
    std::mutex mtx;                 // guards all below
    std::condition_variable ended;  // a look-up
    std::shared_ptr<Answer> answer;
    uint64_t renewAt = 0;  // steady ms, as the next
    uint64_t waitUntil = 0;
    bool isAsking = false;
  };

  static uint64_t LifetimeMillis() {
    const uint64_t millis = uidCacheTimeoutMillis;
    return millis ? millis : DefaultUidCacheMillis;
  }

  static void Renew(State& state) {
    const uint64_t askedAt = Clock::Get().SteadyMillis();
    std::shared_ptr<Answer> found;
    CodeOf([&] { return found = state.lookUp(), 0; });
    std::lock_guard<std::mutex> hold(state.mtx);
    state.renewAt = found ? askedAt + LifetimeMillis() : Clock::Get().SteadyMillis() + RetryMillis;
    if (found) state.answer = std::move(found);
    state.isAsking = false;
    state.ended.notify_all();
  }

  UserLookups* const lookups_;
  const std::shared_ptr<State> state_;
};

}  // namespace vorl::fs
