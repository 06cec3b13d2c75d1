#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {

// Hashes a record's key to choose its partition. The hash isn't negative. All producers of all
// programs must get the same hash, so not a bit of it may change.
int CalculateTopicFeedHashFromKey(std::string_view key);

// The partitions of a topic as they were at one time. The list never changes, so a sender keeps it,
// and uses it without a lock until it is out of date.
class TopicPartitions {
 public:
  using SendBuffers = std::vector<std::shared_ptr<QuibraSendBuffer>>;

  TopicPartitions(const QuibraProducer* producer, std::string_view topicFullName,
                  SendBuffers sendBuffers, uint64_t msgCntrForStickyRR);

  bool IsCurrentFor(const QuibraProducer* producer, std::string_view topicFullName) const {
    return producer == producer_ && !isOutOfDate_ && topicFullName == topicFullName_;
  }
  void SetOutOfDate() { isOutOfDate_ = true; }
  // Drops the send buffers of all partitions: they take no more records from now on.
  void Drop(int err);

  const SendBuffers& sendBuffers() const { return sendBuffers_; }
  uint64_t msgCntrForStickyRR() const { return msgCntrForStickyRR_; }

  // The send buffer of the partition with this index. If the index is -1, the key decides, and
  // records without a key go to the partitions in turn. Null if there is no such partition.
  QuibraSendBuffer* ChooseSendBuffer(int index, std::string_view key);

 private:
  const QuibraProducer* const producer_;
  const std::string topicFullName_;
  const SendBuffers sendBuffers_;
  std::atomic<bool> isOutOfDate_{false};
  alignas(64) std::atomic<uint64_t> msgCntrForStickyRR_;
};

// What a producer knows of a topic. It is shared by the producer's map of topics and by a refresh
// that is just reading the topic. The map's mutex guards all members that can change. No method
// waits.
class ProducerTopicEntry {
 public:
  // `topicFullName` must be valid and normalised. The new entry has no partitions yet.
  ProducerTopicEntry(QuibraProducer* producer, std::string_view topicFullName, const Fid& fid);

  const std::string& topicFullName() const { return topicFullName_; }
  std::string_view streamName() const { return streamName_; }
  std::string_view topicName() const { return topicName_; }
  const Fid& fid() const { return fid_; }  // of its stream's table

  bool isDeleted() const { return isDeleted_; }
  bool isClosed() const { return closed_; }
  uint32_t topicUniq() const { return topicUniq_; }
  int numFeeds() const { return partitions_->sendBuffers().size(); }
  const QuibraTopicMetaEntryTag& tag() const { return tag_; }
  const std::shared_ptr<TopicPartitions>& partitions() const { return partitions_; }

  // Takes over what `record`, which comes from the same table, says of the topic. It is ignored if
  // a newer one is known. If partitions were only added, the send buffers stay; otherwise new ones
  // take their place, and the records in the old ones fail. Without memory nothing changes.
  void UpdateTopicMetaEntry(const QuibraTopicMetaEntry& record);

  // Call this in each pass that looks for idle topics. Answers how many passes in a row have found
  // that no record came.
  int CountIdlePass();
  // Whether no partition holds records. If so, the send buffers refuse records from now on, and the
  // caller has to close the entry.
  bool CheckAllFeedsEmpty();
  // Ends the entry. Records that wait are written, unless the topic `isGone`: then they fail.
  void Close(bool isGone);

 private:
  QuibraProducer* const producer_;
  const std::string topicFullName_;
  const Fid fid_;
  std::string_view streamName_, topicName_;

  int64_t version_ = INT64_MIN;
  uint32_t topicUniq_ = 0;
  bool isDeleted_ = false;
  bool closed_ = false;
  int inactiveCounter_ = 0;
  QuibraTopicMetaEntryTag tag_;
  std::shared_ptr<TopicPartitions> partitions_;  // never null
};

}  // namespace vorl::fs
