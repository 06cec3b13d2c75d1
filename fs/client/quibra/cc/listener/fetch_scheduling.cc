#include "fs/client/quibra/cc/listener/fetch_scheduling.h"

#include <algorithm>
#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/cause.h"
#include "fs/client/quibra/cc/listener/cursors.h"
#include "fs/client/quibra/cc/listener/messagefetcher.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerFetchScheduling;

// Whether the partition can take another reply. Call this only if no work has taken the partition.
bool HasRoom(const FeedBuffer& feed) {
  return !feed.scanner_ || feed.scanner_->HasRoom();
}

}  // namespace

FetchScheduler::FetchScheduler(ListenerImpl* listener)
    : listener_(listener), scans_(listener, this) {}

FetchScheduler::~FetchScheduler() {
  FreeBuffers()(freedBuffers_);
}

void FetchScheduler::FreeBuffers::operator()(Scanner::BufferInfo* chain) const {
  while (chain) delete std::exchange(chain, chain->bnext_);
}

// The partitions.

FeedBuffer* FetchScheduler::FindLocked(const QuibraTopicFeed& feed) const {
  const auto found = subscrToFeedBufferMap_.find(&feed);
  return found == subscrToFeedBufferMap_.end() ? nullptr : found->second.get();
}

void FetchScheduler::AddLocked(const FeedRef& feed) {
  const auto byPrefix = feedsByPrefix_.emplace(feed->seqPrefix_, feed.get());
  if (CodeOf([&] { return subscrToFeedBufferMap_.emplace(feed->feedInfo_.get(), feed), 0; })) {
    feedsByPrefix_.erase(byPrefix);
    throw std::bad_alloc();
  }
  feed->subscribed_ = true;
  if (!feed->startOffsetValid_ && feed->resetOff_ && listener_->config().groupId_.empty()) {
    feed->startOffsetValid_ = true;
    feed->startOff_ = *feed->resetOff_;
  }
  PlaceLocked(feed.get());
  GTRACE(StreamsListener, DEBUG, "Added feed %p", feed.get());
}

// Gives up all that has been fetched for the partition, or is being fetched.
void FetchScheduler::ResetLocked(FeedBuffer* feed) {
  MarkLocked(feed, FeedsListTypeNone);
  feed->ListLink<ForPolling>::Unlink();
  curBufferMemoryInUse_ -= std::exchange(feed->heldBytes_, 0);
  feed->scanner_.reset();
  ++feed->epoch_;
  feed->fetcher_ = nullptr;
  feed->needsScan_ = false;
  feed->atEnd_ = false;
  feed->error_ = 0;
  feed->restMillis_ = 0;
}

void FetchScheduler::ForgetEndMarkersLocked(const FeedBuffer& feed) {
  std::erase_if(feedWithErrorList_, [&feed](const QuibraTopicFeedErrorElem& waiting) {
    return waiting.topicFeed == feed.feedInfo_;
  });
}

void FetchScheduler::DetachLocked(FeedBuffer* feed) {
  feed->subscribed_ = false;
  ResetLocked(feed);
  ForgetEndMarkersLocked(*feed);
}

FeedRef FetchScheduler::RemoveLocked(FeedBuffer* feed) {
  GTRACE(StreamsListener, DEBUG, "Removing feed %p", feed);
  DetachLocked(feed);
  auto at = feedsByPrefix_.equal_range(feed->seqPrefix_).first;
  while (at->second != feed) ++at;
  feedsByPrefix_.erase(at);
  return std::move(subscrToFeedBufferMap_.extract(feed->feedInfo_.get()).mapped());
}

FetchScheduler::TopicFeedToFeedBuffer FetchScheduler::RemoveAllLocked() {
  for (const auto& [handle, feed] : subscrToFeedBufferMap_) DetachLocked(feed.get());
  feedsByPrefix_.clear();
  return std::exchange(subscrToFeedBufferMap_, {});
}

void FetchScheduler::SeekLocked(FeedBuffer* feed, int64_t offset) {
  ResetLocked(feed);
  ForgetEndMarkersLocked(*feed);
  feed->startOffsetValid_ = true;
  feed->startOff_ = offset;
  feed->lastReadOff_ = feed->commitOff_ = -1;
  feed->lastReadOffTS_ = 0;
  feed->lastEOFOff_ = -2;
  feed->lastDamagedKey_.clear();
  PlaceLocked(feed);
}

