#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/quibra/cc/producer/producerrecord.h"
#include "fs/client/quibra/cc/producer/sizebuckets.h"

namespace vorl::fs {

class QuibraFlushBuffer;
class QuibraProducer;

// A topic as it was when its record was read: one table, one generation. Never changed.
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
// producer; but then it has been dropped and is empty, and touches that no more.
//
// Lock order, for all of a producer: topicHashMapMtx_, a send buffer's mtx_, then any one of the
// others. No remote call is made and nobody is called back under any of them.
class QuibraSendBuffer : public std::enable_shared_from_this<QuibraSendBuffer> {
 public:
  static constexpr uint64_t FlushSize = 128 << 10;
  // With so much, a sender waits before he begins another batch.
  static constexpr uint64_t WaitSize = 1 << 20;

  QuibraSendBuffer(QuibraProducer* producer, std::shared_ptr<const TopicIdentity> topic,
                   int feedindex, int feedid);

  QuibraProducer* producer() const { return producer_; }
  const TopicIdentity& topic() const { return *topic_; }
  int feedindex() const { return feedindex_; }
  int feedid() const { return feedid_; }
  // Whom a flush waits for first, as far as that is known.
  uint64_t Server() const;

  // False if it takes no records: the topic is to be looked up again.
  bool AddRecord(ProducerRecordCommon* record, uint64_t claim, bool canWait);

  // These three start flushes, and wait for nothing.

  // One, of what is there.
  void FlushNonBlocking();
  // Of all that was there at the last call already.
  void FlushIdle();
  // Of all. Answers the mark for WaitForFlush, or throws std::bad_alloc if some can't leave.
  int64_t BeginFlush();
  // Until all up to the mark has been called back.
  void WaitForFlush(int64_t mark);

  // By a flush, before it calls back for that many records.
  void NoteAnswered(uint64_t numRecords);
  // By a flush, after its last callback.
  void FlusherDone(int64_t firstSeqnum, uint64_t size);

  // For its topic.

  // It takes no more records. Those that wait are flushed; with an error they get that instead.
  void Drop(int err);
  // Whether it has taken a record since the last call.
  bool TakeActivity();
  // Takes none for the time being, unless it holds some.
  bool RefuseIfEmpty();
  void Reopen();

 private:
  enum FlushType { Regular, Forced, FlushAll };

  bool MayFlushLocked() const {
    return !batches_.empty() && (allowMultipleFlushBuffers_ || inFlush_.empty());
  }
  // Flushes that count as under way. They are queued without the lock: that wakes a thread, and
  // senders would wait meanwhile.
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

  std::mutex mtx_;  // guards all below
  bool refuses_ = false;
  bool activeDuringLastInterval_ = false;
  int err_ = 0;                               // for the flushes still to be made
  std::vector<ProducerRecordBatch> batches_;  // in no flush yet; the oldest first
  size_t numLastFlushed_ = 0;                 // the batches of the last flush
  uint64_t flushPendingSize_ = 0;             // of those
  uint64_t totalSize_ = 0;                    // with those in flushes
  uint64_t numUnsent_ = 0;                    // records without an answer
  SizeBuckets::Place place_;

  // Sequence numbers of batches.
  int64_t numTotalBatches_ = 0;
  int64_t flushUpToSeqnum_ = 0;   // these go as soon as they may
  int64_t idleSeqnum_ = 0;        // the newest at the last idle pass
  std::vector<int64_t> inFlush_;  // the first of each unfinished flush, rising

  std::condition_variable cv_;  // a flush has finished, or it refuses records now
};

}  // namespace vorl::fs
