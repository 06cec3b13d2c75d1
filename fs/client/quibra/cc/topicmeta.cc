// Reading, creating and changing the records of topics.

#include <algorithm>
#include <cerrno>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/conditional_put.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/errors.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CcTopicmeta;

// A change gives up after this number of failed conditions in a row, if the stored record stayed
// the same all the time.
constexpr int MostLostPuts = 10;

// A request to create a topic.
struct Creation {
  // Turns `entry`, which is the stored record or empty, into the record to be written. Answers as a
  // TopicChange does.
  int Apply(bool found, QuibraTopicMetaEntry* entry) const;
  int Renew(QuibraTopicMetaEntry* entry) const;
  int Reuse(QuibraTopicMetaEntry* entry) const;
  int AlreadyExists() const;
  void AddToTag(QuibraTopicMetaEntry* entry) const;

  const char* stream;
  std::string topic;
  int numFeeds;
  std::span<const ColumnFamily> families;
  const TableUpstreamDesc* upstream;
  bool useExistingTopic;
  std::string uuid = upstream ? PrintableName(upstream->tableuuid()) : "(nil)";
};

int Creation::Apply(bool found, QuibraTopicMetaEntry* entry) const {
  if (!found && useExistingTopic) {
    GTRACE(StreamsClient, ERROR,
           "topic %s not found in %s with tableuuid %s, but useExistingTopic is true", topic,
           stream, uuid);
    return ENOENT;
  }
  if (!found || entry->isdeleted()) return Renew(entry);
  return upstream ? Reuse(entry) : AlreadyExists();
}

int Creation::Renew(QuibraTopicMetaEntry* entry) const {
  if (numFeeds < 0 || numFeeds > QuibraKeyFormat::MaxFeedId + 1) return EINVAL;
  const uint32_t formerUniq = entry->topicuniq();
  entry->Clear();
  entry->set_topicuniq(formerUniq + 1);
  for (int id = 0; id < numFeeds; ++id) entry->add_feedids(id);
  AddToTag(entry);
  return WriteTopic;
}

int Creation::Reuse(QuibraTopicMetaEntry* entry) const {
  const TableUpstreamDesc& stored = entry->tag().upstreamdesc();
  if (stored.tableuuid().empty()) {
    const char* const flag = useExistingTopic ? "true" : "false";
    if (stored.has_tableuuid()) {
      GTRACE(StreamsClient, INFO,
             "Existing topic has an empty tableuuid, useExistingTopic flag is %s: reuse topic %s, "
             "stream %s, tableuuid %s",
             flag, topic, stream, uuid);
    } else {
      GTRACE(StreamsClient, INFO,
             "no tableuuid found, reuse flag %s topic %s, stream %s, tableuuid %s", flag, topic,
             stream, uuid);
    }
    if (!useExistingTopic) return AlreadyExists();
    AddToTag(entry);
    return WriteTopic;
  }
  if (stored.tableuuid() != upstream->tableuuid()) {
    GTRACE(StreamsClient, INFO,
           "Cannot reuse topic %s in stream %s, existing tableuuid is different from %s", topic,
           stream, uuid);
    return AlreadyExists();
  }
  GTRACE(StreamsClient, INFO,
         "Existing topic has the same tableuuid, reuse: Create topic %s, stream %s, tableuuid %s",
         topic, stream, uuid);
  QuibraTopicMetaEntryTag merged;
  if (!MergeColumnFamily(families.data(), families.size(), entry->tag(), &merged)) return 0;
  *merged.mutable_upstreamdesc() = *upstream;
  *entry->mutable_tag() = merged;
  return WriteTopic;
}

int Creation::AlreadyExists() const {
  GTRACE(StreamsClient, INFO, "topic %s already exists in stream %s with tableuuid %s", topic,
         stream, uuid);
  return EEXIST;
}

void Creation::AddToTag(QuibraTopicMetaEntry* entry) const {
  if (upstream) *entry->mutable_tag()->mutable_upstreamdesc() = *upstream;
  for (const ColumnFamily& family : families) {
    *entry->mutable_tag()->add_srccolumnfamilymap() = family;
  }
}

int DecodeTopic(std::string_view topic, int rowErr, JsonRecord* record, int64_t maxSeqFiller,
                QuibraTopicMetaEntry* entry) {
  if (rowErr) {
    GTRACE(StreamsClient, ERROR, "GET operation for topic %s failed with err %s (%lld)",
           PrintableName(topic), STRERROR(rowErr), rowErr);
    return rowErr;
  }
  if (!record) {
    GTRACE(StreamsClient, DEBUG, "GET operation for topic %s returned empty rec",
           PrintableName(topic));
    return ENOENT;
  }
  if (JsonRecToTopicMeta(record, maxSeqFiller, entry)) return 0;
  GTRACE(StreamsClient, ERROR, "GET operation for topic %s returned an invalid record",
         PrintableName(topic));
  return EIO;
}

