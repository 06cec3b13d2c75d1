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
// Partitions as the caller names them. The handles stay the caller's.
using FeedSpan = std::span<const QuibraTopicFeed* const>;

// A consumer. This is the front door: what it reads, how that is fetched, and its commits
// each keep their state in a class of their own.
//
// A consumer keeps itself alive until Close(). Calls, threads and work on the pool keep it alive,
// too. When the last of them is done, a thread that serves all consumers of the process deletes it.
// Any thread may call. Unless its comment says otherwise, a method answers 0 or a positive code,
// and EINVAL once the consumer is closed.
//
// Lock order: subscriptionMtx_ (SubscriptionTurn), listenerMtx_, a scanner's fetchMutex_.
//
//   subscriptionMtx_   guards no data. It lets one thread at a time assign and revoke partitions,
//                      which holds it also during remote calls and rebalance callbacks.
//   listenerMtx_       guards all state, also that of the other classes, of feed buffers and
//                      of topic entries. Every poll takes it. So a thread that holds it makes no
//                      remote call and no callback, binds no user, and lets go of no stream.
class ListenerImpl final : public QuibraClient, public std::enable_shared_from_this<ListenerImpl> {
 public:
  // If the consumer's own work fails, it tries again after this time.
  static constexpr uint64_t RetryMillis = 1000;
  // How long polls, rebalances and Close() wait at most for a server that may hang. Only tests
  // change it.
  static inline std::atomic<uint64_t> momentMillis{1000};
  static constexpr int64_t SeekToBeginning = -1;
  static constexpr int64_t SeekToEnd = INT64_MAX;

  // The consumer's life (listenerimpl.cc).

  // Makes a consumer. All arguments may be null. Without a cluster the consumer is made all the
  // same, and its first operation fails. Answers null if the system has no threads left for it, and
  // throws std::bad_alloc if memory is short.
  static std::shared_ptr<ListenerImpl> Create(const QuibraConfig* config, JNIEnv* env = nullptr,
                                              _jobject* userInfo = nullptr);
  // The same, but also null without a default cluster, or if the user can't be resolved.
  static std::shared_ptr<ListenerImpl> GetListener(const QuibraConfig* config, JNIEnv* env,
                                                   _jobject* userInfo);
  // Closes the consumer: wakes all threads that wait, ends waiting commits with EINVAL, revokes the
  // partitions that no group manages, and waits for callbacks on other threads. Afterwards no
  // callback starts.
  //
  // In one of this consumer's callbacks, Close() revokes nothing. If another callback waits for
  // that one, Close() returns at once, and the rest happens later. Outside of all callbacks,
  // Close() also gives the group's servers a moment to hear that the member leaves. The caller must
  // keep the consumer alive during the call.
  void Close();
  // How many consumers of the process haven't been deleted yet.
  static int NumListeners();

  // What the consumer reads (subscribe.h).

  Subscriptions& subscriptions() { return *subscriptions_; }

  // Its membership in a group (group.h).

  Group& group() { return *group_; }

  // Reading (poll.cc).

  // Answers 0 also if there is no message, and EINTR if Wakeup() has ended the wait. With a
  // `timeout` of 0 it takes only what is there already.
  int Poll(ListenerResultSet* resultSet, uint64_t timeout);
  // Call this if a result can't be given to the application. The next polls bring its messages and
  // errors again. If auto-commit has already committed a position behind these messages, it commits
  // the earlier one again.
  void Unread(const ListenerResultSet& resultSet);
  // Ends the polls that are waiting now, and no later one.
  void Wakeup();
  // Partitions that the consumer doesn't read are skipped.
  void Pause(FeedSpan feeds) { SetPolling(feeds, false); }
  void Resume(FeedSpan feeds) { SetPolling(feeds, true); }

  // Commits (commit.h) and offsets (seek.cc).

  Committer& commits() { return *committer_; }
  // Answers ENOENT and changes nothing unless the consumer reads all these partitions. If the end
  // of a partition can't be found, its position stays, and the answer is that error.
  int Seek(FeedSpan feeds, std::span<const int64_t> offsets);
  // ENOENT if the consumer doesn't read the partition, or if there is no offset to start from.
  int QueryPosition(const QuibraTopicFeed& feed, int64_t* offset);
  // ENOMSG if nothing has been committed.
  int QueryCommitted(const QuibraTopicFeed& feed, int64_t* offset);

