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

// Not negative. All producers must come to the same number, so this is fixed to the bit.
int CalculateTopicFeedHashFromKey(std::string_view key);

// The partitions of a topic at one time. The list never changes, so senders keep it and use it
// without a lock until it is out of date.
class TopicPartitions {
 public:
  using SendBuffers = std::vector<std::shared_ptr<QuibraSendBuffer>>;

  TopicPartitions(const QuibraProducer* producer, std::string_view topicFullName,
                  SendBuffers sendBuffers, uint64_t msgCntrForStickyRR);

  bool IsCurrentFor(const QuibraProducer* producer, std::string_view topicFullName) const {
    return producer == producer_ && !isOutOfDate_ && topicFullName == topicFullName_;
  }
  void SetOutOfDate() { isOutOfDate_ = true; }
  // Of all its send buffers, which take no more records from now on.
  void Drop(int err);

  const SendBuffers& sendBuffers() const { return sendBuffers_; }
  uint64_t msgCntrForStickyRR() const { return msgCntrForStickyRR_; }

  // That of the index; for -1 that of the key, or without a key the one whose turn it is. Null
  // if there is no such partition.
  QuibraSendBuffer* ChooseSendBuffer(int index, std::string_view key);

 private:
  const QuibraProducer* const producer_;
  const std::string topicFullName_;
  const SendBuffers sendBuffers_;
  std::atomic<bool> isOutOfDate_{false};
  alignas(64) std::atomic<uint64_t> msgCntrForStickyRR_;
};

// What a producer knows of a topic. Shared by the producer's map of topics, whose mutex guards
// all that can change, and by a refresh that is at it. Nothing here waits.
class ProducerTopicEntry {
 public:
  // The name is valid and normalised. It has no partitions yet.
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

  // Takes a record of the same table, unless it knows a newer one. Send buffers stay if
  // partitions were only added; else their records fail. Without memory all stays as it is.
  void UpdateTopicMetaEntry(const QuibraTopicMetaEntry& record);

  // For a pass that prunes: how many in a row have found that no record came.
  int CountIdlePass();
  // If so, they refuse records from now on, and the entry is to be closed.
  bool CheckAllFeedsEmpty();
  // Records that wait are written, or fail if the topic is no more.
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
