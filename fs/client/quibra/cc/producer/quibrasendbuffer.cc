#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"

#include <algorithm>
#include <utility>

#include "fs/client/quibra/cc/producer/quibraflushbuffer.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibrasendbuffer;

using Hold = std::lock_guard<std::mutex>;

}  // namespace

QuibraSendBuffer::QuibraSendBuffer(QuibraProducer* producer,
                                   std::shared_ptr<const TopicIdentity> topic, int feedindex,
                                   int feedid)
    : producer_(producer),
      topic_(std::move(topic)),
      feedindex_(feedindex),
      feedid_(feedid),
      allowMultipleFlushBuffers_(producer->config().parallelFlushersPerPartition_) {}

bool QuibraSendBuffer::AddRecord(ProducerRecordCommon* record, uint64_t claim, bool canWait) {
  std::unique_lock<std::mutex> lock(mtx_);
  const auto needsBatch = [this] { return batches_.empty() || batches_.back().NeedToFlush(); };
  if (totalSize_ >= WaitSize && canWait && !refuses_ && needsBatch()) {
    GTRACE(StreamsClient, DEBUG,
           "AddRecord: waiting on flushers, flushPendingSize_ %ld, totalSize_ %ld, numBatches_ %d",
           flushPendingSize_, totalSize_, batches_.size());
    const WriteQueue::BlockingScope blocking;
    cv_.wait(lock, [this] { return totalSize_ < WaitSize || refuses_; });
  }
  if (refuses_) return false;

  activeDuringLastInterval_ = true;
  if (needsBatch()) batches_.emplace_back(++numTotalBatches_);
  batches_.back().AddRecordToBatch(record, claim);
  flushPendingSize_ += record->size();
  totalSize_ += record->size();
  const bool queueIsFull = flushPendingSize_ >= FlushSize && EnqueueDueFlushesLocked();
  AdjustBucketLocked();
  lock.unlock();

  if (queueIsFull && canWait) {
    GTRACE(StreamsClient, DEBUG, "EnqueueFlush: wait for writeQueue to empty");
    g_WriteQueue.Wait(WriteQueue::Streams);
  }
  return true;
}

void QuibraSendBuffer::AdjustBucketLocked() {
  const uint64_t flushable = MayFlushLocked() ? flushPendingSize_ : 0;
  if (producer_->buckets_.AdjustBucket(this, &place_, flushable, totalSize_ > 0)) {
    producer_->timeBasedFlusher_.Activate();
  }
}

// These two tell whether the writer pool's queue is full.
bool QuibraSendBuffer::EnqueueDueFlushesLocked() {
  bool queueIsFull = false;
  while (MayFlushLocked()) {
    const bool isAskedFor = batches_.front().seqnum_ <= flushUpToSeqnum_;
    const uint64_t unready = batches_.back().NeedToFlush() ? 0 : batches_.back().size_;
    if (!isAskedFor && flushPendingSize_ - unready < FlushSize) break;
    queueIsFull = EnqueueFlushLocked(isAskedFor ? FlushAll : Regular);
  }
  return queueIsFull;
}

bool QuibraSendBuffer::EnqueueFlushLocked(FlushType type) {
  uint64_t flushSize = 0;
  auto end = batches_.begin();
  for (; end != batches_.end() && flushSize < FlushSize; ++end) {
    // Where there is enough without it, the last batch may still fill.
    if (type == Forced && !end->NeedToFlush() && end - batches_.begin() >= 2) break;
    flushSize += end->size_;
  }
  std::vector<ProducerRecordBatch> taken;
  if (end == batches_.end()) {
    taken.swap(batches_);  // an idle partition keeps no memory
  } else {
    taken.assign(batches_.begin(), end);
    batches_.erase(batches_.begin(), end);
  }
  flushPendingSize_ -= flushSize;
  inFlush_.push_back(taken.front().seqnum_);
  GTRACE(StreamsClient, DEBUG,
         "Enqueuing a flush with %d batches, %lu bytes (numInUseFlushBuffers_ %d numBatches_ %d "
         "flushPendingSize_ %ld flushType %d)",
         taken.size(), flushSize, inFlush_.size(), batches_.size(), flushPendingSize_, type);
  return g_WriteQueue.Enq(
      new QuibraFlushBuffer(shared_from_this(), std::move(taken), flushSize, err_),
      WriteQueue::Streams);
}

void QuibraSendBuffer::FlushUpToLocked(int64_t mark) {
  flushUpToSeqnum_ = std::max(flushUpToSeqnum_, mark);
  EnqueueDueFlushesLocked();
  AdjustBucketLocked();
}

void QuibraSendBuffer::FlushNonBlocking() {
  Hold hold(mtx_);
  if (!MayFlushLocked()) return;
  EnqueueFlushLocked(Forced);
  AdjustBucketLocked();
}

void QuibraSendBuffer::FlushIdle() {
  Hold hold(mtx_);
  FlushUpToLocked(std::exchange(idleSeqnum_, numTotalBatches_));
}

int64_t QuibraSendBuffer::BeginFlush() {
  Hold hold(mtx_);
  GTRACE(StreamsClient, DEBUG, "Flush: flush up to seqnum %lu", numTotalBatches_);
  FlushUpToLocked(numTotalBatches_);
  return numTotalBatches_;
}

void QuibraSendBuffer::WaitForFlush(int64_t mark) {
  std::unique_lock<std::mutex> lock(mtx_);
  // Batches that were asked for stay behind only while an older flush is under way.
  cv_.wait(lock, [&] { return inFlush_.empty() || inFlush_.front() > mark; });
}

void QuibraSendBuffer::FlusherDone(int64_t firstSeqnum, uint64_t size) {
  {
    Hold hold(mtx_);
    totalSize_ -= size;
    inFlush_.erase(std::find(inFlush_.begin(), inFlush_.end(), firstSeqnum));
    EnqueueDueFlushesLocked();
    AdjustBucketLocked();
  }
  cv_.notify_all();
}

void QuibraSendBuffer::Drop(int err) {
  Hold hold(mtx_);
  refuses_ = true;
  err_ = err;
  FlushUpToLocked(numTotalBatches_);
  cv_.notify_all();
}

bool QuibraSendBuffer::TakeActivity() {
  Hold hold(mtx_);
  return std::exchange(activeDuringLastInterval_, false);
}

bool QuibraSendBuffer::RefuseIfEmpty() {
  Hold hold(mtx_);
  return refuses_ = totalSize_ == 0;
}

void QuibraSendBuffer::Reopen() {
  Hold hold(mtx_);
  refuses_ = false;
}

}  // namespace vorl::fs
