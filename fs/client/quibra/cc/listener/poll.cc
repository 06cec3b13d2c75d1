// Poll: from the partitions' fetched rows into a result set.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/listenerresultset.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerPoll;

constexpr uint64_t MaxWaitMillis = 100'000;

template <class Value>
std::string_view View(const Value& value) {
  return {reinterpret_cast<const char*>(value.data), value.len};
}

// Moves what is there for poll into a result, once, under listenerMtx_.
class PollPass {
 public:
  PollPass(FetchScheduler& scheduler, ListenerResultSet* resultSet)
      : scheduler_(scheduler), resultSet_(resultSet) {}

  void Run() {
    if (!scheduler_.feedWithErrorList_.empty()) DrainErrors();
    FeedList<ForPolling> served;
    while (!resultSet_->IsFull() && !scheduler_.hasData_.empty()) {
      FeedBuffer* const feed = scheduler_.hasData_.Front();
      // A partition that has filled the result keeps its turn until its reply is used up.
      const bool hasMovedOn = TakeFrom(feed);
      if (scheduler_.hasData_.Front() == feed && (hasMovedOn || !resultSet_->IsFull())) {
        served.PushBack(feed);
      }
    }
    while (FeedBuffer* const feed = served.Front()) scheduler_.hasData_.PushBack(feed);
    if (!needsScheduling_) return;
    DrainErrors();  // a partition may have come to its end
    scheduler_.ScheduleLocked();
  }

 private:
  void DrainErrors();
  bool TakeFrom(FeedBuffer* feed);
  int AddScannedRow(FeedBuffer* feed, ScannedRow* row, ListenerResultSetFeed* record);
  bool ReportDamage(FeedBuffer* feed, const ScannedRow& row, ListenerResultSetFeed* record);
  void ReportError(FeedBuffer* feed, int err, ListenerResultSetFeed* record);

  FetchScheduler& scheduler_;
  ListenerResultSet* const resultSet_;
  bool needsScheduling_ = false;
};

void PollPass::DrainErrors() {
  auto& waiting = scheduler_.feedWithErrorList_;
  for (auto at = waiting.begin(); at != waiting.end() && !resultSet_->IsFull();) {
    ListenerResultSetFeed* const record = resultSet_->LookupOrCreateFeed(at->topicFeed);
    const bool taken = at->error == QuibraTopicFeedErrorElem::EndOfPartition
                           ? resultSet_->AddMessage(record, {}, {}, {}, InvalidOffset, 0) == 0
                           : resultSet_->AddError(record, at->error);
    at = taken ? waiting.erase(at) : at + 1;
  }
}

// Takes rows of one partition. Answers whether it has moved on to another reply.
bool PollPass::TakeFrom(FeedBuffer* feed) {
  ListenerResultSetFeed* const record = resultSet_->LookupOrCreateFeed(feed->feedInfo_);
  const auto reply = [feed] { return feed->scanner_ ? feed->scanner_->binfo_ : nullptr; };
  const Scanner::BufferInfo* const first = reply();
  ScannedRow* row;
  int err = 0;
  while ((row = scheduler_.NextRowLocked(feed)) && !resultSet_->IsFull() &&
         (err = AddScannedRow(feed, row, record)) == 0) {
    ++feed->scanner_->rowIterator_;
  }
  const bool hasMovedOn = reply() != first;

  if (err == E2BIG) {
    ReportError(feed, err, record);
  } else if (!row && feed->error_) {
    ReportError(feed, feed->error_, record);
  } else if (!row) {
    scheduler_.DrainedLocked(feed);
  }
  if (hasMovedOn || !row) {
    scheduler_.PlaceLocked(feed);
    needsScheduling_ = true;
  }
  return hasMovedOn;
}

// Adds the messages of one row. Answers 0 once they have all been added.
int PollPass::AddScannedRow(FeedBuffer* feed, ScannedRow* row, ListenerResultSetFeed* record) {
  if (row->idx == 0 && (row->err || !row->key().view().starts_with(feed->seqPrefix_))) {
    return ReportDamage(feed, *row, record) ? 0 : ENOSPC;
  }
  StringValue producer = {nullptr, 0};
  if (row->producerJson) row->producerJson->GetStringValue(&producer);
  row->idx = std::clamp<int64_t>(feed->getNextSeqNum() - row->seq, 0, row->numMsgs);
  for (; row->idx < row->numMsgs; ++row->idx) {
    const int64_t offset = row->seq + row->idx;
    if (const int err = resultSet_->AddMessage(record, View(row->keyBinaryValues[row->idx]),
                                               View(row->valueBinaryValues[row->idx]),
                                               View(producer), offset, row->timestamp)) {
      return err;
    }
    feed->lastReadOff_ = offset;
    feed->lastReadOffTS_ = row->timestamp;
  }
  return 0;
}

// Whether a damaged row lies before the partition's position, because the scanner has started some
// rows early. The number of messages in the row's own key may tell that, or else the key of the
// next row.
bool IsBehind(const FeedBuffer& feed, const ScannedRow& row) {
  const int64_t position = feed.getNextSeqNum();
  if (row.seq < 0 || row.seq >= position) return false;
  if (row.numMsgs > 0) return row.seq + row.numMsgs <= position;
  const std::vector<ScannedRow>& rows = feed.scanner_->binfo_->rows_;
  return &row != &rows.back() && (&row)[1].seq > row.seq && (&row)[1].seq <= position;
}

