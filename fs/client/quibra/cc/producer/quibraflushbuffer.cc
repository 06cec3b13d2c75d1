#include "fs/client/quibra/cc/producer/quibraflushbuffer.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"
#include "fs/client/quibra/cc/producer/topics.h"
#include "fs/common/compress/compression_type.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/quibra/message_row.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibraflushbuffer;

constexpr char CfMessages[] = "default";
constexpr uint64_t BackOffStep = 100, LongestBackOff = 1000;  // ms

// The error for the records of a row that the server has refused.
int ErrorOfRow(int status) {
  const bool isKnown = status == ENOENT || status == EACCES || status == ERANGE || status == EAGAIN;
  return isKnown ? status : EINVAL;
}

uint32_t CompressionOf(const TableSchema& schema, uint32_t family) {
  for (size_t i = 0; i < schema.clientCompressionTypes.size(); ++i) {
    if (schema.sortedCFIds[i] == family) return schema.clientCompressionTypes[i];
  }
  return CompressionType::OFF;
}

MessageRowWriter::Row AddRow(const ProducerRecordBatch& batch, MessageRowWriter* rows) {
  RowMessage messages[QuibraKeyFormat::MaxMsgsPerRow];
  RowMessage* end = messages;
  for (const ProducerRecordCommon* record : batch.records()) {
    *end++ = {record->key(), record->value()};
  }
  return rows->Add({messages, end});
}

bool IsValid(const PutResponse& reply, int rows) {
  if (reply.rowstatus_size() != rows || reply.quibraseqnum_size() != rows) {
    GTRACE(StreamsClient, ERROR,
           "FlushWrite: Invalid response: should have rows (%d) == acks (%d) == numseqnums (%d)",
           rows, reply.rowstatus_size(), reply.quibraseqnum_size());
    return false;
  }
  return true;
}

bool IsOffsetOfRow(int64_t offset) {
  return offset >= 0 && offset < QuibraKeyFormat::SeqInfinity - QuibraKeyFormat::MaxMsgsPerRow;
}

int PutFailed(const StreamScope& stream, const Fid& tablet, int err) {
  if (err == EOPNOTSUPP) {
    GTRACE(StreamsClient, ERROR,
           "FlushWrite: Cannot perform put operation since the bulkload attribute is set on the "
           "stream %s, tablet %llu.%llu.%llu",
           stream.name(), FID_ARGS(tablet));
  } else if (err == ENOSYS) {
    GTRACE(StreamsClient, ERROR,
           "FlushWrite: Put operation on stream %s failed, %s(%lld), tablet %llu.%llu.%llu",
           stream.name(), STRERROR(err), err, FID_ARGS(tablet));
  }
  GTRACE(StreamsClient, ERROR, "FlushWrite: DBPutRPC failed with error %d: calling callbacks", err);
  return err;
}

}  // namespace

QuibraFlushBuffer::QuibraFlushBuffer(std::shared_ptr<QuibraSendBuffer> sendBuffer, uint64_t size,
                                     int err)
    : sendBuffer_(std::move(sendBuffer)),
      producer_(sendBuffer_->producer()),
      size_(size),
      err_(err) {
  // Of all its partitions together: each mostly has a single request, and a thousand of them would
  // all pass for work that comes alone.
  flow = producer_;
}

void QuibraFlushBuffer::Begin(std::vector<ProducerRecordBatch> batches) {
  batches_ = std::move(batches);
  producer_->flushes_.Begin();
}

ServerName QuibraFlushBuffer::Server() {
  const ServerName server = sendBuffer_->Server();
  if (!isAnswered_) return server;
  // The slow callbacks of one partition may take all threads that their name gets, so partitions
  // have different names. But each name gets at least one thread, so there are only 64.
  return CallbacksOf(producer_, server) + 8 * (sendBuffer_->number() % 64);
}

void QuibraFlushBuffer::Run(JNIEnv** env) {
  if (!isAnswered_) return WriteBuffer::Run(env);
  CodeOf([&] { return DoCallbacks(), 0; });
  Free(*env);
}

