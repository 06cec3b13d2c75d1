// The thread that reads the records of a producer's topics again, and forgets idle topics.
#include <algorithm>
#include <cerrno>
#include <map>
#include <utility>

#include "fs/client/quibra/cc/producer/producertopicentry.h"
#include "fs/client/quibra/cc/producer/topics.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ProducerRefresh;

using Hold = std::lock_guard<std::mutex>;

constexpr uint64_t PruneMillis = 5000;
constexpr uint64_t LeastPauseMillis = 1000;
constexpr size_t TopicsInRead = 100;

// A topic goes after so many passes without a record; sooner if there are many.
constexpr size_t ManyTopics = 1000;
constexpr int IdlePasses = 60, IdlePassesOfMany = 2;

}  // namespace

void ProducerTopics::RefreshTopicMetadataForTopic(const std::string& topicFullName) {
  {
    Hold hold(topicMetadataRefresherMtx_);
    if (!topicMetadataRefreshTopicList_.insert(topicFullName).second) return;
  }
  topicMetadataRefresher_.Wake();
}

void ProducerTopics::StartRefresher() {
  topicMetadataRefresher_.Start(
      [this, now = Clock::Get().SteadyMillis()] { TopicMetadataRefresher(now); });
}

void ProducerTopics::TopicMetadataRefresher(uint64_t startedAt) {
  const uint64_t age = producer_->config().metadataMaxAgeMillis_;
  uint64_t lastPrunedAt = startedAt, lastRefreshedAt = startedAt, now = startedAt;
  const auto left = [&](uint64_t since, uint64_t period) {
    return period - std::min(now - since, period);
  };
  while (topicMetadataRefresher_.Pause(std::max(
      LeastPauseMillis, std::min(left(lastPrunedAt, PruneMillis), left(lastRefreshedAt, age))))) {
    now = Clock::Get().SteadyMillis();
    if (left(lastPrunedAt, PruneMillis) == 0) {
      GTRACE(StreamsClient, DEBUG, "TopicMetadatRefresher: pruning idle topics");
      lastPrunedAt = now;
      PruneIdleTopics();
    }
    const bool refreshAll = left(lastRefreshedAt, age) == 0;
    if (refreshAll) {
      GTRACE(StreamsClient, DEBUG, "TopicMetadatRefresher: refreshing all topics");
      lastRefreshedAt = now;
    }
    RefreshTopics(refreshAll);
    now = Clock::Get().SteadyMillis();
  }
}

void ProducerTopics::Tell(const std::vector<TopicNews>& news) {
  if (!observer_ || news.empty()) return;
  const CallbackScope scope(producer_);
  observer_(news);
}

void ProducerTopics::PruneIdleTopics() {
  std::vector<TopicNews> pruned;
  {
    Hold hold(topicHashMapMtx_);
    const int limit = topicHashMap_.size() > ManyTopics ? IdlePassesOfMany : IdlePasses;
    for (auto next = topicHashMap_.begin(); next != topicHashMap_.end();) {
      const Entry entry = next++->second;
      if (entry->CountIdlePass() < limit || !entry->CheckAllFeedsEmpty()) continue;
      GTRACE(StreamsClient, DEBUG, "Deleting idle topic (been inactive for %d sec or more): %s",
             limit * PruneMillis / 1000, entry->topicFullName());
      pruned.push_back({entry->topicFullName(), 0});
      RemoveLocked(entry, false);
    }
  }
  Tell(pruned);
}

std::vector<ProducerTopics::Entry> ProducerTopics::TakeTopicsToRefresh(bool refreshAll) {
  std::set<std::string> requested;
  {
    Hold hold(topicMetadataRefresherMtx_);
    requested.swap(topicMetadataRefreshTopicList_);
  }
  std::vector<Entry> entries;
  Hold hold(topicHashMapMtx_);
  if (refreshAll) {
    for (const auto& [name, entry] : topicHashMap_) entries.push_back(entry);
    return entries;
  }
  for (const std::string& name : requested) {
    if (Entry entry = FindLocked(name)) {
      entries.push_back(std::move(entry));
    } else {
      GTRACE(StreamsClient, ERROR, "TopicEntry not found for requested refresh topic %s", name);
    }
  }
  return entries;
}

void ProducerTopics::RefreshTopics(bool refreshAll) {
  const std::vector<Entry> all = TakeTopicsToRefresh(refreshAll);
  std::map<std::string_view, std::vector<Entry>> streams;
  for (const Entry& entry : all) streams[entry->streamName()].push_back(entry);
  GTRACE(StreamsClient, DEBUG,
         "TopicMetadataRefresher: collected %d streams %d topics, refreshAll %d", streams.size(),
         all.size(), refreshAll);

  for (const auto& [streamName, entries] : streams) {
    GTRACE(StreamsClient, DEBUG, "Start refresh topic meta entry for stream %s, numtopics %d",
           PrintableName(streamName), entries.size());
    std::span<const Entry> left = entries;
    while (!left.empty() && !topicMetadataRefresher_.stopping()) {
      const auto batch = left.first(std::min(left.size(), TopicsInRead));
      left = left.subspan(batch.size());
      std::vector<TopicNews> news;
      if (!RefreshBatch(batch, &news)) break;
      Tell(news);
    }
  }
}

// False if their stream can't be opened.
bool ProducerTopics::RefreshBatch(std::span<const Entry> entries, std::vector<TopicNews>* news) {
  StreamScope stream(producer_, entries.front()->streamName());
  if (const int err = stream.error()) {
    GTRACE(StreamsClient, ERROR, "TopicMetadataRefresher: error opening stream %s (%d)",
           PrintableName(entries.front()->streamName()), err);
    return false;
  }
  std::vector<std::string_view> names;
  for (const Entry& entry : entries) names.push_back(entry->topicName());
  std::vector<QuibraTopicMetaEntry> records(entries.size());
  std::vector<int> errs(entries.size());
  producer_->LookupTopicMetaEntries(stream, names, false, records.data(), errs.data());

  Hold hold(topicHashMapMtx_);
  for (size_t i = 0; i < entries.size(); ++i) {
    const Entry& entry = entries[i];
    const int err = stream.EndsWith(errs[i]);
    if (entry->isClosed()) continue;
    const bool isOfOtherTable = err == 0 && entry->fid() != stream.info()->fid_;
    if (err == 0 && !isOfOtherTable) {
      // The application is told what it was, and learns the rest when it asks.
      news->push_back({entry->topicFullName(), entry->numFeeds()});
      entry->UpdateTopicMetaEntry(records[i]);
      continue;
    }
    GTRACE(StreamsClient, ERROR, "LookupTopicMetaEntries for topic %s hit error %d",
           entry->topicFullName(), isOfOtherTable ? ESTALE : err);
    // Any other error says nothing about the topic.
    if (isOfOtherTable || err == ENOENT) RemoveLocked(entry, true);
  }
  return true;
}

}  // namespace vorl::fs
