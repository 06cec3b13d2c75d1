// A group member's heartbeats, and its join.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/quibra/cc/listener/group.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Metaserverhbworkitem;

// A dead server resets connections. Another one may have taken over, which doesn't know this member
// yet and gives its partitions to others. So the member asks for it soon.
bool SeemsDead(int err, int missedHeartbeats) {
  return err == ECONNRESET && missedHeartbeats > 1;
}

bool NeedOnJoinNotification(JoinStatusCode status) {
  return status == LEADER_ELECTED;
}

bool NeedOnRejoinNotification(JoinStatusCode status) {
  return status == ILLEGAL_GENERATION || status == UNKNOWN_MEMBER_ID ||
         status == REBALANCE_IN_PROGRESS;
}

}  // namespace

void Group::Heartbeat() {
  const ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) return;
  std::set<RpcBindingAndClusterClient> servers;
  for (Stream& stream : perStreamSubscrWorkQMap_) {
    CatchUpLocked(&stream);
    if (stream.second.server.first) servers.insert(stream.second.server);
  }
  std::erase_if(perServerHBWorkItemMap_, [&servers](const auto& entry) {
    if (entry.second.hbEnqueued || servers.count(entry.first)) return false;
    GTRACE(StreamsListener, INFO, "Stopping heartbeats for server %p", entry.first.first);
    return true;
  });
  for (const RpcBindingAndClusterClient& server : servers) {
    const auto [item, isNew] = perServerHBWorkItemMap_.try_emplace(server);
    if (isNew) GTRACE(StreamsListener, INFO, "Created heartbeat WI for server %p", server.first);
    RunOneLocked(&item->second, [this, server] { SendHeartbeat(server); });
  }
  if (joinServer_.first) RunOneLocked(&joinerHBWorkItem_, [this] { SendJoinHeartbeat(); });
}

void Group::RunOneLocked(MetaServerHBWorkItem* item, std::function<void()> send) {
  if (item->hbEnqueued) return;
  listener_->RunOnPool([this, item, send = std::move(send)] {
    CodeOf([&send] { return send(), 0; });
    const ListenerLock lock = listener_->Lock();
    item->hbEnqueued = false;
  });
  item->hbEnqueued = true;
}

// Does again what has failed for this stream since the last pass.
void Group::CatchUpLocked(Stream* stream) {
  auto& [streamName, queue] = *stream;
  if (queue.workInProgress) return;
  if (!queue.leaving.empty()) EnqueueSubscriptionWorkItemLocked(UNSUBSCRIBE_TOPICS, streamName);
  const auto owesAck = [](const auto& entry) { return entry.second.unacknowledged.has_value(); };
  if (queue.askAgain) {
    listener_->subscriptions().RefreshLaterLocked(streamName, 0);
    queue.askAgain = false;
  } else if (std::any_of(queue.topics.begin(), queue.topics.end(), owesAck)) {
    EnqueueSubscriptionWorkItemLocked(PROCESS_UPDATE, streamName);
  }
}

// Sends a heartbeat, with the lock released meanwhile. Counts the failures in a row.
int Group::Send(const RpcBindingAndClusterClient& server, ListenerLock& lock,
                HeartbeatRequest* request, HeartbeatResponse* reply, MetaServerHBWorkItem* item) {
  const auto [binding, cluster] = server;
  request->set_listenerid(listener_->listenerIdLocked());
  request->set_listenergrpid(listener_->config().groupId_);
  lock.unlock();
  GTRACE(StreamsListener, DEBUG, "Sending heartbeat to server %p", binding);
  int err;
  {
    const UserScope user(*listener_, cluster);
    err = user.error() ? user.error() : cluster->QuibraHeartbeat(binding, request, reply);
  }
  lock.lock();
  if (err) GTRACE(StreamsListener, DEBUG, "Got a heartbeat error %d from server %p", err, binding);
  item->missedServerHB = err ? item->missedServerHB + 1 : 0;
  return err;
}

