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

  // Whether the batch is full. Its last record may take it far beyond FullSize, because a record
  // may be of any size.
  bool NeedToFlush() const {
    return size_ >= FullSize || numRecords_ >= QuibraKeyFormat::MaxMsgsPerRow;
  }
  void AddRecordToBatch(ProducerRecordCommon* record, uint64_t claim);
  std::span<ProducerRecordCommon* const> records() const {
    return {records_, records_ + numRecords_};
  }

  int64_t seqnum_;  // counts the batches of its send buffer, from 1
  int numRecords_ = 0;
  uint64_t size_ = 0;   // the bytes of its records
  uint64_t claim_ = 0;  // what its records have claimed from the BufferPool

  // The result of writing the batch: 0 and the offset of its first record, or an error and -1.
  int err_ = 0;
  int64_t offset_ = -1;

  // An array, no linked list: the records are read on another processor, which would have to fetch
  // each record before it could find the next.
  ProducerRecordCommon* records_[QuibraKeyFormat::MaxMsgsPerRow] = {};
};

// A record. Its key and value are the caller's bytes, not copies. From the moment that a send
// accepts it until its callback begins, the record belongs to the producer.
class ProducerRecordCommon : public QuibraMagic {
 public:
  // Key and value must each be smaller than 4 GiB.
  ProducerRecordCommon(std::string_view key, std::string_view value)
      : QuibraMagic(ProducerRecordMagic),
        keySz_(key.size()),
        key_(key.data()),
        value_(value.data()),
        valueSz_(value.size()) {}

  std::string_view key() const { return {key_, keySz_}; }
  std::string_view value() const { return {value_, valueSz_}; }
  // The size of the record as the BufferPool and the send buffers count it.
  uint64_t size() const { return std::max<uint64_t>(uint64_t{keySz_} + valueSz_, 1); }

  // Where the record is to go.
  struct Address {
    std::string_view topicFullName;
    int partition;          // an index, or -1 for the producer's choice
    QuibraTopicFeed* feed;  // may be null
  };
  virtual Address address() const = 0;

  // Runs the callbacks of all records in `batches`, which are all of the same class as this record.
  // A callback may destroy its record, so this one may be gone afterwards, too.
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

// What a `streams_producer_record_t` points to. It belongs to the application, and so do its bytes
// and its topic partition.
class ProducerRecordC final : public ProducerRecordCommon, public Recycled<ProducerRecordC> {
 public:
  ProducerRecordC(QuibraTopicFeed* feed, std::string_view key, std::string_view value)
      : ProducerRecordCommon(key, value), feed_(feed) {}

  QuibraTopicFeed* topicFeed() const { return feed_; }
  bool inUse() const { return inUse_.load(std::memory_order_acquire); }
  // The record is in use from BeginUse() until CallBack() calls the application.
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