// Compares the records as they are stored, which is without the last offsets of the partitions.
bool IsSameRecord(QuibraTopicMetaEntry a, QuibraTopicMetaEntry b) {
  a.clear_perfeedmaxseqnum();
  b.clear_perfeedmaxseqnum();
  return a.SerializeAsString() == b.SerializeAsString();
}

int PopulateMaxSeqNums(StreamScope& stream, std::string_view topic, QuibraTopicMetaEntry* entry) {
  for (int i = 0; i < entry->feedids_size(); ++i) {
    int64_t maxSeq;
    if (const int err = QuibraClient::FindMaxSeq(stream, topic, entry->feedids(i),
                                                 entry->topicuniq(), &maxSeq)) {
      return err;
    }
    entry->set_perfeedmaxseqnum(i, maxSeq);
  }
  return 0;
}

}  // namespace

int QuibraClient::LookupTopicMetaEntries(StreamScope& stream,
                                         std::span<const std::string_view> topicNames,
                                         bool populateMaxSeqNum, QuibraTopicMetaEntry* topicEntries,
                                         int* retErrs) {
  const size_t count = topicNames.size();
  if (count == 0) return 0;
  std::vector<std::string> keys;
  for (const std::string_view topic : topicNames) {
    keys.push_back(QuibraKeyFormat::EncodeTopicMetaKey(topic));
  }
  const std::vector<StringRef> ids(keys.begin(), keys.end());
  const StringRef family(quibraInternalDefaults().cftopicmeta());
  Arena arena(ArenaDbg::TagQuibra);
  std::vector<JsonRecord*> records(count);
  int* rowErrs = nullptr;
  int err = jsonGet(&arena, stream.inode(), ids.data(), count, &rowErrs, records.data(), &family, 1,
                    isChangelog());
  // One damaged row is not a failure of the others.
  if (std::any_of(rowErrs, rowErrs + count, [err](int rowErr) { return rowErr != err; })) err = 0;
  err = stream.EndsWith(err);
  if (err) {
    GTRACE(StreamsClient, ERROR, "GET operation on stream %s failed with err %s (%lld)",
           stream.name(), STRERROR(err), err);
  }

  const int64_t filler = stream.cluster()->dbStreamsExtendedSupportEnabled_ ? -1 : 0;
  for (size_t i = 0; i < count; ++i) {
    QuibraTopicMetaEntry* const entry = &topicEntries[i];
    retErrs[i] = err ? err : DecodeTopic(topicNames[i], rowErrs[i], records[i], filler, entry);
    if (retErrs[i] == 0 && populateMaxSeqNum) {
      retErrs[i] = PopulateMaxSeqNums(stream, topicNames[i], entry);
    }
    if (retErrs[i] != err) retErrs[i] = stream.EndsWith(retErrs[i]);
    if (retErrs[i]) entry->Clear();
  }
  apiCommonFreeArenas(arena.getNext());
  return err;
}

int QuibraClient::LookupTopicMetaEntry(StreamScope& stream, std::string_view topicName,
                                       bool populateMaxSeqNum, QuibraTopicMetaEntry* topicEntry) {
  int err;
  LookupTopicMetaEntries(stream, {&topicName, 1}, populateMaxSeqNum, topicEntry, &err);
  return err;
}

int QuibraClient::StatPartition(StreamScope& stream, std::string_view topicName, int feedId,
                                uint32_t topicUniq, bool headOnly, TopicFeedStatInfo* fstat) {
  if (!QuibraKeyFormat::IsFeedId(feedId)) return EINVAL;
  const int64_t from = headOnly ? QuibraKeyFormat::SeqInfinity - 1 : 0;
  return stream.EndsWith(stream.cluster()->QuibraTopicFeedStat(
      stream.inode(), QuibraKeyFormat::EncodeMsgKey(topicName, feedId, topicUniq, from),
      QuibraKeyFormat::EncodeMsgKey(topicName, feedId, topicUniq), fstat));
}

