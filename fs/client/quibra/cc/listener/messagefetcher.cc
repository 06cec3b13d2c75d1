#include "fs/client/quibra/cc/listener/messagefetcher.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Messagefetcher;

using Slot = FetcherWorkItem::Slot;

constexpr int MaxHelpers = MessageFetcher::kMaxParallelRpcs - 1;
constexpr int MaxRestMillis = FetchScheduler::MaxRestMillis;
// Up to this number, replies without rows are usual: they bring notices, or are the first for a
// partition.
constexpr int FreeFruitlessReplies = 4;
// At least this often, inactive partitions are fetched although no notice has come. Their tablets
// may have got another server, and the former one may not tell.
constexpr uint64_t LongestSilenceMillis = 30 * 60'000;

// How many bytes the partition's next reply will probably have. A new partition counts for a whole
// request, until its first reply tells more.
int ExpectedSize(const FeedBuffer& feed) {
  return feed.scanner_ ? feed.scanner_->expectedSize_ : FetchScheduler::kMemoryNeededPerRPC;
}

}  // namespace

MessageFetcher::MessageFetcher(ListenerImpl* listener, ServerBindings bindings,
                               ClusterClient* client)
    : listener_(listener),
      scheduler_(listener->fetching()),
      bindings_(bindings),
      clusterClient_(client) {
  mainWI_ = std::make_unique<FetcherWorkItem>(/*helper=*/false);
  if (const int err = listener->StartThreadLocked([this] { FetcherThread(); })) {
    GTRACE(StreamsListener, ERROR, "Could not start fetcher thread, err:%lld", err);
    mainWI_.reset();
    notificationThreadInError_ = true;  // for good: the helpers ask again and again
  }
  AskAgainLocked(LongestSilenceMillis);
}

MessageFetcher::~MessageFetcher() = default;

// Filling work items.

void MessageFetcher::AddToActiveFeedsLocked(FeedBuffer* feed) {
  FetchScheduler::MarkLocked(feed, FeedsListTypeActive);
  active_.PushBack(feed);
}

bool MessageFetcher::StartFetchLocked() {
  FetcherWorkItem* wi = nullptr;
  if (!active_.empty() && mainWI_ && !mainWI_->busy_) {
    wi = mainWI_.get();
  } else if (!NeedsHelperLocked() || !(wi = IdleHelperLocked())) {
    return false;
  }
  PrepareLocked(wi);
  PopulateFetcherWorkItemLocked(wi);
  ++numFetching_;
  scheduler_.curBufferMemoryInUse_ += FetchScheduler::kMemoryNeededPerRPC;
  LaunchLocked(wi);
  return true;
}

void MessageFetcher::ListenLocked() {
  if (inactive_.empty() || mainWI_->busy_) return;
  PrepareLocked(mainWI_.get());
  mainWI_->req_.set_canwait(true);
  LaunchLocked(mainWI_.get());
}

// Whether a helper should make a request. If other requests are under way, what waits has to be
// worth one more.
bool MessageFetcher::NeedsHelperLocked() {
  if (active_.empty()) return false;
  const bool mainIsFetching = mainWI_ && mainWI_->busy_ && !mainWI_->slots_.empty();
  if (numFetching_ == mainIsFetching) return true;
  int64_t expected = 0;
  int feeds = 0;
  for (FeedBuffer* feed = active_.Front(); feed; feed = active_.Next(feed)) {
    expected += ExpectedSize(*feed);
    if (expected >= FetchScheduler::kMemoryNeededPerRPC || ++feeds > kMaxMsgFetchSlots) return true;
  }
  return false;
}

FetcherWorkItem* MessageFetcher::IdleHelperLocked() {
  FetcherWorkItem* idle = nullptr;
  for (const auto& helper : helpers_) {
    if (!helper->busy_ && (!idle || helper->hasThread_)) idle = helper.get();
  }
  if (idle || helpers_.size() == MaxHelpers) return idle;
  return helpers_.emplace_back(std::make_unique<FetcherWorkItem>(/*helper=*/true)).get();
}