  // The consumer's parts call these.

  ListenerLock Lock() { return ListenerLock(listenerMtx_); }
  bool closedLocked() const { return closed_; }
  // Whether the calling thread has a SubscriptionTurn.
  bool hasTurnLocked() const { return subscriptionMtx_ == std::this_thread::get_id(); }
  FetchScheduler& fetching() { return *fetching_; }
  // The consumer's member id in its group. A join replaces it.
  const std::string& listenerIdLocked() const { return listenerId_; }
  void SetListenerIdLocked(std::string id) { listenerId_ = std::move(id); }

  // Runs `work` on the writer pool, also after Close(). It keeps the consumer alive, begins with no
  // lock held, and acts for no user. It may block without holding up other work of the pool. May be
  // called with the lock held.
  void RunOnPool(std::function<void()> work);
  // The same for `work` that is a single request to `server`. The pool limits how many of these run
  // at once for each server.
  void AskOnPool(const ServerOfCid& server, std::function<void()> work);
  // Runs `due`, with the lock held, when the steady clock shows `millis`. After Close() it doesn't
  // run any more.
  void AtLocked(uint64_t millis, std::function<void()> due);
  // Call this if there was no memory for a step. After a while, everything that waits is looked at
  // again.
  void RepairLaterLocked();
  // Call this if there was no memory, and the calling thread tries again by itself. It pauses for a
  // moment, but not beyond Close().
  void PauseLocked(ListenerLock& lock);
  // Starts a thread that keeps the consumer alive. `run` has to return by itself after Close().
  int StartThreadLocked(std::function<void()> run);

  // Runs a callback into the application, with the lock released. Does nothing if the consumer is
  // closed; with `whileClosing`, it still runs until the close is complete. Answers whether the
  // callback has run. The thread must not be acting for the consumer's user.
  bool CallBackLocked(ListenerLock& lock, const std::function<void()>& callback,
                      bool whileClosing = false);

  // Lets the polls that are waiting look for messages again.
  void WakePollsLocked();
  // Runs `change`, which keeps the lock. If that calls WakePollsLocked(), the polls are woken only
  // afterwards, when the lock is released for a moment. Polls that woke earlier would have to wait
  // for the lock.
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
  // Whether a callback is running: on this thread, or without `onThisThread`, on another one.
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
  bool silenced_ = false;  // no callback may run any more

  // The thread that holds the SubscriptionTurn. This is no std::mutex, because others have to know
  // who holds it, and because Close() has to end the wait for it.
  std::thread::id subscriptionMtx_;
  List<CallUnderWay, ListenerImpl> callingBack_;
  std::condition_variable turnCV_;  // subscriptionMtx_, callingBack_ or closed_ has changed

  std::vector<BackgroundThread> threads_;
  std::condition_variable genericCV_;  // closed_ has changed; threads that pause wait here
  std::multimap<uint64_t, std::function<void()>> timers_;
  uint64_t repairAt_ = UINT64_MAX;
  std::condition_variable timerCV_;

  uint64_t pollEvents_ = 0;
  bool wakesPollsLater_ = false;
  uint64_t wakeups_ = 0;
  std::condition_variable listenerFetchDataCv_;  // pollEvents_ or wakeups_ has risen

  ListenerImpl* nextToDelete_ = nullptr;  // for the Undertaker
};

// A thread's turn to assign and revoke partitions: while this object lives, the thread holds
// subscriptionMtx_. Make and destroy it without listenerMtx_. A thread of the writer pool may wait
// for its turn, too.
class SubscriptionTurn {
 public:
  explicit SubscriptionTurn(ListenerImpl* listener);
  ~SubscriptionTurn();
  SubscriptionTurn(const SubscriptionTurn&) = delete;
  SubscriptionTurn& operator=(const SubscriptionTurn&) = delete;

  // If this isn't 0, it isn't the thread's turn. EINVAL: the consumer is closed. EDEADLK: the
  // thread is in a rebalance callback, or in a callback that a rebalance callback is waiting for.
  // Close() doesn't wait for the end of a turn, so the consumer may be closed at any time during
  // it.
  int error() const { return error_; }

 private:
  ListenerImpl* const listener_;
  int error_ = 0;
  std::optional<CallbackScope> scope_;  // while it is held
};

}  // namespace vorl::fs
