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

// A consumer's commits. With a group they are written, each with the assignment sequence of its
// moment; without, they stay in the feed buffers.
//
//   a call  ->  its rows, one for each partition  ->  written  ->  reported, once all have ended
//
// A partition's rows are written one after the other, in the order of the calls, and wait for no
// other's: so a server that hangs keeps only the commits waiting that need it.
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
  // The positions of the partitions that have advanced. One that isn't `sync` writes none anew
  // whose last commit waits with the same position, and shares that one's result.
  int CommitAll(bool sync, Callback callback);
  // The same in the background, without those that still have a commit waiting.
  void CommitByItself();

  // Has those called back that have ended. Also for those that found no memory for that.
  void ReportLaterLocked();

  // What hasn't begun ends with EINVAL.
  void CloseLocked();
  // Waits for the asynchronous calls, and calls the callbacks that are still due. No other thread
  // is in one.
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
  // False, with the row's error set, if that finds no memory.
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
  int numAwaited_ = 0;  // of those, the asynchronous ones that somebody has called for
  std::condition_variable commitCV_;        // a call has ended
  std::map<uint64_t, CommitRef> toReport_;  // asynchronous ones that have ended
  bool reporting_ = false;                  // the pool sees to them
  bool isClosing_ = false;                  // ReportRestLocked does
};

}  // namespace vorl::fs
