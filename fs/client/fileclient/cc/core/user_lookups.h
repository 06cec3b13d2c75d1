#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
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
  // Tells clients apart. A new client may get the address of one that has gone.
  const uint64_t number = ++lastNumber;

  // Queues a look-up. Look-ups run one after the other. Answers false if their thread can't be
  // started.
  bool Enqueue(std::function<void()> lookup);

 private:
  void Run();

  static inline constinit std::atomic<uint64_t> lastNumber{0};
  std::mutex mtx_;
  std::deque<std::function<void()>> queue_;  // guarded by mtx_
  ClientThread thread_;                      // the last member, so that it ends first
};

// Finds the ID, groups and grant that a user has in the client's cluster. Asks as the process's own
// user, whomever the calling thread acts for. Null if the cluster doesn't know the user.
std::shared_ptr<const currentUserInfo> FindNamedUser(ClusterClient* client,
                                                     const std::string& name);

// The identity of the user for whom a handle or connection was made. Groups change and grants
// expire, so an answer counts only as long as users' groups are cached. Then the user is looked up
// again, and the old answer is used until the new one comes.
//
// Owned by the handle. A look-up that is running may outlive this object. Any thread may use it.
template <class Answer>
class NamedUser {
 public:
  using LookUp = std::function<std::shared_ptr<Answer>()>;  // null if it fails

  // `first` is what `lookUp` has just answered. If it is an older answer, set `isOld`: then the
  // first Get() looks the user up. `lookups` and `lookUp` must stay good as long as the client
  // lives.
  NamedUser(UserLookups* lookups, std::shared_ptr<Answer> first, LookUp lookUp, bool isOld = false)
      : lookups_(lookups), state_(std::make_shared<State>()) {
    state_->lookUp = std::move(lookUp);
    state_->answer = std::move(first);
    state_->renewAt = isOld ? 0 : Clock::Get().SteadyMillis() + LifetimeMillis();
  }

  // Answers the last look-up's answer, and begins no other.
  std::shared_ptr<Answer> Last() const {
    std::lock_guard<std::mutex> hold(state_->mtx);
    return state_->answer;
  }
  // Answers the user's identity. Takes a few seconds at most.
  std::shared_ptr<Answer> Get() const {
    State& state = *state_;
    std::unique_lock<std::mutex> lock(state.mtx);
    const uint64_t now = Clock::Get().SteadyMillis();
    if (now < state.renewAt) return state.answer;
    if (!state.isAsking) {
      state.waitUntil = now + PatienceMillis;
      CodeOf([&] {
        return state.isAsking = lookups_->Enqueue([state = state_] { Renew(*state); }), 0;
      });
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

// The same user in each cluster that a handle or connection reaches. One cluster's answer would be
// somebody else in another, so each client asks its own cluster, when it first needs to know.
//
// Owned by the handle, and by all that is still done for the user. Any thread may use it.
template <class Answer>
class UserOfClusters {
 public:
  using Ask = std::function<std::shared_ptr<Answer>(ClusterClient*)>;  // null if it fails

  explicit UserOfClusters(Ask ask) : ask_(std::move(ask)) {}
  ~UserOfClusters() {
    for (const Known* known = known_; known;) delete std::exchange(known, known->next);
  }
  UserOfClusters(const UserOfClusters&) = delete;

  // Answers who the user is in the client's cluster. Hold no lock, for this may ask. Null if the
  // cluster doesn't know the user: then the next call asks again.
  std::shared_ptr<Answer> Get(ClusterClient* client) {
    if (const Known* const known = Find(*client)) return known->user.Get();
    std::shared_ptr<Answer> first = ask_(client);
    if (first) Enter(client, first);
    return first;
  }
  // Answers what Get() has answered last, and asks nobody. Null if that has never found the user.
  std::shared_ptr<Answer> Last(const ClusterClient& client) const {
    const Known* const known = Find(client);
    return known ? known->user.Last() : nullptr;
  }

 private:
  struct Known {
    const uint64_t client;  // UserLookups::number
    const NamedUser<Answer> user;
    const Known* next;
  };

  const Known* Find(const ClusterClient& client) const {
    const Known* known = known_.load(std::memory_order_acquire);
    while (known && known->client != client.userLookups_->number) known = known->next;
    return known;
  }
  void Enter(ClusterClient* client, std::shared_ptr<Answer> first) {
    UserLookups* const lookups = client->userLookups_.get();
    auto* const known =
        new Known{lookups->number,
                  {lookups, std::move(first), [ask = ask_, client] { return ask(client); }},
                  known_};
    while (!known_.compare_exchange_weak(known->next, known)) continue;
  }

  const Ask ask_;
  // A list that only grows, so that each request can read it without a lock.
  std::atomic<const Known*> known_{nullptr};
};

}  // namespace vorl::fs
