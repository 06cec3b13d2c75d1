// The C functions of a consumer and its records.

#include <cerrno>
#include <cstring>
#include <memory>
#include <vector>

#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/client/quibra/cc/api/consumer_calls.h"
#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/listenerresultset.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/call_host.h"
#include "fs/common/host/persist.h"

using namespace vorl::fs;

namespace {

constexpr char NoPartitions[] = "topic partition array is NULL\n";
constexpr char NoPartition[] = "topic partition is NULL\n";
constexpr char NoRecord[] = "consumer record is NULL\n";
constexpr char NoOffset[] = "offset is NULL\n";
constexpr char NoOutput[] = "NULL input variable\n";
// This line and the next report the same mistake, an id below zero. Commits, pause, resume and
// single seeks pass NegativeId to IsBad, while queries and seeks to either end pass InvalidId.
constexpr char NegativeId[] = "Partition id is negative\n";
constexpr char InvalidId[] = "Invalid topic partition Id\n";

using Partitions = std::vector<const QuibraTopicFeed*>;

// `line` is written if there is no array.
bool IsBadArray(const void* array, uint32_t count, const char* line) {
  // A null array is accepted with a count of zero, so an empty list needs no dummy pointer. The
  // upper limit catches a negative int that the call has turned into uint32_t: -1 arrives as
  // 4294967295, which is above INT32_MAX.
  return Refuses(!array && count, line) ||
         Refuses(count > INT32_MAX, "The size of an array is negative\n");
}

bool IsBad(streams_consumer_t consumer) {
  return IsNull(consumer, NoConsumer) || IsInvalid(consumer);
}

// `idLine` is written if the partition's id is negative.
bool IsBad(streams_topic_partition_t tp, const char* idLine) {
  // The order matters: the handle must be non-null and of the right kind before As may read the id
  // from it. Zero is a good id, and -1 is refused.
  return IsNull(tp, NoPartition) || IsInvalid(tp) ||
         Refuses(As<QuibraTopicFeed>(tp)->topicFeedID() < 0, idLine);
}

// Checks the consumer and the whole list before the caller acts, so one bad partition leaves the
// consumer untouched. The collected pointers refer to the caller's own objects, which must outlive
// the use of `partitions`. If the answer is true, `partitions` may hold the first few entries and
// has to be dropped.
bool AreBad(streams_consumer_t consumer, const streams_topic_partition_t* tps, uint32_t count,
            const char* idLine, Partitions* partitions) {
  if (IsNull(consumer, NoConsumer) || IsBadArray(tps, count, NoPartitions) || IsInvalid(consumer)) {
    return true;
  }
  for (uint32_t i = 0; i < count; ++i) {
    if (IsBad(tps[i], idLine)) return true;
    partitions->push_back(As<QuibraTopicFeed>(tps[i]));
  }
  return false;
}

// Works like AreBad, with a second array beside the first. Each index adds exactly one partition,
// so entry i of `partitions` still belongs to cursors[i] when both go to CommitFeeds.
bool IsBadCommit(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                 const int64_t* cursors, uint32_t count, Partitions* partitions) {
  if (IsNull(consumer, NoConsumer) || IsBadArray(tps, count, NoPartitions) ||
      IsBadArray(cursors, count, "cursor array is NULL\n") || IsInvalid(consumer)) {
    return true;
  }
  for (uint32_t i = 0; i < count; ++i) {
    if (IsBad(tps[i], NegativeId) || Refuses(cursors[i] < 0, "cursor value is negative\n")) {
      return true;
    }
    partitions->push_back(As<QuibraTopicFeed>(tps[i]));
  }
  return false;
}

bool IsBadQuery(streams_consumer_t consumer, streams_topic_partition_t tp, int64_t* offset) {
  return IsNull(consumer, NoConsumer) || IsNull(tp, NoPartition) || IsNull(offset, NoOffset) ||
         IsInvalid(consumer) || IsBad(tp, InvalidId);
}

// Seek takes two lists that match by index, so the one marker offset is repeated `count` times: 3
// partitions go with 3 equal offsets. The marker isn't tested for being negative, in contrast to
// the offset in streams_consumer_seek.
int SeekAll(streams_consumer_t consumer, const streams_topic_partition_t* tps, uint32_t count,
            int64_t offset) {
  Partitions partitions;
  if (AreBad(consumer, tps, count, InvalidId, &partitions)) return EINVAL;
  return Pinned(consumer)->Seek(partitions, std::vector<int64_t>(count, offset));
}

// The message with this index. If the record or the index is bad, a line is written, and the answer
// is null. `cr` must not be null.
const MessageInfo* MessageOf(streams_consumer_record_t cr, uint32_t index) {
  if (IsInvalid(cr)) return nullptr;
  const std::vector<MessageInfo>& messages = As<ListenerResultSetFeed>(cr)->msgList_;
  // The index is unsigned, so one comparison is enough. A record with 3 messages accepts 0 to 2,
  // and one without messages refuses 0 as well.
  return Refuses(index >= messages.size(), "Invalid message index\n") ? nullptr : &messages[index];
}

// Asks the parent result set for the bytes, since a message holds only their offset and size. `cr`
// isn't checked here, so callers must go through MessageOf first.
char* BytesOf(streams_consumer_record_t cr, int32_t offset, uint32_t size) {
  return const_cast<char*>(As<ListenerResultSetFeed>(cr)->parentResultSet_->BytesAt(offset, size));
}

// The C handles of these partitions, for a callback. Waits until there is memory for them, because
// a callback that fails isn't called again.
std::vector<streams_topic_partition_t> HandlesOf(const FeedHandles& feeds) {
  std::vector<streams_topic_partition_t> handles;
  // Reserving is the only step that allocates, so it alone runs under Persist; the push_back calls
  // below then fit into that space and can't fail for lack of memory. The comma makes the lambda
  // answer 0 after reserve, which returns nothing.
  Persist([&] { return handles.reserve(feeds.size()), 0; });
  for (const FeedHandle& feed : feeds) {
    handles.push_back(HandleOf<streams_topic_partition_t>(feed.get()));
  }
  return handles;
}

// Passes partition changes on to two C functions with the caller's context. Either function may be
// null, and then that kind of change is dropped without a call.
class ListenerRebalanceCallbackC final : public ListenerRebalanceCallback {
 public:
  ListenerRebalanceCallbackC(streams_rebalance_cb assignCb, streams_rebalance_cb revokeCb,
                             void* ctx)
      : assignCb_(assignCb), revokeCb_(revokeCb), ctx_(ctx) {}

