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

  // The C functions and the Java natives call these (subscribe.cc). Each subscription replaces the
  // one before. One of another kind is EINVAL until Unsubscribe() has been called. In a rebalance
  // callback, changes answer EDEADLK. While another thread is in one, a group's member can change
  // its topics without a wait. All other changes wait for the callback's end.

  // Invalid names are logged and skipped. `callback` may be null.
  int SubscribeTopics(std::span<const std::string_view> streamTopics,
                      RebalanceCallbackRef callback);
  // `regexTopic` is a stream's path, ":" and a pattern (regex.cc). If it is invalid, the answer is
  // EINVAL, and there is no subscription any more. `topicBlacklist` has the same form. It may be
  // null, and is ignored if it is invalid.
  int SubscribeRegex(std::string_view regexTopic, const char* topicBlacklist,
                     RebalanceCallbackRef callback);
  int SubscribeFeeds(FeedSpan feeds);
  int Unsubscribe();
  // EINVAL without a subscription to topics or a pattern.
  int GetSubscriptionList(std::vector<std::string>* topicNames);
  int GetAssignmentList(FeedHandles* feeds);

  // Keeping up with the topics (refresh.cc).

  // A refresh without a `turn` asks the servers first, and takes a turn only to apply what it has
  // found. So a server that hangs holds up only the changes that need it.

  // Reads the topics of one stream again, or if the name is empty, of all streams. A group's server
  // is asked in the background.
  void RefreshTopicSubscriptions(const SubscriptionTurn* turn, std::string_view streamName = {},
                                 bool isSubscribe = false);
  // The same on the writer pool, one refresh at a time for each stream.
  void RefreshLaterLocked(const std::string& streamName, uint64_t delayMillis);
  void RefreshAllLater();
  // Call this if the stream's table has answered ESTALE. The stream is opened afresh, and its
  // topics are read again.
  void NoteStaleStreamLocked(const StreamRef& sinfo);
  // Asks the servers again for the topics that were missing so far, on threads of the writer pool.
  void ScanUnknownTopics();
  // Opens a stream. Answers 0, or the true cause of a failure.
  int OpenStream(const std::string& streamName, StreamRef* sinfo);
  // Whether the stream lies in a snapshot. Then no cursor is written. May wait for the stream's
  // servers.
  bool IsSnapshot(const StreamRef& sinfo);

  // Applies updates of topics. Only this changes which partitions of them are read, and calls the
  // rebalance callbacks for that. It waits for no server longer than a moment.
  //
  // If an update is the error ENOENT or EACCES, its topic loses all partitions, and goes on the
  // unknown list. On any other error the topic stays as it is, and the first such error is the
  // answer: the caller tries again later. If the topic was made anew, or its stream was, all
  // partitions are replaced; so is a partition that another member has had in between. `sinfo` is
  // the stream that the updates come from; it may be null if all of them are errors. Updates of
  // dropped topics count as applied.
  int UpdateTopics(const SubscriptionTurn& turn, const StreamRef& sinfo, bool isSnapshot,
                   std::span<TopicUpdate> updates);
  // Revokes all partitions of a topic that are still read.
  void RevokeTopic(const SubscriptionTurn& turn, const TopicRef& topic);

  // The consumer's other parts call these.

  // Whether there has been a new subscription since this was called last.
  bool TakeFirstPollLocked() { return std::exchange(firstPollPending_, false); }
  // Work for a new subscription stands between these two. The first poll after a subscription, if
  // its `timeout` is 0, waits until all such work has ended.
  void BeginSubscribeLocked() { ++subscribePending_; }
  void EndSubscribeLocked();
  bool subscribePendingLocked() const { return subscribePending_ > 0; }
  // Ends the subscription at the close. No callback may be running on another thread. If this
  // throws because memory is short, it has to be called again.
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
  // All topics of a stream, or if the name is empty, of all streams.
  TopicsByStream TopicsOfLocked(std::string_view streamName, bool unknownOnly = false);

  // regex.cc
  void FetchTopicsForRegexAndSubscribe();

  // refresh.cc

  // For threads whose failure nobody would make up for. While there is no memory to plan the
  // refresh, pauses and tries again, until the consumer is closed.
  void SurelyRefreshLaterLocked(ListenerLock& lock, const std::string& streamName,
                                uint64_t delayMillis);
  void RunRefresh(const std::string& streamName);
  void RefreshMetadataFromServer(const SubscriptionTurn* turn, const std::string& streamName,
                                 std::span<const TopicRef> topics, bool foundOnly);
  StreamRef ReadRecords(const std::string& streamName, std::span<TopicUpdate> updates);
  void Plan(const StreamRef& sinfo, Change* change);
  void MakeFeedBuffers(const StreamRef& sinfo, bool isSnapshot, std::span<Change> changes);
  void SettleStarts(std::span<const Change> changes);
  void Apply(const SubscriptionTurn& turn, const StreamRef& sinfo, const Change& change);
  void GiveUp(const SubscriptionTurn& turn, const TopicUpdate& update);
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
    std::optional<uint64_t> next = {};  // in how many ms another refresh is to follow
  };
  uint64_t numChanges_ = 0;                         // of the subscription
  std::map<std::string, Refresh> refreshes_;        // planned or running
  std::set<std::string> unknownScans_;              // streams that are searched for missing topics
  std::set<const QuibraStreamInfo*> staleStreams_;  // about to be closed
};

}  // namespace vorl::fs
