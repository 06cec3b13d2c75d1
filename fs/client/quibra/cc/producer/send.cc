// A record's way into its send buffer, and what flushes buffers before they are full.
#include <algorithm>
#include <cerrno>
#include <functional>
#include <new>
#include <optional>
#include <utility>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/producertopicentry.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/client/quibra/cc/producer/topics.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/common/clock.h"
#include "fs/common/host/at_thread_end.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ProducerSend;

constexpr uint64_t MillisToFill = 200;

// The topic to which this thread has sent its last record. While it goes on sending to this topic,
// it finds the send buffers without a lock, and without counting references. What is kept alive
// here is only memory: no stream, no connection.
struct LastTopic {
  std::shared_ptr<TopicPartitions> partitions;
  // The topic of the last record, if its send buffer was found through the record's handle. The
  // pointer is only compared.
  const TopicIdentity* foundByHandle = nullptr;
};
constinit thread_local LastTopic* lastTopic = nullptr;
constinit thread_local AtThreadEnd forgetTopic([] { delete std::exchange(lastTopic, nullptr); });

}  // namespace

int QuibraProducer::Send(ProducerRecordCommon* record, JNIEnv* env) {
  const CallCount::Call call(&calls_);
  if (!call || !record) {
    GTRACE(StreamsClient, ERROR,
           "Send:  invalid inputs record (%lu), cb (%lu), env (%lu), shuttingDown_ (%lu)", record,
           env == nullptr, env, !call);
    return EINVAL;
  }
  const int64_t valueSz = record->value().size();
  if (!env && valueSz > config_.maxMessageSize_) {
    GTRACE(StreamsClient, ERROR, "Send:  message size too big (%lld), configued Max size (%d)",
           valueSz, config_.maxMessageSize_);
    return E2BIG;
  }
  if (record->size() > MaxRecordSize) {
    GTRACE(StreamsClient, ERROR, "Send:  message size too big (%lld), configued Max size (%d)",
           record->size(), MaxRecordSize);
    return E2BIG;
  }
  const bool hasFlusher = CheckAndStartBGThreads();

  // The pool gets bytes back only after callbacks. So a callback that waited for room might wait
  // for itself.
  std::optional<WaitForCallbacks> wait;
  const bool canWait =
      !CallbackScope::IsInAny() ||
      (!CallbackScope::IsInAny(CallbackScope::OfProducer) && !wait.emplace(this).closesCircle());
  uint64_t claim = 0;
  if (const int err = CodeOf([&] { return AddToSendBuffer(record, &claim, canWait); })) {
    bufferPool_.ReleaseClaim(claim);
    return err;
  }
  CheckAndForceFlush();
  if (!hasFlusher) [[unlikely]] {
    // The record has been accepted, so an error here is no error of the send.
    CodeOf([this] {
      for (const auto& buffer : buckets_.All()) buffer->BeginFlush();
      return 0;
    });
  }
  return 0;
}

// Some partitions may hold all the room for long, because their callbacks are slow or their server
// hangs. Senders don't wait for them while their own partition has less than half its share. Their
// records claim nothing then, so that their callbacks make no room for the others.
uint64_t QuibraProducer::ClaimRoom(QuibraSendBuffer* buffer, uint64_t size, bool canWait) {
  if (!canWait) return bufferPool_.GetClaimForRecord(size, canWait);
  if (const uint64_t claim = bufferPool_.TryClaim(size)) return claim;
  const auto isLittle = [&](uint64_t held) {
    return held + size < bufferPool_.forceFlushThreshSz() / 2 / std::max(buckets_.Count(), 1);
  };
  if (isLittle(buffer->heldSize())) return 0;
  // The partition may hold that much only because nothing has flushed it. Then the sender flushes
  // it. But while other flushes wait for a thread, batches should have some time to fill.
  const ServerName server = buffer->Server();
  const uint64_t flushTime = Clock::Get().SteadyMillis() + MillisToFill;
  const auto needsNone = [&] {
    return isLittle(buffer->heldSize()) ||
           (isLittle(buffer->busySize()) &&
            (!g_WriteQueue.HasQueued(server) || Clock::Get().SteadyMillis() >= flushTime));
  };
  const uint64_t claim = bufferPool_.GetClaimForRecord(size, canWait, std::ref(needsNone));
  if (claim == 0 && !isLittle(buffer->heldSize())) buffer->FlushNonBlocking();
  return claim;
}

// Once a buffer has the record, a callback may destroy it and its handle at any time.
int QuibraProducer::AddToSendBuffer(ProducerRecordCommon* record, uint64_t* claim, bool canWait) {
  const auto [topicFullName, partition, feed] = record->address();
  const bool caches = feed && feed->shouldCacheSendBuffer();
  if (!lastTopic && forgetTopic.Arm()) lastTopic = new (std::nothrow) LastTopic;
  LastTopic unkept;
  auto& [topic, foundByHandle] = lastTopic ? *lastTopic : unkept;
  const auto add = [&](QuibraSendBuffer* buffer) {
    if (*claim == 0) *claim = ClaimRoom(buffer, record->size(), canWait);
    return buffer->AddRecord(record, *claim, canWait);
  };
  bool isKnown = topic && topic->IsCurrentFor(this, GetNormalizedStreamName(topicFullName));
  const TopicIdentity* const before = std::exchange(foundByHandle, nullptr);
  if (caches && !isKnown) {
    // If the buffer belongs to a former producer that lay at the same address, it refuses the
    // record. From the second record in a row on, the way by the topic is quicker: several threads
    // that send through one handle hold each other up at it.
    const std::shared_ptr<QuibraSendBuffer> cached = feed->GetCachedSendBufferWithRefCount();
    if (cached && cached->producer() == this && &cached->topic() != before && add(cached.get())) {
      foundByHandle = &cached->topic();
      return 0;
    }
  }

  for (;; isKnown = false) {
    if (!isKnown) {
      if (const int err = topics_->LookupOrPopulate(topicFullName, &topic)) return err;
    }
    QuibraSendBuffer* const buffer = topic->ChooseSendBuffer(partition, record->key());
    if (!buffer) {
      GTRACE(StreamsClient, ERROR, "Send: invalid partition id received.");
      return EINVAL;
    }
    if (caches && !isKnown) feed->SetCachedSendBufferWithRefCount(buffer->shared_from_this());
    if (caches && feed->topicFeedID() != buffer->feedid()) {
      feed->SetResolved(buffer->feedindex(), buffer->feedid());
    }
    if (add(buffer)) return 0;
  }
}

// Flushes the fullest buffers first, so that few puts make much room. If there is no memory for a
// flush, the next call tries again.
void QuibraProducer::CheckAndForceFlush() {
  CodeOf([this] {
    while (buckets_.flushPendingSize() >= bufferPool_.forceFlushThreshSz()) {
      const std::shared_ptr<QuibraSendBuffer> fullest = buckets_.Fullest();
      if (!fullest) break;
      fullest->FlushNonBlocking();
    }
    return 0;
  });
}

bool QuibraProducer::FlushIdleBuffers() {
  const std::vector<std::shared_ptr<QuibraSendBuffer>> buffers = buckets_.All();
  GTRACE(StreamsClient, DEBUG, "TimeBasedFlusher: got %lu send buffers to flush", buffers.size());
  for (const auto& buffer : buffers) buffer->FlushIdle();
  CheckAndForceFlush();
  return !buffers.empty();
}

}  // namespace vorl::fs