void MessageFetcher::TakeLocked(FeedBuffer* feed, FetcherWorkItem* wi) {
  FetchScheduler::MarkLocked(feed, FeedsListTypeInfilling);
  wi->slots_.push_back(
      {feed->shared_from_this(), feed->epoch_, feed->getNextSeqNum(), feed->scanner_});
}

// A partition takes a slot for each KiB that it brought the last time, and one more.
void MessageFetcher::PopulateFetcherWorkItemLocked(FetcherWorkItem* wi) {
  for (int slots = 0; slots < kMaxMsgFetchSlots && !active_.empty();) {
    slots += std::min((ExpectedSize(*active_.Front()) >> 10) + 1, kMaxMsgFetchSlots);
    TakeLocked(active_.Front(), wi);
  }
  wi->req_.set_canwait(!wi->helper_ && active_.empty());
  GTRACE(StreamsListener, DEBUG, "PopulateFetcherWorkItem isHelper %d binding %p added %u feeds",
         wi->helper_, bindings_.data(), wi->slots_.size());
}

// Does all that takes memory. A helper gets its thread here, but does nothing before
// LaunchLocked().
void MessageFetcher::PrepareLocked(FetcherWorkItem* wi) {
  wi->slots_.reserve(kMaxMsgFetchSlots);
  wi->req_.set_listenerid(listener_->listenerIdLocked());
  if (!wi->helper_ || wi->hasThread_) return;
  listener_->RunOnPool([this, wi] { RunHelper(wi); });
  wi->hasThread_ = true;
}

void MessageFetcher::LaunchLocked(FetcherWorkItem* wi) {
  wi->busy_ = true;
  wi->populatedAtSeq_ = scheduler_.activationSeq_;
  wi->binding_ = bindings_[++bindingIdx_ % bindings_.size()];
  wi->req_.set_isnotificationrpc(!wi->helper_);
  if (wi->helper_) return;
  wi->req_.set_notificationrpcseq(++notificationRpcSeq_);
  mainCV_.notify_all();
}

// Running work items.

void MessageFetcher::FetcherThread() {
  ListenerLock lock = listener_->Lock();
  const auto closed = [this] { return listener_->closedLocked(); };
  FetcherWorkItem* const wi = mainWI_.get();
  for (;;) {
    mainCV_.wait(lock, [&] { return wi->busy_ || closed(); });
    if (!wi->busy_) break;
    // A server that neither waits nor has rows is asked less and less often.
    if (const int excess = fruitlessReplies_ - FreeFruitlessReplies; excess > 0) {
      const int millis = std::min(1 << std::min(excess - 1, 7), MaxRestMillis);
      if (wi->slots_.empty() || excess > kMaxMsgFetchSlots) {
        Clock::Get().IdleUntil(lock, mainCV_, wi->startedAt_ + millis, closed);
      }
    }
    Run(lock, wi);
  }
  GTRACE(StreamsListener, DEBUG, "FetcherThread: thread for binding %p returning", bindings_[0]);
}

void MessageFetcher::RunHelper(FetcherWorkItem* wi) {
  ListenerLock lock = listener_->Lock();
  while (wi->busy_) Run(lock, wi);
  wi->hasThread_ = false;
}

// Runs a work item once. It may be busy again afterwards.
void MessageFetcher::Run(ListenerLock& lock, FetcherWorkItem* wi) {
  if (!listener_->closedLocked()) {
    FetchScheduler::FreedBuffers usedUp = scheduler_.GetFreedBuffersLocked();
    lock.unlock();
    usedUp.reset();
    wi->startedAt_ = Clock::Get().SteadyMillis();
    if (const int err = CodeOf([&] { return wi->FetchMessages(listener_, clusterClient_), 0; })) {
      wi->err_ = err;
    }
    if (wi->err_ == ENOMEM) wi->RenewMessages();
    lock.lock();
  }
  std::vector<Slot> gone;
  listener_->WakePollsAfter(lock, [&] { gone = FreeLocked(wi); });
  if (gone.empty()) return;
  lock.unlock();
  gone.clear();
  lock.lock();
}