  void DoPartitionAssignCallback(const FeedHandles& feeds) override { Call(assignCb_, feeds); }
  void DoPartitionRevokeCallback(const FeedHandles& feeds) override { Call(revokeCb_, feeds); }

 private:
  void Call(streams_rebalance_cb cb, const FeedHandles& feeds) const {
    // The vector of handles is a temporary that lasts until CallHost returns, so the C function
    // may use the array during the call but must not keep it.
    if (cb) CallHost(cb, HandlesOf(feeds).data(), feeds.size(), ctx_);
  }

  const streams_rebalance_cb assignCb_;
  const streams_rebalance_cb revokeCb_;
  void* const ctx_;
};

// Calls a C function at the end of an asynchronous commit. If the caller has named partitions, the
// function gets the caller's own arrays.
class ListenerCommitCallbackC final : public ListenerCommitCallback {
 public:
  ListenerCommitCallbackC(streams_commit_cb cb, void* ctx,
                          const streams_topic_partition_t* feeds = nullptr,
                          const int64_t* offsets = nullptr, uint32_t numFeeds = 0)
      : cb_(cb), ctx_(ctx), feeds_(feeds), offsets_(offsets), numFeeds_(numFeeds) {}

  // The arrays come from one of two places. If `feeds` is empty, the C function gets the pointers
  // stored at construction; otherwise it gets handles built from `feeds`, beside `offsets`, and
  // those handles' array is gone after the call.
  void OnCommitCompletion(const FeedHandles& feeds, std::span<const int64_t> offsets,
                          int error) override {
    if (feeds.empty()) {
      CallHost(cb_, const_cast<streams_topic_partition_t*>(feeds_), const_cast<int64_t*>(offsets_),
               numFeeds_, error, ctx_);
    } else {
      std::vector<streams_topic_partition_t> handles = HandlesOf(feeds);
      CallHost(cb_, handles.data(), const_cast<int64_t*>(offsets.data()), handles.size(), error,
               ctx_);
    }
  }

