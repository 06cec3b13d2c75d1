#include "fs/client/quibra/cc/listener/commit.h"

#include <cerrno>
#include <unordered_set>
#include <vector>

#include "fs/client/quibra/cc/listener/cursors.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/side_by_side.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerCommit;

// A commit that is under way, or may have been written, has the last word until another comes.
bool HasAdvanced(const FeedBuffer& feed) {
  return feed.lastReadOff_ != -1 && (feed.lastReadOff_ + 1 != feed.commitOff_ ||
                                     feed.pendingCommits_ > 0 || feed.commitInDoubt_);
}

// Nothing has been read yet, but later owners are to start there too.
bool OwesStart(const FeedBuffer& feed) {
  return feed.startIsUnstored_ && feed.lastReadOff_ == -1 && feed.commitOff_ == -1 &&
         feed.pendingCommits_ == 0;
}

}  // namespace

// One cursor.
struct Committer::CommitCtx {
  FeedRef feedBuffer;
  Cursor cursor;
  IfStored condition = IfStored::NotNewer;
  int err = 0;
  bool written = false;
};

// One call. It holds feed buffers, so it ends with no lock held.
struct Committer::Commit {
  std::vector<CommitCtx> rows;
  Callback callback;
  FeedHandles feeds;  // for the callback
  std::vector<int64_t> offsets;
  bool done = false;
  int result = 0;
};

int Committer::CommitFeeds(FeedSpan feeds, std::span<const int64_t> offsets, bool sync,
                           Callback callback) {
  const auto commit = std::make_shared<Commit>();
  commit->callback = std::move(callback);
  ListenerLock lock = listener_->Lock();
  // The rows go side by side, so of a partition that is named twice only the last goes.
  std::vector<FeedBuffer*> read(feeds.size());
  std::unordered_set<FeedBuffer*> named;
  for (size_t i = feeds.size(); i-- > 0;) {
    FeedBuffer* const feed = listener_->fetching().FindLocked(*feeds[i]);
    if (feed && named.insert(feed).second) read[i] = feed;
  }
  for (size_t i = 0; i < feeds.size(); ++i) {
    if (read[i]) AddLocked(read[i], offsets[i], commit.get());
  }
  return SubmitLocked(lock, commit, sync);
}

int Committer::CommitAll(bool sync, Callback callback) {
  const auto commit = std::make_shared<Commit>();
  commit->callback = std::move(callback);
  const bool hasGroup = !listener_->config().groupId_.empty();
  ListenerLock lock = listener_->Lock();
  for (const auto& [handle, feed] : listener_->fetching().feedsLocked()) {
    const bool hasAdvanced = HasAdvanced(*feed);
    if ((!hasAdvanced && !OwesStart(*feed)) || (hasGroup && feed->snapshotFeed_) ||
        listener_->closedLocked()) {
      continue;
    }
    commit->feeds.push_back(feed->feedInfo_);
    commit->offsets.push_back(feed->getNextSeqNum());
    AddLocked(feed.get(), feed->getNextSeqNum(), commit.get());
    if (!hasAdvanced) commit->rows.back().condition = IfStored::Missing;
  }
  return SubmitLocked(lock, commit, sync);
}

void Committer::AddLocked(FeedBuffer* feed, int64_t offset, Commit* commit) {
  if (listener_->closedLocked()) return;
  if (listener_->config().groupId_.empty()) {
    feed->commitOff_ = offset;
  } else if (!feed->snapshotFeed_) {
    GTRACE(StreamsListener, INFO, "Committing offset for %s as %ld lastReadOff %ld commitOff %ld",
           feed->parentTopic_->topicName_, feed->assignSeqNum(), feed->lastReadOff_, offset);
    ++feed->pendingCommits_;
    commit->rows.push_back(
        {feed->shared_from_this(), {offset, feed->lastReadOffTS_, feed->assignSeqNum()}});
  }
}

int Committer::SubmitLocked(ListenerLock& lock, const CommitRef& commit, bool sync) {
  const bool hasGroup = !listener_->config().groupId_.empty();
  if (listener_->closedLocked()) {
    GTRACE(StreamsListener, DEBUG, "Commit failed as ListenerImpl is marked for close");
    commit->result = EINVAL;
    if (hasGroup && !sync) return EINVAL;
  } else if (hasGroup) {
    toWrite_.push_back(commit);
    if (!sync) {
      toReport_.push_back(commit);
      if (!std::exchange(reporting_, true)) {
        listener_->RunOnPool([this] { ProcessAsynCommitRequests(); });
      }
      return 0;
    }
    WriteUpToLocked(lock, *commit);
  }
  ReportLocked(lock, commit.get());
  return commit->result;
}

void Committer::WriteUpToLocked(ListenerLock& lock, const Commit& commit) {
  while (!commit.done) {
    if (writing_) {
      WriteQueue::BlockingScope blocking;
      commitCV_.wait(lock);
      continue;
    }
    // Its caller, or toReport_, holds it until it is done.
    Commit* const first = toWrite_.front().get();
    toWrite_.pop_front();
    writing_ = true;
    WriteLocked(lock, first);
    writing_ = false;
    commitCV_.notify_all();
  }
}

