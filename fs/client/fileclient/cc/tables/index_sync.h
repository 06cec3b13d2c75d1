#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"

namespace vorl::fs {

class ApiCommonIndexSyncStateTracker;
class Inode;

// Asks the server now and then whether the indexes have all rows of a tablet up to `maxPutTs`.
//
// Shared by its owner, which enqueues it once, and by the client, which pins the table until the
// tracker is done or aborted. After that the tracker doesn't call its owner any more, and may
// outlive both. Any thread may use it.
class TabletSyncStateTracker {
 public:
  // The checks are made as the user that the calling thread is bound to. The first one comes after
  // `delayMillis`. `parent` is the owner.
  TabletSyncStateTracker(Inode* table, ApiCommonIndexSyncStateTracker* parent, std::string startKey,
                         std::string endKey, TabletRef tablet, int64_t maxPutTs,
                         uint64_t delayMillis = 0);

  const TabletEntry& tablet() const { return *tablet_; }
  bool IsDone() const;
  bool IsAborted() const;
  // The error of the last check. It is set before the owner's reenqueueKeyRange() is called.
  int err() const;
  int64_t EstimatedWaitMs() const;
  // Ends the tracker. Waits for a check that is under way; on a hard mount that may take until its
  // server is back.
  void Abort();

  const std::string startKey;
  const std::string endKey;
  const int64_t maxPutTs;

 private:
  friend class IndexSyncTrackers;
  enum State { New, Waiting, Checking, Done, Aborted };

  bool BeginWaiting();
  State BeginCheckIfDue(uint64_t now);
  bool CheckTabletSyncState(bool closing);
  void GiveCheckUp();
  void EndLocked(State end);

  Inode* const table_;
  ApiCommonIndexSyncStateTracker* const parent_;
  const TabletRef tablet_;
  const std::shared_ptr<const currentUserInfo> user_ = ThreadIdentity::Current();

  mutable std::mutex mtx_;  // guards all below
  std::condition_variable ended_;
  State state_ = New;
  bool shouldAbort_ = false;
  uint64_t waitTill_;  // steady ms
  int64_t waitIntervalUS_ = 300'000;
  int64_t minReplTs_ = 0;
  bool replicaCaughtUp_ = false;
  int err_ = 0;
  RetryPace pace_;  // never pauses: a tracker that waits needs no thread
};

// The trackers of one client, and the thread that has the writer pool check them.
//
// Owned by its client. All clients share one lock, which is taken before a tracker's.
class IndexSyncTrackers {
 public:
  using Tracker = std::shared_ptr<TabletSyncStateTracker>;
  static constexpr size_t MAX_ENQUEUED_TRACKERS = 1000;  // in the process

  // The caller must have the tracker's table open. After Finish() the tracker is aborted at once.
  void EnqueueTabletSyncStateTracker(Tracker tracker, bool waitIfQueueFull);
  // Aborts all trackers, and waits for the checks that are under way. Checks that are still queued
  // send nothing.
  void Finish();

 private:
  using Trackers = std::list<Tracker>;

  void Pass();
  void StartCheck(Trackers::iterator place);
  void Check(Trackers::iterator place);

  // Both lists are guarded by the shared lock. A tracker moves between them without needing memory.
  Trackers waiting_;
  Trackers checking_;
  std::atomic<bool> closing_{false};
  ClientThread thread_;
};

}  // namespace vorl::fs
