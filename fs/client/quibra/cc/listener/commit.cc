#include "fs/client/quibra/cc/listener/commit.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <deque>
#include <unordered_set>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/listener/cursors.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {

// One row of a commit: the cursor of one partition.
struct CommitCtx {
  CommitCtx(FeedBuffer* feed, const Cursor& cursor, Committer::Commit* commit)
      : feedBuffer(feed->shared_from_this()), cursor(cursor), commit(commit) {}

  const FeedRef feedBuffer;
  const Cursor cursor;
  Committer::Commit* const commit;  // the commit that this row is a part of
  IfStored condition = IfStored::NotNewer;
  int err = 0;

  CommitCtx* next = nullptr;  // the partition's next row, which waits for this one
  bool repeatsLast = false;   // isn't written, and ends like the row before it
  bool isQueued = false;
  // Set by the worker that is about to write this row, or by CloseLocked() if that gives the row up
  // first. Atomic, so that the workers of many rows don't wait for the listener's lock here.
  std::atomic<bool> isTaken{false};
};

// One commit, as the application or auto-commit has asked for it. It holds feed buffers, so no lock
// may be held when it is destroyed.
struct Committer::Commit {
  enum Kind { Sync, Async, ByItself };

  Commit(Kind kind, Callback callback) : kind(kind), callback(std::move(callback)) {}

  const Kind kind;
  const Callback callback;
  std::deque<CommitCtx> rows;  // fixed once it is under way
  size_t numOpenRows = 0;
  uint64_t number = 0;
  FeedHandles feeds;  // for the callback
  std::vector<int64_t> offsets;
  int result = 0;
};

namespace {

constexpr auto ThisFile = TraceFile::ListenerCommit;

// Whether the partition's position has to be committed. The last commit may be under way still, or
// may have been written although it failed. Then the position is committed even if it seems to be
// stored already, so that it wins.
bool HasAdvanced(const FeedBuffer& feed) {
  return feed.lastReadOff_ != -1 &&
         (feed.lastReadOff_ + 1 != feed.commitOff_ || feed.lastCommit_ || feed.commitInDoubt_);
}

// Whether the partition's start has to be committed. That is so if nothing has been read yet, but
// later owners in the group are to start there too.
bool IsToStoreStart(const FeedBuffer& feed) {
  return feed.OwesStart() && feed.lastReadOff_ == -1;
}

}  // namespace

// Calls.

int Committer::CommitFeeds(FeedSpan feeds, std::span<const int64_t> offsets, bool sync,
                           Callback callback) {
  const auto commit =
      std::make_shared<Commit>(sync ? Commit::Sync : Commit::Async, std::move(callback));
  ListenerLock lock = listener_->Lock();
  // If a partition is named twice, only its last offset is committed.
  std::vector<FeedBuffer*> read(feeds.size());
  std::unordered_set<FeedBuffer*> named;
  for (size_t i = feeds.size(); i-- > 0;) {
    FeedBuffer* const feed = listener_->fetching().FindLocked(*feeds[i]);
    if (feed && named.insert(feed).second) read[i] = feed;
  }
  for (size_t i = 0; i < feeds.size(); ++i) {
    if (read[i]) AddLocked(read[i], offsets[i], commit.get());
  }
  return SubmitLocked(lock, commit);
}

int Committer::CommitAll(bool sync, Callback callback) {
  const auto commit =
      std::make_shared<Commit>(sync ? Commit::Sync : Commit::Async, std::move(callback));
  ListenerLock lock = listener_->Lock();
  AddAllLocked(commit.get(), [](const FeedBuffer&) { return false; });
  for (CommitCtx& row : commit->rows) {
    const CommitCtx* const last = row.feedBuffer->lastCommit_;
    row.repeatsLast = !sync && last && last->cursor.offset == row.cursor.offset;
  }
  return SubmitLocked(lock, commit);
}

void Committer::CommitByItself() {
  const auto commit = std::make_shared<Commit>(Commit::ByItself, nullptr);
  ListenerLock lock = listener_->Lock();
  AddAllLocked(commit.get(), [](const FeedBuffer& feed) { return feed.lastCommit_ != nullptr; });
  if (!commit->rows.empty()) SubmitLocked(lock, commit);
}

void Committer::AddAllLocked(Commit* commit,
                             const std::function<bool(const FeedBuffer&)>& isLeftOut) {
  const bool hasGroup = !listener_->config().groupId_.empty();
  for (const auto& [handle, feed] : listener_->fetching().feedsLocked()) {
    const bool hasAdvanced = HasAdvanced(*feed);
    if ((!hasAdvanced && !IsToStoreStart(*feed)) || (hasGroup && feed->snapshotFeed_) ||
        isLeftOut(*feed) || listener_->closedLocked()) {
      continue;
    }
    commit->feeds.push_back(feed->feedInfo_);
    commit->offsets.push_back(feed->getNextSeqNum());
    AddLocked(feed.get(), feed->getNextSeqNum(), commit);
    if (!hasAdvanced) commit->rows.back().condition = IfStored::Missing;
  }
}

