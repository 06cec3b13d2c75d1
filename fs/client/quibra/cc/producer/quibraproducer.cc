#include "fs/client/quibra/cc/producer/quibraproducer.h"

#include <algorithm>
#include <cerrno>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/callback_scope.h"
#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"
#include "fs/client/quibra/cc/producer/topics.h"
#include "fs/common/host/persist.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Quibraproducer;

}  // namespace

QuibraProducer::QuibraProducer(Options options)
    : QuibraClient(options.config, ProducerMagic, options.env, options.user.userInfo,
                   options.user.creds),
      isChangelog_(options.isChangelog),
      topics_(std::make_unique<ProducerTopics>(this, std::move(options.observer))),
      timeBasedFlusher_(config_.bufferMaxMillis_, [this] { return FlushIdleBuffers(); }),
      bufferPool_(config_.bufferMaxSize_) {
  const std::string clientId = ClientId();
  GTRACE(StreamsClient, DEBUG, "QuibraProducer (client id %s) starting", clientId);
  CheckAndStartBGThreads();
  GTRACE(StreamsClient, INFO, "QuibraProducer (client id %s) %lu created", clientId, this);
}

QuibraProducer::~QuibraProducer() = default;

std::shared_ptr<QuibraProducer> QuibraProducer::Create(Options options) {
  std::shared_ptr<QuibraProducer> producer(new QuibraProducer(std::move(options)));
  return producer->self_ = producer;
}

std::shared_ptr<QuibraProducer> QuibraProducer::GetProducer(Options options) {
  std::shared_ptr<QuibraProducer> producer = Create(std::move(options));
  if (GetDefaultClusterClient() && producer->initError() == 0) return producer;
  producer->Close();
  return nullptr;
}

bool QuibraProducer::CheckAndStartBGThreads() {
  topics_->Start();
  return timeBasedFlusher_.Start();
}

int QuibraProducer::Flush() {
  const CallCount::Call call(&calls_);
  if (!call) {
    GTRACE(StreamsClient, ERROR, "Flush:  shutting down producer, cannot flush anymore.");
    return EINVAL;
  }
  const WaitForCallbacks wait(this);
  if (wait.closesCircle()) return EDEADLK;
  const std::vector<std::shared_ptr<QuibraSendBuffer>> buffers = buckets_.All();
  GTRACE(StreamsClient, DEBUG, "Flush: got all the topics to flush, number of send buffers %lu",
         buffers.size());
  std::vector<int64_t> marks;
  for (const auto& buffer : buffers) marks.push_back(buffer->BeginFlush());
  const WriteQueue::BlockingScope blocking;
  for (size_t i = 0; i < buffers.size(); ++i) buffers[i]->WaitForFlush(marks[i]);
  GTRACE(StreamsClient, DEBUG, "Flush: flushed send buffers");
  return 0;
}

int QuibraProducer::Close() {
  if (shuttingDown_.exchange(true)) return 0;
  SetMagic(NoHandle);
  calls_.Shut();
  if (const WaitForCallbacks wait(this); !wait.closesCircle()) {
    FinishClose();
  } else {
    FinishLater([this] { FinishClose(); });
  }
  return 0;
}

void QuibraProducer::FinishClose() {
  const std::shared_ptr<QuibraProducer> last = std::move(self_);
  // The records are flushed first: they needn't wait for a call or a refresh that takes its time.
  Persist([this] {
    for (const auto& buffer : buckets_.All()) buffer->BeginFlush();
    return 0;
  });
  calls_.WaitForNone();
  GTRACE(StreamsClient, DEBUG, "Close() %lu: releasing send buffers", this);
  topics_->Close();
  flushes_.WaitForNone();
  GTRACE(StreamsClient, DEBUG, "Close() %lu: waiting for time-based flusher", this);
  timeBasedFlusher_.Stop();
  GTRACE(StreamsClient, DEBUG, "Close() %lu: finished", this);
}

void QuibraProducer::GetSendBuffersSize(int* count) {
  const CallCount::Call call(&calls_);
  if (!call) {
    GTRACE(StreamsClient, DEBUG, "GetSendBufferCount: shutting down producer.");
    return;
  }
  *count += std::min(buckets_.Count(), INT32_MAX - std::max(*count, 0));
  GTRACE(StreamsClient, DEBUG, "GetSendBuffersSize: send buffer count: %d", *count);
}

int QuibraProducer::GetNumPartitions(std::string_view topicFullName, int* numPartitions) {
  uint32_t topicUniq;
  return GetNumPartitionsTopicUniqAndTag(topicFullName, numPartitions, &topicUniq, nullptr, true,
                                         false);
}

int QuibraProducer::GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName,
                                                    int* numPartitions, uint32_t* topicUniq,
                                                    QuibraTopicMetaEntryTag* tag, bool createTopic,
                                                    bool reread) {
  *numPartitions = 0;
  *topicUniq = 0;
  const CallCount::Call call(&calls_);
  if (!call) return EINVAL;
  CheckAndStartBGThreads();
  return topics_->GetNumPartitionsTopicUniqAndTag(topicFullName, numPartitions, topicUniq, tag,
                                                  createTopic, reread);
}

int QuibraProducer::MatchAndPossiblyCreateTopic(std::string_view topicFullName,
                                                const TopicSource& source, uint32_t* topicUniq) {
  const CallCount::Call call(&calls_);
  return call ? topics_->MatchAndPossiblyCreateTopic(topicFullName, source, topicUniq) : EINVAL;
}

}  // namespace vorl::fs
