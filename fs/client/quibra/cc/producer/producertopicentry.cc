#include "fs/client/quibra/cc/producer/producertopicentry.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "fs/client/quibra/cc/types.h"
#include "fs/common/random.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Producertopicentry;

// Records without a key go to one partition until it has got this number of them, which fills a
// batch. Then the next partition has its turn.
constexpr uint64_t StickyRun = QuibraKeyFormat::MaxMsgsPerRow;

// Chooses by chance where a producer begins, so that not all begin with the same partition.
uint64_t RandomStart() {
  uint32_t start;
  GenerateRandomBlock(&start, sizeof start);
  return start;
}

uint32_t ShiftWithSign(uint32_t value, int bits) {
  return static_cast<int32_t>(value) >> bits;
}

}  // namespace

// This is MurmurHash2, except that its shifts to the right fill up with the sign.
int CalculateTopicFeedHashFromKey(std::string_view key) {
  constexpr uint32_t Seed = 0x9747b28c, M = 0x5bd1e995;
  uint32_t h = Seed ^ static_cast<uint32_t>(key.size());
  for (uint32_t k; key.size() >= sizeof k; key.remove_prefix(sizeof k)) {
    memcpy(&k, key.data(), sizeof k);
    k *= M;
    h = h * M ^ (k ^ ShiftWithSign(k, 24)) * M;
  }
  for (size_t i = 0; i < key.size(); ++i) h ^= uint32_t{static_cast<uint8_t>(key[i])} << 8 * i;
  if (!key.empty()) h *= M;
  h = (h ^ ShiftWithSign(h, 13)) * M;
  return (h ^ ShiftWithSign(h, 15)) & INT32_MAX;
}

TopicPartitions::TopicPartitions(const QuibraProducer* producer, std::string_view topicFullName,
                                 SendBuffers sendBuffers, uint64_t msgCntrForStickyRR)
    : producer_(producer),
      topicFullName_(topicFullName),
      sendBuffers_(std::move(sendBuffers)),
      msgCntrForStickyRR_(msgCntrForStickyRR) {}

void TopicPartitions::Drop(int err) {
  isOutOfDate_ = true;
  for (const auto& buffer : sendBuffers_) buffer->Drop(err);
}

QuibraSendBuffer* TopicPartitions::ChooseSendBuffer(int index, std::string_view key) {
  const int numFeeds = sendBuffers_.size();
  if (index < -1) {
    GTRACE(StreamsProducer, ERROR, "Partition id cannot be negative, %d", index);
    return nullptr;
  }
  if (index >= numFeeds || numFeeds == 0) {
    GTRACE(StreamsProducer, ERROR, "Partition id is out of bounds, got %d, numPartitions %d", index,
           numFeeds);
    return nullptr;
  }
  if (index == -1 && !key.empty()) {
    index = CalculateTopicFeedHashFromKey(key) % numFeeds;
  } else if (index == -1) {
    index =
        (msgCntrForStickyRR_.fetch_add(1, std::memory_order_relaxed) + 1) / StickyRun % numFeeds;
  }
  return sendBuffers_[index].get();
}

ProducerTopicEntry::ProducerTopicEntry(QuibraProducer* producer, std::string_view topicFullName,
                                       const Fid& fid)
    : producer_(producer), topicFullName_(topicFullName), fid_(fid) {
  CheckFullPathIsValid(topicFullName_, &streamName_, &topicName_);
  partitions_ = std::make_shared<TopicPartitions>(producer_, topicFullName_,
                                                  TopicPartitions::SendBuffers(), RandomStart());
}

void ProducerTopicEntry::UpdateTopicMetaEntry(const QuibraTopicMetaEntry& record) {
  const uint32_t uniq = record.topicuniq();
  if (record.updateseq() < version_) return;
  const bool isDeleted = record.isdeleted();
  const auto& feedIds = record.feedids();
  const std::shared_ptr<TopicPartitions> former = partitions_;
  const bool keepsBuffers =
      !isDeleted && uniq == topicUniq_ && numFeeds() <= feedIds.size() &&
      std::equal(former->sendBuffers().begin(), former->sendBuffers().end(), feedIds.begin(),
                 [](const auto& buffer, int id) { return buffer->feedid() == id; });

  // All that takes memory comes first. A topic that was left without partitions would refuse all
  // records.
  QuibraTopicMetaEntryTag tag;
  if (uniq == topicUniq_) tag = tag_;
  if (!isDeleted && record.has_tag()) tag = record.tag();
  if (!keepsBuffers || numFeeds() < feedIds.size()) {
    const auto topic = std::make_shared<const TopicIdentity>(
        TopicIdentity{topicFullName_, streamName_.size(), fid_, uniq});
    TopicPartitions::SendBuffers buffers;
    if (keepsBuffers) buffers = former->sendBuffers();
    for (int index = buffers.size(); !isDeleted && index < feedIds.size(); ++index) {
      buffers.push_back(
          std::make_shared<QuibraSendBuffer>(producer_, topic, index, feedIds[index]));
    }
    partitions_ = std::make_shared<TopicPartitions>(
        producer_, topicFullName_, std::move(buffers),
        keepsBuffers ? former->msgCntrForStickyRR() : RandomStart());
    former->SetOutOfDate();
  }
  version_ = record.updateseq();
  isDeleted_ = isDeleted;
  topicUniq_ = uniq;
  tag_.Swap(&tag);
  if (!keepsBuffers) former->Drop(-ENOENT);
}

int ProducerTopicEntry::CountIdlePass() {
  bool wasActive = false;
  for (const auto& buffer : partitions_->sendBuffers()) wasActive |= buffer->TakeActivity();
  return inactiveCounter_ = wasActive ? 0 : inactiveCounter_ + 1;
}

// A record that came in after its buffer was found empty could be overtaken by the records of the
// topic's next entry. So each buffer refuses records as soon as it is found empty. A sender that is
// refused looks the topic up again, for which it waits for the map's mutex.
bool ProducerTopicEntry::CheckAllFeedsEmpty() {
  const TopicPartitions::SendBuffers& buffers = partitions_->sendBuffers();
  const auto refuses = [](const auto& buffer) { return buffer->RefuseIfEmpty(); };
  if (std::all_of(buffers.begin(), buffers.end(), refuses)) return true;
  for (const auto& buffer : buffers) buffer->Reopen();
  return false;
}

void ProducerTopicEntry::Close(bool isGone) {
  closed_ = true;
  partitions_->Drop(isGone ? -ENOENT : 0);
}

}  // namespace vorl::fs