void Committer::WriteLocked(ListenerLock& lock, Commit* commit) {
  for (CommitCtx& row : commit->rows) {
    if (row.condition != IfStored::Missing && row.feedBuffer->commitOff_ == -1) {
      row.condition = IfStored::NotNewerOrMissing;
    }
  }
  lock.unlock();
  SideBySide(commit->rows.size(), [&](size_t i) {
    CommitCtx& row = commit->rows[i];
    row.err = WriteCursor(listener_, *row.feedBuffer, row.cursor, row.condition, &row.written);
  });
  lock.lock();

  for (const CommitCtx& row : commit->rows) {
    FeedBuffer& feed = *row.feedBuffer;
    const bool isStart = row.condition == IfStored::Missing;
    // Nor is it tried again, without being asked for, if the user may not write.
    if (isStart && (!row.err || (row.err == EACCES && listener_->config().autoCommitEnabled_))) {
      feed.startIsUnstored_ = false;
    }
    if (row.written) {
      feed.commitOff_ = row.cursor.offset;
      feed.commitInDoubt_ = false;
    } else if (row.err) {
      feed.commitInDoubt_ = true;
      if (row.err == ESTALE) listener_->subscriptions().NoteStaleStreamLocked(feed.sinfo_);
      if (!commit->result) commit->result = row.err;
    } else if (!isStart) {
      GTRACE(StreamsListener, ERROR,
             "Cursor updates failed due to checkAndPut condition for key %s on fid %llu.%llu.%llu "
             "assignSeq %ld prevCommitOffset %ld curCommitOff %ld",
             PrintableName(QuibraKeyFormat::EncodeListenerCommitOffsetKey(
                 feed.parentTopic_->topicName_, feed.topicUniq_, feed.feedInfo_->topicFeedID(),
                 listener_->config().groupId_)),
             FID_ARGS(feed.sinfo_->fid_), row.cursor.assignSeqNum, feed.commitOff_,
             row.cursor.offset);
    }
  }
  if (commit->result) {
    GTRACE(StreamsListener, ERROR, "Cursor updates failed with err %d", commit->result);
  }
  LookForOtherOwnersLocked(lock, *commit);
  FinishLocked(commit);
}

// A member that the server has missed for a while gets its partitions back without having lost
// them. If others have committed meanwhile, its positions are out of date.
void Committer::LookForOtherOwnersLocked(ListenerLock& lock, const Commit& commit) {
  std::vector<FeedBuffer*> refused;
  for (const CommitCtx& row : commit.rows) {
    FeedBuffer* const feed = row.feedBuffer.get();
    if (!row.written && !row.err && row.condition != IfStored::Missing && feed->subscribed_ &&
        feed->parentTopic_->updateSeqNum_ > feed->assignSeqNum()) {
      refused.push_back(feed);
    }
  }
  if (refused.empty()) return;
  std::vector<int64_t> writers(refused.size());
  lock.unlock();
  SideBySide(refused.size(), [&](size_t i) {
    const FeedBuffer& feed = *refused[i];
    int64_t offset;
    FetchCursor(listener_, feed.sinfo_, feed.parentTopic_->topicName_, feed.topicUniq_,
                feed.feedInfo_->topicFeedID(), &offset, &writers[i]);
  });
  lock.lock();
  for (size_t i = 0; i < refused.size(); ++i) {
    if (writers[i] <= refused[i]->assignSeqNum()) continue;
    refused[i]->hadOthers_ = true;
    listener_->subscriptions().RefreshLaterLocked(refused[i]->parentTopic_->streamName_, 0);
  }
}

void Committer::FinishLocked(Commit* commit) {
  for (const CommitCtx& row : commit->rows) --row.feedBuffer->pendingCommits_;
  commit->done = true;
}

void Committer::ReportLocked(ListenerLock& lock, Commit* commit) {
  if (!commit->callback) return;
  listener_->CallBackLocked(
      lock,
      [commit] {
        commit->callback->OnCommitCompletion(commit->feeds, commit->offsets, commit->result);
      },
      /*whileClosing=*/true);
}

void Committer::ReportFirstLocked(ListenerLock& lock) {
  CommitRef first = std::move(toReport_.front());
  toReport_.pop_front();
  ReportLocked(lock, first.get());
  lock.unlock();
  first.reset();
  lock.lock();
}

// After Close the reports are its business.
void Committer::ProcessAsynCommitRequests() {
  ListenerLock lock = listener_->Lock();
  while (!toReport_.empty() && !listener_->closedLocked()) {
    CommitRef first = toReport_.front();
    WriteUpToLocked(lock, *first);
    if (listener_->closedLocked()) {
      lock.unlock();
      return;
    }
    first.reset();
    ReportFirstLocked(lock);
  }
  reporting_ = false;
}

void Committer::CloseLocked() {
  for (const CommitRef& commit : toWrite_) {
    commit->result = EINVAL;
    FinishLocked(commit.get());
  }
  toWrite_.clear();
  commitCV_.notify_all();
}

void Committer::ReportRestLocked(ListenerLock& lock) {
  while (!toReport_.empty()) {
    WriteUpToLocked(lock, *toReport_.front());
    ReportFirstLocked(lock);
  }
}

}  // namespace vorl::fs