// The location service may be away for longer than the server. So heartbeats don't wait for its
// answer: they notice at once that the server is back.
void Group::SeekSuccessorLocked(const RpcBindingAndClusterClient& server, uint32_t cid) {
  const std::pair asked(server, cid);
  if (seeking_.contains(asked)) return;
  listener_->RunOnPool([this, asked] {
    CodeOf([&] { return FollowSuccessor(asked.first, asked.second), 0; });
    const ListenerLock lock = listener_->Lock();
    seeking_.erase(asked);
  });
  seeking_.insert(asked);
}

void Group::FollowSuccessor(const RpcBindingAndClusterClient& server, uint32_t cid) {
  const RpcBinding* master = nullptr;
  {
    const UserScope user(*listener_, server.second);
    if (!user.error()) master = server.second->cidCache_.AskForMaster(cid);
  }
  if (!master || master == server.first) return;
  ListenerLock lock = listener_->Lock();
  for (const auto& [streamName, queue] : perStreamSubscrWorkQMap_) {
    if (queue.server != server || queue.metaTablet.cid() != cid) continue;
    listener_->subscriptions().RefreshLaterLocked(streamName, 0);
  }
  const bool isJoins = joinServer_ == server && joinCid_ == cid;
  lock.unlock();
  if (isJoins) InitJoinerHBWorkItem(server.first);
}

// Heartbeats for subscriptions.

void Group::SendHeartbeat(const RpcBindingAndClusterClient& server) {
  HeartbeatRequest request;
  HeartbeatResponse reply;
  request.set_hbtype(HB_SUBSCRIPTION);
  ListenerLock lock = listener_->Lock();
  MetaServerHBWorkItem& item = perServerHBWorkItemMap_.at(server);
  std::vector<std::string> streams;
  for (const auto& [streamName, queue] : perStreamSubscrWorkQMap_) {
    if (queue.server != server) continue;
    streams.push_back(streamName);
    queue.metaTablet.CopyTo(request.add_streamfids());
  }
  const Tick sentAt = ++tick_;
  const bool isDue = !streams.empty() && !listener_->closedLocked();
  const int err = isDue ? Send(server, lock, &request, &reply, &item) : 0;
  if (listener_->closedLocked()) return;
  if (!err) {
    for (const auto& news : reply.perstreamsubscrresp()) TakeNewsLocked(server, news, sentAt);
    return;
  }

  if (err != ENOENT && item.missedServerHB <= kMissedHBThreshold) {
    if (!SeemsDead(err, item.missedServerHB)) return;
    for (const FidMsg& fid : request.streamfids()) SeekSuccessorLocked(server, fid.cid());
    return;
  }
  if (err == ENOENT || (item.missedServerHB - kMissedHBThreshold) % 60 == 1) {
    GTRACE(StreamsListener, ERROR,
           "Running full rediscovery because server %p sent err %d and missHBs %d", server.first,
           err, item.missedServerHB);
  }
  for (const std::string& streamName : streams) {
    GTRACE(StreamsListener, DEBUG, "Enqueueing a work item for stream %s", streamName);
    listener_->subscriptions().RefreshLaterLocked(streamName, 0);
  }
}

void Group::TakeNewsLocked(const RpcBindingAndClusterClient& server,
                           const SubscriptionResponse& news, Tick sentAt) {
  // Links may give a stream several names, and each has its queue.
  bool isKnown = false;
  for (auto& [streamName, queue] : perStreamSubscrWorkQMap_) {
    if (queue.server != server || queue.metaTablet != news.fid()) continue;
    isKnown = true;
    if (news.status()) {
      GTRACE(StreamsListener, DEBUG, "Got stream err %s on hb response for stream %s",
             std::to_string(news.status()), streamName);
      listener_->subscriptions().RefreshLaterLocked(streamName, 0);
    } else if (!news.subscriptions().empty()) {
      for (const TopicSubscription& assignment : news.subscriptions()) {
        const auto member = queue.topics.find(assignment.topic());
        if (member == queue.topics.end()) continue;
        InstallLocked(&queue, &member->second, assignment, sentAt);
      }
      EnqueueSubscriptionWorkItemLocked(PROCESS_UPDATE, streamName);
    }
  }
  if (isKnown) return;
  GTRACE(StreamsListener, ERROR,
         "Quibraserver sent subscription updates for an unknown stream. Fid %llu.%llu.%llu",
         FID_ARGS(news.fid()));
}

