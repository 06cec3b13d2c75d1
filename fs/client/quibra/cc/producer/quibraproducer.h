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

// News of one topic. Either it was read again, and `numPartitions` is what was known before. Or the
// producer has forgotten it, and `numPartitions` is 0.
struct TopicNews {
  std::string topicFullName;
  int numPartitions;
};
// Called on the thread that refreshes topics. It holds no lock then, and acts for no user.
using TopicObserver = std::function<void(std::span<const TopicNews>)>;

// The table whose change log a topic is. The caller keeps what the pointers lead to.
struct TopicSource {
  const ColumnFamily* cfList = nullptr;
  int cfListSize = 0;
  const TableUpstreamDesc* upstream = nullptr;
  bool useExistingTopic = false;
};

// What a `streams_producer_t` points to, and the native half of a Java producer.
//
//   Send -> pool -> topic -> send buffer -> flush, on the writer pool -> put -> callbacks
//
// A producer owns itself until it is closed. If something else keeps it alive after that, all its
// methods answer EINVAL. Any thread may call, also from a callback. quibrasendbuffer.h has the
// order of the locks.
class QuibraProducer final : public QuibraClient,
                             public std::enable_shared_from_this<QuibraProducer> {
 public:
  // The most bytes that key and value may have together.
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
  // The same, but null if there is no default cluster, or if the user can't be resolved.
  static std::shared_ptr<QuibraProducer> GetProducer(Options options);
  ~QuibraProducer() override;

  // If the answer is 0, the record's callback runs, once; after an error it doesn't. Send() may
  // wait for room, except in a producer's callback. "message.max.bytes" is checked only if `env` is
  // null.
  int Send(ProducerRecordCommon* record, JNIEnv* env = nullptr);
  // Waits until all records that were accepted before have been called back, and answers 0 whatever
  // their results are. Answers EDEADLK in one of this producer's callbacks, and in any other
  // callback that one of them is waiting for.
  int Flush();
  // Refuses further calls, and waits for those under way and for all records, but not for a topic
  // that is being read again. Where Flush() would answer EDEADLK, Close() returns at once, and the
  // rest happens later.
  int Close();

  // Adds to `*count` how many partitions hold records.
  void GetSendBuffersSize(int* count);
  // A topic that is missing is created.
  int GetNumPartitions(std::string_view topicFullName, int* numPartitions);

  // For change logs.

  bool isChangelog() const override { return isChangelog_; }
  // With `reread` the topic's record is read even if it is known. `tag` may be null.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, int* numPartitions,
                                      uint32_t* topicUniq, QuibraTopicMetaEntryTag* tag,
                                      bool createTopic, bool reread);
  // EEXIST if the topic exists and can't be this table's change log.
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  uint32_t* topicUniq);

 private:
  friend class QuibraFlushBuffer;
  friend class QuibraSendBuffer;

  explicit QuibraProducer(Options options);

  // Starts the producer's threads, unless they are running. False if there is no time-based
  // flusher: then nothing would flush records when their time has come.
  bool CheckAndStartBGThreads();
  void FinishClose();

  // send.cc
  uint64_t ClaimRoom(QuibraSendBuffer* buffer, uint64_t size, bool canWait);
  int AddToSendBuffer(ProducerRecordCommon* record, uint64_t* claim, bool canWait);
  void CheckAndForceFlush();
  bool FlushIdleBuffers();

  const bool isChangelog_;
  std::shared_ptr<QuibraProducer> self_;  // until it is closed
  std::atomic<bool> shuttingDown_{false};
  const std::unique_ptr<ProducerTopics> topics_;
  TimeBasedFlusher timeBasedFlusher_;
  BufferPool bufferPool_;
  SizeBuckets buckets_;
  std::atomic<uint32_t> numUsedSendBuffers_{0};
  CallCount calls_;
  WorkCount flushes_;
};

}  // namespace vorl::fs