void FetchScheduler::SetStartLocked(const StartQuery& found) {
  FeedBuffer* const feed = found.feed.get();
  if (feed->startOffsetValid_) return;
  ResetLocked(feed);
  feed->startOffsetValid_ = true;
  feed->startOff_ = found.offset;
  feed->startIsUnstored_ = found.isUnstored;
  if (feed->commitOff_ == -1) feed->commitOff_ = found.cursor;
  startCV_.notify_all();
  PlaceLocked(feed);
}

void FetchScheduler::SetPollingLocked(FeedBuffer* feed, bool enabled) {
  const ListenerTopicEntry& topic = *feed->parentTopic_;
  if (enabled) {
    GTRACE(StreamsListener, INFO, "StreamName:[%s] TopicName:[%s] TopicFeedId %d enable polling",
           topic.streamName_, topic.topicName_, feed->feedInfo_->topicFeedID());
  } else if (feed->pollingEnabled_) {
    GTRACE(StreamsListener, INFO, "StreamName:[%s] TopicName:[%s] TopicFeedId %d disabled polling",
           topic.streamName_, topic.topicName_, feed->feedInfo_->topicFeedID());
  }
  if (std::exchange(feed->pollingEnabled_, enabled) == enabled) return;
  ResetLocked(feed);
  PlaceLocked(feed);
}

// The lists.

void FetchScheduler::MarkLocked(FeedBuffer* feed, FeedsListType type) {
  feed->ListLink<ForFetching>::Unlink();
  feed->listType_ = type;
}

void FetchScheduler::RepairLocked() {
  for (const auto& [handle, feed] : subscrToFeedBufferMap_) {
    PlaceLocked(feed.get());
  }
  for (const auto& fetcher : fetchers_) fetcher->AskAgainLocked(ListenerImpl::RetryMillis);
  WakeRestedLocked();
}

void FetchScheduler::PlaceLocked(FeedBuffer* feed) {
  GoOnLocked([&] { FindPlaceLocked(feed); });
}

void FetchScheduler::FindPlaceLocked(FeedBuffer* feed) {
  if (feed->listType_ != FeedsListTypeNone || !feed->subscribed_ || feed->error_ ||
      listener_->closedLocked()) {
    return;
  }
  // A paused partition gets its start all the same, because later owners may go on from there.
  if (feed->startOffsetValid_) {
    if (!feed->pollingEnabled_ || !HasRoom(*feed)) return;
    if (!feed->needsScan_ && (feed->fetcher_ || FindFetcherLocked(feed))) {
      feed->fetcher_->AddToActiveFeedsLocked(feed);
    } else {
      scans_.AddLocked(feed);
    }
    return;
  }
  if (!starting_.count(feed->sinfo_.get())) {
    listener_->RunOnPool([this, sinfo = feed->sinfo_] { FetchStartOffsets(sinfo); });
  }
  auto& stream = starting_[feed->sinfo_.get()];
  MarkLocked(feed, FeedsListTypeStarting);
  stream.PushBack(feed);
}

void FetchScheduler::ActivateLocked(FeedBuffer* feed) {
  feed->activatedAtSeq_ = ++activationSeq_;
  if (!feed->scanner_) return;  // it has yet to begin, or rests after an error
  if (feed->listType_ == FeedsListTypeInactive || feed->listType_ == FeedsListTypeResting) {
    MarkLocked(feed, FeedsListTypeNone);
  }
  PlaceLocked(feed);
}

void FetchScheduler::RestLocked(FeedBuffer* feed, uint64_t until) {
  MarkLocked(feed, FeedsListTypeResting);
  feed->restUntil_ = until;
  resting_.PushBack(feed);
  WakeAtLocked(until);
}

void FetchScheduler::IdleLocked(FeedBuffer* feed, uint64_t askedAt) {
  const int most = feed->needsScan_ ? MaxScanRestMillis : MaxRestMillis;
  feed->restMillis_ = std::clamp(2 * feed->restMillis_, 1, most);
  RestLocked(feed, askedAt + feed->restMillis_);
}

void FetchScheduler::WakeAtLocked(uint64_t millis) {
  if (millis >= nextWake_) return;
  GoOnLocked([&] {
    listener_->AtLocked(millis, [this, millis] {
      if (millis == nextWake_) WakeRestedLocked();
    });
    nextWake_ = millis;
  });
}

