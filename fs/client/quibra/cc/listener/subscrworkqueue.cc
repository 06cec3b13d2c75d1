// A group member's subscriptions, stream by stream.

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Subscrworkqueue;

// Whether `update` is older than the assignment with this `seq`. An error has no number, so it is
// never older. Nor is it if the topic was made anew, for then the numbers may begin at 1 again. If
// one of the two assignments lacks a uniq, it may be for a former topic. So `update` counts as
// older then, but the server has to be asked again.
bool IsBehind(const TopicUpdate& update, uint32_t topicUniq, int64_t seq) {
  const bool isOlder = update.topicUniq == topicUniq && update.updateSeqNum < seq;
  return update.err == 0 && (isOlder || !update.topicUniq || !topicUniq);
}

TopicUpdate UpdateOf(const TopicRef& topic, const TopicSubscription& assignment) {
  if (const uint32_t err = assignment.error()) {
    return {.topic = topic, .err = err <= INT32_MAX ? static_cast<int>(err) : EPROTO};
  }
  GTRACE(StreamsListener, DEBUG, "Server assignSeqNum %ld, nFeeds %d", assignment.assignseqnum(),
         assignment.feedids_size());
  return {.topic = topic,
          .topicUniq = static_cast<uint32_t>(assignment.topicuniq()),
          .updateSeqNum = assignment.assignseqnum(),
          .feedArr = {assignment.feedids().begin(), assignment.feedids().end()},
          .newTopic = assignment.newtopic()};
}

}  // namespace

// The queue.

void Group::EnqueueSubscriptionWorkItemLocked(SubscriptionWorkItemType type,
                                              const std::string& streamName,
                                              std::vector<TopicRef> topics, bool isSubscribes) {
  Stream* const stream = &*perStreamSubscrWorkQMap_.try_emplace(streamName).first;
  SubscrWorkQueue& queue = stream->second;
  // Such items are queued again every second. Only one of them may wait, or they would pile up
  // while a server or a callback takes long.
  if (type == FULL_DISCOVERY || topics.empty()) {
    std::erase_if(queue.waiting, [type](const SubscrWorkItem& item) {
      return item.type == type && (type == FULL_DISCOVERY || item.topicList.empty());
    });
  }
  // The program may change its subscription faster than the server answers, or while a callback
  // takes long. The server needn't hear of the changes in between.
  const auto wasNeverAskedFor = [&queue](const TopicRef& topic) {
    const auto member = queue.topics.find(topic->topicName_);
    return topic->dropped_ && (member == queue.topics.end() || member->second.topic != topic);
  };
  std::erase_if(queue.waiting, [&](const SubscrWorkItem& item) {
    const std::vector<TopicRef>& left = item.topicList;
    if (left.empty() || !std::all_of(left.begin(), left.end(), wasNeverAskedFor)) return false;
    if (item.isSubscribes) listener_->subscriptions().EndSubscribeLocked();
    return true;
  });
  GTRACE(StreamsListener, DEBUG, "Created wi with %d topics. type %d", topics.size(), int{type});
  if (!queue.workInProgress) listener_->RunOnPool([this, stream] { RunQueue(stream); });
  queue.workInProgress = true;
  queue.waiting.push_back({type, std::move(topics), isSubscribes});
  if (isSubscribes) listener_->subscriptions().BeginSubscribeLocked();
}

