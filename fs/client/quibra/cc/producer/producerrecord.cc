#include "fs/client/quibra/cc/producer/producerrecord.h"

#include <mutex>
#include <utility>

#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"

namespace vorl::fs {
namespace {

constinit std::mutex waitsMtx;                           // innermost
constinit WaitForCallbacks* waitsInCallbacks = nullptr;  // guarded by it; they form no circle

}  // namespace

ProducerRecordCommon::Address ProducerRecordC::address() const {
  return {feed_->normalizedTopicFullName(), feed_->topicFeedIndex(), feed_};
}

void ProducerRecordC::CallBack(int err, int partition, int64_t offset) {
  const streams_producer_cb cb = cb_;
  void* const ctx = ctx_;
  const auto handle = HandleOf<streams_producer_record_t>(this);
  inUse_.store(false, std::memory_order_release);
  cb(err, handle, partition, offset, ctx);
}

void ProducerRecordC::DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) {
  for (const ProducerRecordBatch& batch : batches) {
    int64_t offset = batch.offset_;
    for (const ProducerRecordCommon* record : batch.records()) __builtin_prefetch(record, 1);
    for (ProducerRecordCommon* record : batch.records()) {
      static_cast<ProducerRecordC*>(record)->CallBack(batch.err_, feedIndex, offset);
      if (batch.err_ == 0) ++offset;
    }
  }
}

WaitForCallbacks::WaitForCallbacks(const QuibraProducer* awaited) : awaited_(awaited) {
  if (!scope_) return;
  std::lock_guard<std::mutex> hold(waitsMtx);
  closesCircle_ = LeadsBackLocked(awaited);
  if (!closesCircle_) next_ = std::exchange(waitsInCallbacks, this);
}

WaitForCallbacks::~WaitForCallbacks() {
  if (!scope_ || closesCircle_) return;
  std::lock_guard<std::mutex> hold(waitsMtx);
  WaitForCallbacks** link = &waitsInCallbacks;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

bool WaitForCallbacks::LeadsBackLocked(const QuibraProducer* producer) const {
  if (scope_->Includes(producer)) return true;
  for (const WaitForCallbacks* wait = waitsInCallbacks; wait; wait = wait->next_) {
    if (wait->scope_->Includes(producer) && LeadsBackLocked(wait->awaited_)) return true;
  }
  return false;
}

}  // namespace vorl::fs
