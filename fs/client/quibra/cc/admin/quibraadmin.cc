#include "fs/client/quibra/cc/admin/quibraadmin.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/common/errors.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibraadmin;

int CheckNumFeeds(int numFeeds) {
  if (numFeeds >= 1) return 0;
  GTRACE(StreamsClient, ERROR, "numFeeds must be >= 1");
  return EINVAL;
}

}  // namespace

int QuibraAdmin::CreateWith(std::string_view topicFullName, int numFeeds) {
  std::string_view stream, topic;
  if (const int err = SplitTopicName(topicFullName, &stream, &topic)) return err;
  return CreateTopicInternal(stream, topic, numFeeds, /*isAutoCreate=*/false, nullptr);
}

int QuibraAdmin::CreateTopic(std::string_view topicFullName, int numFeeds) {
  if (const int err = CheckNumFeeds(numFeeds)) return err;
  return CreateWith(topicFullName, numFeeds);
}

int QuibraAdmin::CreateTopic(std::string_view topicFullName) {
  return CreateWith(topicFullName, 0);
}

int QuibraAdmin::EditTopic(std::string_view topicFullName, int numFeeds) {
  if (const int err = CheckNumFeeds(numFeeds)) return err;
  return ChangeExistingTopic(topicFullName, [=](std::string_view topic, QuibraTopicMetaEntry* te) {
    if (const int err = RefuseIfDeleted(topic, *te)) return err;
    const int added = numFeeds - te->feedids_size();
    if (added < 0) {
      GTRACE(StreamsClient, ERROR, "Topic %s has %d partitions, cannot reduce to %d partitions",
             PrintableName(topic), te->feedids_size(), numFeeds);
      return EINVAL;
    }
    if (added == 0) return 0;
    // If a topic has no partitions yet, its first one gets the id 1, as other clients do it.
    int last = 0;
    for (const int id : te->feedids()) last = std::max(last, id);
    if (!QuibraKeyFormat::IsFeedId(int64_t{last} + added)) return EINVAL;
    for (int i = 1; i <= added; ++i) te->add_feedids(last + i);
    return WriteTopic;
  });
}

int QuibraAdmin::DeleteTopic(std::string_view topicFullName) {
  int32_t meant = 0;
  return ChangeExistingTopic(topicFullName, [&](std::string_view topic, QuibraTopicMetaEntry* te) {
    // The topic that was meant is deleted: by a put whose reply was lost, or by another client. It
    // was created again since, and the new one stays.
    if (meant && te->topicuniq() != meant) return 0;
    meant = te->topicuniq();
    if (te->isdeleted()) {
      GTRACE(StreamsClient, ERROR, "Topic %s already marked for delete", PrintableName(topic));
      return ENOENT;
    }
    te->set_isdeleted(true);
    return WriteTopic;
  });
}

template <class Work>
int QuibraAdmin::OnTopic(std::string_view topicFullName, Work work) {
  std::string_view streamName, topic;
  if (const int err = SplitTopicName(topicFullName, &streamName, &topic)) return err;
  StreamScope stream(this, streamName);
  StreamDefaults defaults;
  if (const int err = CheckStream(stream, streamName, &defaults)) return err;
  return work(stream, topic);
}

int QuibraAdmin::GetTopicMetaEntry(std::string_view topicFullName, QuibraTopicMetaEntry* tentry) {
  return OnTopic(topicFullName, [&](StreamScope& stream, std::string_view topic) {
    return TellLookupFailure(topic, LookupTopicMetaEntry(stream, topic, false, tentry));
  });
}

int QuibraAdmin::StatTopicFeed(std::string_view topicFullName, int feedId, bool headOnly,
                               TopicFeedStatInfo* fstat) {
  return OnTopic(topicFullName, [&](StreamScope& stream, std::string_view topic) {
    QuibraTopicMetaEntry entry;
    if (const int err = LookupTopicMetaEntry(stream, topic, false, &entry)) return err;
    if (entry.isdeleted()) {
      GTRACE(StreamsClient, ERROR, "QuibraTopicFeedStat for topic %s, topic is deleted",
             PrintableName(topic));
      return ENOENT;
    }
    if (const int err = StatPartition(stream, topic, feedId, entry.topicuniq(), headOnly, fstat)) {
      GTRACE(StreamsClient, ERROR,
             "QuibraTopicFeedStat for topic %s failed, err = %s (%lld), partitionId = %d",
             PrintableName(topic), STRERROR(err), err, feedId);
      return err;
    }
    fstat->set_feedid(feedId);
    return 0;
  });
}

int QuibraAdmin::StatFeedsOnTablet(std::string_view streamName, const Fid& fid,
                                   TopicFeedStatResponse* tresp, const StreamUser* user) {
  if (!streamName.starts_with('/')) {
    GTRACE(StreamsClient, ERROR, "Invalid streamName %s", PrintableName(streamName));
    return EINVAL;
  }
  // A stream that is opened as another user isn't kept open for the client's own user.
  StreamScope stream(this, streamName, /*canCache=*/!user, user);
  StreamDefaults defaults;
  if (const int err = CheckStream(stream, streamName, &defaults)) return err;
  return stream.EndsWith(stream.cluster()->QuibraStatFeedsOnTablet(stream.inode(), fid, tresp));
}

}  // namespace vorl::fs