void FetchScheduler::WakeRestedLocked() {
  const uint64_t now = Clock::Get().SteadyMillis();
  uint64_t earliest = nextWake_ = UINT64_MAX;
  for (FeedBuffer *feed = resting_.Front(), *next; feed; feed = next) {
    next = resting_.Next(feed);
    // A partition that has had half of its rest is woken too, so that idle partitions share their
    // requests.
    if (feed->restUntil_ > now + feed->restMillis_ / 2) {
      earliest = std::min(earliest, feed->restUntil_);
      continue;
    }
    MarkLocked(feed, FeedsListTypeNone);
    PlaceLocked(feed);
  }
  WakeAtLocked(earliest);
  ScheduleLocked();
}

// Where partitions start.

// One look-up of starts. It lies on the stack of the worker that makes it, and nothing else touches
// its answers.
struct FetchScheduler::StartRound {
  std::vector<StartQuery> queries;
  bool isFirst;  // the stream's next round begins after it
};

void FetchScheduler::FetchStartOffsets(const StreamRef& sinfo) {
  if (CodeOf([&] { return StartRounds(sinfo), 0; }) == 0) return;
  const ListenerLock lock = listener_->Lock();
  for (const auto& [handle, feed] : subscrToFeedBufferMap_) {
    const bool isAwaited =
        feed->listType_ == FeedsListTypeStarting || feed->listType_ == FeedsListTypeInfilling;
    if (feed->sinfo_ == sinfo && !feed->startOffsetValid_ && isAwaited) {
      RetryLaterLocked(feed.get());
    }
  }
  starting_.erase(sinfo.get());
}

// Looks up the starts of all partitions of a stream that wait for theirs, round by round. In each
// round, every server that holds some of their cursors is asked once.
void FetchScheduler::StartRounds(const StreamRef& sinfo) {
  for (bool goesOn = true; goesOn;) {
    std::map<ServerName, std::vector<StartQuery>> servers;
    ListenerLock lock = listener_->Lock();
    while (FeedBuffer* const feed = starting_[sinfo.get()].Front()) {
      servers[ServerOfCursor(*listener_, *feed)()].emplace_back(feed);
      MarkLocked(feed, FeedsListTypeInfilling);
    }
    if (servers.empty()) {
      starting_.erase(sinfo.get());
      return;
    }
    lock.unlock();
    for (auto other = std::next(servers.begin()); other != servers.end(); ++other) {
      LookUpLater(std::move(other->second));
    }
    goesOn = LookUpStarts(servers.begin()->second, /*isFirst=*/true);
  }
}

// Once this is queued, nothing takes memory before LookUpStarts() takes care of the partitions.
void FetchScheduler::LookUpLater(std::vector<StartQuery> queries) {
  listener_->RunOnPool([this, queries = std::move(queries)]() mutable {
    LookUpStarts(std::move(queries), /*isFirst=*/false);
  });
}

// Answers whether the caller has to begin the stream's next round.
bool FetchScheduler::LookUpStarts(std::vector<StartQuery> queries, bool isFirst) {
  StartRound round = {std::move(queries), isFirst};
  ListenerLock lock = listener_->Lock();
  const uint64_t number = ++lastStartRound_;
  const int failure = CodeOf([&] {
    startRounds_[number] = &round;
    WatchRoundLocked(number);
    lock.unlock();
    return GetStartOffsets(listener_, round.queries), 0;
  });
  if (!lock.owns_lock()) lock.lock();

  startRounds_.erase(number);
  for (const StartQuery& query : round.queries) {
    FeedBuffer* const feed = query.feed.get();
    if (query.epoch != feed->epoch_) continue;
    if (const int err = failure ? failure : query.err) {
      StartFailedLocked(feed, err);
    } else if (!query.needsEnd) {
      MarkLocked(feed, FeedsListTypeNone);
      SetStartLocked(query);
    } else {
      ResetLocked(feed);
      if (feed->resetOff_) {
        PlaceLocked(feed);
      } else if (const int err = CodeOf([&] { return FindEndLocked(feed), 0; })) {
        StartFailedLocked(feed, err);
      }
    }
  }
  ScheduleLocked();
  return round.isFirst;
}

void FetchScheduler::WatchRoundLocked(uint64_t number) {
  listener_->AtLocked(Clock::Get().SteadyMillis() + WorkerPool::OverdueMillis,
                      [this, number] { PassLateRoundLocked(number); });
}

