#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/listener/callbacks.h"
#include "fs/client/quibra/cc/quibraconfig.h"

// What one poll brings. It holds copies, so it may outlive its consumer. Only one thread at a time
// may use it.
namespace vorl::fs {

class ListenerResultSet;

// The offset of an end marker, and the place of a producer that isn't named.
inline constexpr int32_t InvalidOffset = -1001;

// One message. A place is an index in the result set's buffer. An empty key or value has the place
// 0.
struct MessageInfo {
  int32_t keyOff_;
  uint32_t keySz_;
  int32_t valueOff_;
  uint32_t valueSz_;
  int32_t producerOff_;
  uint32_t producerSz_;
  int64_t seq_;
  int64_t timestamp_;
};

// The messages of one partition, or its error, never both: `streams_consumer_record_t`.
struct ListenerResultSetFeed : QuibraMagic {
  explicit ListenerResultSetFeed(ListenerResultSet* parent)
      : QuibraMagic(ListenerRecordMagic), parentResultSet_(parent) {}

  ListenerResultSet* const parentResultSet_;
  FeedHandle quibraTopicFeed_;
  uint64_t numMsgBytes_ = 0;
  int error_ = 0;
  std::vector<MessageInfo> msgList_;
};

// For Java: any number of messages, with the names of their producers.
class ListenerResultSet {
 public:
  // The most bytes that the keys and values of one poll may have, unless a single message is
  // larger.
  static constexpr uint64_t MaxBytes = 128 << 10;

  explicit ListenerResultSet(const QuibraConfig& config) { SetLimits(config); }
  ListenerResultSet(const ListenerResultSet&) = delete;

  // Filling it.

  // Gives the record of a partition, and makes it if there is none. It stays empty unless something
  // is added; empty records aren't reported.
  ListenerResultSetFeed* LookupOrCreateFeed(const FeedHandle& topicFeed);
  // Answers E2BIG if the message is too large for any poll, and ENOSPC if there is no room for it
  // in this result.
  int AddMessage(ListenerResultSetFeed* resultFeed, std::string_view key, std::string_view value,
                 std::string_view producer, int64_t seq, int64_t timestamp);
  // False if the record holds something: the error has to wait for the next poll.
  bool AddError(ListenerResultSetFeed* resultFeed, int error);

  bool IsFull() const { return full_; }
  bool ShouldWaitForMoreRows(bool fetchMaxWaitExceeded) const;

  // Reading it.

  // Null if `size` is 0.
  const char* BytesAt(int32_t offset, uint32_t size) const {
    return size ? buf_.data() + offset : nullptr;
  }
  // Encodes the result for Java: seven numbers for each record, and eight for each of its messages.
  // Some are places in bytes(), to which this call adds the names of the streams and topics.
  std::vector<int64_t> EncodeJniResultSet();
  std::string_view bytes() const { return buf_; }
  const std::vector<std::unique_ptr<ListenerResultSetFeed>>& records() const { return feeds_; }

 protected:
  void SetLimits(const QuibraConfig& config) {
    fetchMinBytes_ = config.fetchMinBytes_;
    fetchSize_ = config.fetchMsgMaxBytesPerPartition_;
  }

  ListenerResultSetFeed* onlyFeed_ = nullptr;  // set if the result takes only one message
  std::string buf_;
  int totalMsgCount_ = 0;  // messages and errors
  bool hasError_ = false;
  bool full_ = false;

 private:
  int32_t AddBytesToBuffer(std::string_view bytes);
  int32_t AddProducer(std::string_view producer);

  uint32_t fetchMinBytes_;
  uint32_t fetchSize_;

  std::vector<std::unique_ptr<ListenerResultSetFeed>> feeds_;
  std::unordered_map<const QuibraTopicFeed*, ListenerResultSetFeed*,
                     QuibraTopicFeed::FeedHashFunction, QuibraTopicFeed::Equals>
      feedToMessages_;
  int32_t curProducerOffset_ = InvalidOffset;
  size_t curProducerSize_ = 0;
};

// For C: one message or one error, and no producer. Each thread keeps one result that was given
// back on it, for its next poll.
class OneMessageListenerResultSet : public ListenerResultSet {
 public:
  static OneMessageListenerResultSet* Take(const QuibraConfig& config);
  void GiveBack();

  // A list with the one record, or null if that is empty.
  streams_consumer_record_t* EncodeCResultSet() { return totalMsgCount_ ? resultFeed_ : nullptr; }

 private:
  explicit OneMessageListenerResultSet(const QuibraConfig& config);

  ListenerResultSetFeed inlineLRSFeed_{this};
  streams_consumer_record_t resultFeed_[1] = {HandleOf<streams_consumer_record_t>(&inlineLRSFeed_)};
};

}  // namespace vorl::fs
