#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>

#include "fs/client/quibra/cc/listener/listenerimpl.h"

namespace vorl::fs {

struct FeedBuffer;

// A consumer's commits. With a group they are written, one call after the other, each with
// the assignment sequence of its moment; without, they stay in the feed buffers.
//
// Part of a ListenerImpl, under its listenerMtx_.
class Committer {
 public:
  using Callback = std::unique_ptr<ListenerCommitCallback>;

  explicit Committer(ListenerImpl* listener) : listener_(listener) {}

  // These answer the first error of a row; one that isn't `sync` tells it to its callback.
  // A lost condition is none. Partitions that the consumer doesn't read are skipped. The
  // callback may be null; it isn't called if an asynchronous commit is refused.
  int CommitFeeds(FeedSpan feeds, std::span<const int64_t> offsets, bool sync, Callback callback);
  // The positions of the partitions that have advanced.
  int CommitAll(bool sync, Callback callback);

  // What hasn't begun ends with EINVAL.
  void CloseLocked();
  // Calls the callbacks that are still due. No other thread is in one.
  void ReportRestLocked(ListenerLock& lock);

 private:
  struct CommitCtx;
  struct Commit;
  using CommitRef = std::shared_ptr<Commit>;

  void AddLocked(FeedBuffer* feed, int64_t offset, Commit* commit);
  int SubmitLocked(ListenerLock& lock, const CommitRef& commit, bool sync);
  void WriteUpToLocked(ListenerLock& lock, const Commit& commit);
  void WriteLocked(ListenerLock& lock, Commit* commit);
  void LookForOtherOwnersLocked(ListenerLock& lock, const Commit& commit);
  void FinishLocked(Commit* commit);
  void ProcessAsynCommitRequests();
  void ReportFirstLocked(ListenerLock& lock);
  void ReportLocked(ListenerLock& lock, Commit* commit);

  ListenerImpl* const listener_;

  // Whoever waits for a commit writes those before it too, so no commit waits for a callback.
  std::deque<CommitRef> toWrite_;
  bool writing_ = false;
  std::condition_variable commitCV_;
  std::deque<CommitRef> toReport_;  // the asynchronous ones
  bool reporting_ = false;          // the pool sees to them
};

}  // namespace vorl::fs
