#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/client/quibra/cc/listener/listenertopicentry.h"
#include "fs/client/quibra/cc/listener/regex.h"

namespace vorl::fs {

// What a consumer reads: its topics, and which partitions of each.
//
// Part of a ListenerImpl, under its listenerMtx_. A method that takes a SubscriptionTurn is
// called with that held, and without listenerMtx_ unless its name says so.
class Subscriptions {
 public:
  explicit Subscriptions(ListenerImpl* listener) : listener_(listener) {}

  // For the faces (subscribe.cc). Each change replaces all that was before; one of another
  // kind is EINVAL until Unsubscribe. In a rebalance callback they answer EDEADLK.

  // Invalid names are logged and skipped. `callback` may be null.
  int SubscribeTopics(std::span<const std::string_view> streamTopics,
                      RebalanceCallbackRef callback);
  // A stream, ":" and a pattern (regex.cc). An invalid one is EINVAL, and leaves no subscription.
  // The blacklist has the same form; it may be null, and if it is invalid it is left out.
  int SubscribeRegex(std::string_view regexTopic, const char* topicBlacklist,
                     RebalanceCallbackRef callback);
  int SubscribeFeeds(FeedSpan feeds);
  int Unsubscribe();
  // EINVAL without a subscription to topics or a pattern.
  int GetSubscriptionList(std::vector<std::string>* topicNames);
  int GetAssignmentList(FeedHandles* feeds);

  // Keeping up with the topics (refresh.cc).

  // Those without a `turn` take it only for what they have found, so that a server which hangs
  // stops no changes but its own.

  // Of one stream, or with an empty name of all. A group's server is asked in the background.
  void RefreshTopicSubscriptions(const SubscriptionTurn* turn, std::string_view streamName = {},
                                 bool isSubscribe = false);
  // The same on the writer pool, one at a time for a stream.
  void RefreshLaterLocked(const std::string& streamName, uint64_t delayMillis);
  void RefreshAllLater();
  // Its table has answered ESTALE: it is opened afresh, and refreshed.
  void NoteStaleStreamLocked(const StreamRef& sinfo);
  // On the pool too.
  void ScanUnknownTopics();
  // Answers the true cause of a failure.
  int OpenStream(const std::string& streamName, StreamRef* sinfo);
  // Then no cursor is written. It may wait for the stream's servers.
  bool IsSnapshot(const StreamRef& sinfo);

  // The one step that changes which partitions of topics are read, callbacks included. It waits
  // for no server longer than a moment.
  //
  // A topic loses all on the errors ENOENT and EACCES, and goes on the unknown list. With another
  // table or uniq all are replaced, and so is a partition that others have had. On any other error
  // it stays as it is, and the first such error is the result: the caller tries again later.
  // `sinfo` is the stream as the updates know it; if all are errors it may be null. Dropped topics
  // count as applied.
  int UpdateTopics(const SubscriptionTurn& turn, const StreamRef& sinfo, bool isSnapshot,
                   std::span<TopicUpdate> updates);
  // Revokes and removes what is left of a topic that has been dropped.
  void RevokeTopic(const SubscriptionTurn& turn, const TopicRef& topic);

  // For the other parts.

  // Whether a subscription has come since the last call.
  bool TakeFirstPollLocked() { return std::exchange(firstPollPending_, false); }
  // A first poll without a time-out waits until all that has begun for a subscribe has ended.
  void BeginSubscribeLocked() { ++subscribePending_; }
  void EndSubscribeLocked();
  bool subscribePendingLocked() const { return subscribePending_ > 0; }
  // No callback of another thread is running. If this finds no memory it is to be repeated.
  void CloseLocked(ListenerLock& lock, bool revoke);

 private:
  enum Kind { NoKind, TopicKind, FeedKind, RegexKind };
  using TopicsByStream = std::map<std::string, std::vector<TopicRef>>;
  struct Change;

  // subscribe.cc
  int CheckChangeLocked(Kind kind) const;
  int Replace(Kind kind, RebalanceCallbackRef callback, const std::function<int()>& addLocked);
  void AddTopicLocked(std::string_view streamTopicName);
  TopicRef AddEntryLocked(std::string_view name, size_t streamSz, TopicSubscriptionType type);
  void DropAll(const SubscriptionTurn& turn);
  void LeaveGroupTopicsLocked();
  // All of a stream, or with an empty name of all.
  TopicsByStream TopicsOfLocked(std::string_view streamName, bool unknownOnly = false);

  // regex.cc
  void FetchTopicsForRegexAndSubscribe();

  // refresh.cc
  void RunRefresh(const std::string& streamName);
  void RefreshMetadataFromServer(const SubscriptionTurn* turn, const std::string& streamName,
                                 std::span<const TopicRef> topics, bool foundOnly);
  StreamRef ReadRecords(const std::string& streamName, std::span<TopicUpdate> updates);
  void Plan(const StreamRef& sinfo, Change* change);
  void MakeFeedBuffers(const StreamRef& sinfo, bool isSnapshot, std::span<Change> changes);
  void SettleStarts(std::span<const Change> changes);
  void Apply(const SubscriptionTurn& turn, const StreamRef& sinfo, const Change& change);
  void GiveUp(const SubscriptionTurn& turn, const TopicRef& topic, int err);
  void Revoke(const SubscriptionTurn& turn, const TopicRef& topic, const FeedHandles& feeds);

  ListenerImpl* const listener_;

  Kind kind_ = NoKind;
  std::map<std::string, TopicRef, std::less<>> topicSubscriptions_;
  std::optional<RegexSubscription> regexTopicSubscription_, regexTopicBlacklist_;
  RebalanceCallbackRef rebalanceCallback_;
  bool firstPollPending_ = true;
  int subscribePending_ = 0;
  struct Refresh {
    bool isRunning = false;
    std::optional<uint64_t> next = {};  // in so many ms another one is to follow
  };
  uint64_t numChanges_ = 0;                         // of the subscription
  std::map<std::string, Refresh> refreshes_;        // planned or running
  std::set<std::string> unknownScans_;              // the streams that have one
  std::set<const QuibraStreamInfo*> staleStreams_;  // on their way out of the cache
};

}  // namespace vorl::fs
