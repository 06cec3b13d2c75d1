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

// Records in a row that go to one partition: a batch's worth.
constexpr uint64_t StickyRun = QuibraKeyFormat::MaxMsgsPerRow;

// So that producers don't all begin with the same partition.
uint64_t RandomStart() {
  uint32_t start;
  GenerateRandomBlock(&start, sizeof start);
  return start;
}

uint32_t ShiftWithSign(uint32_t value, int bits) {
  return static_cast<int32_t>(value) >> bits;
}

}  // namespace

// MurmurHash2, but for its shifts, which fill with the sign.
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
  SetPartitions({}, RandomStart());
}

void ProducerTopicEntry::SetPartitions(TopicPartitions::SendBuffers sendBuffers,
                                       uint64_t msgCntrForStickyRR) {
  if (partitions_) partitions_->SetOutOfDate();
  partitions_ = std::make_shared<TopicPartitions>(producer_, topicFullName_, std::move(sendBuffers),
                                                  msgCntrForStickyRR);
}

void ProducerTopicEntry::DeleteSendBuffers(bool isGone) {
  const std::shared_ptr<TopicPartitions> former = partitions_;
  SetPartitions({}, RandomStart());
  for (const auto& buffer : former->sendBuffers()) buffer->Drop(isGone ? -ENOENT : 0);
}

void ProducerTopicEntry::UpdateTopicMetaEntry(const QuibraTopicMetaEntry& record) {
  const uint32_t uniq = record.topicuniq();
  if (record.updateseq() < version_) return;
  version_ = record.updateseq();
  isDeleted_ = record.isdeleted();
  if (uniq != topicUniq_) tag_.Clear();
  if (!isDeleted_ && record.has_tag()) tag_ = record.tag();

  const auto& feedIds = record.feedids();
  const bool keepsBuffers =
      !isDeleted_ && uniq == topicUniq_ && numFeeds() <= feedIds.size() &&
      std::equal(partitions_->sendBuffers().begin(), partitions_->sendBuffers().end(),
                 feedIds.begin(),
                 [](const auto& buffer, int id) { return buffer->feedid() == id; });
  topicUniq_ = uniq;
  if (!keepsBuffers) DeleteSendBuffers(true);
  if (isDeleted_ || numFeeds() == feedIds.size()) return;

  const auto topic = std::make_shared<const TopicIdentity>(
      TopicIdentity{topicFullName_, streamName_.size(), fid_, uniq});
  TopicPartitions::SendBuffers buffers = partitions_->sendBuffers();
  for (int index = numFeeds(); index < feedIds.size(); ++index) {
    buffers.push_back(std::make_shared<QuibraSendBuffer>(producer_, topic, index, feedIds[index]));
  }
  SetPartitions(std::move(buffers), partitions_->msgCntrForStickyRR());
}

int ProducerTopicEntry::CountIdlePass() {
  bool wasActive = false;
  for (const auto& buffer : partitions_->sendBuffers()) wasActive |= buffer->TakeActivity();
  return inactiveCounter_ = wasActive ? 0 : inactiveCounter_ + 1;
}

// A record that slipped in after the look could be overtaken by those of the next entry. So
// each buffer is shut as it is looked at; who is refused waits for the map's mutex.
bool ProducerTopicEntry::CheckAllFeedsEmpty() {
  const TopicPartitions::SendBuffers& buffers = partitions_->sendBuffers();
  const auto refuses = [](const auto& buffer) { return buffer->RefuseIfEmpty(); };
  if (std::all_of(buffers.begin(), buffers.end(), refuses)) return true;
  for (const auto& buffer : buffers) buffer->Reopen();
  return false;
}

void ProducerTopicEntry::Close(bool isGone) {
  closed_ = true;
  DeleteSendBuffers(isGone);
  partitions_->SetOutOfDate();
}

}  // namespace vorl::fs