// Reports a damaged row, but only once. False if the report has to wait for the next poll.
bool PollPass::ReportDamage(FeedBuffer* feed, const ScannedRow& row,
                            ListenerResultSetFeed* record) {
  const std::string_view key = row.key().view();
  const bool isOwn = key.starts_with(feed->seqPrefix_);
  if (isOwn && (key <= feed->lastDamagedKey_ || IsBehind(*feed, row))) return true;
  if (!resultSet_->AddError(record, EINVAL)) return false;
  if (isOwn) feed->lastDamagedKey_ = key;
  return true;
}

// ESTALE isn't reported: the refresh of the topics mends it.
void PollPass::ReportError(FeedBuffer* feed, int err, ListenerResultSetFeed* record) {
  if (err != ESTALE && !resultSet_->AddError(record, err)) return;
  scheduler_.RetryLaterLocked(feed);
  needsScheduling_ = true;
}

int RefusePoll() {
  GTRACE(StreamsListener, ERROR, "Poll failed as ListenerImpl is marked for close");
  return EINVAL;
}

}  // namespace

int ListenerImpl::Poll(ListenerResultSet* resultSet, uint64_t timeout) {
  FetchScheduler::FreedBuffers usedUp;
  ListenerLock lock = Lock();
  if (closed_) return RefusePoll();
  if (subscriptions_->TakeFirstPollLocked() && timeout == 0) return AwaitSubscriptionLocked(lock);
  const int result = PollLocked(lock, resultSet, timeout);
  usedUp = fetching_->GetFreedBuffersLocked();
  return result;
}

void ListenerImpl::Unread(const ListenerResultSet& resultSet) {
  std::vector<const QuibraTopicFeed*> partitions;
  std::vector<int64_t> offsets;
  {
    const ListenerLock lock = Lock();
    if (closed_) return;
    for (const auto& record : resultSet.records()) {
      const std::vector<MessageInfo>& messages = record->msgList_;
      const auto first =
          std::find_if(messages.begin(), messages.end(),
                       [](const MessageInfo& info) { return info.seq_ != InvalidOffset; });
      if (first == messages.end()) {
        const int error =
            messages.empty() ? record->error_ : QuibraTopicFeedErrorElem::EndOfPartition;
        if (error) {
          fetching_->AddTopicFeedToFeedWithErrorListLocked(record->quibraTopicFeed_, error);
        }
        continue;
      }
      FeedBuffer* const feed = fetching_->FindLocked(*record->quibraTopicFeed_);
      // Another thread may have set the position back further.
      if (!feed || feed->getNextSeqNum() <= first->seq_) continue;
      fetching_->SeekLocked(feed, first->seq_);
      partitions.push_back(record->quibraTopicFeed_.get());
      offsets.push_back(first->seq_);
    }
    fetching_->ScheduleLocked();
  }
  if (config_.autoCommitEnabled_ && !partitions.empty()) {
    committer_->CommitFeeds(partitions, offsets, /*sync=*/false, nullptr);
  }
}

int ListenerImpl::AwaitSubscriptionLocked(ListenerLock& lock) {
  // In a rebalance callback, the subscription would wait for this poll.
  if (subscriptionMtx_ == std::this_thread::get_id()) return 0;
  const uint64_t wakeups = wakeups_;
  WriteQueue::BlockingScope blocking;
  Clock& clock = Clock::Get();
  clock.IdleUntil(lock, listenerFetchDataCv_, clock.SteadyMillis() + momentMillis, [&] {
    return closed_ || wakeups_ != wakeups || !subscriptions_->subscribePendingLocked();
  });
  return closed_ ? RefusePoll() : wakeups_ != wakeups ? EINTR : 0;
}

int ListenerImpl::PollLocked(ListenerLock& lock, ListenerResultSet* resultSet, uint64_t timeout) {
  PollPass(*fetching_, resultSet).Run();
  if (timeout == 0 || !resultSet->ShouldWaitForMoreRows(false)) return 0;

  Clock& clock = Clock::Get();
  const uint64_t start = clock.SteadyMillis();
  const uint64_t fetchWait = std::max(config_.fetchMaxWaitMs_, 0);
  const uint64_t wakeups = wakeups_;
  WriteQueue::BlockingScope blocking;
  for (uint64_t elapsed = 0; resultSet->ShouldWaitForMoreRows(elapsed >= fetchWait);) {
    if (elapsed >= timeout) {
      GTRACE(StreamsListener, DEBUG, "Poll took %lld ms, exceeded timeout %lld ms.", elapsed,
             timeout);
      break;
    }
    uint64_t until = std::min(timeout, elapsed + MaxWaitMillis);
    if (!resultSet->ShouldWaitForMoreRows(true)) until = std::min(until, fetchWait);
    const uint64_t events = pollEvents_;
    clock.IdleUntil(lock, listenerFetchDataCv_, start + until,
                    [this, events] { return pollEvents_ != events; });
    if (wakeups_ != wakeups) return EINTR;
    if (closed_) return RefusePoll();
    PollPass(*fetching_, resultSet).Run();
    elapsed = clock.SteadyMillis() - start;
  }
  return 0;
}

void ListenerImpl::WakePollsLocked() {
  ++pollEvents_;
  if (!wakesPollsLater_) listenerFetchDataCv_.notify_all();
}

void ListenerImpl::Wakeup() {
  const ListenerLock lock = Lock();
  if (closed_) {
    GTRACE(StreamsListener, ERROR, "Wakeup failed as ListenerImpl is marked for close");
    return;
  }
  ++wakeups_;
  WakePollsLocked();
}

void ListenerImpl::SetPolling(FeedSpan feeds, bool enabled) {
  const ListenerLock lock = Lock();
  for (const QuibraTopicFeed* partition : feeds) {
    if (FeedBuffer* feed = fetching_->FindLocked(*partition)) {
      fetching_->SetPollingLocked(feed, enabled);
    }
  }
  fetching_->ScheduleLocked();
}

}  // namespace vorl::fs
