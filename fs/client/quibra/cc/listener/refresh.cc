// Keeps the partitions that a consumer reads in line with its topics.
#include <algorithm>
#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/cursors.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerRefresh;

constexpr size_t TopicsPerRead = 100;

void TakeRecord(const QuibraTopicMetaEntry& record, int err, TopicUpdate* update) {
  update->err = err ? err : record.isdeleted() ? ENOENT : 0;
  update->topicUniq = record.topicuniq();
  update->updateSeqNum = record.updateseq();
  update->feedArr.assign(record.feedids().begin(), record.feedids().end());
}

}  // namespace

// What an update does to its topic.
struct Subscriptions::Change {
  TopicUpdate* update;
  FeedHandles removed = {};
  std::vector<int> addedIds = {};
  std::map<int, FeedPlace> places = {};  // from which they go on
  bool isNew = false;
  std::vector<FeedRef> added = {};
};

// Reading the records.

void Subscriptions::RefreshTopicSubscriptions(const SubscriptionTurn* turn,
                                              std::string_view streamName, bool isSubscribe) {
  FetchTopicsForRegexAndSubscribe();
  ListenerLock lock = listener_->Lock();
  TopicsByStream streams = TopicsOfLocked(streamName);
  for (auto& [name, topics] : streams) {
    if (topics.front()->type_ != LG_TOPIC_SUBSCRIPTION) continue;
    listener_->group().EnqueueSubscriptionWorkItemLocked(
        isSubscribe ? SUBSCRIBE_TOPICS : FULL_DISCOVERY, name, std::exchange(topics, {}),
        isSubscribe);
  }
  lock.unlock();
  for (const auto& [name, topics] : streams) {
    // A subscription without a turn is a group member's. If there are assigned partitions now, a
    // later change has brought them, and reads their topics itself.
    if (topics.empty() || (isSubscribe && !turn)) continue;
    RefreshMetadataFromServer(turn, name, topics, /*foundOnly=*/false);
  }
}

void Subscriptions::RefreshLaterLocked(const std::string& streamName, uint64_t delayMillis) {
  if (const auto planned = refreshes_.find(streamName); planned != refreshes_.end()) {
    auto& [isRunning, next] = planned->second;
    if (isRunning) next = std::min(delayMillis, next.value_or(delayMillis));
    return;
  }
  const auto noted = refreshes_.try_emplace(streamName).first;
  const int err = CodeOf([&] {
    const auto run = [this, streamName] { RunRefresh(streamName); };
    listener_->AtLocked(Clock::Get().SteadyMillis() + delayMillis,
                        [this, run] { listener_->RunOnPool(run); });
    return 0;
  });
  if (!err) return;
  refreshes_.erase(noted);
  throw std::bad_alloc();
}

void Subscriptions::SurelyRefreshLaterLocked(ListenerLock& lock, const std::string& streamName,
                                             uint64_t delayMillis) {
  while (!listener_->closedLocked() &&
         CodeOf([&] { return RefreshLaterLocked(streamName, delayMillis), 0; })) {
    listener_->PauseLocked(lock);
  }
}

void Subscriptions::RunRefresh(const std::string& streamName) {
  ListenerLock lock = listener_->Lock();
  refreshes_[streamName].isRunning = true;
  lock.unlock();
  const int err = CodeOf([&] { return RefreshTopicSubscriptions(nullptr, streamName), 0; });
  lock.lock();
  std::optional<uint64_t> next = refreshes_.extract(streamName).mapped().next;
  if (err && !next) next = ListenerImpl::RetryMillis;
  if (next) SurelyRefreshLaterLocked(lock, streamName, *next);
}

void Subscriptions::RefreshAllLater() {
  const ListenerLock lock = listener_->Lock();
  for (const auto& [name, topics] : TopicsOfLocked({})) RefreshLaterLocked(name, 0);
  if (regexTopicSubscription_) RefreshLaterLocked(regexTopicSubscription_->streamName, 0);
}

