// A consumer's offsets: setting them, and asking for them.
#include <algorithm>
#include <cerrno>

#include "fs/client/quibra/cc/listener/cursors.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/side_by_side.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerSeek;

// Gives the uniq of the topic as it is now, and its stream.
int FetchTopicUniq(ListenerImpl* listener, const QuibraTopicFeed& feed, StreamRef* sinfo,
                   uint32_t* topicUniq) {
  StreamScope stream(listener, feed.normalizedStreamName());
  // ENOENT is only for a missing topic, so a missing stream is EINVAL.
  if (stream.error()) return stream.cause() == ENOENT ? EINVAL : stream.cause();
  QuibraTopicMetaEntry record;
  if (const int err = listener->LookupTopicMetaEntry(stream, feed.topicName(),
                                                     /*populateMaxSeqNum=*/false, &record)) {
    return stream.EndsWith(err);
  }
  if (record.isdeleted()) {
    GTRACE(StreamsListener, DEBUG, "Stream %s topic %s is deleted", stream.name(),
           feed.topicName());
    return ENOENT;
  }
  if (std::count(record.feedids().begin(), record.feedids().end(), feed.topicFeedID()) == 0) {
    GTRACE(StreamsListener, DEBUG, "Stream %s topic %s does not have feed with id %d",
           stream.name(), feed.topicName(), feed.topicFeedID());
    return EINVAL;
  }
  *sinfo = stream.info();
  *topicUniq = record.topicuniq();
  return 0;
}

}  // namespace

int ListenerImpl::Seek(FeedSpan feeds, std::span<const int64_t> offsets) {
  struct Target {
    FeedRef feed;
    int64_t offset;
    int err = 0;
  };
  std::vector<Target> targets;
  ListenerLock lock = Lock();
  if (closed_) return EINVAL;
  for (size_t i = 0; i < feeds.size(); ++i) {
    FeedBuffer* const feed = fetching_->FindLocked(*feeds[i]);
    if (!feed) {
      GTRACE(StreamsListener, ERROR, "Seek called on unsubscribed partitions");
      return ENOENT;
    }
    targets.push_back({feed->shared_from_this(), std::max<int64_t>(offsets[i], 0)});
  }

  std::vector<Target*> toTheEnd;
  for (Target& target : targets) {
    if (target.offset == SeekToEnd) toTheEnd.push_back(&target);
  }
  if (!toTheEnd.empty()) {
    lock.unlock();
    SideBySide(toTheEnd.size(), [&](size_t i) {
      toTheEnd[i]->err = FindEndOffset(this, *toTheEnd[i]->feed, &toTheEnd[i]->offset);
    });
    lock.lock();
  }

  int result = 0;
  for (const Target& target : targets) {
    if (target.err) {
      result = target.err;
    } else {
      fetching_->SeekLocked(target.feed.get(), target.offset);
    }
  }
  fetching_->ScheduleLocked();
  return result;
}

int ListenerImpl::QueryPosition(const QuibraTopicFeed& partition, int64_t* offset) {
  *offset = -1;
  std::optional<StartQuery> start;
  ListenerLock lock = Lock();
  if (closed_) return EINVAL;
  FeedBuffer* const feed = fetching_->FindLocked(partition);
  if (!feed) {
    GTRACE(StreamsListener, ERROR, "Positioned queried for a unsubscribed feed");
    return ENOENT;
  }
  while (!feed->startOffsetValid_) {
    start = StartQuery(feed);
    lock.unlock();
    GetStartOffsets(this, {&*start, 1});
    lock.lock();
    if (feed->startOffsetValid_) break;
    if (start->err) return start->err;
    if (!start->needsEnd) {
      fetching_->SetStartLocked(*start);
      fetching_->ScheduleLocked();
    } else if (!feed->resetOff_) {
      fetching_->FindEndLocked(feed);
      fetching_->AwaitEndLocked(lock, *feed);
      if (closed_) return EINVAL;
      if (!feed->resetOff_) return feed->endErr_;
    }
  }
  *offset = feed->getNextSeqNum();
  return 0;
}

int ListenerImpl::QueryCommitted(const QuibraTopicFeed& partition, int64_t* offset) {
  ListenerLock lock = Lock();
  if (closed_) return EINVAL;
  const FeedBuffer* const feed = fetching_->FindLocked(partition);
  if (feed && feed->commitOff_ != -1) {
    *offset = feed->commitOff_;
    return 0;
  }
  const bool isRead = feed != nullptr;
  lock.unlock();

  *offset = 0;
  StreamRef sinfo;
  uint32_t topicUniq = 0;
  if (const int err = FetchTopicUniq(this, partition, &sinfo, &topicUniq)) return err;
  if (config_.groupId_.empty()) return isRead ? ENOMSG : ENOENT;
  return FetchCursor(this, sinfo, partition.topicName(), topicUniq, partition.topicFeedID(),
                     offset);
}

}  // namespace vorl::fs
