#include "fs/client/quibra/cc/producer/topics.h"

#include <cerrno>
#include <cstdlib>
#include <utility>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/producer/producertopicentry.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ProducerTopics;

using Hold = std::lock_guard<std::mutex>;

constexpr TopicSource PlainTopic;

int JudgeCreation(int err, std::string_view topicFullName, const TopicSource& source) {
  if (err == 0) return 0;
  if (err == EEXIST) {
    GTRACE(StreamsClient, DEBUG, "Adding a topic (%s) that already exists",
           PrintableName(topicFullName));
    if (!source.upstream) return 0;
    GTRACE(StreamsClient, ERROR,
           "Adding a topic (%s) that already exists, and failed to reuse it. useExistingTopic flag "
           "(%s)",
           PrintableName(topicFullName), source.useExistingTopic ? "true" : "false");
    return err;
  }
  if (err == EPERM) {
    GTRACE(StreamsClient, ERROR,
           "Cannot send to a topic (%s) that doesn't exist. Can't create topic, autoCreateTopics "
           "disabled.",
           PrintableName(topicFullName));
  } else {
    GTRACE(StreamsClient, ERROR, "Unexpected error while creating topic %s, err %s (%lld)",
           PrintableName(topicFullName), STRERROR(std::abs(err)), err);
  }
  GTRACE(StreamsClient, ERROR, "FetchTopicMetadatAndPossiblyCreateTopic: create topic failed %d",
         err);
  return err;
}

}  // namespace

ProducerTopics::ProducerTopics(QuibraProducer* producer, TopicObserver observer)
    : producer_(producer), observer_(std::move(observer)) {}

ProducerTopics::~ProducerTopics() = default;

void ProducerTopics::Close() {
  {
    const WriteQueue::BlockingScope blocking;
    topicMetadataRefresher_.Stop();
  }
  observer_ = nullptr;
  Hold hold(topicHashMapMtx_);
  while (!topicHashMap_.empty()) RemoveLocked(topicHashMap_.begin()->second, false);
}

ProducerTopics::Entry ProducerTopics::FindLocked(std::string_view normalizedName) const {
  const auto found = topicHashMap_.find(normalizedName);
  return found == topicHashMap_.end() ? nullptr : found->second;
}

void ProducerTopics::RemoveLocked(Entry entry, bool isGone) {
  topicHashMap_.erase(entry->topicFullName());
  entry->Close(isGone);
}

int ProducerTopics::LookupOrPopulate(std::string_view topicFullName,
                                     std::shared_ptr<TopicPartitions>* partitions) {
  std::unique_lock<std::mutex> lock(topicHashMapMtx_);
  Entry entry = FindLocked(GetNormalizedStreamName(topicFullName));
  // By the time that the lock is held again, another thread may have dropped the entry that was
  // just fetched. Then it is fetched once more.
  for (bool isFetched = false; !entry || entry->isClosed() || (entry->isDeleted() && !isFetched);
       isFetched = true) {
    lock.unlock();
    if (const int err = CheckFullPathIsValid(topicFullName, nullptr, nullptr)) {
      GTRACE(StreamsClient, ERROR, "Send: invalid topic %s, err %d", PrintableName(topicFullName),
             err);
      return err;
    }
    GTRACE(StreamsClient, DEBUG, "Send: auto-creating topic %s", PrintableName(topicFullName));
    if (const int err =
            FetchTopicMetadataAndPossiblyCreateTopic(topicFullName, &PlainTopic, &entry)) {
      GTRACE(StreamsClient, ERROR, "Send: fetch topic metadata and create failed, err %d", err);
      return err;
    }
    lock.lock();
  }
  if (entry->isDeleted()) return ENOENT;
  *partitions = entry->partitions();
  return 0;
}

int ProducerTopics::GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName,
                                                    int* numPartitions, uint32_t* topicUniq,
                                                    QuibraTopicMetaEntryTag* tag, bool createTopic,
                                                    bool reread) {
  if (topicFullName.empty()) {
    GTRACE(StreamsClient, ERROR, "Cannot get number of partitions for empty topic name");
    return EINVAL;
  }
  std::unique_lock<std::mutex> lock(topicHashMapMtx_);
  Entry entry = FindLocked(GetNormalizedStreamName(topicFullName));
  // The topic keeps its send buffers if the new record allows it. The records of new buffers would
  // overtake those in the old ones.
  const Entry former = reread ? std::exchange(entry, nullptr) : nullptr;
  if (former) {
    for (const auto& buffer : former->partitions()->sendBuffers()) buffer->BeginFlush();
  }
  while (!entry || entry->isClosed()) {
    lock.unlock();
    if (const int err = FetchTopicMetadataAndPossiblyCreateTopic(
            topicFullName, createTopic ? &PlainTopic : nullptr, &entry)) {
      GTRACE(StreamsClient, ERROR, "Cannot get number of partitions, err %d", err);
      lock.lock();
      if (err == ENOENT && former && !former->isClosed()) {
        GTRACE(StreamsClient, DEBUG, "remove stale topic entry for %s", former->topicFullName());
        RemoveLocked(former, false);
      }
      return err;
    }
    lock.lock();
  }
  if (entry->isDeleted()) return ENOENT;
  *topicUniq = entry->topicUniq();
  *numPartitions = entry->numFeeds();
  if (tag) *tag = entry->tag();
  return 0;
}