int QuibraClient::FindMaxSeq(StreamScope& stream, std::string_view topicName, int feedId,
                             uint32_t topicUniq, int64_t* maxSeq) {
  *maxSeq = -1;
  if (!QuibraKeyFormat::IsFeedId(feedId)) return EINVAL;
  const auto keyOf = [&](int64_t seq) {
    return QuibraKeyFormat::EncodeMsgKey(topicName, feedId, topicUniq, seq);
  };
  const std::string end = keyOf(QuibraKeyFormat::SeqInfinity);
  TabletRef newest;
  if (const int err = stream.inode()->table().tablets().GetTabletEntry(end, &newest)) {
    return stream.EndsWith(err);
  }
  // A server may tell only of messages that lie in the range. So the range begins with the newest
  // tablet's first message. If this tablet has none, the last message lies before it: the tablet
  // may have been split off behind that message.
  const std::string bounds[] = {keyOf(0), std::max(keyOf(0), newest->startKey), end};
  for (int i = 1; i >= 0 && *maxSeq < 0; --i) {
    TopicFeedStatInfo fstat;
    if (const int err = stream.EndsWith(stream.cluster()->QuibraTopicFeedStat(
            stream.inode(), bounds[i], bounds[i + 1], &fstat))) {
      return err;
    }
    // Callers add one to this offset, so it can't be the greatest of all.
    if (fstat.maxseq() < -1 || fstat.maxseq() == QuibraKeyFormat::SeqInfinity) return EIO;
    if (fstat.has_maxseq()) *maxSeq = fstat.maxseq();
  }
  return 0;
}

int QuibraClient::CheckAndPutTopicEntry(StreamScope& stream, std::string_view topicKey,
                                        uint32_t topicMetaFamilyId, const int64_t* oldUpdateSeq,
                                        const QuibraTopicMetaEntry& newEntry, bool* putExecutedp,
                                        bool* replyLost) {
  FilterMsg condition;
  if (oldUpdateSeq) {
    BuildFilterForLongValueMatch(&condition, EQUAL, topicMetaFamilyId,
                                 quibraInternalDefaults().ftopicupdateseqwithv(), *oldUpdateSeq);
  } else {
    BuildFilterForDocExistence(&condition, /*ifExists=*/false);
  }
  Arena arena(ArenaDbg::TagQuibra);
  JsonRecord* const record = TopicMetaEntryToJsonRec(topicKey, newEntry, &arena);
  const int err =
      PutOnCondition(stream.inode(), &condition, record, isChangelog(), putExecutedp, replyLost);
  if (err) {
    GTRACE(StreamsClient, ERROR, "jsonCheckAndPut for stream %s failed with err %s (%lld)",
           stream.name(), STRERROR(err), err);
  }
  return stream.EndsWith(err);
}

int QuibraClient::ChangeTopic(StreamScope& stream, std::string_view topicName,
                              uint32_t topicMetaFamilyId, const TopicChange& change,
                              QuibraTopicMetaEntry* entry) {
  const std::string key = QuibraKeyFormat::EncodeTopicMetaKey(topicName);
  // The record of a put that seems to have failed. It may be stored all the same: a reply was lost.
  std::optional<QuibraTopicMetaEntry> inDoubt;
  int64_t lostAt = 0;
  for (int lost = 0;;) {
    const int readErr = LookupTopicMetaEntry(stream, topicName, false, entry);
    if (readErr == 0 && inDoubt && IsSameRecord(*entry, *inDoubt)) return 0;
    const int64_t oldUpdateSeq = entry->updateseq();
    if (const int result = change(readErr, entry); result != WriteTopic) return result;
    if (oldUpdateSeq != lostAt) lost = 0;
    if (lost == MostLostPuts || oldUpdateSeq == INT64_MAX) return EIO;

    entry->set_updateseq(oldUpdateSeq + 1);
    bool written, replyLost;
    const int err =
        CheckAndPutTopicEntry(stream, key, topicMetaFamilyId, readErr ? nullptr : &oldUpdateSeq,
                              *entry, &written, &replyLost);
    if (err || written) return err;
    GTRACE(StreamsClient, INFO, "checkAndPut hit a race, retrying op");
    inDoubt = replyLost ? std::optional(*entry) : std::nullopt;
    lostAt = oldUpdateSeq;
    ++lost;
  }
}