void Group::RunQueue(Stream* stream) {
  SubscrWorkQueue& queue = stream->second;
  StreamRef closed;
  ListenerLock lock = listener_->Lock();
  while (!queue.waiting.empty()) {
    const SubscrWorkItem item = std::move(queue.waiting.front());
    queue.waiting.pop_front();
    while (!listener_->closedLocked() || item.type == UNSUBSCRIBE_TOPICS) {
      lock.unlock();
      const int err = CodeOf([&] { return DoWork(stream, item), 0; });
      lock.lock();
      if (!err) break;
      queue.askAgain = true;
      listener_->PauseLocked(lock);
    }
    if (item.isSubscribes) listener_->subscriptions().EndSubscribeLocked();
  }
  queue.workInProgress = false;
  idleCV_.notify_all();
  if (!queue.topics.empty()) return;
  // There must be no more heartbeats: if an unsubscription has failed, they would keep the
  // subscription alive.
  queue.server = {};
  closed = std::move(queue.sinfo);
  if (!queue.leaving.empty()) return;
  GTRACE(StreamsListener, DEBUG, "deleting subsc Q for %s", stream->first);
  perStreamSubscrWorkQMap_.erase(perStreamSubscrWorkQMap_.find(stream->first));
}

void Group::SayFarewellLocked(ListenerLock& lock) {
  for (const auto& [streamName, queue] : perStreamSubscrWorkQMap_) {
    // If an unsubscription has failed, the next heartbeat would send it again. But there is none
    // after the close, so it is sent again here.
    if (!queue.leaving.empty()) EnqueueSubscriptionWorkItemLocked(UNSUBSCRIBE_TOPICS, streamName);
  }
  const auto isBusy = [](const Stream& stream) { return stream.second.workInProgress; };
  const WriteQueue::BlockingScope blocking;
  Clock& clock = Clock::Get();
  clock.IdleUntil(lock, idleCV_, clock.SteadyMillis() + ListenerImpl::momentMillis, [&] {
    return std::none_of(perStreamSubscrWorkQMap_.begin(), perStreamSubscrWorkQMap_.end(), isBusy);
  });
}

void Group::DoWork(Stream* stream, const SubscrWorkItem& item) {
  if (item.type == UNSUBSCRIBE_TOPICS) return Unsubscribe(stream, item);
  const int err = item.type == PROCESS_UPDATE ? 0 : Subscribe(stream, item);
  ProcessUpdateWorkItems(stream);
  if (!err) Acknowledge(stream);
}

// Requests.

// Sends a subscription request. Answers 0, or the true cause of a failure.
int Group::ProcessSubscriptionRequest(const std::string& streamName, SubscriptionRequest* request,
                                      SubscriptionResponse* reply, StreamRef* sinfo) {
  request->set_listenergrpid(listener_->config().groupId_);
  request->set_clientpid(getpid());
  GTRACE(StreamsListener, DEBUG, "Full rediscovery rpc %d for %s", request->fulldiscovery(),
         streamName);
  for (const std::string& topic : request->subscriptiontopics()) {
    GTRACE(StreamsListener, DEBUG, "sending subscription request for topic %s", topic);
  }
  for (const std::string& topic : request->unsubscriptiontopics()) {
    GTRACE(StreamsListener, DEBUG, "sending unsubscription request for topic %s", topic);
  }
  const auto send = [&] {
    // The stream is opened before the request, so that an assignment of an old table is never taken
    // for one of a new table.
    int cause = listener_->subscriptions().OpenStream(streamName, sinfo);
    if (cause) return cause;
    request->set_clientid(listener_->ClientId());
    reply->Clear();
    listener_->QuibraSubscriptionRequest(streamName, request, reply, &cause);
    return cause;
  };
  int err = send();
  // The meta tablet has moved, or the stream was made anew; both are looked up afresh now.
  if (err == ESTALE || err == ERANGE) err = send();
  if (err) GTRACE(StreamsListener, DEBUG, "Got an err %d from ProcessSubscriptionRequest", err);
  return err;
}

