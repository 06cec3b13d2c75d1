#include "fs/client/quibra/cc/listener/feedbuffer.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/quibra/message_row_reader.h"
#include "fs/common/quibra/quibrakeyformat.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerFeedbuffer;

// A partition isn't fetched while this number of buffers, or of bytes, waits behind the buffer that
// poll is reading.
constexpr int MaxFetchedBuffers = 8;
constexpr unsigned long MaxFetchedBytes = 64 << 10;

std::string SeqPrefix(std::string_view topic, int feedId, uint32_t topicUniq) {
  const std::string key = QuibraKeyFormat::EncodeMsgKey(topic, feedId, topicUniq);
  std::string_view prefix;
  QuibraKeyFormat::DecodePartitionKey(key, &prefix);
  return std::string(prefix);
}

std::string KeyOf(const FeedBuffer& feed, int64_t seq) {
  return QuibraKeyFormat::EncodeMsgKey(feed.parentTopic_->topicName_, feed.feedInfo_->topicFeedID(),
                                       feed.topicUniq_, seq);
}

// The first key that may hold this offset. A row may begin before the offset, because its key has
// the offset of its first message.
std::string FirstKeyFor(const FeedBuffer& feed, int64_t offset) {
  return KeyOf(feed, std::max<int64_t>(offset - QuibraKeyFormat::MaxMsgsPerRow, 0));
}

// Reads the messages of a row. They are in its first family, which must be the one at the root of
// the document. Throws std::bad_alloc if memory is short: such a row isn't damaged, and must not be
// passed over.
int ReadMessages(Inode* inode, Arena* arena, const ScannedRow& row, RowMessages* messages) {
  if (row.families == 0) return EINVAL;
  const SchemaRef schema = inode->table().schema();
  const auto family = schema->cfIdToJsonPath.find(row.fIds[0]);
  if (family == schema->cfIdToJsonPath.end() || !family->second.empty()) return EINVAL;
  return ReadMessageRow(StringRef(row.data + row.keyLength, row.fLengths[0]), arena, messages);
}

}  // namespace

FeedBuffer::FeedBuffer(TopicRef topic, int feedId, uint32_t topicUniq, int64_t updateSeqNum,
                       StreamRef sinfo, bool snapshotFeed)
    : parentTopic_(std::move(topic)),
      feedInfo_(std::make_shared<QuibraTopicFeed>(parentTopic_->streamTopicName_,
                                                  parentTopic_->streamName_.size(), feedId)),
      topicUniq_(topicUniq),
      assignedAt_(updateSeqNum),
      sinfo_(std::move(sinfo)),
      seqPrefix_(SeqPrefix(parentTopic_->topicName_, feedId, topicUniq)),
      snapshotFeed_(snapshotFeed) {}

std::string FeedBuffer::NextKey() const {
  return scanner_ ? scanner_->scanReq_.startkey() : FirstKeyFor(*this, getNextSeqNum());
}

// If the key's tablet isn't known, the table's own server is asked for that first.
ServerOfCid FeedBuffer::ServerOf(std::string_view key) const {
  const TabletRef tablet = sinfo_->inode_->table().tablets().FindCached(key);
  const Fid& fid = tablet ? tablet->fid : sinfo_->fid_;
  return {sinfo_->clusterclient_, fid.cid(), fid.cinum()};
}

int FeedBuffer::InitNewScanner(int64_t offset, std::shared_ptr<Scanner>* scanner) const {
  const std::string start = FirstKeyFor(*this, offset);
  const std::string stop = KeyOf(*this, QuibraKeyFormat::SeqInfinity);
  GTRACE(StreamsListener, INFO, "Constructed start key:[%s] stop key:[%s] startOffset %llu",
         Printable(start), Printable(stop), offset);
  const StringRef startKey(start), stopKey(stop);
  auto made = std::make_shared<Scanner>();
  const int err = made->InitInternal(sinfo_->clusterclient_, sinfo_->inode_, &startKey, &stopKey,
                                     RowConstraint(), /*shouldFlush=*/false,
                                     /*shouldDecompress=*/false, /*streamsConsumer=*/true,
                                     MaxFetchedBuffers, MaxFetchedBytes);
  if (!err) *scanner = std::move(made);
  return err;
}

int FeedBuffer::DecodeScannedRow(Inode* inode, Arena* arena, ScannedRow* row) {
  const std::string_view key = row->key().view();
  QuibraKeyFormat::MsgKeyParts parts;
  if (QuibraKeyFormat::DecodeMsgKey(key, &parts) != QuibraKeyFormat::MsgKey || parts.seq < 0 ||
      parts.seq > INT64_MAX - INT32_MAX) {
    GTRACE(StreamsListener, ERROR, "RowKey:[%s] of incorrect format", Printable(key));
    row->seq = -1;
    return EINVAL;
  }
  row->topic = StringRef(parts.topic);
  row->feedId = parts.feedId;
  row->seq = parts.seq;

  RowMessages messages;
  if (const int err = ReadMessages(inode, arena, *row, &messages)) {
    GTRACE(StreamsListener, ERROR, "Decoder failed with err %s(%d)", STRERROR(err), err);
    row->numMsgs = std::min<uint32_t>(QuibraKeyFormat::DecodeMsgCount(key), INT32_MAX);
    return EINVAL;
  }
  GTRACE(StreamsListener, DEBUG, "Message count in row key %d messages in row: %u",
         QuibraKeyFormat::DecodeMsgCount(key), messages.numMsgs);
  row->timestamp = messages.timestamp;
  row->numMsgs = messages.numMsgs;
  row->keyBinaryValues = messages.keys;
  row->valueBinaryValues = messages.values;
  if (messages.producer.data) {
    DocValue* const producer = DocValue::Alloc(arena);
    producer->SetUtf8(messages.producer);
    row->producerJson = producer;
  }
  return 0;
}

}  // namespace vorl::fs