// The join.

JoinGroupResponse Group::Join(const JoinGroupDesc& desc,
                              std::shared_ptr<QuibraJoinCallback> callback) {
  JoinGroupRequest request;
  JoinGroupResponse reply;
  *request.mutable_joindesc() = desc;
  if (!desc.has_groupid()) request.mutable_joindesc()->set_groupid(listener_->config().groupId_);
  if (const ListenerLock lock = listener_->Lock(); listener_->closedLocked()) {
    reply.set_joinstatus(ARGUMENTS_INVALID);
    return reply;
  }
  listener_->QuibraJoinGroupRequest(&request, &reply);
  if (reply.joinstatus() != STATUS_OK) return reply;
  {
    const ListenerLock lock = listener_->Lock();
    listener_->SetListenerIdLocked(reply.memberid());
    joinCallback_.swap(callback);
  }
  // The server is looked up at each join. The consumer may be joining again because the group has
  // another server now.
  if (InitJoinerHBWorkItem(nullptr) == 0) return reply;
  const ListenerLock lock = listener_->Lock();
  if (!joinServer_.first) reply.set_joinstatus(STREAM_UNAVAILABLE);
  return reply;
}

int Group::InitJoinerHBWorkItem(const RpcBinding* lost) {
  RpcBindingAndClusterClient server;
  Fid metaTablet;
  const auto find = [&] {
    return listener_->FindMetaServerBinding(listener_->config().consumerDefaultStreamName_,
                                            &server.first, &server.second, &metaTablet);
  };
  int err = find();
  // A heartbeat that fails doesn't correct the cached location, so that may still be the old one.
  if (!err && server.first == lost) {
    server.second->cidCache_.RemoveEntryForCid(metaTablet.cid());
    err = find();
  }
  if (err) return err;
  const ListenerLock lock = listener_->Lock();
  if (!joinServer_.first) {
    GTRACE(StreamsListener, INFO, "Created Joiner heartbeat WI for server %p", server.first);
  } else if (joinServer_ != server) {
    GTRACE(StreamsListener, INFO, "InitJoinerHBWorkItem: reinit of binding and clusterclient");
  }
  joinServer_ = server;
  joinCid_ = metaTablet.cid();
  return 0;
}

void Group::SendJoinHeartbeat() {
  HeartbeatRequest request;
  HeartbeatResponse reply;
  request.set_hbtype(HB_JOIN);
  ListenerLock lock = listener_->Lock();
  if (listener_->closedLocked()) return;
  request.set_groupgenerationid(groupGenerationID_);
  const RpcBindingAndClusterClient server = joinServer_;
  const int err = Send(server, lock, &request, &reply, &joinerHBWorkItem_);
  const bool isLost = joinerHBWorkItem_.missedServerHB > kMissedHBThreshold;
  if (err == ENOENT || isLost) {
    lock.unlock();
    InitJoinerHBWorkItem(isLost ? server.first : nullptr);
    lock.lock();
  } else if (SeemsDead(err, joinerHBWorkItem_.missedServerHB) && joinServer_ == server) {
    SeekSuccessorLocked(server, joinCid_);
  }
  if (err == ENOENT) reply.mutable_joininfo()->set_joinstatus(UNKNOWN_MEMBER_ID);
  // If the consumer has joined again meanwhile, the reply may be for its former member id.
  if ((!err || err == ENOENT) && request.listenerid() == listener_->listenerIdLocked()) {
    CheckAndInvokeJoinCallback(lock, reply.joininfo());
  }
}

void Group::CheckAndInvokeJoinCallback(ListenerLock& lock, const JoinGroupInfo& info) {
  const bool isElected = NeedOnJoinNotification(info.joinstatus());
  if (isElected) groupGenerationID_ = info.groupgenerationid();
  std::shared_ptr<QuibraJoinCallback> callback = joinCallback_;
  if (!callback || (!isElected && !NeedOnRejoinNotification(info.joinstatus()))) return;
  listener_->CallBackLocked(lock, [&] {
    isElected ? callback->OnJoin(info) : callback->OnRejoin(info);
    callback.reset();
  });
}

}  // namespace vorl::fs