int Group::Subscribe(Stream* stream, const SubscrWorkItem& item) {
  auto& [streamName, queue] = *stream;
  SubscriptionRequest request;
  ListenerLock lock = listener_->Lock();
  const Tick sentAt = ++tick_;
  for (const TopicRef& topic : item.topicList) {
    if (topic->dropped_) continue;
    request.add_subscriptiontopics(topic->topicName_);
    Membership& member = queue.topics[topic->topicName_];
    if (member.topic != topic) member = {.topic = topic, .askedAt = sentAt};
    queue.leaving.erase(topic->topicName_);
  }
  if (request.subscriptiontopics().empty()) return 0;
  request.set_listenerid(listener_->listenerIdLocked());
  request.set_fulldiscovery(item.type == FULL_DISCOVERY);
  lock.unlock();

  SubscriptionResponse reply;
  StreamRef sinfo;
  const int err = ProcessSubscriptionRequest(streamName, &request, &reply, &sinfo);
  if (!err) UpdateStreamHeartbeatWI(stream, sinfo);

  const ListenerLock again = listener_->Lock();
  if (!err) {
    for (const TopicSubscription& assignment : reply.subscriptions()) {
      const auto member = queue.topics.find(assignment.topic());
      if (member != queue.topics.end()) {
        InstallLocked(&queue, &member->second, assignment, sentAt);
      } else {
        GTRACE(StreamsListener, ERROR, "Server sent an unknown topic %s",
               PrintableName(assignment.topic()));
      }
    }
    return 0;
  }
  GTRACE(StreamsListener, DEBUG,
         "Got a %d error from server, calling full rediscovery for  stream %s", err, streamName);
  if (item.type != FULL_DISCOVERY) {
    listener_->subscriptions().RefreshLaterLocked(streamName, 0);
    return err;
  }
  queue.askAgain = true;
  if (!GivesUp(err)) return err;
  for (auto& [name, member] : queue.topics) member.pending = {.topic = member.topic, .err = err};
  return err;
}

// Leaves topics. Their partitions are revoked before the server gives them to others, so that the
// next owner starts where the revoke callback has committed.
void Group::Unsubscribe(Stream* stream, const SubscrWorkItem& item) {
  auto& [streamName, queue] = *stream;
  if (!item.topicList.empty()) {
    const SubscriptionTurn turn(listener_);
    for (const TopicRef& topic : item.topicList) {
      if (!turn.error()) listener_->subscriptions().RevokeTopic(turn, topic);
    }
  }
  SubscriptionRequest request;
  ListenerLock lock = listener_->Lock();
  for (const TopicRef& topic : item.topicList) {
    queue.topics.erase(topic->topicName_);
    queue.leaving.insert(topic->topicName_);
  }
  if (queue.leaving.empty()) return;
  for (const std::string& topic : queue.leaving) request.add_unsubscriptiontopics(topic);
  request.set_listenerid(listener_->listenerIdLocked());
  request.set_fulldiscovery(false);
  lock.unlock();

  SubscriptionResponse reply;
  StreamRef sinfo;
  const int err = ProcessSubscriptionRequest(streamName, &request, &reply, &sinfo);
  if (err && !GivesUp(err)) return;
  const ListenerLock again = listener_->Lock();
  queue.leaving.clear();
}

void Group::UpdateStreamHeartbeatWI(Stream* stream, StreamRef sinfo) {
  auto& [streamName, queue] = *stream;
  RpcBindingAndClusterClient server;
  Fid metaTablet;
  const int err =
      listener_->FindMetaServerBinding(streamName, &server.first, &server.second, &metaTablet);
  const bool isSnapshot = listener_->subscriptions().IsSnapshot(sinfo);

  const ListenerLock lock = listener_->Lock();
  if (queue.sinfo && queue.sinfo->fid_ != sinfo->fid_) {
    // Nothing that the former table's server has said, or will say, counts for this one.
    for (auto& [name, member] : queue.topics) {
      member.pending.reset();
      member.unacknowledged.reset();
    }
    queue.server = {};
  }
  queue.sinfo.swap(sinfo);
  queue.isSnapshot = isSnapshot;
  if (err) {
    queue.askAgain = true;
    return;
  }
  queue.server = server;
  queue.metaTablet = metaTablet;
}