void Committer::AddLocked(FeedBuffer* feed, int64_t offset, Commit* commit) {
  if (listener_->closedLocked()) return;
  if (listener_->config().groupId_.empty()) {
    feed->commitOff_ = offset;
  } else if (!feed->snapshotFeed_) {
    GTRACE(StreamsListener, INFO, "Committing offset for %s as %ld lastReadOff %ld commitOff %ld",
           feed->parentTopic_->topicName_, feed->assignSeqNum(), feed->lastReadOff_, offset);
    commit->rows.emplace_back(feed, Cursor{offset, feed->lastReadOffTS_, feed->assignSeqNum()},
                              commit);
  }
}

int Committer::SubmitLocked(ListenerLock& lock, const CommitRef& commit) {
  const bool hasGroup = !listener_->config().groupId_.empty();
  if (listener_->closedLocked()) {
    GTRACE(StreamsListener, DEBUG, "Commit failed as ListenerImpl is marked for close");
    commit->result = EINVAL;
    if (hasGroup && commit->kind != Commit::Sync) return EINVAL;
  }
  if (listener_->closedLocked() || !hasGroup) {
    ReportLocked(lock, commit.get());
    return commit->result;
  }

  commit->number = ++lastNumber_;
  commit->numOpenRows = commit->rows.size();
  std::vector<CommitCtx*> ready;
  ready.reserve(commit->rows.size());
  underWay_.emplace(commit->number, commit);
  if (commit->kind == Commit::Async) ++numAwaited_;
  for (CommitCtx& row : commit->rows) {
    if (!row.feedBuffer->lastCommit_) InheritCommitLocked(row.feedBuffer.get());
    CommitCtx* const before = std::exchange(row.feedBuffer->lastCommit_, &row);
    if (before) {
      before->next = &row;
    } else {
      ready.push_back(&row);
    }
  }
  // Most synchronous commits have only one row. The calling thread writes that itself.
  CommitCtx* own = nullptr;
  if (commit->kind == Commit::Sync && !ready.empty()) {
    own = ready.back();
    ready.pop_back();
  }
  for (CommitCtx* row : ready) {
    if (!WriteLaterLocked(row)) EndLocked(row);
  }
  if (commit->rows.empty()) EndLocked(commit.get());
  if (commit->kind != Commit::Sync) return 0;

  const WriteQueue::BlockingScope blocking;
  if (own) {
    PrepareLocked(own);
    lock.unlock();
    Write(own);
    lock.lock();
  }
  commitCV_.wait(lock, [&commit] { return commit->numOpenRows == 0; });
  ReportLocked(lock, commit.get());
  return commit->result;
}

// Rows.

// The consumer may have given this partition up, and got it again, while an earlier commit is still
// being written. The new commits have to come after that one.
void Committer::InheritCommitLocked(FeedBuffer* feed) {
  if (std::exchange(feed->hasCommitted_, true)) return;
  for (const auto& [number, commit] : underWay_) {
    for (const CommitCtx& row : commit->rows) {
      FeedBuffer& former = *row.feedBuffer;
      if (former.lastCommit_ != &row || !former.IsSamePartition(*feed)) continue;
      feed->lastCommit_ = std::exchange(former.lastCommit_, nullptr);
      return;
    }
  }
}

// Called when the partition's earlier rows have all ended.
void Committer::PrepareLocked(CommitCtx* row) {
  if (row->condition != IfStored::Missing && row->feedBuffer->commitOff_ == -1) {
    row->condition = IfStored::NotNewerOrMissing;
  }
}

bool Committer::WriteLaterLocked(CommitCtx* row) {
  PrepareLocked(row);
  const int err = CodeOf([&] {
    listener_->AskOnPool(ServerOfCursor(*listener_, *row->feedBuffer),
                         [this, row, pin = underWay_.at(row->commit->number)] {
                           if (!row->isTaken.exchange(true)) Write(row);
                         });
    return 0;
  });
  // Without an error here, the row may already be written by now, and have an error of its own.
  if (err) row->err = err;
  row->isQueued = !err;
  return row->isQueued;
}

void Committer::Write(CommitCtx* row) {
  bool written = false;
  row->err = CodeOf([&] {
    return WriteCursor(listener_, *row->feedBuffer, row->cursor, row->condition, &written);
  });
  ListenerLock lock = listener_->Lock();
  CodeOf([&] { return TakeResultLocked(lock, row, written), 0; });
  if (!lock.owns_lock()) lock.lock();
  listener_->fetching().WakeForStartsLocked();
  EndLocked(row);
}