int QuibraClient::MatchOrCreateTopicInternal(std::string_view streamName,
                                             std::string_view topicName, int numFeeds,
                                             bool isAutoCreate, const ColumnFamily* cfList,
                                             int cfListSize, const TableUpstreamDesc* pUpstreamDesc,
                                             bool useExistingTopic, QuibraTopicMetaEntry* entryp) {
  if (entryp) entryp->Clear();
  StreamScope stream(this, streamName, /*canCache=*/false);
  StreamDefaults defaults;
  if (const int err = GetStreamInodeAndDefaults(stream, streamName, &defaults)) {
    GTRACE(StreamsClient, ERROR, "GetStreamInode for stream %s failed with err %d",
           PrintableName(streamName), err);
    return err;
  }
  if (CheckTopicNameIsValid(topicName)) {
    GTRACE(StreamsClient, ERROR, "Invalid topicName %s", PrintableName(topicName));
    return EINVAL;
  }
  const Creation creation = {.stream = stream.name(),
                             .topic = std::string(topicName),
                             .numFeeds = numFeeds ? numFeeds : defaults.defaultFeedsPerTopic,
                             .families = {cfList, cfList && cfListSize > 0 ? cfListSize : 0u},
                             .upstream = pUpstreamDesc,
                             .useExistingTopic = useExistingTopic};
  bool puts = false;
  const TopicChange create = [&](int readErr, QuibraTopicMetaEntry* entry) {
    puts = false;
    if (readErr != 0 && readErr != ENOENT) return readErr;
    if (const int result = creation.Apply(readErr == 0, entry); result != WriteTopic) return result;
    if (isAutoCreate && !defaults.autoCreateTopics) {
      GTRACE(StreamsClient, INFO, "Cannot create topic %s, Stream %s not configured for autoCreate",
             creation.topic, creation.stream);
      return EPERM;
    }
    entry->set_isdeleted(false);
    puts = true;
    return WriteTopic;
  };
  QuibraTopicMetaEntry entry;
  const int err = ChangeTopic(stream, topicName, defaults.topicMetaFamilyId, create, &entry);
  if (puts && err) {
    GTRACE(StreamsClient, ERROR, "Create topic %s, stream %s, partition %d failed with error %d",
           creation.topic, creation.stream, creation.numFeeds, err);
    return err;
  }
  if (puts) {
    GTRACE(StreamsClient, INFO, "Created topic %s, stream %s, partition %d", creation.topic,
           creation.stream, creation.numFeeds);
  }
  if (entryp && (err == 0 || err == EEXIST)) *entryp = std::move(entry);
  return err;
}

int QuibraClient::CreateTopicInternal(std::string_view streamName, std::string_view topicName,
                                      int numFeeds, bool isAutoCreate,
                                      QuibraTopicMetaEntry* entryp) {
  return MatchOrCreateTopicInternal(streamName, topicName, numFeeds, isAutoCreate, nullptr, 0,
                                    nullptr, /*useExistingTopic=*/false, entryp);
}

int QuibraClient::SplitTopicName(std::string_view topicFullName, std::string_view* streamName,
                                 std::string_view* topicName) {
  const int err = CheckFullPathIsValid(topicFullName, streamName, topicName);
  if (err) GTRACE(StreamsClient, ERROR, "Invalid topicFullName %s", PrintableName(topicFullName));
  return err;
}

int QuibraClient::CheckStream(StreamScope& stream, std::string_view streamName,
                              StreamDefaults* defaults) {
  const int err = GetStreamInodeAndDefaults(stream, streamName, defaults);
  if (err) {
    GTRACE(StreamsClient, ERROR, "GetStreamInode for stream %s failed with err %s (%lld)",
           PrintableName(streamName), STRERROR(err), err);
  }
  return err;
}

int QuibraClient::TellLookupFailure(std::string_view topicName, int err) {
  if (err) {
    GTRACE(StreamsClient, ERROR, "Lookup TopicMetaEntry for topic %s failed with err %s (%lld)",
           PrintableName(topicName), STRERROR(err), err);
  }
  return err;
}

int QuibraClient::RefuseIfDeleted(std::string_view topicName, const QuibraTopicMetaEntry& entry) {
  if (!entry.isdeleted()) return 0;
  GTRACE(StreamsClient, ERROR, "Cannot edit topic %s since it is deleted",
         PrintableName(topicName));
  return ENOENT;
}

int QuibraClient::ChangeExistingTopic(std::string_view topicFullName,
                                      const ExistingChange& change) {
  std::string_view streamName, topicName;
  if (const int err = SplitTopicName(topicFullName, &streamName, &topicName)) return err;
  StreamScope stream(this, streamName);
  StreamDefaults defaults;
  if (const int err = CheckStream(stream, streamName, &defaults)) return err;
  const TopicChange ifFound = [&](int readErr, QuibraTopicMetaEntry* entry) {
    return readErr ? TellLookupFailure(topicName, readErr) : change(topicName, entry);
  };
  QuibraTopicMetaEntry entry;
  return ChangeTopic(stream, topicName, defaults.topicMetaFamilyId, ifFound, &entry);
}

int QuibraClient::MergeTopicEntryColumnFamily(std::string_view topicFullName,
                                              const ColumnFamily* srcCfList, int srcCfListSize) {
  if (!srcCfList || srcCfListSize <= 0) {
    GTRACE(StreamsClient, ERROR, "input column family list is empty");
    return EINVAL;
  }
  return ChangeExistingTopic(topicFullName, [&](std::string_view topic, QuibraTopicMetaEntry* te) {
    if (const int err = RefuseIfDeleted(topic, *te)) return err;
    QuibraTopicMetaEntryTag merged;
    if (!MergeColumnFamily(srcCfList, srcCfListSize, te->tag(), &merged)) return 0;
    te->mutable_tag()->mutable_srccolumnfamilymap()->Swap(merged.mutable_srccolumnfamilymap());
    return WriteTopic;
  });
}

}  // namespace vorl::fs
