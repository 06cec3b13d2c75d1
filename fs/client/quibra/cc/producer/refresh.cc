// Reads the records of a producer's topics again, and forgets idle topics.
#include <algorithm>
#include <cerrno>
#include <iterator>
#include <utility>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/producertopicentry.h"
#include "fs/client/quibra/cc/producer/topics.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ProducerRefresh;

using Hold = std::lock_guard<std::mutex>;

constexpr uint64_t PruneMillis = 5000;
constexpr uint64_t LeastPauseMillis = 1000;
constexpr size_t TopicsInRead = 100;

// A topic is forgotten after IdlePasses passes in a row without a record. If there are more than
// ManyTopics topics, IdlePassesOfMany are enough.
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
    TellNews();
    now = Clock::Get().SteadyMillis();
  }
}

// topicHashMapMtx_ is held, so the news are in the order in which the topics have changed.
void ProducerTopics::AddNewsLocked(std::vector<TopicNews> news) {
  Hold hold(topicMetadataRefresherMtx_);
  if (!news.empty()) news_.push_back(std::move(news));
}

void ProducerTopics::TellNews() {
  std::vector<std::vector<TopicNews>> untold;
  {
    Hold hold(topicMetadataRefresherMtx_);
    untold.swap(news_);
  }
  if (!observer_ || untold.empty()) return;
  const CallbackScope scope(producer_, CallbackScope::OfProducer);
  for (const std::vector<TopicNews>& news : untold) observer_(news);
}

void ProducerTopics::PruneIdleTopics() {
  std::vector<TopicNews> pruned;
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
  AddNewsLocked(std::move(pruned));
}

// Takes topics off the list of those whose records are to be read again. A topic stays on the list
// while topics of its stream are just being read.
ProducerTopics::StreamTopics ProducerTopics::TakeTopicsToRefresh(bool refreshAll) {
  StreamTopics streams;
  Hold hold(topicHashMapMtx_);
  Hold holdList(topicMetadataRefresherMtx_);
  std::set<std::string>& list = topicMetadataRefreshTopicList_;
  if (refreshAll) {
    for (const auto& [name, entry] : topicHashMap_) list.insert(name);
  }
  for (auto next = list.begin(); next != list.end();) {
    const auto name = next++;
    const Entry entry = FindLocked(*name);
    if (entry && streamsInRefresh_.contains(entry->streamName())) continue;
    if (entry) {
      streams[std::string(entry->streamName())].push_back(entry);
    } else {
      GTRACE(StreamsClient, ERROR, "TopicEntry not found for requested refresh topic %s", *name);
    }
    list.erase(name);
  }
  return streams;
}

// While this object lives, the stream's topics are being read, and the refresher leaves them alone.
class ProducerTopics::StreamInRefresh {
 public:
  StreamInRefresh(ProducerTopics* topics, const std::string& name)
      : topics_(topics), producer_(topics->producer_->shared_from_this()), name_(name) {
    Hold hold(topics->topicMetadataRefresherMtx_);
    topics->streamsInRefresh_.insert(name);
  }
  ~StreamInRefresh() {
    {
      Hold hold(topics_->topicMetadataRefresherMtx_);
      topics_->streamsInRefresh_.erase(name_);
    }
    topics_->topicMetadataRefresher_.Wake();
  }
  StreamInRefresh(const StreamInRefresh&) = delete;
  StreamInRefresh& operator=(const StreamInRefresh&) = delete;

 private:
  ProducerTopics* const topics_;
  const std::shared_ptr<QuibraProducer> producer_;
  const std::string name_;
};

void ProducerTopics::RefreshTopics(bool refreshAll) {
  StreamTopics streams = TakeTopicsToRefresh(refreshAll);
  GTRACE(StreamsClient, DEBUG, "TopicMetadataRefresher: collected %d streams, refreshAll %d",
         streams.size(), refreshAll);
  for (auto& [streamName, entries] : streams) {
    // The work names no server here, because it may have to open the stream on one server and read
    // the topics from another. Each request tells the pool which server it waits for.
    StartOnPool({.lane = WriteQueue::Streams, .user = nullptr},
                [this, inRefresh = std::make_shared<const StreamInRefresh>(this, streamName),
                 entries = std::move(entries)] { RefreshStream(entries); });
  }
}

void ProducerTopics::RefreshStream(std::span<const Entry> entries) {
  GTRACE(StreamsClient, DEBUG, "Start refresh topic meta entry for stream %s, numtopics %d",
         PrintableName(entries.front()->streamName()), entries.size());
  while (!entries.empty() && !topicMetadataRefresher_.stopping()) {
    const auto batch = entries.first(std::min(entries.size(), TopicsInRead));
    entries = entries.subspan(batch.size());
    bool goesOn = false;
    CodeOf([&] { return goesOn = RefreshBatch(batch), 0; });
    if (!goesOn) break;
  }
}

// False if their stream can't be opened.
bool ProducerTopics::RefreshBatch(std::span<const Entry> entries) {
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

  std::vector<TopicNews> news;
  Hold hold(topicHashMapMtx_);
  for (size_t i = 0; i < entries.size(); ++i) {
    const Entry& entry = entries[i];
    if (entry->isClosed()) continue;
    const bool isOfOtherTable = errs[i] == 0 && entry->fid() != stream.info()->fid_;
    if (errs[i] == 0 && !isOfOtherTable) {
      // The observer gets the number of partitions from before this read. The application learns
      // the new number when it asks for it.
      news.push_back({entry->topicFullName(), entry->numFeeds()});
      entry->UpdateTopicMetaEntry(records[i]);
      continue;
    }
    GTRACE(StreamsClient, ERROR, "LookupTopicMetaEntries for topic %s hit error %d",
           entry->topicFullName(), isOfOtherTable ? ESTALE : errs[i]);
    // Any other error says nothing about the topic.
    if (isOfOtherTable || errs[i] == ENOENT) RemoveLocked(entry, true);
  }
  AddNewsLocked(std::move(news));
  return true;
}

}  // namespace vorl::fs
