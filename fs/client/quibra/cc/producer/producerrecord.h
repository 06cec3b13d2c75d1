#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <span>
#include <string_view>

#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/quibramagic.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/recycled.h"

namespace vorl::fs {

class ProducerRecordCommon;
class QuibraTopicFeed;

// The records of one row, in the order of their sending. It belongs to a send buffer, and then
// to a flush.
struct ProducerRecordBatch {
  static constexpr uint64_t FullSize = 16384;

  explicit ProducerRecordBatch(int64_t seqnum) : seqnum_(seqnum) {}

  // The record that fills it may be of any size.
  bool NeedToFlush() const {
    return size_ >= FullSize || numRecords_ >= QuibraKeyFormat::MaxMsgsPerRow;
  }
  void AddRecordToBatch(ProducerRecordCommon* record, uint64_t claim);
  std::span<ProducerRecordCommon* const> records() const {
    return {records_, records_ + numRecords_};
  }

  int64_t seqnum_;  // within its send buffer, from 1
  int numRecords_ = 0;
  uint64_t size_ = 0;   // of its records
  uint64_t claim_ = 0;  // what they have of the pool

  // How it has ended: with the offset of its first record, or with an error and -1.
  int err_ = 0;
  int64_t offset_ = -1;

  // No chain: whoever reads them is on another processor, and would wait for each in turn.
  ProducerRecordCommon* records_[QuibraKeyFormat::MaxMsgsPerRow] = {};
};

// A record, over bytes that aren't its own. From the moment that a send accepts it until its
// callback begins, it is the producer's.
class ProducerRecordCommon : public QuibraMagic {
 public:
  // Each has less than 4 GiB.
  ProducerRecordCommon(std::string_view key, std::string_view value)
      : QuibraMagic(ProducerRecordMagic),
        keySz_(key.size()),
        key_(key.data()),
        value_(value.data()),
        valueSz_(value.size()) {}

  std::string_view key() const { return {key_, keySz_}; }
  std::string_view value() const { return {value_, valueSz_}; }
  // As pool and buffers count it.
  uint64_t size() const { return std::max<uint64_t>(uint64_t{keySz_} + valueSz_, 1); }

  // Where it is to go.
  struct Address {
    std::string_view topicFullName;
    int partition;          // an index, or -1 for the producer's choice
    QuibraTopicFeed* feed;  // may be null
  };
  virtual Address address() const = 0;

  // Tells the records of the batches, which are all of this one's kind, how they have ended.
  // Any of them may be gone once it has been told, this one too.
  virtual void DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) = 0;

 private:
  const uint32_t keySz_;
  const char* const key_;
  const char* const value_;
  const uint32_t valueSz_;
};

inline void ProducerRecordBatch::AddRecordToBatch(ProducerRecordCommon* record, uint64_t claim) {
  records_[numRecords_++] = record;
  size_ += record->size();
  claim_ += claim;
}

// `streams_producer_record_t`. It is the application's, like its bytes and its handle.
class ProducerRecordC final : public ProducerRecordCommon, public Recycled<ProducerRecordC> {
 public:
  ProducerRecordC(QuibraTopicFeed* feed, std::string_view key, std::string_view value)
      : ProducerRecordCommon(key, value), feed_(feed) {}

  QuibraTopicFeed* topicFeed() const { return feed_; }
  bool inUse() const { return inUse_.load(std::memory_order_acquire); }
  // It is in use from the one until the other calls the application.
  void BeginUse(streams_producer_cb cb, void* ctx) {
    cb_ = cb;
    ctx_ = ctx;
    inUse_.store(true, std::memory_order_relaxed);
  }
  void CallBack(int err, int partition, int64_t offset);

  Address address() const override;
  void DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) override;

 private:
  std::atomic<bool> inUse_{false};
  QuibraTopicFeed* const feed_;
  streams_producer_cb cb_ = nullptr;
  void* ctx_ = nullptr;
};

}  // namespace vorl::fs
