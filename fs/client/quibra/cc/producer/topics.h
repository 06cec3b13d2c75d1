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

// The topics that a producer writes to, and the refresher: a thread that keeps what the producer
// knows of them up to date. The refresher itself asks no server. It has the writer pool read the
// topics of each stream, so a server that hangs holds up only the streams that lie on it.
//
// Owned by its producer. Any thread may call, but must hold no lock. Methods that can fail may make
// remote calls, and answer 0 or an error code.
class ProducerTopics {
 public:
  ProducerTopics(QuibraProducer* producer, TopicObserver observer);
  ~ProducerTopics();

  // Starts the refresher, unless it is running.
  void Start() {
    if (!topicMetadataRefresher_.started()) StartRefresher();
  }
  // Ends the refresher and drops all topics. The records in their send buffers are still written.
  // The only other call that may be under way is RefreshTopicMetadataForTopic(). If the pool is
  // just reading topics, this keeps the producer alive, but changes nothing any more.
  void Close();

  // Gives the partitions of a topic for a send. A topic that is missing or deleted is created.
  int LookupOrPopulate(std::string_view topicFullName,
                       std::shared_ptr<TopicPartitions>* partitions);

  // These do the work of the producer's methods with the same names.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, int* numPartitions,
                                      uint32_t* topicUniq, QuibraTopicMetaEntryTag* tag,
                                      bool createTopic, bool reread);
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  uint32_t* topicUniq);

  // Has the topic's record read again soon.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);

 private:
  class StreamInRefresh;
  using Entry = std::shared_ptr<ProducerTopicEntry>;
  using TopicHashMap = NameMap<Entry>;
  using StreamTopics = std::map<std::string, std::vector<Entry>, std::less<>>;

  // If `create` is null, the topic must exist. `topicUniq` may be null.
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
  TopicObserver observer_;  // used by the refresher only

  std::mutex topicHashMapMtx_;  // guards the map and its entries
  TopicHashMap topicHashMap_;   // by normalised full name

  std::mutex topicMetadataRefresherMtx_;                 // innermost; guards these three
  std::set<std::string> topicMetadataRefreshTopicList_;  // topics that are to be read again
  std::set<std::string, std::less<>> streamsInRefresh_;
  std::vector<std::vector<TopicNews>> news_;  // not told to the observer yet; a list for each read
  ClientThread topicMetadataRefresher_;
};

}  // namespace vorl::fs