void Committer::TakeResultLocked(ListenerLock& lock, CommitCtx* row, bool written) {
  FeedBuffer& feed = *row->feedBuffer;
  const bool isStart = row->condition == IfStored::Missing;
  // A start that is stored isn't stored again. Nor does auto-commit try again if the user may not
  // write.
  if (isStart && (!row->err || (row->err == EACCES && listener_->config().autoCommitEnabled_))) {
    feed.startIsUnstored_ = false;
  }
  if (written) {
    feed.commitOff_ = row->cursor.offset;
    feed.commitInDoubt_ = false;
    return;
  }
  if (row->err) {
    GTRACE(StreamsListener, ERROR, "Cursor updates failed with err %d", row->err);
    feed.commitInDoubt_ = true;
    if (row->err == ESTALE) listener_->subscriptions().NoteStaleStreamLocked(feed.sinfo_);
    return;
  }
  if (isStart) return;
  GTRACE(StreamsListener, ERROR,
         "Cursor updates failed due to checkAndPut condition for key %s on fid %llu.%llu.%llu "
         "assignSeq %ld prevCommitOffset %ld curCommitOff %ld",
         PrintableName(QuibraKeyFormat::EncodeListenerCommitOffsetKey(
             feed.parentTopic_->topicName_, feed.topicUniq_, feed.feedInfo_->topicFeedID(),
             listener_->config().groupId_)),
         FID_ARGS(feed.sinfo_->fid_), row->cursor.assignSeqNum, feed.commitOff_,
         row->cursor.offset);

  // If the server missed this member for a while, it may have given the partition to others and
  // back, without a word to this member. If the others have committed meanwhile, the position here
  // is out of date.
  if (!feed.subscribed_ || feed.parentTopic_->updateSeqNum_ <= feed.assignSeqNum()) return;
  lock.unlock();
  int64_t offset, writer = 0;
  FetchCursor(listener_, feed.sinfo_, feed.parentTopic_->topicName_, feed.topicUniq_,
              feed.feedInfo_->topicFeedID(), &offset, &writer);
  lock.lock();
  if (writer <= feed.assignSeqNum()) return;
  feed.hadOthers_ = true;
  listener_->subscriptions().RefreshLaterLocked(feed.parentTopic_->streamName_, 0);
}

// Ends a row, and lets the partition's next row begin. After Close() the rows that wait for it end
// with it.
void Committer::EndLocked(CommitCtx* row) {
  for (;;) {
    CommitCtx* const next = row->next;
    if (!next) row->feedBuffer->lastCommit_ = nullptr;
    if (--row->commit->numOpenRows == 0) EndLocked(row->commit);
    if (!next) return;
    if (next->repeatsLast) {
      next->err = row->err;
    } else if (listener_->closedLocked()) {
      next->err = EINVAL;
    } else if (WriteLaterLocked(next)) {
      return;
    }
    row = next;
  }
}

// Ends a commit. The thread that waits for the commit, or toReport_, keeps it alive until the lock
// is released.
void Committer::EndLocked(Commit* commit) {
  const auto failed = std::find_if(commit->rows.begin(), commit->rows.end(),
                                   [](const CommitCtx& row) { return row.err != 0; });
  if (failed != commit->rows.end()) commit->result = failed->err;
  auto ended = underWay_.extract(commit->number);
  commitCV_.notify_all();
  if (commit->kind == Commit::Sync) return;
  if (commit->kind == Commit::Async) --numAwaited_;
  toReport_.insert(std::move(ended));
  ReportLaterLocked();
}

// Reports.

void Committer::ReportLocked(ListenerLock& lock, Commit* commit) {
  if (!commit->callback) return;
  listener_->CallBackLocked(
      lock,
      [commit] {
        commit->callback->OnCommitCompletion(commit->feeds, commit->offsets, commit->result);
      },
      /*whileClosing=*/true);
}

void Committer::ReportLaterLocked() {
  if (toReport_.empty() || isClosing_ || reporting_) return;
  listener_->fetching().GoOnLocked([this] {
    listener_->RunOnPool([this] { ProcessAsynCommitRequests(); });
    reporting_ = true;
  });
}

void Committer::ReportFirstLocked(ListenerLock& lock) {
  CommitRef first = std::move(toReport_.extract(toReport_.begin()).mapped());
  // Whatever becomes of this callback, the next ones have to follow.
  CodeOf([&] { return ReportLocked(lock, first.get()), 0; });
  lock.unlock();
  first.reset();
  lock.lock();
}

void Committer::ProcessAsynCommitRequests() {
  ListenerLock lock = listener_->Lock();
  while (!toReport_.empty() && !isClosing_) ReportFirstLocked(lock);
  reporting_ = false;
}

// The end of a consumer.

void Committer::CloseLocked() {
  isClosing_ = true;
  // A commit leaves underWay_ when its last row ends here. A row takes along the rows that wait for
  // it, so other commits may leave, too.
  for (auto next = underWay_.begin(); next != underWay_.end();) {
    const CommitRef commit = next->second;
    for (CommitCtx& row : commit->rows) {
      if (!row.isQueued || row.isTaken.exchange(true)) continue;
      row.err = EINVAL;
      EndLocked(&row);
    }
    next = underWay_.upper_bound(commit->number);
  }
}

void Committer::ReportRestLocked(ListenerLock& lock) {
  const WriteQueue::BlockingScope blocking;
  for (;;) {
    commitCV_.wait(lock, [this] { return !toReport_.empty() || numAwaited_ == 0; });
    if (toReport_.empty()) break;
    ReportFirstLocked(lock);
  }
  isClosing_ = false;
}

}  // namespace vorl::fs
