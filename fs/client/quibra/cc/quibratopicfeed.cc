#include "fs/client/quibra/cc/quibratopicfeed.h"

#include "fs/client/quibra/cc/clusters.h"
#include "fs/client/quibra/cc/types.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {

QuibraTopicFeed::QuibraTopicFeed(std::string fullName, size_t streamSz, bool useFullName, int tfid,
                                 bool cacheSendBuffer)
    : QuibraMagic(TopicFeedMagic),
      streamTopicFullName_(std::move(fullName)),
      streamSz_(streamSz),
      useFullName_(useFullName),
      shouldCacheSendBuffer_(cacheSendBuffer && tfid != NoPartition),
      topicFeedIndex_(tfid),
      topicFeedID_(tfid) {}

QuibraTopicFeed::QuibraTopicFeed(std::string_view streamTopicName, size_t streamSz, int tfid,
                                 bool cacheSendBuffer)
    : QuibraTopicFeed(std::string(streamTopicName), streamSz, true, tfid, cacheSendBuffer) {}

QuibraTopicFeed::QuibraTopicFeed(std::string_view streamName, std::string_view topicName, int tfid,
                                 bool cacheSendBuffer)
    : QuibraTopicFeed(FullTopicName(streamName, topicName), streamName.size(), false, tfid,
                      cacheSendBuffer) {}

size_t QuibraTopicFeed::FindPrefix() const {
  if (!GetDefaultClusterClient()) return 0;
  const size_t prefixSz = streamSz_ - GetNormalizedStreamName(streamName()).size();
  prefixSz_.store(prefixSz, std::memory_order_relaxed);
  return prefixSz;
}

void QuibraTopicFeed::SetResolved(int index, int id) {
  if (!shouldCacheSendBuffer_) return;
  topicFeedIndex_.store(index, std::memory_order_relaxed);
  topicFeedID_.store(id, std::memory_order_relaxed);
}

uint64_t QuibraTopicFeed::hashCode() const {
  if (const uint64_t known = hashCode_.load(std::memory_order_relaxed)) return known;
  // The id of a handle that caches its send buffer may still change.
  const bool isFinal = !shouldCacheSendBuffer_ && GetDefaultClusterClient();
  const std::string_view stream = normalizedStreamName(), topic = topicName();
  const uint64_t hash = MurmurHash64A(stream.data(), stream.size(), 0) +
                        MurmurHash64A(topic.data(), topic.size(), topicFeedID());
  if (isFinal) hashCode_.store(hash, std::memory_order_relaxed);
  return hash;
}

bool QuibraTopicFeed::equals(const QuibraTopicFeed& feed) const {
  return topicFeedID() == feed.topicFeedID() && topicName() == feed.topicName() &&
         normalizedStreamName() == feed.normalizedStreamName();
}

std::shared_ptr<QuibraSendBuffer> QuibraTopicFeed::GetCachedSendBufferWithRefCount() const {
  if (!shouldCacheSendBuffer_) return nullptr;
  std::lock_guard<std::mutex> hold(cacheMtx_);
  return cacheSendBuffer_;
}

void QuibraTopicFeed::SetCachedSendBufferWithRefCount(std::shared_ptr<QuibraSendBuffer> sbuf) {
  if (!shouldCacheSendBuffer_) return;
  std::lock_guard<std::mutex> hold(cacheMtx_);
  cacheSendBuffer_.swap(sbuf);
}

}  // namespace vorl::fs
