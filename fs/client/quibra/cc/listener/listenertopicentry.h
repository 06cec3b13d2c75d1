#pragma once

#include <cerrno>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/quibra/cc/listener/callbacks.h"

namespace vorl::fs {

enum TopicSubscriptionType {
  EXPLICIT_FEED_SUBSCRIPTION = 0,  // the application has named the partitions
  LG_TOPIC_SUBSCRIPTION = 1,       // the group's server chooses them
  NONE_LG_TOPIC_SUBSCRIPTION = 3,  // all partitions
};

// Where a consumer stands in a partition.
struct FeedPlace {
  // The offset that poll goes on from, once the start is valid.
  int64_t getNextSeqNum() const { return lastReadOff_ != -1 ? lastReadOff_ + 1 : startOff_; }

  std::optional<int64_t> resetOff_;  // where it starts without a cursor, if that is known
  bool startOffsetValid_ = false;
  int64_t startOff_ = 0;
  int64_t lastReadOff_ = -1;  // offset of the last message that poll has given out
  int64_t lastReadOffTS_ = 0;
  std::string lastDamagedKey_;  // damaged rows up to this one have been reported
  int64_t commitOff_ = -1;
  bool commitInDoubt_ = false;  // the last commit failed, but may have been written
};

// A topic that a consumer has subscribed to, or assigned partitions of.
//
// Shared by the subscription, the topic's feed buffers, and work that is under way. What
// isn't const is guarded by listenerMtx_, and changed by Subscriptions alone.
struct ListenerTopicEntry {
  // The name is normalised and valid; its first `streamSz` bytes are the stream's.
  ListenerTopicEntry(std::string_view streamTopicName, size_t streamSz, TopicSubscriptionType type)
      : streamTopicName_(streamTopicName),
        streamName_(streamTopicName.substr(0, streamSz)),
        topicName_(streamTopicName.substr(streamSz + 1)),
        type_(type) {}

  const std::string streamTopicName_;
  const std::string streamName_;
  const std::string topicName_;
  const TopicSubscriptionType type_;

  std::set<int> explicitFeeds_;
  FeedHandles feeds_;  // the partitions that are read; each has a feed buffer

  // Where partitions stood when they were revoked, by their ids. Unless a group's server assigns
  // them, they go on there once the same topic can be read again. Empty while the topic is read.
  std::map<int, FeedPlace> places_;

  // The table and the topic for which the last feed buffers were made. All are 0 before the first.
  Fid tableFid_;
  uint32_t topicUniq_ = 0;
  int64_t updateSeqNum_ = 0;  // of the topic's record or assignment; commits are written with it

  uint64_t numUpdates_ = 0;  // how many updates have been applied
  bool isOnUnknownList_ = false;
  bool wasMissing_ = false;  // so all its messages are later than the subscription
  bool dropped_ = false;     // unsubscribed: it gets no more partitions
};
using TopicRef = std::shared_ptr<ListenerTopicEntry>;

// Only these errors prove that there is nothing to read. Any other error may pass.
inline bool GivesUp(int err) {
  return err == ENOENT || err == EACCES;
}

// What a topic's record, or the group's server, says about a topic.
struct TopicUpdate {
  TopicRef topic;
  // Positive, and ENOENT also if the topic is deleted. Unless it is 0, only `topicUniq` counts of
  // the members below.
  int err = 0;
  uint32_t topicUniq = 0;  // beside an error, set only if the topic's record says "deleted"
  int64_t updateSeqNum = 0;
  std::vector<int> feedArr = {};
  bool newTopic = false;  // if so, "latest" starts at 0
  // Set if the update comes from a topic's record: the topic's numUpdates_ when the record was
  // asked for. If that has risen since, another update has overtaken this one.
  std::optional<uint64_t> askedAfter = {};

  bool applied = false;  // set by Subscriptions::UpdateTopics; if not, the topic is as it was
};

}  // namespace vorl::fs