 private:
  // Called without a null test, so this object may only be created with a function:
  // streams_consumer_commit_async refuses null, and streams_consumer_commit_all_async then creates
  // no object.
  const streams_commit_cb cb_;
  void* const ctx_;
  const streams_topic_partition_t* const feeds_;
  const int64_t* const offsets_;
  const uint32_t numFeeds_;
};

}  // namespace

namespace vorl::fs {

RebalanceCallbackRef NewRebalanceCallbackC(streams_rebalance_cb assignCb,
                                           streams_rebalance_cb revokeCb, void* ctx) {
  return std::make_shared<ListenerRebalanceCallbackC>(assignCb, revokeCb, ctx);
}

// Copies the names into memory that the caller owns: an array and one strdup string per name, each
// to be freed on its own. If memory runs out, the answer is null and nothing is left behind.
char** MallocNames(std::span<const std::string> names) {
  char** const copies = MallocArray<char*>(names.size());
  for (size_t i = 0; copies && i < names.size(); ++i) {
    // If strdup fails, the strings before this one are freed in reverse, then the array. With a
    // failure at i = 2, copies[1] and copies[0] are freed.
    if ((copies[i] = strdup(names[i].c_str()))) continue;
    while (i > 0) free(copies[--i]);
    free(copies);
    return nullptr;
  }
  return copies;
}

}  // namespace vorl::fs

namespace vorl::bodies {

// A consumer's life.

int streams_consumer_create(streams_config_t config, streams_consumer_t* consumer) {
  if (IsNull(consumer, "consumer is NULL\n") || (config && IsInvalid(config))) return EINVAL;
  if (RefusesForkedChild()) return ENOTCONN;
  // The handle is made from the plain pointer, and this shared_ptr ends with the function. Later
  // calls get a shared_ptr of their own through Pinned. `*consumer` is written only after Create
  // has succeeded.
  const std::shared_ptr<ListenerImpl> listener = ListenerImpl::Create(As<QuibraConfig>(config));
  if (!listener) return EAGAIN;
  *consumer = HandleOf<streams_consumer_t>(listener.get());
  return 0;
}

int streams_consumer_destroy(streams_consumer_t consumer) {
  if (IsNull(consumer, "consumer is NULL\n") || IsInvalid(consumer)) return EINVAL;
  Pinned(consumer)->Close();
  return 0;
}

int streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                               bool* is_part_of_group) {
  // The answer rests on the configured group id alone: not empty means true, whether or not the
  // consumer has subscribed to anything.
  if (IsBad(consumer) || IsNull(is_part_of_group, "is_part_of_group is NULL\n")) return EINVAL;
  *is_part_of_group = !Pinned(consumer)->config().groupId_.empty();
  return 0;
}

// What a consumer reads.

int streams_consumer_assign_partitions(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tps, uint32_t tps_size) {
  Partitions partitions;
  if (AreBad(consumer, tps, tps_size, "Invalid topic partition id\n", &partitions)) return EINVAL;
  return Pinned(consumer)->subscriptions().SubscribeFeeds(partitions);
}

