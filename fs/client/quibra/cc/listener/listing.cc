#include "fs/client/quibra/cc/listener/listing.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <set>

#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/quibra/cc/listener/key_scan.h"
#include "fs/client/quibra/cc/listener/regex.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/rowfmt/documents/json_record.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerListing;

int TellIfNotOpen(const StreamScope& stream, const std::string& name) {
  if (stream.error()) {
    GTRACE(StreamsListener, ERROR, "Cannot get inode (err %d), cannot process for stream %s",
           stream.error(), name);
  }
  return stream.error();
}

int ListTopic(const StreamScope& stream, std::string_view streamName, const ScannedRow& row,
              std::vector<ListedTopic>* topics) {
  std::string_view topic;
  if (!QuibraKeyFormat::DecodeTopicMetaKey(row.key().view(), &topic)) return 0;
  Arena arena(ArenaDbg::TagQuibra);
  JsonRecord* const record = DecodeScannedRow(stream, row, &arena);
  if (!record) {
    GTRACE(StreamsListener, ERROR, "Scanner operation for stream %s failed while decoding",
           streamName);
    return EIO;
  }
  QuibraTopicMetaEntry entry;
  if (!JsonRecToTopicMeta(record, /*maxSeqFiller=*/-1, &entry)) {
    GTRACE(StreamsListener, ERROR, "Scanner operation for stream %s returned an invalid record",
           streamName);
    return EIO;
  }
  GTRACE(StreamsListener, DEBUG, "For stream %s, found topic %s with %d partitions", streamName,
         topic, entry.feedids_size());
  topics->push_back({FullTopicName(streamName, topic), entry.feedids_size()});
  return 0;
}

// The row's document has the number of partitions, and for each partition a field with its member's
// id. The field's name is "p" and three hex digits.
int ReadMembers(const StreamScope& stream, const ScannedRow& row,
                std::vector<AssignInfo::Member>* members) {
  const QuibraInternalDefaults& names = quibraInternalDefaults();
  Arena arena(ArenaDbg::TagQuibra);
  JsonRecord* const record = DecodeScannedRow(stream, row, &arena);
  const JsonValue* const value =
      record ? record->getValue(StringRef(names.cffeedassigns())) : nullptr;
  if (!value || value->type != FIELD_TYPE_DOCUMENT) {
    GTRACE(StreamsListener, DEBUG, "GET assign info for key %s returned empty rec",
           PrintableName(row.key().view()));
    return EIO;
  }
  Document* const doc = value->GetDocument();
  const int64_t count = IntegerOf(doc->getValue(StringRef(names.fassignfeeds()))).value_or(-1);
  if (count < 0 || count > QuibraKeyFormat::MaxFeedId + 1) return EIO;

  for (int id = 0; id < count; ++id) {
    char field[16];
    snprintf(field, sizeof field, "p%03x", id);
    const StringValue* const owner = doc->getString(StringRef(field));
    if (!owner) continue;
    const std::string_view clientId =
        ExtractClientIdFromListener({reinterpret_cast<const char*>(owner->data), owner->len});
    auto member = std::find_if(members->begin(), members->end(), [clientId](const auto& known) {
      return known.clientId == clientId;
    });
    if (member == members->end()) member = members->insert(member, {std::string(clientId), {}});
    member->partitions.push_back(id);
  }
  return 0;
}

}  // namespace

int GetTopicsFromStream(QuibraClient* client, const char* streamNameInput,
                        std::vector<ListedTopic>* topics) {
  topics->clear();
  const std::string& defaultStream = client->config().consumerDefaultStreamName_;
  const bool isAbsolute = streamNameInput && *streamNameInput == '/';
  if (!isAbsolute && defaultStream.empty()) {
    if (streamNameInput) {
      GTRACE(StreamsListener, ERROR,
             "GetTopicsFromStream failed: default stream is not set but input was %s",
             streamNameInput);
    } else {
      GTRACE(StreamsListener, ERROR, "GetTopicsFromStream failed: stream name cannot be NULL");
    }
    return EINVAL;
  }
  const std::string name = isAbsolute        ? streamNameInput
                           : streamNameInput ? FullTopicName(defaultStream, streamNameInput)
                                             : defaultStream;
  std::string_view streamName = name, pattern;
  bool isRegex;
  FilterMsg filter;
  // Even a plain name is a pattern here.
  if (CheckFullPathIsValid(name, &streamName, &pattern, &isRegex) == 0) {
    filter = RegexFilter(AnchoredKeyPattern(pattern));
  }

  StreamScope stream(client, streamName);
  if (const int err = TellIfNotOpen(stream, name)) return err;
  const int err = ScanKeyRange(stream, QuibraKeyFormat::EncodeTopicMetaBoundaries(), filter,
                               "get topic lists for stream " + name, [&](const ScannedRow& row) {
                                 return ListTopic(stream, streamName, row, topics);
                               });
  if (err) topics->clear();
  return err;
}

int FeedCount(QuibraClient* client, std::string_view streamTopicName) {
  std::string_view streamName, topic;
  if (CheckFullPathIsValid(streamTopicName, &streamName, &topic)) return -1;
  StreamScope stream(client, streamName);
  if (stream.error()) return -stream.error();
  QuibraTopicMetaEntry entry;
  const int err = client->LookupTopicMetaEntry(stream, topic, /*populateMaxSeqNum=*/false, &entry);
  return err ? -err : entry.feedids_size();
}

int GetConsumerGroupListFromStream(QuibraClient* client, const char* streamNameInput,
                                   const char* groupName, uint32_t* numGroups,
                                   std::vector<AssignInfo>* assignments) {
  *numGroups = 0;
  assignments->clear();
  if (streamNameInput && *streamNameInput != '/') {
    GTRACE(StreamsListener, ERROR, "GetCursorListFromStream failed: Input %s is not a Vorl stream",
           streamNameInput);
    return EINVAL;
  }
  const std::string name =
      streamNameInput ? streamNameInput : client->config().consumerDefaultStreamName_;
  if (name.empty()) {
    GTRACE(StreamsListener, ERROR, "GetCursorListFromStream failed: stream name cannot be NULL");
    return EINVAL;
  }

  StreamScope stream(client, name);
  if (const int err = TellIfNotOpen(stream, name)) return err;
  std::set<std::string> groups;
  const auto list = [&](const ScannedRow& row) {
    std::string_view topic, group;
    if (!QuibraKeyFormat::DecodeTopicAssignKey(row.key().view(), &topic, nullptr, &group)) return 0;
    if (groupName && group != groupName) return 0;
    groups.emplace(group);
    AssignInfo info = {name, std::string(topic), std::string(group)};
    info.err_ = ReadMembers(stream, row, &info.listeners_);
    assignments->push_back(std::move(info));
    return 0;
  };
  const int err = ScanKeyRange(stream, QuibraKeyFormat::EncodeTopicAssignBoundaries(), FilterMsg(),
                               "get consumergr list for stream " + name, list);
  *numGroups = groups.size();
  return err;
}

std::string_view ExtractClientIdFromListener(std::string_view listener) {
  const size_t colon = listener.rfind(':');
  return colon == std::string_view::npos || colon == 0 ? listener : listener.substr(colon + 1);
}

}  // namespace vorl::fs