// Called if a look-up takes long, for a server may hang. The stream's next round no longer waits
// for it. If the caches have learnt meanwhile that the cursors lie on several servers, each of
// these is asked on its own.
void FetchScheduler::PassLateRoundLocked(uint64_t number) {
  const auto found = startRounds_.find(number);
  if (found == startRounds_.end()) return;
  StartRound& round = *found->second;
  if (round.isFirst) {
    listener_->RunOnPool(
        [this, sinfo = round.queries.front().feed->sinfo_] { FetchStartOffsets(sinfo); });
    round.isFirst = false;
  }
  std::map<ServerName, std::vector<StartQuery>> servers;
  for (const StartQuery& query : round.queries) {
    if (query.epoch != query.feed->epoch_) continue;
    servers[ServerOfCursor(*listener_, *query.feed)()].emplace_back(query.feed.get());
  }
  if (servers.size() < 2) return WatchRoundLocked(number);
  for (auto& [name, queries] : servers) LookUpLater(std::move(queries));
}

void FetchScheduler::StartFailedLocked(FeedBuffer* feed, int err) {
  MarkLocked(feed, FeedsListTypeNone);
  if (err == EACCES || err == EINVAL || err == ENOENT || err == ESTALE) {
    if (feed->pollingEnabled_) FailLocked(feed, err);
  } else {
    RetryLaterLocked(feed);
  }
  startCV_.notify_all();
}

void FetchScheduler::FindEndLocked(FeedBuffer* feed) {
  if (feed->seeksEnd_) return;
  listener_->AskOnPool(feed->ServerOf(feed->NextKey()),
                       [this, pin = feed->shared_from_this()] { FindEnd(pin.get()); });
  feed->seeksEnd_ = true;
}

void FetchScheduler::FindEnd(FeedBuffer* feed) {
  int64_t end = 0;
  const int err = CodeOf([&] { return FindEndOffset(listener_, *feed, &end); });
  const ListenerLock lock = listener_->Lock();
  feed->seeksEnd_ = false;
  feed->endErr_ = err;
  if (!err) feed->resetOff_ = end;
  startCV_.notify_all();
  const bool isAwaited = feed->listType_ == FeedsListTypeNone && feed->subscribed_ &&
                         !feed->startOffsetValid_ && !feed->error_;
  if (!isAwaited || listener_->closedLocked()) return;
  err ? StartFailedLocked(feed, err) : PlaceLocked(feed);
  ScheduleLocked();
}

void FetchScheduler::AwaitEndLocked(ListenerLock& lock, const FeedBuffer& feed) {
  WriteQueue::BlockingScope blocking;
  startCV_.wait(lock, [&] { return !feed.seeksEnd_ || listener_->closedLocked(); });
}

void FetchScheduler::AwaitStartLocked(ListenerLock& lock, const FeedBuffer& feed,
                                      uint64_t deadline) {
  const auto isSettled = [&] {
    if (listener_->closedLocked()) return true;
    if (!feed.subscribed_) return !feed.seeksEnd_;
    if (feed.startOffsetValid_) return !feed.OwesStart();
    return feed.error_ || feed.listType_ == FeedsListTypeResting;
  };
  if (isSettled()) return;
  WriteQueue::BlockingScope blocking;
  Clock::Get().IdleUntil(lock, startCV_, deadline, isSettled);
}

// Rows and errors.

void FetchScheduler::AddFeedToHasDataListLocked(FeedBuffer* feed) {
  if (!feed->ListLink<ForPolling>::linked()) hasData_.PushBack(feed);
  listener_->WakePollsLocked();
}

void FetchScheduler::AddTopicFeedToFeedWithErrorListLocked(FeedHandle feed, int error) {
  if (feedWithErrorList_.size() >= MaxWaitingErrors) return;
  CodeOf([&] { return feedWithErrorList_.push_back({std::move(feed), error}), 0; });
  listener_->WakePollsLocked();
}

void FetchScheduler::FailLocked(FeedBuffer* feed, int err) {
  feed->error_ = err;
  AddFeedToHasDataListLocked(feed);
  if (err != ESTALE) return;
  // If there is no memory for this, the partition's next attempt brings the same error.
  CodeOf([&] { return listener_->subscriptions().NoteStaleStreamLocked(feed->sinfo_), 0; });
}

void FetchScheduler::FilledLocked(FeedBuffer* feed, int64_t bytes, int err) {
  feed->heldBytes_ += bytes;
  curBufferMemoryInUse_ += bytes;
  // If poll has taken all earlier rows of this partition, NextRowLocked() moves on to the new
  // reply. That makes room for one more.
  const bool hasRows = NextRowLocked(feed);
  if (err) {
    FailLocked(feed, CauseOf(err));
  } else if (hasRows) {
    AddFeedToHasDataListLocked(feed);
  } else {
    MarkEndLocked(feed);
  }
}