void Subscriptions::ScanUnknownTopics() {
  const ListenerLock lock = listener_->Lock();
  for (const auto& [name, topics] : TopicsOfLocked({}, /*unknownOnly=*/true)) {
    if (unknownScans_.count(name)) continue;
    listener_->RunOnPool([this, name = name, topics = topics] {
      CodeOf([&] { return RefreshMetadataFromServer(nullptr, name, topics, true), 0; });
      const ListenerLock hold = listener_->Lock();
      unknownScans_.erase(name);
    });
    unknownScans_.insert(name);
  }
}

void Subscriptions::NoteStaleStreamLocked(const StreamRef& sinfo) {
  if (staleStreams_.count(sinfo.get())) return;
  listener_->RunOnPool([this, sinfo] {
    listener_->CloseStream(sinfo, ESTALE);
    ListenerLock lock = listener_->Lock();
    staleStreams_.erase(sinfo.get());
    SurelyRefreshLaterLocked(lock, sinfo->streamName_, 0);
  });
  staleStreams_.insert(sinfo.get());
}

void Subscriptions::RefreshMetadataFromServer(const SubscriptionTurn* turn,
                                              const std::string& streamName,
                                              std::span<const TopicRef> topics, bool foundOnly) {
  std::vector<TopicUpdate> updates;
  ListenerLock lock = listener_->Lock();
  for (const TopicRef& topic : topics) {
    updates.push_back({.topic = topic, .askedAfter = topic->numUpdates_});
  }
  lock.unlock();
  StreamRef sinfo = ReadRecords(streamName, updates);
  // The stream may have been made anew since it was opened.
  if (updates.front().err == ESTALE) {
    sinfo = ReadRecords(streamName, updates);
  }
  if (foundOnly) {
    std::erase_if(updates, [](const TopicUpdate& update) { return GivesUp(update.err); });
  }
  if (topics.front()->type_ == LG_TOPIC_SUBSCRIPTION) {
    // To a member of a group, the records only tell that the topics exist. The group's server
    // assigns the partitions.
    std::vector<TopicRef> found;
    for (const TopicUpdate& update : updates) found.push_back(update.topic);
    if (found.empty()) return;
    lock.lock();
    return listener_->group().EnqueueSubscriptionWorkItemLocked(SUBSCRIBE_TOPICS, streamName,
                                                                found);
  }
  const bool isSnapshot = sinfo && IsSnapshot(sinfo);
  const auto apply = [&](const SubscriptionTurn& held) {
    return held.error() ? 0 : UpdateTopics(held, sinfo, isSnapshot, updates);
  };
  if ((turn ? apply(*turn) : apply(SubscriptionTurn(listener_))) == 0) return;
  lock.lock();
  RefreshLaterLocked(streamName, ListenerImpl::RetryMillis);
}

// Opening a stream by its path gives ENOENT also while a container on the way has no server. So if
// the consumer is reading a stream that seems to be missing, this first looks for the server of the
// stream's table. The stream counts as missing only if it is still not found after that.
int Subscriptions::OpenStream(const std::string& streamName, StreamRef* sinfo) {
  const auto open = [&] {
    int cause = 0;
    listener_->OpenStream(streamName, /*canCache=*/true, sinfo, &cause);
    return cause;
  };
  if (const int cause = open(); cause != ENOENT) return cause;

  StreamRef read;
  ListenerLock lock = listener_->Lock();
  for (const auto& [handle, feed] : listener_->fetching().feedsLocked()) {
    if (!read && feed->sinfo_->streamName_ == GetNormalizedStreamName(streamName))
      read = feed->sinfo_;
  }
  lock.unlock();
  if (!read) return ENOENT;
  int serverId, err;
  CidCache& servers = read->clusterclient_->cidCache_;
  return servers.GetBinding(read->fid_.cid(), /*isUpdate=*/false, &serverId, &err) ? open()
                                                                                   : EHOSTUNREACH;
}

