#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/listener/callbacks.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/common/host/background_thread.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class Committer;
class FetchScheduler;
class Group;
class ListenerResultSet;
class Subscriptions;
struct ServerOfCid;

using ListenerLock = std::unique_lock<std::mutex>;
// Partitions as a caller names them. The handles stay his.
using FeedSpan = std::span<const QuibraTopicFeed* const>;

// A consumer. This is the front door: what it reads, how that is fetched, and its commits
// each keep their state in a class of their own.
//
// It pins itself until Close. Calls, threads and work on the pool pin it too, and when the
// last of them is done, one thread of the process deletes it. Any thread may call; unless a
// method says otherwise it answers 0 or a positive code, and EINVAL once the consumer is closed.
//
// Lock order: subscriptionMtx_ (SubscriptionTurn), listenerMtx_, a scanner's fetchMutex_.
//
//   subscriptionMtx_   guards no data. It keeps changes of the subscription in a row, and is
//                      held across their remote calls and rebalance callbacks.
//   listenerMtx_       guards all state, also that of the other classes, of feed buffers and
//                      of topic entries. Every poll takes it: under it there is no remote
//                      call, no callback, no binding of a user, and no stream is let go.
class ListenerImpl final : public QuibraClient, public std::enable_shared_from_this<ListenerImpl> {
 public:
  // After how long the consumer tries its own work again.
  static constexpr uint64_t RetryMillis = 1000;
  // How long others wait for a server that may hang. Only tests change it.
  static inline std::atomic<uint64_t> momentMillis{1000};
  static constexpr int64_t SeekToBeginning = -1;
  static constexpr int64_t SeekToEnd = INT64_MAX;

  // Its life (listenerimpl.cc).

  // All arguments may be null. Without a cluster it is the first operation that fails. Null if
  // the system has no thread left for it; throws std::bad_alloc without memory.
  static std::shared_ptr<ListenerImpl> Create(const QuibraConfig* config, JNIEnv* env = nullptr,
                                              _jobject* userInfo = nullptr);
  // The same, but also null without a default cluster, or if the user can't be resolved.
  static std::shared_ptr<ListenerImpl> GetListener(const QuibraConfig* config, JNIEnv* env,
                                                   _jobject* userInfo);
  // Wakes all that waits, reports waiting commits as EINVAL, revokes what no group manages, and
  // waits for the callbacks of other threads. After it none starts. From within a callback
  // it revokes nothing; and in one that those callbacks wait for it returns at once, and the
  // rest happens later. Elsewhere it gives a group's servers a moment to hear of it. The caller
  // holds a pin.
  void Close();
  // Those of the process that haven't been deleted yet.
  static int NumListeners();

  // What it reads (subscribe.h).

  Subscriptions& subscriptions() { return *subscriptions_; }

  // Its membership in a group (group.h).

  Group& group() { return *group_; }

  // Reading (poll.cc).

  // 0 also without a message; EINTR if it was woken. A `timeout` of 0 takes what is there.
  int Poll(ListenerResultSet* resultSet, uint64_t timeout);
  // For a result that can't be handed on. Its partitions go back to their first message in it, and
  // errors come again, too. An automatic commit that has passed these messages is taken back.
  void Unread(const ListenerResultSet& resultSet);
  // Counts only for polls that are waiting.
  void Wakeup();
  // Partitions that it doesn't read are skipped.
  void Pause(FeedSpan feeds) { SetPolling(feeds, false); }
  void Resume(FeedSpan feeds) { SetPolling(feeds, true); }

  // Commits (commit.h) and offsets (seek.cc).

  Committer& commits() { return *committer_; }
  // ENOENT with nothing changed unless it reads them all. A partition whose end can't be found
  // stays as it is, and gives the result.
  int Seek(FeedSpan feeds, std::span<const int64_t> offsets);
  // ENOENT for a partition that it doesn't read, or that has no start.
  int QueryPosition(const QuibraTopicFeed& feed, int64_t* offset);
  // ENOMSG if nothing has been committed.
  int QueryCommitted(const QuibraTopicFeed& feed, int64_t* offset);

  // For its parts.

  ListenerLock Lock() { return ListenerLock(listenerMtx_); }
  bool closedLocked() const { return closed_; }
  FetchScheduler& fetching() { return *fetching_; }
  // A join replaces it.
  const std::string& listenerIdLocked() const { return listenerId_; }
  void SetListenerIdLocked(std::string id) { listenerId_ = std::move(id); }