int streams_consumer_subscribe_topics(streams_consumer_t consumer, const char** topics,
                                      uint32_t topics_size, streams_rebalance_cb assign_cb,
                                      streams_rebalance_cb revoke_cb, void* cb_ctx) {
  if (IsNull(consumer, NoConsumer) || IsBadArray(topics, topics_size, "topic array is NULL\n") ||
      IsInvalid(consumer)) {
    return EINVAL;
  }
  std::vector<std::string_view> names;
  // The loop ends before SubscribeTopics is called, so one null name means that none of the topics
  // is subscribed.
  for (uint32_t i = 0; i < topics_size; ++i) {
    if (IsNull(topics[i], "topic name is NULL\n")) return EINVAL;
    names.push_back(topics[i]);
  }
  return Pinned(consumer)->subscriptions().SubscribeTopics(
      names, NewRebalanceCallbackC(assign_cb, revoke_cb, cb_ctx));
}

int streams_consumer_unsubscribe(streams_consumer_t consumer) {
  return IsBad(consumer) ? EINVAL : Pinned(consumer)->subscriptions().Unsubscribe();
}

int streams_consumer_get_assignment(streams_consumer_t consumer, streams_topic_partition_t** tps,
                                    uint32_t* tps_size) {
  if (IsNull(consumer, NoConsumer) || Refuses(!tps || !tps_size, NoOutput) || IsInvalid(consumer)) {
    return EINVAL;
  }
  *tps = nullptr;
  *tps_size = 0;
  FeedHandles feeds;
  // A nonzero answer isn't passed on as an error. The caller gets 0 with the null array and zero
  // size set above.
  if (Pinned(consumer)->subscriptions().GetAssignmentList(&feeds)) return 0;
  // The caller gets copies, independent of the consumer's own partitions. Until the array exists
  // they sit in unique_ptrs, so if an allocation fails, the copies made so far are freed.
  std::vector<std::unique_ptr<QuibraTopicFeed>> copies;
  for (const FeedHandle& feed : feeds) {
    copies.push_back(std::make_unique<QuibraTopicFeed>(
        feed->streamTopicFullName(), feed->streamName().size(), feed->topicFeedID()));
  }
  if (!(*tps = MallocArray<streams_topic_partition_t>(copies.size()))) return ENOMEM;
  // Each copy now passes to the caller. `*tps_size` is both the next index and the count: for two
  // copies it goes from 0 to 2.
  for (auto& copy : copies) {
    (*tps)[(*tps_size)++] = HandleOf<streams_topic_partition_t>(copy.release());
  }
  return 0;
}

int streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                      uint32_t* topic_size) {
  if (IsNull(consumer, NoConsumer) || Refuses(!topic_names || !topic_size, NoOutput) ||
      IsInvalid(consumer)) {
    return EINVAL;
  }
  *topic_names = nullptr;
  *topic_size = 0;
  std::vector<std::string> names;
  if (Pinned(consumer)->subscriptions().GetSubscriptionList(&names)) return 0;
  if (!(*topic_names = MallocNames(names))) return ENOMEM;
  *topic_size = names.size();
  return 0;
}

// Reading.

int streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                          streams_consumer_record_t** rec_array, uint32_t* records_size) {
  if (IsNull(consumer, NoConsumer) || IsNull(rec_array, "Record array is NULL\n") ||
      IsNull(records_size, "records_size is NULL\n") || IsInvalid(consumer)) {
    return EINVAL;
  }
  const std::shared_ptr<ListenerImpl> listener = Pinned(consumer);
  OneMessageListenerResultSet* const result = OneMessageListenerResultSet::Take(listener->config());
  *rec_array = nullptr;
  int err = 0;
  // Two results are kept apart: `err` is what Poll answers, and `failure` is what CodeOf answers
  // if the work breaks off. Poll's error doesn't skip the encoding, so a record can come back
  // together with an error code.
  const int failure = CodeOf([&] {
    err = listener->Poll(result, timeout);
    *rec_array = result->EncodeCResultSet();
    return 0;
  });
  *records_size = *rec_array ? 1 : 0;
  // If there is no record, the caller has nothing to destroy, so the result set goes back here.
  // Otherwise it stays with the caller until streams_consumer_record_destroy. Exactly one of the
  // two must happen.
  if (!*rec_array) result->GiveBack();
  return failure ? failure : err;
}

