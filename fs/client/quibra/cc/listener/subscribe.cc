#include "fs/client/quibra/cc/listener/subscribe.h"

#include <cerrno>

#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerSubscribe;

}  // namespace

int Subscriptions::SubscribeTopics(std::span<const std::string_view> streamTopics,
                                   RebalanceCallbackRef callback) {
  return Replace(TopicKind, std::move(callback), [&] {
    for (size_t i = 0; i < streamTopics.size(); ++i) {
      GTRACE(StreamsListener, DEBUG, "subscribing to topic %s (%d/%d)",
             PrintableName(streamTopics[i]), i, streamTopics.size());
      AddTopicLocked(streamTopics[i]);
    }
    return 0;
  });
}

int Subscriptions::SubscribeFeeds(FeedSpan feeds) {
  return Replace(FeedKind, nullptr, [&] {
    for (const QuibraTopicFeed* feed : feeds) {
      AddEntryLocked(feed->normalizedTopicFullName(), feed->normalizedStreamName().size(),
                     EXPLICIT_FEED_SUBSCRIPTION)
          ->explicitFeeds_.insert(feed->topicFeedID());
    }
    return 0;
  });
}

int Subscriptions::Unsubscribe() {
  return Replace(NoKind, nullptr, [] { return 0; });
}

int Subscriptions::CheckChangeLocked(Kind kind) const {
  if (listener_->closedLocked()) {
    GTRACE(StreamsListener, ERROR, "%s failed as ListenerImpl is marked for close",
           kind == NoKind      ? "Unsubscribe"
           : kind == TopicKind ? "Subscribe"
                               : "subscribe");
    return EINVAL;
  }
  if (kind == NoKind || kind_ == NoKind || kind == kind_) return 0;
  if (kind == TopicKind) {
    GTRACE(StreamsListener, ERROR,
           "Can not subscribe to topics after subscribing to partitions (%d) or regex (%d/%d)",
           kind_ == FeedKind, kind_ == RegexKind, 0);
  } else if (kind == RegexKind) {
    GTRACE(StreamsListener, ERROR,
           "Can not subscribe to regex after subscribing to topics (%d) or partitions (%d)",
           kind_ == TopicKind, kind_ == FeedKind);
  } else {
    GTRACE(StreamsListener, ERROR,
           "Can not subscribe to partitions after subscribing to topics (%d) or regex (%d)",
           kind_ == TopicKind, kind_ == RegexKind);
  }
  return EINVAL;
}

// The topics of a group are only noted here, and threads of the pool revoke and assign their
// partitions. So a member needs no turn for them, and waits for no callback: it may hold a lock
// that the callback takes. All other changes revoke and assign partitions themselves.
//
// The former callback ends up in `callback`, and so is destroyed when no lock is held.
int Subscriptions::Replace(Kind kind, RebalanceCallbackRef callback,
                           const std::function<int()>& addLocked) {
  std::optional<SubscriptionTurn> turn;
  ListenerLock lock = listener_->Lock();
  // In a rebalance callback, the thread has its turn already, and a second one gives EDEADLK.
  if (listener_->config().groupId_.empty() || kind == FeedKind || kind_ == FeedKind ||
      listener_->hasTurnLocked()) {
    lock.unlock();
    turn.emplace(listener_);
    if (turn->error() == EDEADLK) return EDEADLK;
    lock.lock();
  }
  if (const int err = CheckChangeLocked(kind)) return err;
  const uint64_t change = ++numChanges_;
  regexTopicSubscription_.reset();
  regexTopicBlacklist_.reset();
  LeaveGroupTopicsLocked();
  if (!topicSubscriptions_.empty()) {
    lock.unlock();
    DropAll(*turn);
    lock.lock();
    if (const int err = CheckChangeLocked(kind)) return err;
  }
  if (const int err = CodeOf(addLocked)) {
    topicSubscriptions_.clear();
    regexTopicSubscription_.reset();
    return err;
  }
  kind_ = kind;
  // Partitions may still have to be revoked, so the callback stays.
  if (kind == NoKind) return 0;
  rebalanceCallback_.swap(callback);
  GTRACE(StreamsListener, DEBUG, "Setting callback %p", rebalanceCallback_.get());
  firstPollPending_ = true;
  BeginSubscribeLocked();
  lock.unlock();
  const int err = CodeOf([&] {
    return RefreshTopicSubscriptions(turn ? &*turn : nullptr, {}, /*isSubscribe=*/true), 0;
  });
  lock.lock();
  EndSubscribeLocked();
  if (!err || change != numChanges_) return err;
  LeaveGroupTopicsLocked();
  if (!topicSubscriptions_.empty()) {
    lock.unlock();
    DropAll(*turn);
    lock.lock();
  }
  kind_ = NoKind;
  return err;
}

void Subscriptions::EndSubscribeLocked() {
  --subscribePending_;
  listener_->WakePollsLocked();
}

