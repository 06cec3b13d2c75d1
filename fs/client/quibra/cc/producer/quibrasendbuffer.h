#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/data/uncalled_bytes.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/location/server_name.h"
#include "fs/client/quibra/cc/producer/producerrecord.h"
#include "fs/client/quibra/cc/producer/sizebuckets.h"

namespace vorl::fs {

class QuibraFlushBuffer;
class QuibraProducer;

// A topic as it was when its record was read: of one table, and made only once. Never changed.
struct TopicIdentity {
  std::string_view streamName() const { return std::string_view(fullName).substr(0, streamSz); }
  std::string_view topicName() const { return std::string_view(fullName).substr(streamSz + 1); }

  std::string fullName;  // normalised
  size_t streamSz;
  Fid streamFid;
  uint32_t topicUniq;
};

// One producer's records for one partition, until they have been called back.
//
// Shared by its topic, by handles and threads that have sent to it, by its flushes and, while it
// holds records, by the producer's buckets. Letting go of it never waits. It may outlive its
// producer. By then it has been dropped and is empty, and doesn't touch the producer any more.
//
// Lock order, for all of a producer: topicHashMapMtx_, a send buffer's mtx_, then any one of the
// others. Only bucketsMtx_ is also taken under poolMutex_. No remote call is made and nobody is
// called back under any of them.
class QuibraSendBuffer : public std::enable_shared_from_this<QuibraSendBuffer> {
 public:
  static constexpr uint64_t FlushSize = 128 << 10;
  // If so many bytes have no answer, or the records that wait for their callbacks take so much
  // memory, a sender waits before it begins another batch.
  static constexpr uint64_t WaitSize = 1 << 20;
  static constexpr uint64_t MostUncalled = 24 << 20;

  QuibraSendBuffer(QuibraProducer* producer, std::shared_ptr<const TopicIdentity> topic,
                   int feedindex, int feedid);

  QuibraProducer* producer() const { return producer_; }
  const TopicIdentity& topic() const { return *topic_; }
  int feedindex() const { return feedindex_; }
  int feedid() const { return feedid_; }
  // The producer's send buffers are numbered in the order of their first records.
  uint32_t number() const { return number_; }
  // The server that a flush will ask first, or NoServer if that isn't known.
  ServerName Server() const;
  // The memory that the buffer's records take, and how much of it would stay if the buffer was
  // flushed now. These two need no lock.
  uint64_t heldSize() const { return heldSize_.load(std::memory_order_relaxed); }
  uint64_t busySize() const { return busySize_.load(std::memory_order_relaxed); }

  // False if the buffer takes no more records. Then the caller has to look the topic up again.
  bool AddRecord(ProducerRecordCommon* record, uint64_t claim, bool canWait);

  // These three methods start flushes, and wait for nothing.

  // Starts one flush, of what is there.
  void FlushNonBlocking();
  // Flushes all batches that were there already when this was called last.
  void FlushIdle();
  // Flushes all batches. Answers the mark for WaitForFlush(), or throws std::bad_alloc if there is
  // no memory for a flush and none is under way.
  int64_t BeginFlush();
  // Waits until all records that came before the mark have been called back.
  void WaitForFlush(int64_t mark);

  // A flush calls this when its `numRecords` records, of `size` bytes, have their results. Queues
  // its callbacks: at once, or if order matters, after those of older flushes.
  void FlusherAnswered(QuibraFlushBuffer* flush, int64_t firstSeqnum, uint64_t numRecords,
                       uint64_t size);
  // A flush calls this after its last callback.
  void FlusherDone(int64_t firstSeqnum);

  // The buffer's topic calls these.

  // Lets the buffer take no more records. Those that wait are flushed, or if `err` isn't 0, they
  // fail with it.
  void Drop(int err);
  // Whether the buffer has taken a record since this was called last.
  bool TakeActivity();
  // If the buffer is empty, it takes no records until Reopen(). Answers whether that is so.
  bool RefuseIfEmpty();
  void Reopen();

 private:
  enum FlushType { Regular, Forced, FlushAll };
  struct InFlush {
    int64_t seqnum;                         // of its first batch
    QuibraFlushBuffer* answered = nullptr;  // set once it has its answer
    uint64_t uncalled = 0;                  // its part of uncalled_ from then on
  };
  // What records with so many bytes take.
  static constexpr uint64_t MemoryOf(uint64_t numRecords, uint64_t size) {
    return 512 * numRecords + size;
  }
  bool isEmptyLocked() const { return batches_.empty() && inFlush_.empty(); }
  std::vector<InFlush>::iterator FindLocked(int64_t seqnum);

  bool MayFlushLocked() const {
    return !batches_.empty() &&
           (allowMultipleFlushBuffers_ || inFlush_.empty() || inFlush_.back().answered);
  }
  // Flushes that count as under way, but still have to be queued. That is done without the lock,
  // because it wakes a thread, and senders would have to wait meanwhile.
  using NewFlushes = std::vector<QuibraFlushBuffer*>;
  static bool Enqueue(const NewFlushes& flushes);
  void MakeDueFlushesLocked(NewFlushes* flushes);
  void MakeFlushLocked(FlushType type, NewFlushes* flushes);
  void FlushUpToLocked(int64_t mark, NewFlushes* flushes);
  void AdjustBucketLocked();
  void EnterBucketsLocked(uint64_t flushable, bool holdsRecords);

  QuibraProducer* const producer_;
  const std::shared_ptr<const TopicIdentity> topic_;
  const int feedindex_;
  const int feedid_;
  const bool allowMultipleFlushBuffers_;
  uint32_t number_ = 0;  // set before the first flush, and then never changed

  std::atomic<uint64_t> heldSize_{0};
  std::atomic<uint64_t> busySize_{0};

  std::mutex mtx_;  // guards all below
  bool refuses_ = false;
  bool activeDuringLastInterval_ = false;
  int err_ = 0;                               // the `err` of Drop()
  std::vector<ProducerRecordBatch> batches_;  // in no flush yet; the oldest first
  size_t numLastFlushed_ = 0;                 // how many batches the last flush has taken
  uint64_t flushPendingSize_ = 0;             // the bytes in batches_
  uint64_t numUnsent_ = 0;                    // records without an answer
  uint64_t unsentSize_ = 0;                   // their bytes
  UncalledBytes uncalled_;                    // the memory of those that wait for callbacks
  SizeBuckets::Place place_;

  // Sequence numbers of batches.
  int64_t numTotalBatches_ = 0;
  int64_t newestBounded_ = 0;     // the newest in which a sender has found room; others may fill it
  int64_t flushUpToSeqnum_ = 0;   // all up to this one are to be flushed soon
  int64_t idleSeqnum_ = 0;        // the newest one at the last FlushIdle()
  std::vector<InFlush> inFlush_;  // the oldest first

  // Records have their answers, callbacks have returned, or refuses_ has become true.
  std::condition_variable room_;
  // A flush is over. Many threads may wait for that, so nothing else wakes them.
  std::condition_variable flushed_;
};

}  // namespace vorl::fs