int QuibraFlushBuffer::FlushWrite(JNIEnv**) {
  Outcome outcome = err_;
  if (err_ == 0) {
    const int failure = CodeOf([&] { return outcome = Write(), 0; });
    if (failure) outcome = failure;
  }
  if (outcome) {
    GTRACE(StreamsClient, DEBUG, "FlushWrite: making callbacks err: %d", *outcome);
    for (ProducerRecordBatch& batch : open()) batch.err_ = *outcome;
    settled_ = batches_.size();
  }
  // By now a stale stream has been closed, so the refresher finds the stream that has taken its
  // place.
  if (std::exchange(needsMetadataRefresh_, false)) {
    producer_->topics_->RefreshTopicMetadataForTopic(sendBuffer_->topic().fullName);
  }
  return 0;
}

void QuibraFlushBuffer::DoCallbacks() {
  const CallbackScope scope(producer_, CallbackScope::OfProducer);
  batches_.front().records().front()->DoCallbacks(batches_, sendBuffer_->feedindex());
}

void QuibraFlushBuffer::Free(JNIEnv*) {
  QuibraProducer* const producer = producer_;
  uint64_t numRecords = 0, claim = 0;
  for (const ProducerRecordBatch& batch : batches_) {
    numRecords += batch.numRecords_;
    claim += batch.claim_;
  }
  if (!open().empty()) {
    backOffMillis_ = std::min(backOffMillis_ + BackOffStep, LongestBackOff);
    return producer->timeBasedFlusher_.Postpone(this, backOffMillis_);
  }
  if (!std::exchange(isAnswered_, true)) {
    producer->flushes_.Begin();  // for this thread: the callbacks may be over before it is done
    producer->bufferPool_.NoteAnswered(claim);
    sendBuffer_->FlusherAnswered(this, batches_.front().seqnum_, numRecords, size_);
    // Only now may the send buffer be allowed to begin its next flush.
    producer->CheckAndForceFlush();
    return producer->flushes_.End();
  }
  producer->bufferPool_.NoteCalledBack(claim);
  sendBuffer_->FlusherDone(batches_.front().seqnum_);
  delete this;
  producer->flushes_.End();
}

QuibraFlushBuffer::Outcome QuibraFlushBuffer::Write() {
  const TopicIdentity& topic = sendBuffer_->topic();
  const SendsBuffered waits;
  StreamScope stream(producer_, topic.streamName());
  if (stream.error() == EINVAL) {
    GTRACE(StreamsClient, ERROR, "OpenStream in QuibraFlushBuffer constructor failed: %d", EINVAL);
    return -EINVAL;
  }
  if (const int err = stream.error()) {
    GTRACE(StreamsClient, ERROR, "Failed to get credentials for QuibraFlushBuffer: %d", err);
    return err;
  }
  // If the stream was removed and made again, it doesn't know the topic that these records are for.
  const Outcome outcome = stream.info()->fid_ == topic.streamFid ? PutRows(stream) : ESTALE;
  if (!outcome) return outcome;
  const int err = stream.EndsWith(*outcome);
  needsMetadataRefresh_ |= err == ESTALE || err == ENOENT;
  return err;
}

