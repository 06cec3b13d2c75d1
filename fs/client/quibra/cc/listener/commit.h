#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <span>

#include "fs/client/quibra/cc/listener/listenerimpl.h"

namespace vorl::fs {

struct CommitCtx;
struct FeedBuffer;

// A consumer's commits. If it has a group, they are written to the stream, each with the
// partition's assignment sequence number at that time. Without a group they stay in the feed
// buffers.
//
//   a call  ->  its rows, one for each partition  ->  written  ->  reported, once all have ended
//
// The rows of one partition are written one after the other, in the order of the calls. They don't
// wait for rows of other partitions. So a server that hangs holds up only the commits that need it.
//
// Part of a ListenerImpl, under its listenerMtx_.
class Committer {
 public:
  using Callback = std::unique_ptr<ListenerCommitCallback>;

  explicit Committer(ListenerImpl* listener) : listener_(listener) {}

  // These two answer the first error of a row; without `sync`, the callback gets that error
  // instead. If another member owns a partition by now, its row isn't written, which is no error.
  // Partitions that the consumer doesn't read are skipped. The callback may be null. It isn't
  // called if an asynchronous commit is refused, unless the consumer has no group.
  int CommitFeeds(FeedSpan feeds, std::span<const int64_t> offsets, bool sync, Callback callback);
  // Commits the positions of all partitions that have advanced. Without `sync`, a position isn't
  // written again if a commit of the same position is still under way. The result of that commit
  // counts for this one, too.
  int CommitAll(bool sync, Callback callback);
  // The automatic commit: the same in the background, but without partitions whose last commit is
  // still under way.
  void CommitByItself();

  // Has the pool call the callbacks of asynchronous commits that have ended. If there was no memory
  // for that, it is called again.
  void ReportLaterLocked();

  // Ends all commits that haven't begun, with EINVAL.
  void CloseLocked();
  // Waits until all asynchronous commits have ended, and calls the callbacks that are still due.
  // Call this when no other thread is in a callback.
  void ReportRestLocked(ListenerLock& lock);

 private:
  friend struct CommitCtx;
  struct Commit;
  using CommitRef = std::shared_ptr<Commit>;

  void AddLocked(FeedBuffer* feed, int64_t offset, Commit* commit);
  void AddAllLocked(Commit* commit, const std::function<bool(const FeedBuffer&)>& isLeftOut);
  int SubmitLocked(ListenerLock& lock, const CommitRef& commit);
  void InheritCommitLocked(FeedBuffer* feed);
  static void PrepareLocked(CommitCtx* row);
  // Has the pool write the row. False, with the row's error set, if there is no memory for that.
  bool WriteLaterLocked(CommitCtx* row);
  void Write(CommitCtx* row);
  void TakeResultLocked(ListenerLock& lock, CommitCtx* row, bool written);
  void EndLocked(CommitCtx* row);
  void EndLocked(Commit* commit);
  void ProcessAsynCommitRequests();
  void ReportFirstLocked(ListenerLock& lock);
  void ReportLocked(ListenerLock& lock, Commit* commit);

  ListenerImpl* const listener_;

  std::map<uint64_t, CommitRef> underWay_;  // by their numbers, which rise
  uint64_t lastNumber_ = 0;
  int numAwaited_ = 0;  // asynchronous commits in underWay_ that the application has made
  std::condition_variable commitCV_;        // a commit has ended
  std::map<uint64_t, CommitRef> toReport_;  // asynchronous commits that have ended
  bool reporting_ = false;                  // work on the pool reports them
  bool isClosing_ = false;                  // ReportRestLocked() reports them
};

}  // namespace vorl::fs