int ProducerTopics::MatchAndPossiblyCreateTopic(std::string_view topicFullName,
                                                const TopicSource& source, uint32_t* topicUniq) {
  Entry entry;
  return FetchTopicMetadataAndPossiblyCreateTopic(topicFullName, &source, &entry, topicUniq);
}

int ProducerTopics::FetchTopicMetadataAndPossiblyCreateTopic(std::string_view topicFullName,
                                                             const TopicSource* create,
                                                             Entry* entry, uint32_t* topicUniq) {
  std::string_view streamName, topicName;
  if (const int err = CheckFullPathIsValid(topicFullName, &streamName, &topicName)) {
    GTRACE(StreamsClient, ERROR, "failed parsing stream/topic(%s) error(%d)",
           PrintableName(topicFullName), err);
    return err;
  }
  // The client may still have a stream open that was removed since, and made again. Then the first
  // round answers ESTALE.
  for (bool isFirst = true;; isFirst = false) {
    StreamScope stream(producer_, streamName);
    if (const int err = stream.error()) {
      GTRACE(StreamsClient, ERROR,
             "FetchTopicMetadatAndPossiblyCreateTopic: error opening stream %s (%d)",
             PrintableName(streamName), err);
      return err;
    }
    QuibraTopicMetaEntry record;
    const int err = stream.EndsWith(ReadOrCreate(stream, streamName, topicName, create, &record));
    if (err == ESTALE && isFirst) continue;
    if (err != 0) return err;
    if (topicUniq) *topicUniq = record.topicuniq();
    *entry = Publish(GetNormalizedStreamName(topicFullName), stream.info()->fid_, record);
    return 0;
  }
}

int ProducerTopics::ReadOrCreate(StreamScope& stream, std::string_view streamName,
                                 std::string_view topicName, const TopicSource* create,
                                 QuibraTopicMetaEntry* record) {
  const std::string name = FullTopicName(streamName, topicName);
  if (create) {
    constexpr int StreamsDefault = 0;
    const int err = producer_->MatchOrCreateTopicInternal(
        streamName, topicName, StreamsDefault, true, create->cfList, create->cfListSize,
        create->upstream, create->useExistingTopic, record);
    return JudgeCreation(err, name, *create);
  }
  if (const int err = producer_->LookupTopicMetaEntry(stream, topicName, false, record)) {
    GTRACE(StreamsClient, ERROR,
           "FetchTopicMetadatAndPossiblyCreateTopic: fetch topic (%s) failed %d",
           PrintableName(name), err);
    return err;
  }
  if (!record->isdeleted()) return 0;
  GTRACE(StreamsClient, ERROR, "fetch topic %s failed, it is deleted", PrintableName(name));
  return ENOENT;
}

ProducerTopics::Entry ProducerTopics::Publish(std::string_view topicFullName, const Fid& fid,
                                              const QuibraTopicMetaEntry& record) {
  StreamRef openNow;  // outlives the lock: a stream is let go of without one
  Hold hold(topicHashMapMtx_);
  Entry entry = FindLocked(topicFullName);
  if (entry) GTRACE(StreamsClient, DEBUG, "Send: some other thread created the same topic");
  if (entry && entry->fid() != fid) {
    if (!(openNow = producer_->LookupFid(fid))) return entry;
    RemoveLocked(std::move(entry), true);
    entry = nullptr;
  }
  if (entry) {
    entry->UpdateTopicMetaEntry(record);
    return entry;
  }
  entry = std::make_shared<ProducerTopicEntry>(producer_, topicFullName, fid);
  GTRACE(StreamsClient, INFO, "Creating sendbuffers for topic %s, topic entry %p",
         entry->topicFullName(), entry.get());
  entry->UpdateTopicMetaEntry(record);
  topicHashMap_.emplace(topicFullName, entry);
  return entry;
}

}  // namespace vorl::fs