// Takes a work item's outcome, and starts the fetches that can follow. Answers the slots that must
// be let go of with no lock held.
std::vector<Slot> MessageFetcher::FreeLocked(FetcherWorkItem* wi) {
  if (!listener_->closedLocked()) {
    const int err = CodeOf([&] { return FinishLocked(wi), 0; });
    for (const Slot& slot : wi->slots_) {
      // The partition's scanner may have taken only a part of the reply.
      const bool startsAnew = (err || wi->err_ == ENOMEM) && slot.epoch == slot.feed->epoch_;
      if (startsAnew) scheduler_.RetryLaterLocked(slot.feed.get());
    }
  }
  if (!wi->slots_.empty()) {
    --numFetching_;
    scheduler_.curBufferMemoryInUse_ -= FetchScheduler::kMemoryNeededPerRPC;
  }
  std::vector<Slot> gone;
  if (std::any_of(wi->slots_.begin(), wi->slots_.end(),
                  [](const Slot& slot) { return !slot.feed->subscribed_; })) {
    gone.swap(wi->slots_);
  }
  wi->slots_.clear();
  wi->busy_ = false;
  scheduler_.ScheduleLocked();
  return gone;
}

// Taking the outcome of work items.

void MessageFetcher::FinishLocked(FetcherWorkItem* wi) {
  if (!wi->helper_) {
    const bool hasWaited = Clock::Get().SteadyMillis() - wi->startedAt_ > MaxRestMillis;
    fruitlessReplies_ = hasWaited ? 0 : std::min(fruitlessReplies_ + 1, 1000);
  }
  for (Slot& slot : wi->slots_) {
    FeedBuffer* const feed = slot.feed.get();
    ActivateOthersLocked(slot);
    if (slot.epoch != feed->epoch_) continue;
    FetchScheduler::MarkLocked(feed, FeedsListTypeNone);
    feed->scanner_ = slot.scanner;
    feed->atEnd_ = slot.outcome == Slot::Empty && slot.scanner->nemptyscans_ > 0;
    feed->needsScan_ = slot.outcome == Slot::Failed;
    if (slot.outcome == Slot::Progress) feed->restMillis_ = fruitlessReplies_ = 0;
    scheduler_.FilledLocked(feed, slot.bytesAdded, slot.err);
  }
  ApplyNoticesLocked(*wi);
  PlaceOrRestLocked(*wi);
}

// A server that is asked for a partition takes it for active, and sends no notice for it. So it
// must be active here, too, also if another FeedBuffer reads it by now: after a seek or a new
// assignment, or under another name of its stream.
void MessageFetcher::ActivateOthersLocked(const Slot& slot) {
  const bool isCurrent = slot.epoch == slot.feed->epoch_;
  if (isCurrent && slot.outcome == Slot::Empty) return;
  scheduler_.ForFeedsLocked(slot.feed->sinfo_->fid_, slot.feed->seqPrefix_, [&](FeedBuffer* feed) {
    if (!isCurrent || feed != slot.feed.get()) scheduler_.ActivateLocked(feed);
  });
}

// Has the active partitions found by scans, because they may have another server by now. Otherwise
// their requests here might fail one after the other, each after a long wait.
void MessageFetcher::GiveUpActiveLocked() {
  while (FeedBuffer* const feed = active_.Front()) {
    FetchScheduler::MarkLocked(feed, FeedsListTypeNone);
    feed->needsScan_ = true;
    scheduler_.PlaceLocked(feed);
  }
}

void MessageFetcher::MoveAllInactiveFeedsToActiveLocked() {
  trustedFromSeq_ = ++scheduler_.activationSeq_;
  while (FeedBuffer* const feed = inactive_.Front()) scheduler_.ActivateLocked(feed);
}

// A request that has failed here may still reach its server at any later time. It makes its
// partitions active there, or takes the notice that others are active, and its reply is never read.
// So from then on the inactive partitions are fetched without a notice, too, but more and more
// rarely.
void MessageFetcher::AskAgainLocked(uint64_t afterMillis) {
  askAgainMillis_ = afterMillis;
  const uint64_t due = Clock::Get().SteadyMillis() + afterMillis;
  if (due >= askAgainAt_) return;
  scheduler_.GoOnLocked([&] {
    listener_->AtLocked(due, [this, due] {
      if (due != askAgainAt_) return;
      askAgainAt_ = UINT64_MAX;
      AskAgainLocked(std::min(2 * askAgainMillis_, LongestSilenceMillis));
      MoveAllInactiveFeedsToActiveLocked();
      scheduler_.ScheduleLocked();
    });
    askAgainAt_ = due;
  });
}