// Reads the topics' records into `updates`. Answers the stream that they come from, or null if that
// can't be opened.
StreamRef Subscriptions::ReadRecords(const std::string& streamName,
                                     std::span<TopicUpdate> updates) {
  const auto fail = [updates](int err) {
    for (TopicUpdate& update : updates) update.err = err;
    return nullptr;
  };
  StreamRef sinfo;
  if (const int err = OpenStream(streamName, &sinfo)) return fail(err);
  StreamScope stream(listener_, sinfo);
  if (stream.error()) return fail(stream.cause());
  for (size_t done = 0; done < updates.size(); done += TopicsPerRead) {
    const auto batch = updates.subspan(done, std::min(TopicsPerRead, updates.size() - done));
    GTRACE(StreamsListener, DEBUG,
           "Refreshing topic meta entry for stream %s, numtopics %d, numTopicsProcessedSoFar %d, "
           "numTopicsBeingProcessed %d",
           streamName, updates.size(), done, batch.size());
    std::vector<std::string_view> names;
    for (const TopicUpdate& update : batch) names.push_back(update.topic->topicName_);
    std::vector<QuibraTopicMetaEntry> records(batch.size());
    std::vector<int> errs(batch.size());
    stream.EndsWith(listener_->LookupTopicMetaEntries(stream, names, /*populateMaxSeqNum=*/false,
                                                      records.data(), errs.data()));
    for (size_t i = 0; i < batch.size(); ++i) TakeRecord(records[i], errs[i], &batch[i]);
  }
  return sinfo;
}

bool Subscriptions::IsSnapshot(const StreamRef& sinfo) {
  const StreamScope stream(listener_, sinfo);
  return !stream.error() && stream.cluster()->VerifySnapshotInode(stream.inode());
}

// Applying updates.

int Subscriptions::UpdateTopics(const SubscriptionTurn& turn, const StreamRef& sinfo,
                                bool isSnapshot, std::span<TopicUpdate> updates) {
  int result = 0;
  std::vector<Change> changes;
  for (TopicUpdate& update : updates) {
    {
      const ListenerLock lock = listener_->Lock();
      uint64_t& numUpdates = update.topic->numUpdates_;
      if (update.askedAfter && *update.askedAfter != numUpdates) continue;
      ++numUpdates;
    }
    // The keys of messages contain the topic's uniq, so a record without one is of no use. But a
    // group's server may leave it out when it assigns nothing.
    const bool assignsNothing =
        update.topic->type_ == LG_TOPIC_SUBSCRIPTION && update.feedArr.empty();
    const int err = update.err ? update.err : update.topicUniq || assignsNothing ? 0 : EIO;
    update.applied = err == 0 || GivesUp(err);
    if (err == 0) {
      Plan(sinfo, &changes.emplace_back(Change{&update}));
    } else if (GivesUp(err)) {
      GiveUp(turn, update);
    } else if (!result) {
      result = err;
    }
  }
  MakeFeedBuffers(sinfo, isSnapshot, changes);
  SettleStarts(changes);
  for (const Change& change : changes) Apply(turn, sinfo, change);
  return result;
}

void Subscriptions::Plan(const StreamRef& sinfo, Change* change) {
  const TopicUpdate& update = *change->update;
  const ListenerTopicEntry& topic = *update.topic;
  const ListenerLock lock = listener_->Lock();
  if (topic.dropped_) return;
  std::set<int> wanted;
  for (const int id : update.feedArr) {
    const bool isNamed =
        topic.type_ != EXPLICIT_FEED_SUBSCRIPTION || topic.explicitFeeds_.count(id);
    if (isNamed && QuibraKeyFormat::IsFeedId(id)) wanted.insert(id);
  }
  const bool isAnother = topic.tableFid_ != sinfo->fid_ || topic.topicUniq_ != update.topicUniq;
  for (const FeedHandle& feed : topic.feeds_) {
    // Only a group's server takes partitions away. Without a group, a partition that the record no
    // longer names stays.
    if (isAnother || listener_->fetching().FindLocked(*feed)->hadOthers_ ||
        (!wanted.erase(feed->topicFeedID()) && topic.type_ == LG_TOPIC_SUBSCRIPTION)) {
      change->removed.push_back(feed);
    }
  }
  change->addedIds.assign(wanted.begin(), wanted.end());
  change->isNew = update.newTopic || topic.wasMissing_ || (isAnother && topic.topicUniq_);
  // In a group others may have read on meanwhile, so its cursors count.
  if (!isAnother && topic.type_ != LG_TOPIC_SUBSCRIPTION) change->places = topic.places_;
}

