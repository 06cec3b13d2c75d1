#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/client_thread.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/client/quibra/cc/types.h"

namespace vorl::fs {

class ProducerTopicEntry;
class TopicPartitions;

// The topics that a producer writes to, and the thread that keeps them current. It asks no server:
// the writer pool reads each stream's topics, so that one that hangs holds up only its own.
//
// Owned by its producer. Any thread may call, and holds no lock; what can fail may make remote
// calls, and answers 0 or an error code.
class ProducerTopics {
 public:
  ProducerTopics(QuibraProducer* producer, TopicObserver observer);
  ~ProducerTopics();

  // Unless the refresher runs.
  void Start() {
    if (!topicMetadataRefresher_.started()) StartRefresher();
  }
  // Ends the refresher and drops all topics; what their buffers hold is written. No call may be
  // under way but RefreshTopicMetadataForTopic. A read that is under way keeps the producer, and
  // changes nothing any more.
  void Close();

  // For a send. A topic that is missing or deleted is created.
  int LookupOrPopulate(std::string_view topicFullName,
                       std::shared_ptr<TopicPartitions>* partitions);

  // As the producer's.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, int* numPartitions,
                                      uint32_t* topicUniq, QuibraTopicMetaEntryTag* tag,
                                      bool createTopic, bool reread);
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  uint32_t* topicUniq);

  // The refresher reads its record soon.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);

 private:
  class StreamInRefresh;
  using Entry = std::shared_ptr<ProducerTopicEntry>;
  using TopicHashMap = NameMap<Entry>;
  using StreamTopics = std::map<std::string, std::vector<Entry>, std::less<>>;

  // Without `create` the topic must be there. `topicUniq` may be null.
  int FetchTopicMetadataAndPossiblyCreateTopic(std::string_view topicFullName,
                                               const TopicSource* create, Entry* entry,
                                               uint32_t* topicUniq = nullptr);
  int ReadOrCreate(StreamScope& stream, std::string_view streamName, std::string_view topicName,
                   const TopicSource* create, QuibraTopicMetaEntry* record);
  Entry Publish(std::string_view topicFullName, const Fid& fid, const QuibraTopicMetaEntry& record);
  Entry FindLocked(std::string_view normalizedName) const;
  void RemoveLocked(Entry entry, bool isGone);

  // refresh.cc
  void StartRefresher();
  void TopicMetadataRefresher(uint64_t startedAt);
  void PruneIdleTopics();
  void RefreshTopics(bool refreshAll);
  StreamTopics TakeTopicsToRefresh(bool refreshAll);
  void RefreshStream(std::span<const Entry> entries);
  bool RefreshBatch(std::span<const Entry> entries);
  void AddNewsLocked(std::vector<TopicNews> news);
  void TellNews();

  QuibraProducer* const producer_;
  TopicObserver observer_;  // the refresher's alone

  std::mutex topicHashMapMtx_;  // guards the map and its entries
  TopicHashMap topicHashMap_;   // by normalised full name

  std::mutex topicMetadataRefresherMtx_;                 // innermost; guards these three
  std::set<std::string> topicMetadataRefreshTopicList_;  // to be read once their stream is free
  std::set<std::string, std::less<>> streamsInRefresh_;
  std::vector<std::vector<TopicNews>> news_;  // that the observer hasn't heard yet, by read
  ClientThread topicMetadataRefresher_;
};

}  // namespace vorl::fs
