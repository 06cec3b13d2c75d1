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
  // From the names of the stream and of the topic.
  QuibraTopicFeed(std::string_view streamName, std::string_view topicName, int tfid,
                  bool cacheSendBuffer = false);
  QuibraTopicFeed(const QuibraTopicFeed&) = delete;

  // The names as they were given. The full name and the topic have a NUL behind them.
  std::string_view streamTopicFullName() const { return streamTopicFullName_; }
  std::string_view streamName() const { return streamTopicFullName().substr(0, streamSz_); }
  std::string_view topicName() const { return streamTopicFullName().substr(streamSz_ + 1); }

  // The same names without the default cluster's prefix. They change at most once, when the default
  // cluster becomes known, and that is before any of its streams is opened.
  std::string_view normalizedTopicFullName() const {
    return streamTopicFullName().substr(Normalize());
  }
  std::string_view normalizedStreamName() const { return streamName().substr(Normalize()); }
  // The name that a C caller gets.
  const char* nameForCaller() const {
    return (useFullName_ ? normalizedTopicFullName() : streamTopicFullName()).data();
  }

  // The partition's index in the topic's list, and its id, which is part of the row keys. Both are
  // the number that the caller gave, until a producer has looked the partition up.
  int topicFeedIndex() const { return topicFeedIndex_.load(std::memory_order_relaxed); }
  int topicFeedID() const { return topicFeedID_.load(std::memory_order_relaxed); }
  // Does nothing unless shouldCacheSendBuffer() is true.
  void SetResolved(int index, int id);

  // Two handles are equal if their normalised streams, their topics and their ids are.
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

  // The send buffer that took the last record sent through this handle. It may belong to another
  // producer. A handle without a partition keeps none. When a new buffer takes its place, the old
  // one is let go of with no lock held.
  bool shouldCacheSendBuffer() const { return shouldCacheSendBuffer_; }
  std::shared_ptr<QuibraSendBuffer> GetCachedSendBufferWithRefCount() const;
  void SetCachedSendBufferWithRefCount(std::shared_ptr<QuibraSendBuffer> sbuf);

 private:
  static constexpr size_t NotNormalized = SIZE_MAX;

  QuibraTopicFeed(std::string fullName, size_t streamSz, bool useFullName, int tfid,
                  bool cacheSendBuffer);

  // Answers the length of the default cluster's prefix, which the normalised names leave out.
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

  // Set without a lock, because all threads compute the same values.
  mutable std::atomic<size_t> prefixSz_{NotNormalized};
  mutable std::atomic<uint64_t> hashCode_{0};  // 0: not computed yet

  mutable std::mutex cacheMtx_;                        // innermost
  std::shared_ptr<QuibraSendBuffer> cacheSendBuffer_;  // guarded by cacheMtx_
};

}  // namespace vorl::fs