void MessageFetcher::ApplyNoticesLocked(const FetcherWorkItem& wi) {
  // A request that has failed here may still wait at the server. Until the next one arrives there,
  // it may take the notice that a partition is active again.
  if (!wi.helper_ && std::exchange(notificationThreadInError_, wi.err_ != 0)) {
    trustedFromSeq_ = ++scheduler_.activationSeq_;
  }
  if (wi.err_) {
    GiveUpActiveLocked();
    if (!wi.helper_) MoveAllInactiveFeedsToActiveLocked();
    AskAgainLocked(ListenerImpl::RetryMillis);
    return;
  }
  const bool trusted = !notificationThreadInError_ && wi.populatedAtSeq_ >= trustedFromSeq_;
  // Helpers may be told this in each reply, until the server has answered a notification fetch.
  if (wi.resp_.isnewlistener() && !wi.helper_) MoveAllInactiveFeedsToActiveLocked();

  for (const MessageFetchResponse::FeedInfo& notice : wi.resp_.activetoinactivefeeds()) {
    scheduler_.ForFeedsLocked(notice.tablefid(), notice.topicname(), [&](FeedBuffer* feed) {
      GTRACE(StreamsListener, INFO,
             "NotifyInactive Stream: [%s] Topic: [%s] feedid %d binding %p helper %d activatedSeq "
             "%llu prevNSeq %llu",
             feed->parentTopic_->streamName_, feed->parentTopic_->topicName_,
             feed->feedInfo_->topicFeedID(), wi.binding_, wi.helper_, feed->activatedAtSeq_,
             wi.populatedAtSeq_);
      // If a right notice isn't believed, that costs a fetch now and then. If a wrong one is
      // believed, the partition brings no more messages.
      if (trusted && feed->fetcher_ == this && feed->atEnd_ && !feed->needsScan_ && !feed->error_ &&
          feed->listType_ != FeedsListTypeInfilling &&
          wi.populatedAtSeq_ >= feed->activatedAtSeq_) {
        FetchScheduler::MarkLocked(feed, FeedsListTypeInactive);
        inactive_.PushBack(feed);
      }
    });
  }
  for (const MessageFetchResponse::FeedInfo& notice : wi.resp_.inactivetoactivefeeds()) {
    scheduler_.ForFeedsLocked(notice.tablefid(), notice.topicname(), [&](FeedBuffer* feed) {
      GTRACE(StreamsListener, INFO,
             "NotifyActive Stream: [%s] Topic: [%s] feedid %d binding %p helper %d listType %d "
             "activatedSeq %llu",
             feed->parentTopic_->streamName_, feed->parentTopic_->topicName_,
             feed->feedInfo_->topicFeedID(), wi.binding_, wi.helper_, feed->listType_,
             feed->activatedAtSeq_);
      scheduler_.ActivateLocked(feed);
    });
  }
}

// Some of the item's partitions are on no list, because no notice has put them on one. This lets
// those without new messages rest, and puts each of the others on the list where it belongs.
void MessageFetcher::PlaceOrRestLocked(const FetcherWorkItem& wi) {
  const bool replyWasFull = std::any_of(wi.slots_.begin(), wi.slots_.end(), [](const Slot& slot) {
    return slot.outcome == Slot::Progress;
  });
  for (const Slot& slot : wi.slots_) {
    FeedBuffer* const feed = slot.feed.get();
    if (slot.epoch != feed->epoch_ || feed->listType_ != FeedsListTypeNone || feed->error_)
      continue;
    const bool announced = feed->activatedAtSeq_ > wi.populatedAtSeq_;
    if (!announced &&
        (slot.outcome == Slot::Empty || (slot.outcome == Slot::NoResponse && !replyWasFull))) {
      scheduler_.IdleLocked(feed, wi.startedAt_);
    } else {
      scheduler_.PlaceLocked(feed);
    }
  }
}

}  // namespace vorl::fs