void Subscriptions::AddTopicLocked(std::string_view streamTopicName) {
  const std::string_view name = GetNormalizedStreamName(streamTopicName);
  std::string_view stream;
  if (CheckFullPathIsValid(name, &stream, nullptr)) {
    GTRACE(StreamsListener, ERROR, "Invalid stream/topic name %s, unable to subscribe",
           PrintableName(streamTopicName));
    return;
  }
  AddEntryLocked(
      name, stream.size(),
      listener_->config().groupId_.empty() ? NONE_LG_TOPIC_SUBSCRIPTION : LG_TOPIC_SUBSCRIPTION);
}

TopicRef Subscriptions::AddEntryLocked(std::string_view name, size_t streamSz,
                                       TopicSubscriptionType type) {
  std::string key(name);
  if (const auto known = topicSubscriptions_.find(key); known != topicSubscriptions_.end()) {
    return known->second;
  }
  GTRACE(StreamsListener, DEBUG, "%s:Adding topic %s to topic hash map",
         listener_->listenerIdLocked(), name);
  auto topic = std::make_shared<ListenerTopicEntry>(name, streamSz, type);
  return topicSubscriptions_.emplace(std::move(key), std::move(topic)).first->second;
}

Subscriptions::TopicsByStream Subscriptions::TopicsOfLocked(std::string_view streamName,
                                                            bool unknownOnly) {
  TopicsByStream topics;
  // A topic that was subscribed before the default cluster was known may still have its prefix.
  streamName = GetNormalizedStreamName(streamName);
  for (const auto& [name, topic] : topicSubscriptions_) {
    if ((streamName.empty() || GetNormalizedStreamName(topic->streamName_) == streamName) &&
        (!unknownOnly || topic->isOnUnknownList_)) {
      topics[topic->streamName_].push_back(topic);
    }
  }
  return topics;
}

// Leaves the topics whose partitions are assigned by the group's servers. They bring no messages
// from now on, and are revoked in the background.
void Subscriptions::LeaveGroupTopicsLocked() {
  FetchScheduler& fetching = listener_->fetching();
  for (const auto& [streamName, topics] : TopicsOfLocked({})) {
    if (topics.front()->type_ != LG_TOPIC_SUBSCRIPTION) continue;
    listener_->group().EnqueueSubscriptionWorkItemLocked(UNSUBSCRIBE_TOPICS, streamName, topics);
    for (const TopicRef& topic : topics) {
      topic->dropped_ = true;
      for (const FeedHandle& feed : topic->feeds_)
        fetching.DetachLocked(fetching.FindLocked(*feed));
      topicSubscriptions_.erase(topic->streamTopicName_);
    }
  }
  fetching.ScheduleLocked();
}

void Subscriptions::DropAll(const SubscriptionTurn& turn) {
  ListenerLock hold = listener_->Lock();
  const TopicsByStream all = TopicsOfLocked({});
  hold.unlock();
  for (const auto& [streamName, topics] : all) {
    for (const TopicRef& topic : topics) {
      RevokeTopic(turn, topic);
      const ListenerLock lock = listener_->Lock();
      if (listener_->closedLocked()) return;  // Close() revokes the rest
      GTRACE(StreamsListener, DEBUG, "%s:Removing topic %s from topic hash  map",
             listener_->listenerIdLocked(), topic->streamTopicName_);
      topic->dropped_ = true;
      topicSubscriptions_.erase(topic->streamTopicName_);
    }
  }
}

void Subscriptions::CloseLocked(ListenerLock& lock, bool revoke) {
  LeaveGroupTopicsLocked();
  while (!topicSubscriptions_.empty()) {
    ListenerTopicEntry& topic = *topicSubscriptions_.begin()->second;
    topic.dropped_ = true;
    if (revoke && rebalanceCallback_ && !topic.feeds_.empty()) {
      listener_->CallBackLocked(
          lock, [&] { rebalanceCallback_->DoPartitionRevokeCallback(topic.feeds_); },
          /*whileClosing=*/true);
    }
    topic.feeds_.clear();
    topicSubscriptions_.erase(topicSubscriptions_.begin());
  }
}

int Subscriptions::GetSubscriptionList(std::vector<std::string>* topicNames) {
  const ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) {
    GTRACE(StreamsListener, ERROR,
           "GetSubscriptionList failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  if (kind_ != TopicKind && kind_ != RegexKind) {
    GTRACE(StreamsListener, ERROR,
           "GetSubscriptionList failed as Listener does not have topic or regex subscription");
    return EINVAL;
  }
  for (const auto& [name, topic] : topicSubscriptions_) topicNames->push_back(name);
  return 0;
}

int Subscriptions::GetAssignmentList(FeedHandles* feeds) {
  const ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) {
    GTRACE(StreamsListener, ERROR, "GetAssignmentList failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  for (const auto& [handle, feed] : listener_->fetching().feedsLocked()) {
    feeds->push_back(feed->feedInfo_);
  }
  return 0;
}

}  // namespace vorl::fs
