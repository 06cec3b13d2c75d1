#include "fs/client/quibra/cc/listener/listenerresultset.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/host/at_thread_end.h"

namespace vorl::fs {
namespace {

constinit thread_local OneMessageListenerResultSet* spare = nullptr;
constinit thread_local AtThreadEnd freeSpare([] { delete std::exchange(spare, nullptr); });

}  // namespace

ListenerResultSetFeed* ListenerResultSet::LookupOrCreateFeed(const FeedHandle& topicFeed) {
  if (onlyFeed_) {
    if (onlyFeed_->quibraTopicFeed_ != topicFeed) onlyFeed_->quibraTopicFeed_ = topicFeed;
    return onlyFeed_;
  }
  ListenerResultSetFeed*& resultFeed = feedToMessages_[topicFeed.get()];
  if (!resultFeed) {
    resultFeed = feeds_.emplace_back(std::make_unique<ListenerResultSetFeed>(this)).get();
    resultFeed->quibraTopicFeed_ = topicFeed;
  }
  return resultFeed;
}

int32_t ListenerResultSet::AddBytesToBuffer(std::string_view bytes) {
  if (bytes.empty()) return 0;
  if (!onlyFeed_ && buf_.empty()) buf_.reserve(MaxBytes + 4096);
  buf_.append(bytes);
  return buf_.size() - bytes.size();
}

// Messages in a row share their producer's name.
int32_t ListenerResultSet::AddProducer(std::string_view producer) {
  if (producer.empty()) return InvalidOffset;
  if (curProducerOffset_ == InvalidOffset ||
      bytes().substr(curProducerOffset_, curProducerSize_) != producer) {
    curProducerOffset_ = AddBytesToBuffer(producer);
    curProducerSize_ = producer.size();
    buf_.push_back('\0');
  }
  return curProducerOffset_;
}

int ListenerResultSet::AddMessage(ListenerResultSetFeed* resultFeed, std::string_view key,
                                  std::string_view value, std::string_view producer, int64_t seq,
                                  int64_t timestamp) {
  const uint64_t size = key.size() + value.size();
  if (!buf_.empty() && buf_.size() + size > MaxBytes) full_ = true;
  if (full_ || resultFeed->error_) return ENOSPC;
  if (resultFeed->numMsgBytes_ + size > fetchSize_) {
    return resultFeed->msgList_.empty() ? E2BIG : ENOSPC;
  }
  if (onlyFeed_) producer = {};
  MessageInfo& info = resultFeed->msgList_.emplace_back();
  info.keyOff_ = AddBytesToBuffer(key);
  info.keySz_ = key.size();
  info.valueOff_ = AddBytesToBuffer(value);
  info.valueSz_ = value.size();
  info.producerOff_ = AddProducer(producer);
  info.producerSz_ = producer.size();
  info.seq_ = seq;
  info.timestamp_ = timestamp;
  resultFeed->numMsgBytes_ += size;
  ++totalMsgCount_;
  full_ = onlyFeed_;
  return 0;
}

bool ListenerResultSet::AddError(ListenerResultSetFeed* resultFeed, int error) {
  if (resultFeed->error_ || !resultFeed->msgList_.empty()) return false;
  resultFeed->error_ = error;
  ++totalMsgCount_;
  hasError_ = true;
  if (onlyFeed_) full_ = true;
  return true;
}

bool ListenerResultSet::ShouldWaitForMoreRows(bool fetchMaxWaitExceeded) const {
  if (full_ || hasError_) return false;
  if (totalMsgCount_ == 0) return fetchMinBytes_ > 0;
  // End markers and empty messages have no bytes, but count as one.
  return !fetchMaxWaitExceeded && std::max<uint64_t>(buf_.size(), 1) < fetchMinBytes_;
}

std::vector<int64_t> ListenerResultSet::EncodeJniResultSet() {
  std::vector<int64_t> numbers;
  numbers.reserve(7 * feeds_.size() + 8 * totalMsgCount_);
  for (const auto& feed : feeds_) {
    if (!feed->error_ && feed->msgList_.empty()) continue;
    const QuibraTopicFeed& partition = *feed->quibraTopicFeed_;
    for (const std::string_view name : {partition.normalizedStreamName(), partition.topicName()}) {
      numbers.push_back(name.size());
      numbers.push_back(AddBytesToBuffer(name));
    }
    numbers.insert(numbers.end(), {partition.topicFeedID(), feed->error_,
                                   static_cast<int64_t>(feed->msgList_.size())});
    for (const MessageInfo& info : feed->msgList_) {
      numbers.insert(numbers.end(),
                     {info.seq_, info.timestamp_, info.keySz_, info.keyOff_, info.valueSz_,
                      info.valueOff_, info.producerSz_, info.producerOff_});
    }
  }
  return numbers;
}

OneMessageListenerResultSet::OneMessageListenerResultSet(const QuibraConfig& config)
    : ListenerResultSet(config) {
  onlyFeed_ = &inlineLRSFeed_;
}

OneMessageListenerResultSet* OneMessageListenerResultSet::Take(const QuibraConfig& config) {
  OneMessageListenerResultSet* const set = std::exchange(spare, nullptr);
  if (!set) return new OneMessageListenerResultSet(config);
  set->SetLimits(config);
  set->inlineLRSFeed_.SetMagic(QuibraMagic::ListenerRecordMagic);
  return set;
}

void OneMessageListenerResultSet::GiveBack() {
  if (spare || buf_.capacity() > MaxBytes || !freeSpare.Arm()) {
    delete this;
    return;
  }
  inlineLRSFeed_.SetMagic(QuibraMagic::NoHandle);
  inlineLRSFeed_.numMsgBytes_ = inlineLRSFeed_.error_ = 0;
  inlineLRSFeed_.msgList_.clear();
  buf_.clear();
  totalMsgCount_ = 0;
  hasError_ = full_ = false;
  spare = this;
}

}  // namespace vorl::fs