// Assignments.

void Group::InstallLocked(SubscrWorkQueue* queue, Membership* member,
                          const TopicSubscription& assignment, Tick sentAt) {
  // The assignment is for an earlier subscription to a topic of this name.
  if (sentAt < member->askedAt) return;
  TopicUpdate update = UpdateOf(member->topic, assignment);
  const std::optional<TopicUpdate>& pending = member->pending;
  if (pending && pending->err == 0 && update.err == 0) {
    // If one of the two lacks a uniq, it may be for a former topic, whose numbers say nothing.
    const bool isUnclear = !update.topicUniq != !pending->topicUniq;
    queue->askAgain |= isUnclear;
    const bool isComparable = isUnclear || update.topicUniq == pending->topicUniq;
    if (isComparable && update.updateSeqNum <= pending->updateSeqNum) return;
  }
  member->pending = std::move(update);
  member->pendingSince = sentAt;
}

void Group::ProcessUpdateWorkItems(Stream* stream) {
  SubscrWorkQueue& queue = stream->second;
  const auto hasUpdate = [](const auto& entry) { return entry.second.pending.has_value(); };
  {
    const ListenerLock lock = listener_->Lock();
    if (std::none_of(queue.topics.begin(), queue.topics.end(), hasUpdate)) return;
  }
  StreamRef sinfo;
  const SubscriptionTurn turn(listener_);
  if (turn.error()) return;

  std::vector<TopicUpdate> updates;
  ListenerLock lock = listener_->Lock();
  updates.reserve(queue.topics.size());
  sinfo = queue.sinfo;
  for (auto& [name, member] : queue.topics) {
    std::optional<TopicUpdate> update = std::exchange(member.pending, std::nullopt);
    const ListenerTopicEntry& topic = *member.topic;
    if (!update || topic.dropped_) continue;
    // A later assignment was applied while the request or heartbeat that has brought this one was
    // under way.
    if (member.appliedAt > member.pendingSince &&
        IsBehind(*update, topic.topicUniq_, topic.updateSeqNum_)) {
      queue.askAgain |= !update->topicUniq || !topic.topicUniq_;
      continue;
    }
    GTRACE(StreamsListener, DEBUG, "%s:Processing for topic %s updateSeqNum %ld",
           listener_->listenerIdLocked(), name, update->updateSeqNum);
    updates.push_back(std::move(*update));
  }
  lock.unlock();
  listener_->subscriptions().UpdateTopics(turn, sinfo, queue.isSnapshot, updates);

  const ListenerLock again = listener_->Lock();
  for (const TopicUpdate& update : updates) {
    // The topic may have been dropped before UpdateTopics() could revoke what the server has taken
    // away. An acknowledgement would say that it is revoked; the unsubscription will.
    if (update.topic->dropped_) continue;
    Membership& member = queue.topics.at(update.topic->topicName_);
    if (update.applied) {
      member.appliedAt = ++tick_;
      member.unacknowledged = update.updateSeqNum;
    } else {
      queue.askAgain = true;
    }
  }
}

void Group::Acknowledge(Stream* stream) {
  auto& [streamName, queue] = *stream;
  SubscriptionUpdateAck ack;
  ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) return;
  for (const auto& [name, member] : queue.topics) {
    if (!member.unacknowledged) continue;
    TopicSubscription* const topicAck = ack.add_topicacks();
    topicAck->set_topic(name);
    topicAck->set_assignseqnum(*member.unacknowledged);
  }
  if (ack.topicacks().empty()) return;
  ack.set_listenerid(listener_->listenerIdLocked());
  ack.set_listenergrpid(listener_->config().groupId_);
  lock.unlock();
  if (listener_->QuibraSubscriptionAck(streamName, &ack) != 0) return;
  lock.lock();
  for (auto& [name, member] : queue.topics) member.unacknowledged.reset();
}

}  // namespace vorl::fs
