#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "fs/client/quibra/cc/quibramagic.h"

namespace vorl::fs {

class QuibraSendBuffer;

// One partition of a topic: `streams_topic_partition_t`, and the key of tables of partitions.
//
// It has its own copy of the name, which never changes. Any thread may use it.
class QuibraTopicFeed : public QuibraMagic {
 public:
  static constexpr int NoPartition = -1;

  // From a full name, whose first `streamSz` bytes are the stream's.
  QuibraTopicFeed(std::string_view streamTopicName, size_t streamSz, int tfid,
                  bool cacheSendBuffer = false);
  // From its two parts.
  QuibraTopicFeed(std::string_view streamName, std::string_view topicName, int tfid,
                  bool cacheSendBuffer = false);
  QuibraTopicFeed(const QuibraTopicFeed&) = delete;

  // As they were given. The full name and the topic have a NUL behind them.
  std::string_view streamTopicFullName() const { return streamTopicFullName_; }
  std::string_view streamName() const { return streamTopicFullName().substr(0, streamSz_); }
  std::string_view topicName() const { return streamTopicFullName().substr(streamSz_ + 1); }

  // Without the default cluster's prefix. They change once at most: when that cluster
  // becomes known, which it is before any stream of it opens.
  std::string_view normalizedTopicFullName() const {
    return streamTopicFullName().substr(Normalize());
  }
  std::string_view normalizedStreamName() const { return streamName().substr(Normalize()); }
  // What a C caller is told.
  const char* nameForCaller() const {
    return (useFullName_ ? normalizedTopicFullName() : streamTopicFullName()).data();
  }

  // The place in the topic's list of partitions, and the number in row keys. Both are what
  // the caller gave, until a producer has looked the partition up.
  int topicFeedIndex() const { return topicFeedIndex_.load(std::memory_order_relaxed); }
  int topicFeedID() const { return topicFeedID_.load(std::memory_order_relaxed); }
  // Only a handle that caches takes note.
  void SetResolved(int index, int id);

  // By normalised stream, topic and id.
  uint64_t hashCode() const;
  bool equals(const QuibraTopicFeed& feed) const;
  struct FeedHashFunction {
    size_t operator()(const QuibraTopicFeed* key) const { return key->hashCode(); }
  };
  struct Equals {
    bool operator()(const QuibraTopicFeed* a, const QuibraTopicFeed* b) const {
      return a && b && a->equals(*b);
    }
  };

  // The buffer that the last send went to, which may be another producer's. A handle
  // without a partition keeps none. The former one is let go with no lock held.
  bool shouldCacheSendBuffer() const { return shouldCacheSendBuffer_; }
  std::shared_ptr<QuibraSendBuffer> GetCachedSendBufferWithRefCount() const;
  void SetCachedSendBufferWithRefCount(std::shared_ptr<QuibraSendBuffer> sbuf);

 private:
  static constexpr size_t NotNormalized = SIZE_MAX;

  QuibraTopicFeed(std::string fullName, size_t streamSz, bool useFullName, int tfid,
                  bool cacheSendBuffer);

  // Answers how many bytes the normalised names lack.
  size_t Normalize() const {
    const size_t known = prefixSz_.load(std::memory_order_relaxed);
    return known != NotNormalized ? known : FindPrefix();
  }
  size_t FindPrefix() const;

  const std::string streamTopicFullName_;
  const size_t streamSz_;
  const bool useFullName_;
  const bool shouldCacheSendBuffer_;
  std::atomic<int> topicFeedIndex_;
  std::atomic<int> topicFeedID_;

  // Whoever computes them comes to the same.
  mutable std::atomic<size_t> prefixSz_{NotNormalized};
  mutable std::atomic<uint64_t> hashCode_{0};  // 0: not yet

  mutable std::mutex cacheMtx_;                        // innermost
  std::shared_ptr<QuibraSendBuffer> cacheSendBuffer_;  // guarded by cacheMtx_
};

}  // namespace vorl::fs
