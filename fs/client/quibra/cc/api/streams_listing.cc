// The C functions of a consumer for patterns, and for the lists of topics and groups.

#include <algorithm>
#include <cerrno>
#include <optional>

#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/client/quibra/cc/api/consumer_calls.h"
#include "fs/client/quibra/cc/listener/listing.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/trace/trace.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::ApiStreamsListing;

constexpr char NoList[] = "assign info is NULL\n";
constexpr char NoSize[] = "size is NULL\n";
constexpr char BadIndex[] = "index is Invalid\n";
constexpr char NoPartitionCount[] = "num_partitions is NULL\n";
constexpr char NoConsumerCount[] = "num_consumers is NULL\n";

// Holds one listed assignment together with the array of C strings that
// streams_assign_info_list_consumers hands out, built once so that the getter needs no memory.
struct Entry {
  // The pointers are taken from `info` after the move, not from `listed`, since they have to point
  // into the strings that this entry keeps.
  explicit Entry(AssignInfo listed) : info(std::move(listed)) {
    for (AssignInfo::Member& member : info.listeners_) clientIds.push_back(member.clientId.data());
  }

  AssignInfo info;
  // These point into info.listeners_, one for each member in the same order. A copied Entry would
  // point into the old one's strings, so entries stay behind unique_ptr.
  std::vector<char*> clientIds;
};

struct AssignList final : QuibraMagic {
  AssignList() : QuibraMagic(KindOf(streams_assign_list_t()).magic) {}

  std::vector<std::unique_ptr<Entry>> entries;  // null where one has been destroyed
};

// The entry with this index. If there is none, a line is written, and the answer is null. `list`
// must not be null.
Entry* EntryOf(streams_assign_list_t list, int32_t index) {
  if (IsInvalid(list)) return nullptr;
  const auto& entries = As<AssignList>(list)->entries;
  // The cast makes one comparison cover both ends: -1 becomes the largest size_t and fails the
  // test. The range is tested first, so entries[index] is read only if it exists; a destroyed
  // entry is null and counts as missing.
  const bool isThere = static_cast<size_t>(index) < entries.size() && entries[index];
  return Refuses(!isThere, BadIndex) ? nullptr : entries[index].get();
}

// Serves the three text getters, which differ only in the member pointer and the line for a null
// output. `*text` points into the entry and isn't a copy, so the caller must not free it, and it
// ends with the entry. An empty text gives null and size 0.
int GetText(streams_assign_list_t list, int32_t index, std::string AssignInfo::* field,
            const char* noText, char** text, uint32_t* size) {
  if (IsNull(list, NoList) || IsNull(text, noText) || IsNull(size, NoSize)) return EINVAL;
  Entry* const entry = EntryOf(list, index);
  if (!entry) return EINVAL;
  std::string& value = entry->info.*field;
  *text = value.empty() ? nullptr : value.data();
  *size = value.size();
  return 0;
}

}  // namespace

namespace vorl::bodies {

int streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                     const char* topic_blacklist, streams_rebalance_cb assign_cb,
                                     streams_rebalance_cb revoke_cb, void* cb_ctx) {
  // topic_blacklist isn't tested, so a null one goes on to SubscribeRegex.
  if (IsNull(consumer, NoConsumer) || IsNull(regex, "topic regex is NULL\n") ||
      IsInvalid(consumer)) {
    return EINVAL;
  }
  return Pinned(consumer)->subscriptions().SubscribeRegex(
      regex, topic_blacklist, NewRebalanceCallbackC(assign_cb, revoke_cb, cb_ctx));
}

// Topics.

int streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                        int* num_partitions) {
  if (IsNull(topic_name, "topic name is NULL\n") || IsNull(num_partitions, NoPartitionCount) ||
      IsNull(consumer, NoConsumer)) {
    return EINVAL;
  }
  *num_partitions = 0;
  if (IsInvalid(consumer)) return EINVAL;
  const int count = FeedCount(Pinned(consumer).get(), topic_name);
  // FeedCount answers with a count or a negated error code: 4 means four partitions, and -2 is
  // returned as 2.
  if (count < 0) {
    GTRACE(StreamsListener, ERROR, "fetching topic %s metadata failed (err %d)", topic_name, count);
    return -count;
  }
  *num_partitions = count;
  return 0;
}

int streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                 char*** topic_names, int** num_partitions, uint32_t* num_topics) {
  if (IsNull(topic_names, "topic_names is NULL\n") || IsNull(num_partitions, NoPartitionCount) ||
      IsNull(num_topics, "num_topics is NULL\n") || IsNull(consumer, NoConsumer)) {
    return EINVAL;
  }
  *num_topics = 0;
  if (IsInvalid(consumer)) return EINVAL;
  *topic_names = nullptr;
  *num_partitions = nullptr;
  std::vector<ListedTopic> topics;
  if (const int err = GetTopicsFromStream(Pinned(consumer).get(), stream_name, &topics)) return err;

  std::vector<std::string> names;
  // Only the names are moved out. `numPartitions` stays readable in `topics`, and the loop below
  // needs it at the same index.
  for (ListedTopic& topic : topics) names.push_back(std::move(topic.fullName));
  int* const counts = MallocArray<int>(topics.size());
  if (!counts) return ENOMEM;
  for (size_t i = 0; i < topics.size(); ++i) counts[i] = topics[i].numPartitions;
  // The counts are handed out only after the names, so on ENOMEM both outputs are null, the number
  // is 0 and nothing is left to free.
  if (!(*topic_names = MallocNames(names))) {
    free(counts);
    return ENOMEM;
  }
  *num_partitions = counts;
  *num_topics = names.size();
  return 0;
}