QuibraFlushBuffer::Outcome QuibraFlushBuffer::PutRows(StreamScope& stream) {
  const TopicIdentity& topic = sendBuffer_->topic();
  std::atomic<bool>& hasCountKeys = stream.cluster()->dbStreamsExtendedSupportEnabled_;
  const std::string rowKey =
      QuibraKeyFormat::EncodeMsgKey(topic.topicName(), sendBuffer_->feedid(), topic.topicUniq,
                                    QuibraKeyFormat::SeqInfinity, hasCountKeys);
  TabletCache& tablets = stream.inode()->table().tablets();
  TabletRef tablet;
  if (const int err = tablets.GetTabletEntry(rowKey, &tablet)) {
    GTRACE(StreamsClient, ERROR, "GetTabletEntry in QuibraFlushBuffer constructor failed: %d", err);
    return err;
  }

  for (;;) {
    PutResponse reply;
    const int err = Put(stream, *tablet, rowKey, &reply);
    if (err != 0 && err != ESTALE) return err;
    if (err == 0) {
      if (!IsValid(reply, open().size())) return EINVAL;
      needsMetadataRefresh_ |= reply.topicmetaold();
      if (reply.dbstreamsextendedsupportenabled() && !hasCountKeys) hasCountKeys = true;
      const int status = Settle(reply);
      if (status != ERANGE) misdirected_ = 0;
      if (status == EAGAIN) return std::nullopt;
      if (status != ERANGE) return status;
    }

    const Fid asked = tablet->fid;
    const auto [lookupErr, isFinal] = tablets.FollowTablet(err ? err : ERANGE, rowKey, &tablet);
    if (lookupErr) return PutFailed(stream, asked, lookupErr);
    if (isFinal && !pace_.HasPatienceWith(asked)) return PutFailed(stream, asked, err);
    GTRACE(StreamsClient, DEBUG,
           "FlushWrite: Table %s, old tablet %llu.%llu.%llu, Retrying op again with updated "
           "tablet%llu.%llu.%llu",
           stream.name(), FID_ARGS(asked), FID_ARGS(tablet->fid));
    if (++misdirected_ > 1) {
      tablets.InvalidateTabletEntry(*tablet);  // during the pause it may move again
      return std::nullopt;
    }
  }
}

// The payload is made anew for each put, so a flush that waits holds no copy of its records.
int QuibraFlushBuffer::Put(StreamScope& stream, const TabletEntry& tablet, std::string_view rowKey,
                           PutResponse* reply) {
  TableState& table = stream.inode()->table();
  PutRequest request;
  if (const int err = stream.cluster()->AddCredentials(request.mutable_creds())) {
    GTRACE(StreamsClient, ERROR, "Failed to get credentials for QuibraFlushBuffer: %d", err);
    return err;
  }
  uint32_t messageFamilyId;
  if (const int err = table.GetFamilyId(CfMessages, &messageFamilyId)) {
    GTRACE(StreamsClient, ERROR, "GetFamilyId in QuibraFlushBuffer constructor failed %d", err);
    return err;
  }
  const SchemaRef schema = table.schema();
  request.set_schemaversion(schema->version);
  if (producer_->isChangelog()) request.set_isreplop(true);

  GTRACE(StreamsClient, DEBUG, "PreparePut: creating %d rows", open().size());
  const std::string clientId = producer_->ClientId();
  MessageRowWriter rows(rowKey, clientId, CompressionOf(*schema, messageFamilyId));
  for (const ProducerRecordBatch& batch : open()) {
    const MessageRowWriter::Row written = AddRow(batch, &rows);
    CompressedRow* row = request.add_compressedrows();
    row->set_crc(written.crc);
    row->set_payloadlength(rowKey.size() + written.documentLength);
    row->set_compressedkeylength(rowKey.size());
    FamilyValueIndex* family = row->add_families();
    family->set_id(messageFamilyId);
    family->set_length(written.documentLength);
  }

  GTRACE(StreamsClient, DEBUG, "FlushWrite: sending put request");
  const int err = DBPutRPC(stream.inode(), tablet.fid, &request, reply, rows.payload());
  return err == 0 || err == ESTALE ? err : PutFailed(stream, tablet.fid, err);
}

// Ends all rows up to the last one that was accepted. If a refused row among them was sent again,
// its records would be stored behind later ones. Answers the error of the first row that is still
// open, or 0.
int QuibraFlushBuffer::Settle(const PutResponse& reply) {
  int ended = reply.rowstatus_size();
  while (ended > 0 && reply.rowstatus(ended - 1) != 0) --ended;
  for (int row = 0; row < ended; ++row) {
    ProducerRecordBatch& batch = batches_[settled_++];
    if (reply.rowstatus(row) == 0 && IsOffsetOfRow(reply.quibraseqnum(row))) {
      batch.offset_ = reply.quibraseqnum(row);
    } else {
      batch.err_ = ErrorOfRow(reply.rowstatus(row));
    }
  }
  if (ended > 0) misdirected_ = 0;
  return ended < reply.rowstatus_size() ? ErrorOfRow(reply.rowstatus(ended)) : 0;
}

}  // namespace vorl::fs