void Subscriptions::MakeFeedBuffers(const StreamRef& sinfo, bool isSnapshot,
                                    std::span<Change> changes) {
  const AutoResetOffset reset = listener_->config().autoOffsetReset_;
  for (Change& change : changes) {
    for (const int id : change.addedIds) {
      const TopicUpdate& update = *change.update;
      FeedBuffer& feed = *change.added.emplace_back(std::make_shared<FeedBuffer>(
          update.topic, id, update.topicUniq, update.updateSeqNum, sinfo, isSnapshot));
      static_cast<FeedPlace&>(feed) = change.places[id];
      if (reset != RESET_NONE && (reset != RESET_LATEST_OFFSET || change.isNew)) feed.resetOff_ = 0;
    }
  }
}

// Waits until it is known where partitions start. With "latest", a new partition's end is looked up
// before the application hears of the partition, so that it gets all messages that are sent from
// then on. And if a partition is about to be given up while its start is being stored for the
// group, the next owner has to find that start. But this waits for a moment at most. If a server
// takes longer, its partitions start where its answer says when it comes.
void Subscriptions::SettleStarts(std::span<const Change> changes) {
  const uint64_t deadline = Clock::Get().SteadyMillis() + ListenerImpl::momentMillis;
  FetchScheduler& fetching = listener_->fetching();
  std::vector<FeedRef> unsettled;
  bool isOwed = false;
  ListenerLock lock = listener_->Lock();
  for (const Change& change : changes) {
    for (const FeedRef& feed : change.added) {
      if (feed->resetOff_ || listener_->config().autoOffsetReset_ != RESET_LATEST_OFFSET) continue;
      fetching.FindEndLocked(feed.get());
      unsettled.push_back(feed);
    }
    for (const FeedHandle& handle : change.removed) {
      FeedBuffer* const feed = fetching.FindLocked(*handle);
      if (!feed || !StoresStart(*listener_, *feed)) continue;
      unsettled.push_back(feed->shared_from_this());
      isOwed |= feed->OwesStart();
    }
  }
  if (isOwed) {
    // The next automatic commit would come too late.
    lock.unlock();
    listener_->commits().CommitByItself();
    lock.lock();
  }
  for (const FeedRef& feed : unsettled) fetching.AwaitStartLocked(lock, *feed, deadline);
}

void Subscriptions::Apply(const SubscriptionTurn& turn, const StreamRef& sinfo,
                          const Change& change) {
  const TopicUpdate& update = *change.update;
  ListenerTopicEntry& topic = *update.topic;
  FetchScheduler& fetching = listener_->fetching();
  // This comes before updateSeqNum_ changes: the revoke callback may still commit these partitions,
  // and has to do it with the number under which they were owned.
  Revoke(turn, update.topic, change.removed);

  RebalanceCallbackRef callback;
  ListenerLock lock = listener_->Lock();
  for (const FeedRef& feed : change.added) {
    // The partition may still be there for a dropped subscription that the group hasn't released
    // yet.
    if (const FeedBuffer* former = fetching.FindLocked(*feed->feedInfo_)) {
      const TopicRef dropped = former->parentTopic_;
      lock.unlock();
      RevokeTopic(turn, dropped);
      lock.lock();
    }
  }
  if (listener_->closedLocked() || topic.dropped_) return;

  FeedHandles assigned;
  const size_t most = topic.feeds_.size() + change.added.size();
  assigned.reserve(most);
  topic.feeds_.reserve(most);
  for (const FeedRef& feed : change.added) {
    GTRACE(StreamsListener, INFO, "Subscribing %s to topic %s partition %d",
           listener_->listenerIdLocked(), topic.streamTopicName_, feed->feedInfo_->topicFeedID());
    if (CodeOf([&] { return fetching.AddLocked(feed), 0; })) {
      // The callback wouldn't tell of those that are there already.
      for (const FeedHandle& added : assigned) fetching.RemoveLocked(fetching.FindLocked(*added));
      topic.feeds_.resize(topic.feeds_.size() - assigned.size());
      throw std::bad_alloc();
    }
    topic.feeds_.push_back(feed->feedInfo_);
    assigned.push_back(feed->feedInfo_);
  }
  topic.tableFid_ = sinfo->fid_;
  if (update.topicUniq) topic.topicUniq_ = update.topicUniq;  // else it assigns nothing
  topic.updateSeqNum_ = update.updateSeqNum;
  topic.isOnUnknownList_ = topic.wasMissing_ = false;
  topic.places_.clear();
  fetching.ScheduleLocked();
  if (assigned.empty() || !(callback = rebalanceCallback_)) return;
  // Without a group the application is told all partitions of a topic that has grown.
  if (topic.type_ != LG_TOPIC_SUBSCRIPTION) assigned = topic.feeds_;
  listener_->CallBackLocked(lock, [&] { callback->DoPartitionAssignCallback(assigned); });
}