// Groups.

int streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                 const char* group_name, int /*timeout_ms*/, uint32_t* num_groups,
                                 uint32_t* assignmentSize, streams_assign_list_t* assignVector) {
  if (IsNull(consumer, NoConsumer) || IsInvalid(consumer) ||
      Refuses(!num_groups || !assignmentSize || !assignVector, "NULL input variable\n")) {
    return EINVAL;
  }
  std::vector<AssignInfo> listed;
  const int err = GetConsumerGroupListFromStream(Pinned(consumer).get(), stream_name, group_name,
                                                 num_groups, &listed);
  *assignmentSize = listed.size();
  *assignVector = nullptr;
  // An error with some entries still gives a list: with err 5 and two entries, the caller gets
  // size 2, a list to destroy, and 5. Only an error without entries ends here with a null list.
  // Success without entries gives an empty list, which has to be destroyed too.
  if (err && listed.empty()) return err;
  auto list = std::make_unique<AssignList>();
  for (AssignInfo& info : listed) {
    list->entries.push_back(std::make_unique<Entry>(std::move(info)));
  }
  *assignVector = HandleOf<streams_assign_list_t>(list.release());
  return err;
}

int streams_assign_info_get_stream(streams_assign_list_t assignInfoVec, int32_t index,
                                   char** stream, uint32_t* stream_size) {
  return GetText(assignInfoVec, index, &AssignInfo::stream_, "stream is NULL\n", stream,
                 stream_size);
}

int streams_assign_info_get_topic(streams_assign_list_t assignInfoVec, int32_t index, char** topic,
                                  uint32_t* topic_size) {
  return GetText(assignInfoVec, index, &AssignInfo::topic_, "topic is NULL\n", topic, topic_size);
}

int streams_assign_info_get_groupid(streams_assign_list_t assignInfoVec, int32_t index,
                                    char** group, uint32_t* group_size) {
  return GetText(assignInfoVec, index, &AssignInfo::groupId_, "group is NULL\n", group, group_size);
}

int streams_assign_info_get_error(streams_assign_list_t assignInfoVec, int32_t index,
                                  int32_t* error) {
  if (IsNull(assignInfoVec, NoList) || IsNull(error, "error is NULL\n")) return EINVAL;
  const Entry* const entry = EntryOf(assignInfoVec, index);
  if (!entry) return EINVAL;
  *error = entry->info.err_;
  return 0;
}

int streams_assign_info_get_num_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                          uint32_t* num_consumers) {
  // The array is only needed for the call. It belongs to the entry, so dropping the pointer leaks
  // nothing.
  char** consumers;
  return streams_assign_info_list_consumers(assignInfoVec, index, &consumers, num_consumers);
}

int streams_assign_info_list_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                       char*** consumers, uint32_t* num_consumers) {
  if (IsNull(assignInfoVec, NoList) || IsNull(consumers, "consumers is NULL\n") ||
      IsNull(num_consumers, NoConsumerCount)) {
    return EINVAL;
  }
  Entry* const entry = EntryOf(assignInfoVec, index);
  if (!entry) return EINVAL;
  *consumers = entry->clientIds.data();
  *num_consumers = entry->clientIds.size();
  return 0;
}

int streams_assign_info_get_assignment(streams_assign_list_t assignInfoVec, int32_t index,
                                       int32_t consumerIndex, int32_t** assignments,
                                       uint32_t* size) {
  if (IsNull(assignInfoVec, NoList) || IsNull(assignments, "assignments is NULL\n") ||
      IsNull(size, NoSize)) {
    return EINVAL;
  }
  const Entry* const entry = EntryOf(assignInfoVec, index);
  // clientIds has one pointer for each member of listeners_, so its size is also the limit for the
  // index into listeners_ below. The cast turns a negative index into a huge one, which is
  // refused.
  if (!entry || Refuses(static_cast<size_t>(consumerIndex) >= entry->clientIds.size(),
                        "consumer index is Invalid\n")) {
    return EINVAL;
  }
  const std::vector<int32_t>& partitions = entry->info.listeners_[consumerIndex].partitions;
  // The caller owns this array, in contrast to the one from streams_assign_info_list_consumers,
  // which stays with the entry.
  if (!(*assignments = MallocArray<int32_t>(partitions.size()))) return ENOMEM;
  std::copy(partitions.begin(), partitions.end(), *assignments);
  *size = partitions.size();
  return 0;
}

int streams_assign_info_destroy(streams_assign_list_t assignInfoVec, int32_t index) {
  if (IsNull(assignInfoVec, NoList) || !EntryOf(assignInfoVec, index)) return EINVAL;
  // The slot stays and becomes null, so other indexes don't shift: after entry 1 of 3 is
  // destroyed, index 2 still names the same entry. Destroying entry 1 again gives EINVAL, and the
  // list itself remains.
  As<AssignList>(assignInfoVec)->entries[index].reset();
  return 0;
}

int streams_assign_info_destroy_all(streams_assign_list_t assignInfoVec) {
  if (IsNull(assignInfoVec, NoList) || IsInvalid(assignInfoVec)) return EINVAL;
  // Entries that are still there go with the list, so they needn't be destroyed one by one first.
  delete As(assignInfoVec);
  return 0;
}

}  // namespace vorl::bodies