ScannedRow* FetchScheduler::NextRowLocked(FeedBuffer* feed) {
  if (!feed->scanner_) return nullptr;
  ScannedRow* row;
  int freed;
  feed->scanner_->GetRowFromBuffer(&row, &freed, &freedBuffers_);
  feed->heldBytes_ -= freed;
  curBufferMemoryInUse_ -= freed;
  return row;
}

void FetchScheduler::DrainedLocked(FeedBuffer* feed) {
  feed->ListLink<ForPolling>::Unlink();
  // If work has taken the partition, more may come at any moment, and that work looks again itself.
  if (feed->listType_ != FeedsListTypeInfilling) MarkEndLocked(feed);
}

void FetchScheduler::MarkEndLocked(FeedBuffer* feed) {
  if (!listener_->config().negativeOffsetOnEof_ || !feed->atEnd_ ||
      feed->lastEOFOff_ >= feed->lastReadOff_) {
    return;
  }
  GTRACE(StreamsListener, DEBUG,
         "Feed Stream: [%s] Topic: [%s] feedid %d adding EOF with nemptyscans %d lastEOFOff %lld",
         feed->parentTopic_->streamName_, feed->parentTopic_->topicName_,
         feed->feedInfo_->topicFeedID(), feed->scanner_->nemptyscans_, feed->lastEOFOff_);
  feed->lastEOFOff_ = feed->lastReadOff_;
  AddTopicFeedToFeedWithErrorListLocked(feed->feedInfo_, QuibraTopicFeedErrorElem::EndOfPartition);
}

void FetchScheduler::RetryLaterLocked(FeedBuffer* feed) {
  ResetLocked(feed);
  RestLocked(feed, Clock::Get().SteadyMillis() + ListenerImpl::RetryMillis);
}

// The fetchers and their memory.

MessageFetcher* FetchScheduler::LookupAndCreateLocked(ServerBindings bindings,
                                                      ClusterClient* client) {
  for (const auto& fetcher : fetchers_) {
    if (fetcher->bindings().data() == bindings.data()) return fetcher.get();
  }
  fetchers_.reserve(fetchers_.size() + 1);  // a new fetcher has a thread, so it must find its place
  fetchers_.push_back(std::make_unique<MessageFetcher>(listener_, bindings, client));
  return fetchers_.back().get();
}

bool FetchScheduler::FindFetcherLocked(FeedBuffer* feed) {
  const QuibraStreamInfo& stream = *feed->sinfo_;
  const TabletRef tablet = stream.inode_->table().tablets().FindCached(feed->NextKey());
  if (!tablet) return false;
  const ServerBindings bindings =
      stream.clusterclient_->cidCache_.GetKnownBindings(tablet->fid.cid(), /*isUpdate=*/true);
  if (bindings.empty()) return false;
  const MessageFetcher* const former = feed->fetcher_;
  feed->fetcher_ = LookupAndCreateLocked(bindings, stream.clusterclient_);
  if (feed->fetcher_ != former) {
    GTRACE(StreamsListener, INFO, "Moving feedbuffer %p from server %p (%p) -> %p (%p)", feed,
           former, former ? former->bindings().data() : nullptr, feed->fetcher_, bindings.data());
  }
  return true;
}

// If poll has nothing to read, each server may get one request, even beyond the budget.
bool FetchScheduler::HasMemoryForLocked(bool isFetching) const {
  return curBufferMemoryInUse_ < listener_->config().bufferMaxSize_ ||
         (hasData_.empty() && !isFetching);
}

bool FetchScheduler::StartOneLocked(size_t turn) {
  if (turn == fetchers_.size()) return scans_.StartLocked();
  MessageFetcher& fetcher = *fetchers_[turn];
  return HasMemoryForLocked(fetcher.IsFetchingLocked()) && fetcher.StartFetchLocked();
}

// The fetchers and the scans take turns, one request each, so that they share what memory
// there is.
void FetchScheduler::ScheduleLocked() {
  if (listener_->closedLocked()) return;
  GoOnLocked([this] {
    for (size_t idle = 0; idle <= fetchers_.size(); ++nextTurn_) {
      idle = StartOneLocked(nextTurn_ % (fetchers_.size() + 1)) ? 0 : idle + 1;
    }
    for (const auto& fetcher : fetchers_) fetcher->ListenLocked();
  });
}

void FetchScheduler::CloseLocked() {
  for (const auto& [handle, feed] : subscrToFeedBufferMap_) DetachLocked(feed.get());
  for (const auto& fetcher : fetchers_) fetcher->CloseLocked();
  startCV_.notify_all();
}

}  // namespace vorl::fs