void Subscriptions::GiveUp(const SubscriptionTurn& turn, const TopicUpdate& update) {
  const TopicRef& topic = update.topic;
  RevokeTopic(turn, topic);
  const ListenerLock lock = listener_->Lock();
  if (topic->dropped_) return;
  // A deleted topic never comes back, and a group's member goes on at the group's cursors.
  if (update.topicUniq || topic->type_ == LG_TOPIC_SUBSCRIPTION) topic->places_.clear();
  topic->isOnUnknownList_ = true;
  topic->wasMissing_ |= update.err == ENOENT;
  if (update.err != EACCES) return;
  listener_->fetching().AddTopicFeedToFeedWithErrorListLocked(
      std::make_shared<QuibraTopicFeed>(topic->streamTopicName_, topic->streamName_.size(), 0),
      update.err);
}

void Subscriptions::RevokeTopic(const SubscriptionTurn& turn, const TopicRef& topic) {
  ListenerLock lock = listener_->Lock();
  const FeedHandles feeds = topic->feeds_;
  lock.unlock();
  Revoke(turn, topic, feeds);
}

// Revokes partitions. Poll brings no more of their messages even before the revoke callback is
// called, so what that commits is final.
void Subscriptions::Revoke(const SubscriptionTurn&, const TopicRef& topic,
                           const FeedHandles& feeds) {
  if (feeds.empty()) return;
  FetchScheduler& fetching = listener_->fetching();
  const std::set<FeedHandle> revoked(feeds.begin(), feeds.end());
  std::vector<FeedRef> gone;
  gone.reserve(feeds.size());
  RebalanceCallbackRef callback;
  ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) return;
  // This takes memory, so it comes before anything changes.
  for (const FeedHandle& feed : feeds) topic->places_[feed->topicFeedID()] = {};
  for (const FeedHandle& feed : feeds) fetching.DetachLocked(fetching.FindLocked(*feed));
  fetching.ScheduleLocked();
  if ((callback = rebalanceCallback_)) {
    listener_->CallBackLocked(lock, [&] { callback->DoPartitionRevokeCallback(feeds); });
  }
  std::erase_if(topic->feeds_, [&revoked](const FeedHandle& feed) { return revoked.count(feed); });
  for (const FeedHandle& handle : feeds) {
    GTRACE(StreamsListener, INFO, "Unsubscribing %s from topic %s partition %d",
           listener_->listenerIdLocked(), topic->streamTopicName_, handle->topicFeedID());
    FeedBuffer* const feed = fetching.FindLocked(*handle);
    if (!feed) continue;  // the callback has closed the consumer
    FeedPlace& place = topic->places_[handle->topicFeedID()];
    place = std::move(static_cast<FeedPlace&>(*feed));
    // The place doesn't hear of the result of a commit that is still under way.
    if (feed->lastCommit_) place.commitOff_ = -1;
    gone.push_back(fetching.RemoveLocked(feed));
  }
}

}  // namespace vorl::fs
