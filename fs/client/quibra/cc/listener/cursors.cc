#include "fs/client/quibra/cc/listener/cursors.h"

#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/cause.h"
#include "fs/client/quibra/cc/conditional_put.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/client/quibra/cc/listener/side_by_side.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/errors.h"
#include "fs/common/quibra/quibrakeyformat.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerCursors;

std::string CursorKey(const ListenerImpl& listener, const FeedBuffer& feed) {
  return QuibraKeyFormat::EncodeListenerCommitOffsetKey(
      feed.parentTopic_->topicName_, feed.topicUniq_, feed.feedInfo_->topicFeedID(),
      listener.config().groupId_);
}

struct CursorRead {
  std::string key;
  int err = 0;
  int64_t offset = 0;
  int64_t assignSeqNum = 0;
};

int TakeCursor(JsonRecord* record, int rowErr, CursorRead* read) {
  if (rowErr) {
    GTRACE(StreamsListener, ERROR, "GET operation for topic %s failed with err %s (%lld)",
           Printable(read->key), STRERROR(rowErr), rowErr);
    return CauseOf(rowErr);
  }
  const QuibraInternalDefaults& names = quibraInternalDefaults();
  JsonValue* const value = record ? record->getValue(StringRef(names.cfcursors())) : nullptr;
  if (!value || value->GetType() != FIELD_TYPE_DOCUMENT) {
    GTRACE(StreamsListener, DEBUG, "GET cursor for key %s returned empty rec",
           Printable(read->key));
    return record ? EINVAL : ENOMSG;
  }
  value->GetDocument()->getLong(StringRef(names.fassignseqnum()), &read->assignSeqNum);
  return value->GetDocument()->getLong(StringRef(names.fcursor()), &read->offset);
}

// Reads all these cursors with one get.
void ReadCursors(ListenerImpl* listener, const StreamRef& sinfo, std::span<CursorRead> reads) {
  StreamScope stream(listener, sinfo);
  std::vector<StringRef> keys;
  for (const CursorRead& read : reads) keys.emplace_back(read.key);
  const StringRef family(quibraInternalDefaults().cfcursors());
  std::vector<JsonRecord*> records(reads.size());
  int* rowErrs = nullptr;
  Arena arena;
  int err = stream.error();
  if (!err) {
    err = stream.EndsWith(jsonGet(&arena, stream.inode(), keys.data(), keys.size(), &rowErrs,
                                  records.data(), &family, 1));
  }
  const ArenaChain rows(arena.getNext());
  if (err) {
    GTRACE(StreamsListener, ERROR, "GET operation on stream %s failed with err %s (%lld)",
           sinfo->streamName_, STRERROR(err), err);
  }
  // A get that has failed as a whole has failed in each row.
  for (size_t i = 0; i < reads.size(); ++i) {
    reads[i].err = TakeCursor(records[i], rowErrs ? rowErrs[i] : err, &reads[i]);
  }
}

void BuildCondition(uint32_t familyId, int64_t assignSeqNum, IfStored kind, FilterMsg* condition) {
  if (kind == IfStored::Missing) return BuildFilterForDocExistence(condition, /*ifExists=*/false);
  BuildFilterForLongValueMatch(condition, LESS_OR_EQUAL, familyId,
                               quibraInternalDefaults().fassignseqnumwithv(), assignSeqNum);
  if (kind == IfStored::NotNewer) return;
  FilterMsg notNewer, missing;
  notNewer.Swap(condition);
  BuildFilterForDocExistence(&missing, /*ifExists=*/false);
  BuildFilterUnion(condition, notNewer, missing);
}

}  // namespace

int WriteCursor(ListenerImpl* listener, const FeedBuffer& feed, const Cursor& cursor, IfStored kind,
                bool* written) {
  *written = false;
  StreamScope stream(listener, feed.sinfo_);
  if (stream.error()) return stream.error();
  const QuibraInternalDefaults& names = quibraInternalDefaults();
  uint32_t familyId;
  if (const int err = stream.inode()->table().GetFamilyId(names.cfcursors().c_str(), &familyId)) {
    return CauseOf(err);
  }
  FilterMsg condition;
  BuildCondition(familyId, cursor.assignSeqNum, kind, &condition);

  Arena arena;
  Document* const fields = Document::Alloc(&arena, /*isRoot=*/false, /*isArray=*/false);
  fields->set(StringRef(names.fcursor()), cursor.offset);
  fields->set(StringRef(names.ftimestamp()), cursor.timestamp);
  fields->set(StringRef(names.fassignseqnum()), cursor.assignSeqNum);
  const std::string key = CursorKey(*listener, feed);
  JsonRecord row(key.data(), key.size(), &arena, /*isRoot=*/true, /*isArray=*/false,
                 /*createDocument=*/true);
  row.getDocument()->set(StringRef(names.cfcursors()), fields);

  bool replyLost;
  const int err =
      PutOnCondition(stream.inode(), &condition, &row, /*isChangelog=*/false, written, &replyLost);
  return err ? stream.EndsWith(err) : 0;
}