int streams_consumer_wakeup(streams_consumer_t consumer) {
  if (IsBad(consumer)) return EINVAL;
  Pinned(consumer)->Wakeup();
  return 0;
}

int streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                           uint32_t tps_size) {
  Partitions partitions;
  if (AreBad(consumer, tps, tps_size, NegativeId, &partitions)) return EINVAL;
  Pinned(consumer)->Pause(partitions);
  return 0;
}

int streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                            uint32_t tps_size) {
  Partitions partitions;
  if (AreBad(consumer, tps, tps_size, NegativeId, &partitions)) return EINVAL;
  Pinned(consumer)->Resume(partitions);
  return 0;
}

// Records and their messages.

int streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                streams_topic_partition_t* tp) {
  // The handle refers to the partition inside the record and isn't a copy, unlike those from
  // streams_consumer_get_assignment. It depends on the record's life.
  if (IsNull(cr, NoRecord) || IsNull(tp, NoPartition) || IsInvalid(cr)) return EINVAL;
  *tp = HandleOf<streams_topic_partition_t>(As<ListenerResultSetFeed>(cr)->quibraTopicFeed_.get());
  return 0;
}

int streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs) {
  if (IsNull(cr, NoRecord) || IsNull(num_msgs, "num msg is NULL\n") || IsInvalid(cr)) return EINVAL;
  *num_msgs = As<ListenerResultSetFeed>(cr)->msgList_.size();
  return 0;
}

int streams_consumer_record_get_error(streams_consumer_record_t cr, int32_t* error) {
  if (IsNull(cr, NoRecord) || IsNull(error, "error is NULL\n") || IsInvalid(cr)) return EINVAL;
  *error = As<ListenerResultSetFeed>(cr)->error_;
  return 0;
}

int streams_consumer_record_destroy(streams_consumer_record_t cr) {
  if (IsNull(cr, NoRecord) || IsInvalid(cr)) return EINVAL;
  // Ends the hand-over from streams_consumer_poll by giving back the whole result set, so pointers
  // and handles got from the record must not be used afterwards. The cast down is right only for
  // records whose parent is a OneMessageListenerResultSet, which is the type that poll takes.
  static_cast<OneMessageListenerResultSet*>(As<ListenerResultSetFeed>(cr)->parentResultSet_)
      ->GiveBack();
  return 0;
}

int streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, void** key,
                        uint32_t* key_size) {
  if (IsNull(cr, NoRecord) || IsNull(key, "key is NULL\n") ||
      IsNull(key_size, "key size is NULL\n")) {
    return EINVAL;
  }
  const MessageInfo* const message = MessageOf(cr, msg_index);
  if (!message) return EINVAL;
  *key = BytesOf(cr, message->keyOff_, *key_size = message->keySz_);
  return 0;
}

int streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, void** value,
                          uint32_t* value_size) {
  if (IsNull(cr, NoRecord) || IsNull(value, "value is NULL\n") ||
      IsNull(value_size, "value size is NULL\n")) {
    return EINVAL;
  }
  const MessageInfo* const message = MessageOf(cr, msg_index);
  if (!message) return EINVAL;
  *value = BytesOf(cr, message->valueOff_, *value_size = message->valueSz_);
  return 0;
}

int streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset) {
  if (IsNull(cr, NoRecord) || IsNull(offset, NoOffset)) return EINVAL;
  const MessageInfo* const message = MessageOf(cr, msg_index);
  if (!message) return EINVAL;
  *offset = message->seq_;
  return 0;
}

int streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                              int64_t* timestamp) {
  if (IsNull(cr, NoRecord) || IsNull(timestamp, "timestamp is NULL\n")) return EINVAL;
  const MessageInfo* const message = MessageOf(cr, msg_index);
  if (!message) return EINVAL;
  *timestamp = message->timestamp_;
  return 0;
}

int streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                             const char** producer) {
  if (IsNull(cr, NoRecord) || IsNull(producer, "value is NULL\n")) return EINVAL;
  const MessageInfo* const message = MessageOf(cr, msg_index);
  if (!message) return EINVAL;
  *producer = BytesOf(cr, message->producerOff_, message->producerSz_);
  return 0;
}

// Commits.

int streams_consumer_commit_sync(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                 const int64_t* cursors, uint32_t tps_size) {
  Partitions partitions;
  if (IsBadCommit(consumer, tps, cursors, tps_size, &partitions)) return EINVAL;
  return Pinned(consumer)->commits().CommitFeeds(partitions, {cursors, tps_size}, /*sync=*/true,
                                                 nullptr);
}

int streams_consumer_commit_async(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                  const int64_t* cursors, uint32_t tp_size,
                                  streams_commit_cb commit_cb, void* cb_ctx) {
  Partitions partitions;
  // The check runs before the callback is tested, so if both are bad, a line is written for each.
  const bool isBad = IsBadCommit(consumer, tp, cursors, tp_size, &partitions);
  if (IsNull(commit_cb, "consumer commit callback is NULL\n") || isBad) return EINVAL;
  // The callback object stores `tp` and `cursors` as pointers, so the caller's arrays must stay
  // alive past this return, until commit_cb has run.
  return Pinned(consumer)->commits().CommitFeeds(
      partitions, {cursors, tp_size}, /*sync=*/false,
      std::make_unique<ListenerCommitCallbackC>(commit_cb, cb_ctx, tp, cursors, tp_size));
}

int streams_consumer_commit_all_sync(streams_consumer_t consumer) {
  return IsBad(consumer) ? EINVAL : Pinned(consumer)->commits().CommitAll(/*sync=*/true, nullptr);
}

int streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                      void* cb_ctx) {
  // Unlike in streams_consumer_commit_async, commit_cb may be null, and CommitAll then gets no
  // callback object.
  if (IsBad(consumer)) return EINVAL;
  return Pinned(consumer)->commits().CommitAll(
      /*sync=*/false,
      commit_cb ? std::make_unique<ListenerCommitCallbackC>(commit_cb, cb_ctx) : nullptr);
}

int streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                               int64_t* offset) {
  if (IsBadQuery(consumer, tp, offset)) return EINVAL;
  return Pinned(consumer)->QueryCommitted(*As<QuibraTopicFeed>(tp), offset);
}

// Positions.

int streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                              int64_t* offset) {
  if (IsBadQuery(consumer, tp, offset)) return EINVAL;
  return Pinned(consumer)->QueryPosition(*As<QuibraTopicFeed>(tp), offset);
}

int streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                          int64_t offset) {
  if (IsNull(consumer, NoConsumer) || IsNull(partition, NoPartition) ||
      Refuses(offset < 0, "offset is negative\n") || IsInvalid(consumer) ||
      IsBad(partition, NegativeId)) {
    return EINVAL;
  }
  // Seek takes lists, so the two spans make lists of one out of local variables. `feed` has to be
  // a named variable for the span to point at.
  const QuibraTopicFeed* const feed = As<QuibraTopicFeed>(partition);
  return Pinned(consumer)->Seek({&feed, 1}, {&offset, 1});
}

int streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tp, uint32_t tp_size) {
  return SeekAll(consumer, tp, tp_size, ListenerImpl::SeekToBeginning);
}

int streams_consumer_seek_to_end(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                 uint32_t tp_size) {
  return SeekAll(consumer, tp, tp_size, ListenerImpl::SeekToEnd);
}

}  // namespace vorl::bodies
