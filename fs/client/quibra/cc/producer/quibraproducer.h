#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "fs/client/quibra/cc/producer/activity.h"
#include "fs/client/quibra/cc/producer/bufferpool.h"
#include "fs/client/quibra/cc/producer/producerrecord.h"
#include "fs/client/quibra/cc/producer/sizebuckets.h"
#include "fs/client/quibra/cc/producer/timebasedflusher.h"
#include "fs/client/quibra/cc/quibraclient.h"

namespace vorl::fs {

class ProducerTopics;
class QuibraTopicMetaEntryTag;

// A topic that was read again, with the partitions that it had before; or one that was
// forgotten, with 0.
struct TopicNews {
  std::string topicFullName;
  int numPartitions;
};
// On the refresher's thread, which holds no lock and acts for nobody.
using TopicObserver = std::function<void(std::span<const TopicNews>)>;

// The table whose change log a topic is. Borrowed.
struct TopicSource {
  const ColumnFamily* cfList = nullptr;
  int cfListSize = 0;
  const TableUpstreamDesc* upstream = nullptr;
  bool useExistingTopic = false;
};

// `streams_producer_t`, and what is behind a Java producer.
//
//   Send -> pool -> topic -> send buffer -> flush, on the writer pool -> put -> callbacks
//
// It owns itself until it is closed; who holds it longer gets EINVAL for all calls. Any thread may
// call, also from a callback. quibrasendbuffer.h has the order of the locks.
class QuibraProducer final : public QuibraClient,
                             public std::enable_shared_from_this<QuibraProducer> {
 public:
  // Of key and value together.
  static constexpr uint64_t MaxRecordSize = 1 << 30;

  struct Options {
    const QuibraConfig* config = nullptr;
    JNIEnv* env = nullptr;
    StreamUser user = {};
    bool isChangelog = false;
    TopicObserver observer = nullptr;
  };
  // Never null. Without a cluster, its sends fail until there is one.
  static std::shared_ptr<QuibraProducer> Create(Options options);
  // Null without a default cluster, and for a user who can't be resolved.
  static std::shared_ptr<QuibraProducer> GetProducer(Options options);
  ~QuibraProducer() override;

  // After 0 the record is called back, once; after an error it isn't. It may wait for room,
  // except in a callback. `message.max.bytes` holds only for who has no Java environment.
  int Send(ProducerRecordCommon* record, JNIEnv* env = nullptr);
  // Until all that was accepted before has been called back, with whatever result. 0; EDEADLK in
  // one of this producer's callbacks, or in one that they wait for.
  int Flush();
  // Refuses further calls, and waits for those under way and for all records, but not for a topic
  // that is being read again. Where Flush answers EDEADLK it returns at once, and the rest
  // happens later.
  int Close();

  // Adds how many partitions hold records.
  void GetSendBuffersSize(int* count);
  // A topic that is missing is created.
  int GetNumPartitions(std::string_view topicFullName, int* numPartitions);

  // For change logs.

  bool isChangelog() const override { return isChangelog_; }
  // With `reread` the topic's record is read even if it is known. `tag` may be null.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, int* numPartitions,
                                      uint32_t* topicUniq, QuibraTopicMetaEntryTag* tag,
                                      bool createTopic, bool reread);
  // EEXIST if the topic is there and can't be this table's.
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  uint32_t* topicUniq);

 private:
  friend class QuibraFlushBuffer;
  friend class QuibraSendBuffer;

  explicit QuibraProducer(Options options);

  // False if records would wait in vain for their time.
  bool CheckAndStartBGThreads();
  void FinishClose();

  // send.cc
  int AddToSendBuffer(ProducerRecordCommon* record, uint64_t claim, bool canWait);
  void CheckAndForceFlush();
  bool FlushIdleBuffers();

  const bool isChangelog_;
  std::shared_ptr<QuibraProducer> self_;  // until it is closed
  std::atomic<bool> shuttingDown_{false};
  const std::unique_ptr<ProducerTopics> topics_;
  TimeBasedFlusher timeBasedFlusher_;
  BufferPool bufferPool_;
  SizeBuckets buckets_;
  CallCount calls_;
  WorkCount flushes_;
};

}  // namespace vorl::fs