int FetchCursor(ListenerImpl* listener, const StreamRef& sinfo, std::string_view topic,
                uint32_t topicUniq, int feedId, int64_t* offset, int64_t* assignSeqNum) {
  GTRACE(StreamsListener, DEBUG, "---- FetchCursor entry ---");
  CursorRead read{QuibraKeyFormat::EncodeListenerCommitOffsetKey(topic, topicUniq, feedId,
                                                                 listener->config().groupId_)};
  ReadCursors(listener, sinfo, {&read, 1});
  *offset = read.offset;
  if (assignSeqNum) *assignSeqNum = read.assignSeqNum;
  GTRACE(StreamsListener, DEBUG, "FetchCursor exit. err %d. offset %ld", read.err, read.offset);
  return read.err;
}

int FindEndOffset(ListenerImpl* listener, const FeedBuffer& feed, int64_t* offset) {
  StreamScope stream(listener, feed.sinfo_);
  if (stream.error()) return stream.error();
  int64_t last = -1;
  if (const int err =
          QuibraClient::FindMaxSeq(stream, feed.parentTopic_->topicName_,
                                   feed.feedInfo_->topicFeedID(), feed.topicUniq_, &last)) {
    return stream.EndsWith(err);
  }
  *offset = last + 1;
  return 0;
}

namespace {

// Whether the partition's start is to be the group's start, too. It isn't if the application has
// assigned the partition itself: such a consumer may only want to look at what the group does.
bool StartsGroup(const ListenerImpl& listener, const FeedBuffer& feed) {
  return feed.parentTopic_->type_ == LG_TOPIC_SUBSCRIPTION && !feed.snapshotFeed_ &&
         listener.config().autoOffsetReset_ == RESET_LATEST_OFFSET;
}

// Stores a partition's start as the group's cursor. If that fails, the partition starts all the
// same, and auto-commit tries again, unless the user may not write.
void StoreStart(ListenerImpl* listener, StartQuery* query) {
  const FeedBuffer& feed = *query->feed;
  bool written = false;
  const int err = WriteCursor(listener, feed, {query->offset, 0, query->assignSeqNum},
                              IfStored::Missing, &written);
  query->isUnstored = err && err != EACCES;
  if (err) return;
  query->cursor = query->offset;
  if (written) return;
  // There is a cursor by now. Another owner was faster, or an earlier try of this consumer whose
  // reply was lost.
  query->err = FetchCursor(listener, feed.sinfo_, feed.parentTopic_->topicName_, feed.topicUniq_,
                           feed.feedInfo_->topicFeedID(), &query->cursor);
  query->offset = std::max<int64_t>(query->cursor, 0);
}

}  // namespace

bool StoresStart(const ListenerImpl& listener, const FeedBuffer& feed) {
  return listener.config().autoCommitEnabled_ && StartsGroup(listener, feed);
}

ServerOfCid ServerOfCursor(const ListenerImpl& listener, const FeedBuffer& feed) {
  if (listener.config().groupId_.empty()) return {};
  return feed.ServerOf(CursorKey(listener, feed));
}

void GetStartOffsets(ListenerImpl* listener, std::span<StartQuery> queries) {
  std::vector<CursorRead> reads(queries.size(), {.key = {}, .err = ENOMSG});
  if (!listener->config().groupId_.empty()) {
    for (size_t i = 0; i < reads.size(); ++i) reads[i].key = CursorKey(*listener, *queries[i].feed);
    ReadCursors(listener, queries.front().feed->sinfo_, reads);
  }
  std::vector<StartQuery*> toStore;
  for (size_t i = 0; i < reads.size(); ++i) {
    StartQuery& query = queries[i];
    if (reads[i].err == 0) {
      query.cursor = reads[i].offset;
      query.offset = std::max<int64_t>(query.cursor, 0);
    } else if (reads[i].err != ENOMSG) {
      query.err = reads[i].err;
    } else if (query.resetOff) {
      query.offset = *query.resetOff;
      query.isUnstored = StartsGroup(*listener, *query.feed);
      if (StoresStart(*listener, *query.feed)) toStore.push_back(&query);
    } else if (listener->config().autoOffsetReset_ == RESET_NONE) {
      query.err = ENOENT;
    } else {
      query.needsEnd = true;
    }
  }
  SideBySide(toStore.size(), [&](size_t i) { StoreStart(listener, toStore[i]); });
}

}  // namespace vorl::fs
