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

// Looks users up again on a thread of its own, for the location service or the host's directory may
// not answer for hours.
//
// Part of a client, whose end waits for the current look-up. Any thread may use it.
class UserLookups {
 public:
  // Queues a look-up. Look-ups run one after the other. Answers false if their thread can't be
  // started.
  bool Enqueue(std::function<void()> lookup);

 private:
  void Run();

  std::mutex mtx_;
  std::deque<std::function<void()>> queue_;  // guarded by mtx_
  ClientThread thread_;                      // the last member, so that it ends first
};

// The identity of the user for whom a handle or connection was made. Groups change and grants
// expire, so an answer counts only as long as users' groups are cached. Then the user is looked up
// again, and the old answer is used until the new one comes.
//
// Owned by the handle. A look-up that is running may outlive this object. Any thread may use it.
template <class Answer>
class NamedUser {
 public:
  using LookUp = std::function<std::shared_ptr<Answer>()>;  // null if it fails

  // `first` is what `lookUp` has just answered. `lookups` and `lookUp` must stay good as long as
  // the client lives.
  NamedUser(UserLookups* lookups, std::shared_ptr<Answer> first, LookUp lookUp)
      : lookups_(lookups), state_(std::make_shared<State>()) {
    state_->lookUp = std::move(lookUp);
    state_->answer = std::move(first);
    state_->renewAt = Clock::Get().SteadyMillis() + LifetimeMillis();
  }

  // Answers the user's identity. Takes a few seconds at most.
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
      // Most look-ups end within this time. It is real time, so that a test whose clock doesn't let
      // threads wait gets the new answer, too.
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
    std::condition_variable ended;  // signals that a look-up has ended
    std::shared_ptr<Answer> answer;
    uint64_t renewAt = 0;  // steady ms, like the next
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