  // `work` runs on the writer pool, pinned, with no lock held and as nobody. It may block:
  // the pool goes on meanwhile. It runs after Close too. May be called under the lock.
  void RunOnPool(std::function<void()> work);
  // The same for a single request, of which the pool runs only so many at once for a server.
  void AskOnPool(const ServerOfCid& server, std::function<void()> work);
  // `due` runs with the lock held when the steady clock shows `millis`; not after Close.
  void AtLocked(uint64_t millis, std::function<void()> due);
  // For what found no memory: in a while all that waits is looked at again.
  void RepairLaterLocked();
  // The same for a thread that tries again by itself. Close ends the pause.
  void PauseLocked(ListenerLock& lock);
  // A thread that pins the consumer, and ends by itself after Close.
  int StartThreadLocked(std::function<void()> run);

  // Calls the application with the lock released, unless the consumer is closed; with
  // `whileClosing`, unless that is through. Answers whether it did. The thread must not
  // be bound to the consumer's user.
  bool CallBackLocked(ListenerLock& lock, const std::function<void()>& callback,
                      bool whileClosing = false);

  // Makes the polls that wait look again.
  void WakePollsLocked();
  // The same for all that `change` calls it for, once the lock has been released for a moment: who
  // wakes earlier has to wait for it. `change` itself keeps the lock.
  template <class Change>
  void WakePollsAfter(ListenerLock& lock, Change change) {
    const uint64_t events = pollEvents_;
    wakesPollsLater_ = true;
    change();
    wakesPollsLater_ = false;
    if (pollEvents_ == events) return;
    lock.unlock();
    listenerFetchDataCv_.notify_all();
    lock.lock();
  }

 private:
  struct CallUnderWay;
  friend class SubscriptionTurn;
  friend class Undertaker;

  ListenerImpl(const QuibraConfig* config, JNIEnv* env, _jobject* userInfo);
  ~ListenerImpl() override;
  static void DeleteLater(ListenerImpl* listener);

  bool StartThreads();
  // `name` is for the log.
  bool StartPeriodicLocked(const char* name, int64_t periodMillis, std::function<void()> step);
  uint64_t NextTimerLocked() const;
  void RunTimers();
  void FinishClose(bool revoke);
  // Whether the application is called on this thread, or else on another one.
  bool IsCallingBackLocked(bool onThisThread);
  void AwaitCallbacksLocked(ListenerLock& lock);

  int AwaitSubscriptionLocked(ListenerLock& lock);
  int PollLocked(ListenerLock& lock, ListenerResultSet* resultSet, uint64_t timeout);
  void SetPolling(FeedSpan feeds, bool enabled);

  const std::unique_ptr<FetchScheduler> fetching_;
  const std::unique_ptr<Subscriptions> subscriptions_;
  const std::unique_ptr<Committer> committer_;
  const std::unique_ptr<Group> group_;

  std::mutex listenerMtx_;  // guards all below
  std::shared_ptr<ListenerImpl> self_;
  std::string listenerId_;
  bool closed_ = false;
  bool silenced_ = false;  // FinishClose is through

  // Its holder. Unlike a mutex it knows him, and Close ends the wait for it.
  std::thread::id subscriptionMtx_;
  List<CallUnderWay, ListenerImpl> callingBack_;
  std::condition_variable turnCV_;  // one of these two has changed, or closed_

  std::vector<BackgroundThread> threads_;
  std::condition_variable genericCV_;  // closed_, for who pauses
  std::multimap<uint64_t, std::function<void()>> timers_;
  uint64_t repairAt_ = UINT64_MAX;
  std::condition_variable timerCV_;

  uint64_t pollEvents_ = 0;
  bool wakesPollsLater_ = false;
  uint64_t wakeups_ = 0;
  std::condition_variable listenerFetchDataCv_;  // one of these two has risen

  ListenerImpl* nextToDelete_ = nullptr;  // for the Undertaker
};

// Holds subscriptionMtx_. Taken and given back without listenerMtx_; on the writer pool the
// wait for it stands in a blocking scope.
class SubscriptionTurn {
 public:
  explicit SubscriptionTurn(ListenerImpl* listener);
  ~SubscriptionTurn();
  SubscriptionTurn(const SubscriptionTurn&) = delete;
  SubscriptionTurn& operator=(const SubscriptionTurn&) = delete;

  // Unless it is 0 nothing is held: EINVAL if the consumer is closed; EDEADLK in a rebalance
  // callback, or in one that such a callback waits for. Close doesn't wait for its holder, who
  // may find the consumer closed at any time.
  int error() const { return error_; }

 private:
  ListenerImpl* const listener_;
  int error_ = 0;
  std::optional<CallbackScope> scope_;  // while it is held
};

}  // namespace vorl::fs
