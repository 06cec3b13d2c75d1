#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"

#include <algorithm>
#include <new>
#include <utility>

#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/producer/quibraflushbuffer.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/lock_soon.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibrasendbuffer;

// If callbacks send as much as they are called for, there is no room. A sender goes on without it
// once so many bytes have returned. It then fills a batch, which takes up to 50 KB.
constexpr uint64_t PatienceBytes = 2 << 20;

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

ServerName QuibraSendBuffer::Server() const {
  const StreamRef stream = producer_->LookupFid(topic_->streamFid);
  if (!stream) return NoServer;
  return stream->inode_->table().tablets().ServerOf(
      QuibraKeyFormat::EncodeMsgKey(topic_->topicName(), feedid_, topic_->topicUniq));
}

bool QuibraSendBuffer::AddRecord(ProducerRecordCommon* record, uint64_t claim, bool canWait) {
  std::unique_lock<std::mutex> lock = LockSoon(&mtx_);
  const auto needsBatch = [this] { return batches_.empty() || batches_.back().NeedToFlush(); };
  const auto hasRoom = [&] {
    return (unsentSize_ < WaitSize && uncalled_.counted() < MostUncalled) || refuses_ ||
           (!needsBatch() && newestBounded_ == numTotalBatches_);
  };
  if (canWait && !hasRoom()) {
    GTRACE(StreamsClient, DEBUG,
           "AddRecord: waiting on flushers, flushPendingSize_ %ld, totalSize_ %ld, numBatches_ %d",
           flushPendingSize_, unsentSize_, batches_.size());
    uncalled_.AwaitRoom(lock, room_, hasRoom, PatienceBytes + 8 * record->size(),
                        producer_->config().uncalledStep_);
  }
  if (refuses_) return false;

  activeDuringLastInterval_ = true;
  // All that takes memory comes first: once a record is taken, its callback has to run.
  if (isEmptyLocked()) EnterBucketsLocked(0, /*holdsRecords=*/true);
  if (batches_.empty()) batches_.reserve(numLastFlushed_);
  if (numTotalBatches_ == 0) number_ = producer_->numUsedSendBuffers_++;
  if (needsBatch()) batches_.emplace_back(++numTotalBatches_);
  if (canWait) newestBounded_ = numTotalBatches_;  // even if a callback has begun the batch
  batches_.back().AddRecordToBatch(record, claim);
  if (numUnsent_++ == 0) UnsentData::Note(UnsentData::Streams, true);
  flushPendingSize_ += record->size();
  unsentSize_ += record->size();
  NewFlushes flushes;
  if (flushPendingSize_ >= FlushSize) MakeDueFlushesLocked(&flushes);
  AdjustBucketLocked();
  lock.unlock();

  if (Enqueue(flushes) && canWait) {
    GTRACE(StreamsClient, DEBUG, "EnqueueFlush: wait for writeQueue to empty");
    g_WriteQueue.Wait(WriteQueue::Streams, Server());
  }
  return true;
}

void QuibraSendBuffer::AdjustBucketLocked() {
  const uint64_t flushable = MayFlushLocked() ? flushPendingSize_ : 0;
  const uint64_t held = unsentSize_ + uncalled_.all();
  EnterBucketsLocked(flushable, !isEmptyLocked());
  heldSize_.store(held, std::memory_order_relaxed);
  busySize_.store(held - flushable, std::memory_order_relaxed);
}

void QuibraSendBuffer::EnterBucketsLocked(uint64_t flushable, bool holdsRecords) {
  if (producer_->buckets_.AdjustBucket(this, &place_, flushable, holdsRecords)) {
    producer_->timeBasedFlusher_.Activate();
  }
}

// Tells whether the writer pool's queue is full.
bool QuibraSendBuffer::Enqueue(const NewFlushes& flushes) {
  bool queueIsFull = false;
  for (QuibraFlushBuffer* flush : flushes) {
    queueIsFull = g_WriteQueue.Enq(flush, WriteQueue::Streams);
  }
  return queueIsFull;
}

// Batches for which there is no memory stay here, and go with a later flush.
void QuibraSendBuffer::MakeDueFlushesLocked(NewFlushes* flushes) {
  while (MayFlushLocked()) {
    const bool isAskedFor = batches_.front().seqnum_ <= flushUpToSeqnum_;
    const uint64_t unready = batches_.back().NeedToFlush() ? 0 : batches_.back().size_;
    if (!isAskedFor && flushPendingSize_ - unready < FlushSize) break;
    const auto type = isAskedFor ? FlushAll : Regular;
    if (CodeOf([&] { return MakeFlushLocked(type, flushes), 0; })) break;
  }
}

