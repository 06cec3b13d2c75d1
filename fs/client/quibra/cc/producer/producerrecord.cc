#include "fs/client/quibra/cc/producer/producerrecord.h"

#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/common/host/call_host.h"
#include "fs/common/prefetch.h"

namespace vorl::fs {

ProducerRecordCommon::Address ProducerRecordC::address() const {
  return {feed_->normalizedTopicFullName(), feed_->topicFeedIndex(), feed_};
}

void ProducerRecordC::CallBack(int err, int partition, int64_t offset) {
  const streams_producer_cb cb = cb_;
  void* const ctx = ctx_;
  const auto handle = HandleOf<streams_producer_record_t>(this);
  inUse_.store(false, std::memory_order_release);
  CallHost(cb, err, handle, partition, offset, ctx);
}

void ProducerRecordC::DoCallbacks(std::span<const ProducerRecordBatch> batches, int feedIndex) {
  for (const ProducerRecordBatch& batch : batches) {
    int64_t offset = batch.offset_;
    for (const ProducerRecordCommon* record : batch.records()) PrefetchToWrite(record);
    for (ProducerRecordCommon* record : batch.records()) {
      static_cast<ProducerRecordC*>(record)->CallBack(batch.err_, feedIndex, offset);
      if (batch.err_ == 0) ++offset;
    }
  }
}

}  // namespace vorl::fs
