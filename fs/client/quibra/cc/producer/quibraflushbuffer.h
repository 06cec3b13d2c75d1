#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/quibra/cc/producer/producerrecord.h"

namespace vorl::fs {

class PutResponse;
class QuibraProducer;
class QuibraSendBuffer;
class StreamScope;
struct TabletEntry;

// Batches of one partition on their way to a server: one put, with a row for each.
//
// An item of the writer pool, which sends it, and then of the callback pool. While a server is
// busy, the flush waits with the time-based flusher instead. It keeps its send buffer alive, is
// counted by its producer, and deletes itself after its last callback.
class QuibraFlushBuffer final : public WriteBuffer {
 public:
  // If `err` isn't 0, nothing is sent, and the records fail with it.
  QuibraFlushBuffer(std::shared_ptr<QuibraSendBuffer> sendBuffer, uint64_t size, int err);
  // Call this before the flush is queued. From now on the producer counts it.
  void Begin(std::vector<ProducerRecordBatch> batches);

  void Run(JNIEnv** env) override;
  int FlushWrite(JNIEnv** env) override;
  void Free(JNIEnv* env) override;
  ServerName Server() override;

 private:
  // The result of all batches that are still open. If there is none, they are to be sent again
  // after a while.
  using Outcome = std::optional<int>;

  std::span<ProducerRecordBatch> open() { return std::span(batches_).subspan(settled_); }

  Outcome Write();
  Outcome PutRows(StreamScope& stream);
  int Put(StreamScope& stream, const TabletEntry& tablet, std::string_view rowKey,
          PutResponse* reply);
  int Settle(const PutResponse& reply);
  void DoCallbacks();

  const std::shared_ptr<QuibraSendBuffer> sendBuffer_;
  QuibraProducer* const producer_;
  std::vector<ProducerRecordBatch> batches_;
  const uint64_t size_;
  const int err_;

  size_t settled_ = 0;       // how many batches have their result
  bool isAnswered_ = false;  // all have it, and are to be called back
  bool needsMetadataRefresh_ = false;
  int misdirected_ = 0;  // how many puts in a row went to the wrong tablet
  uint64_t backOffMillis_ = 0;
  RetryPace pace_;  // never pauses: a flush that waits needs no thread
};

}  // namespace vorl::fs