void QuibraSendBuffer::MakeFlushLocked(FlushType type, NewFlushes* flushes) {
  uint64_t flushSize = 0;
  auto end = batches_.begin();
  for (; end != batches_.end() && flushSize < FlushSize; ++end) {
    // If there are two batches without the last one, that one stays, and may still fill.
    if (type == Forced && !end->NeedToFlush() && end - batches_.begin() >= 2) break;
    flushSize += end->size_;
  }
  // All that takes memory comes first, so that no record is lost for want of it.
  flushes->reserve(flushes->size() + 1);
  inFlush_.reserve(inFlush_.size() + 1);
  auto flush = std::make_unique<QuibraFlushBuffer>(shared_from_this(), flushSize, err_);
  std::vector<ProducerRecordBatch> taken;
  if (end == batches_.end()) {
    taken.swap(batches_);  // an idle partition keeps no memory
  } else {
    taken.assign(batches_.begin(), end);
    batches_.erase(batches_.begin(), end);
  }
  numLastFlushed_ = taken.size();
  flushPendingSize_ -= flushSize;
  inFlush_.push_back({taken.front().seqnum_});
  GTRACE(StreamsClient, DEBUG,
         "Enqueuing a flush with %d batches, %lu bytes (numInUseFlushBuffers_ %d numBatches_ %d "
         "flushPendingSize_ %ld flushType %d)",
         taken.size(), flushSize, inFlush_.size(), batches_.size(), flushPendingSize_, type);
  flush->Begin(std::move(taken));
  flushes->push_back(flush.release());
}

void QuibraSendBuffer::FlushUpToLocked(int64_t mark, NewFlushes* flushes) {
  flushUpToSeqnum_ = std::max(flushUpToSeqnum_, mark);
  MakeDueFlushesLocked(flushes);
  AdjustBucketLocked();
}

void QuibraSendBuffer::FlushNonBlocking() {
  NewFlushes flushes;
  {
    Hold hold(mtx_);
    if (!MayFlushLocked()) return;
    MakeFlushLocked(Forced, &flushes);
    AdjustBucketLocked();
  }
  Enqueue(flushes);
}

void QuibraSendBuffer::FlushIdle() {
  NewFlushes flushes;
  {
    Hold hold(mtx_);
    FlushUpToLocked(std::exchange(idleSeqnum_, numTotalBatches_), &flushes);
  }
  Enqueue(flushes);
}

int64_t QuibraSendBuffer::BeginFlush() {
  NewFlushes flushes;
  std::unique_lock<std::mutex> lock(mtx_);
  const int64_t mark = numTotalBatches_;
  GTRACE(StreamsClient, DEBUG, "Flush: flush up to seqnum %lu", mark);
  FlushUpToLocked(mark, &flushes);
  const bool stays = inFlush_.empty() && !batches_.empty();
  lock.unlock();
  Enqueue(flushes);
  if (stays) throw std::bad_alloc();
  return mark;
}

void QuibraSendBuffer::WaitForFlush(int64_t mark) {
  std::unique_lock<std::mutex> lock(mtx_);
  // A batch up to the mark that is in no flush yet can only be waiting for the end of an older
  // flush. So it is enough to look at the flushes that are under way.
  flushed_.wait(lock, [&] { return inFlush_.empty() || inFlush_.front().seqnum > mark; });
}

std::vector<QuibraSendBuffer::InFlush>::iterator QuibraSendBuffer::FindLocked(int64_t seqnum) {
  return std::ranges::find(inFlush_, seqnum, &InFlush::seqnum);
}

void QuibraSendBuffer::FlusherAnswered(QuibraFlushBuffer* flush, int64_t firstSeqnum,
                                       uint64_t numRecords, uint64_t size) {
  NewFlushes flushes;
  bool isNext;
  {
    Hold hold(mtx_);
    unsentSize_ -= size;
    if ((numUnsent_ -= numRecords) == 0) UnsentData::Note(UnsentData::Streams, false);
    const auto place = FindLocked(firstSeqnum);
    place->answered = flush;
    place->uncalled = MemoryOf(numRecords, size);
    uncalled_.Add(place->uncalled);
    room_.notify_all();
    isNext = allowMultipleFlushBuffers_ || place == inFlush_.begin();
    MakeDueFlushesLocked(&flushes);
    AdjustBucketLocked();
  }
  // From here on, the callbacks of an older flush may end this one, and with it this object.
  Enqueue(flushes);
  if (isNext) g_CallbackPool.Enq(flush, WriteQueue::Streams);
}

void QuibraSendBuffer::FlusherDone(int64_t firstSeqnum) {
  NewFlushes flushes;
  QuibraFlushBuffer* next = nullptr;
  {
    Hold hold(mtx_);
    const auto place = FindLocked(firstSeqnum);
    uncalled_.Remove(place->uncalled);
    inFlush_.erase(place);
    if (!allowMultipleFlushBuffers_ && !inFlush_.empty()) next = inFlush_.front().answered;
    MakeDueFlushesLocked(&flushes);
    AdjustBucketLocked();
  }
  Enqueue(flushes);
  if (next) g_CallbackPool.Enq(next, WriteQueue::Streams);
  room_.notify_all();
  flushed_.notify_all();
}

void QuibraSendBuffer::Drop(int err) {
  NewFlushes flushes;
  {
    Hold hold(mtx_);
    refuses_ = true;
    err_ = err;
    FlushUpToLocked(numTotalBatches_, &flushes);
  }
  Enqueue(flushes);
  room_.notify_all();
}

bool QuibraSendBuffer::TakeActivity() {
  Hold hold(mtx_);
  return std::exchange(activeDuringLastInterval_, false);
}

bool QuibraSendBuffer::RefuseIfEmpty() {
  Hold hold(mtx_);
  return refuses_ = isEmptyLocked();
}

void QuibraSendBuffer::Reopen() {
  Hold hold(mtx_);
  refuses_ = false;
}

}  // namespace vorl::fs
