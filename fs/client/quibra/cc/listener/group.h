#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/client/quibra/cc/listener/listenertopicentry.h"

namespace vorl::fs {

class HeartbeatRequest;
class HeartbeatResponse;
class JoinGroupDesc;
class JoinGroupInfo;
class TopicSubscription;

enum SubscriptionWorkItemType {
  SUBSCRIBE_TOPICS = 0,
  UNSUBSCRIBE_TOPICS = 1,
  FULL_DISCOVERY = 2,  // names all topics of its stream
  PROCESS_UPDATE = 3,  // asks nothing: applies and acknowledges what waits for that
};

// Hears how a group that the consumer has joined is doing. Called on the writer pool, one
// call at a time.
class QuibraJoinCallback {
 public:
  virtual ~QuibraJoinCallback() = default;
  // A leader has been elected.
  virtual void OnJoin(const JoinGroupInfo& info) = 0;
  // The consumer has to join again.
  virtual void OnRejoin(const JoinGroupInfo& info) = 0;
};

// A consumer as a member of its group. The server of each stream's meta tablet decides which
// partitions it reads:
//
//   subscription  ->  assignment  ->  applied, with callbacks  ->  acknowledged
//   heartbeat     ->  assignment that has changed  ->  the same
//
// The server hands a partition on only when its loss has been acknowledged, so nothing is
// acknowledged before it is applied. Whatever fails is made up for at the next heartbeat pass.
//
// Part of a ListenerImpl, under its listenerMtx_. Requests and heartbeats run on the writer
// pool. Heartbeats never wait for subscriptionMtx_.
class Group {
 public:
  static constexpr int64_t HeartbeatMillis = 1000;
  // After more failures in a row than this, a server counts as lost.
  static constexpr int kMissedHBThreshold = 10;

  explicit Group(ListenerImpl* listener) : listener_(listener) {}

  // Subscriptions (subscrworkqueue.cc).

  // The items of a stream run one at a time, in this order. After Close only those that
  // unsubscribe do anything. `isSubscribes`: a first poll waits for it.
  void EnqueueSubscriptionWorkItemLocked(SubscriptionWorkItemType type,
                                         const std::string& streamName,
                                         std::vector<TopicRef> topics = {},
                                         bool isSubscribes = false);
  // After Close: until each server has heard what it leaves, or for a moment. One that hasn't
  // keeps the partitions from the others for as long as it takes to miss the member.
  void SayFarewellLocked(ListenerLock& lock);

  // Heartbeats and the join (metaserverhbworkitem.cc).

  // One pass. It only starts work.
  void Heartbeat();
  // Through the consumer's default stream. The member id that it gets is its listener id from
  // now on. Every failure is a JoinStatus. `callback` may be null.
  JoinGroupResponse Join(const JoinGroupDesc& desc, std::shared_ptr<QuibraJoinCallback> callback);

 private:
  using RpcBindingAndClusterClient = std::pair<RpcBinding*, ClusterClient*>;
  // Orders what is applied, and the starts of heartbeats.
  using Tick = uint64_t;

  struct SubscrWorkItem {
    SubscriptionWorkItemType type;
    std::vector<TopicRef> topicList;
    bool isSubscribes;
  };

  // A topic that the server has been asked for.
  struct Membership {
    TopicRef topic;
    Tick askedAt = 0;  // first
    Tick appliedAt = 0;
    std::optional<TopicUpdate> pending = {};
    Tick pendingSince = 0;  // when its request or heartbeat left
    std::optional<int64_t> unacknowledged = {};
  };

  struct SubscrWorkQueue {
    std::deque<SubscrWorkItem> waiting;
    bool workInProgress = false;

    NameMap<Membership> topics;     // by their own names
    std::set<std::string> leaving;  // topics whose end the server hasn't confirmed
    bool askAgain = false;

    // As of the last request that succeeded. Without a binding there are no heartbeats.
    StreamRef sinfo;
    bool isSnapshot = false;
    RpcBindingAndClusterClient server;
    Fid metaTablet;
  };
  using Queues = std::map<std::string, SubscrWorkQueue>;
  // A stream's name and queue. It stays while work is in progress.
  using Stream = Queues::value_type;

  struct MetaServerHBWorkItem {
    int missedServerHB = 0;
    bool hbEnqueued = false;
  };

  // subscrworkqueue.cc
  void RunQueue(Stream* stream);
  void DoWork(Stream* stream, const SubscrWorkItem& item);
  int Subscribe(Stream* stream, const SubscrWorkItem& item);
  void Unsubscribe(Stream* stream, const SubscrWorkItem& item);
  int ProcessSubscriptionRequest(const std::string& streamName, SubscriptionRequest* request,
                                 SubscriptionResponse* reply, StreamRef* sinfo);
  void UpdateStreamHeartbeatWI(Stream* stream, StreamRef sinfo);
  void InstallLocked(Membership* member, const TopicSubscription& assignment, Tick sentAt);
  void ProcessUpdateWorkItems(Stream* stream);
  void Acknowledge(Stream* stream);

  // metaserverhbworkitem.cc
  void CatchUpLocked(Stream* stream);
  int Send(const RpcBindingAndClusterClient& server, ListenerLock& lock, HeartbeatRequest* request,
           HeartbeatResponse* reply, MetaServerHBWorkItem* item);
  // Unless the last one is still under way.
  void RunOneLocked(MetaServerHBWorkItem* item, std::function<void()> send);
  void SendHeartbeat(const RpcBindingAndClusterClient& server);
  void TakeNewsLocked(const RpcBindingAndClusterClient& server, const SubscriptionResponse& news,
                      Tick sentAt);
  // `lost` is a server that is to be looked up afresh; it may be null.
  int InitJoinerHBWorkItem(const RpcBinding* lost);
  void SendJoinHeartbeat();
  void CheckAndInvokeJoinCallback(ListenerLock& lock, const JoinGroupInfo& info);

  ListenerImpl* const listener_;

  Queues perStreamSubscrWorkQMap_;
  std::condition_variable idleCV_;  // a queue has no work in progress any more
  std::map<RpcBindingAndClusterClient, MetaServerHBWorkItem> perServerHBWorkItemMap_;
  Tick tick_ = 0;

  RpcBindingAndClusterClient joinServer_;  // without a binding until a join has succeeded
  MetaServerHBWorkItem joinerHBWorkItem_;
  std::shared_ptr<QuibraJoinCallback> joinCallback_;
  uint64_t groupGenerationID_ = 0;
};

}  // namespace vorl::fs
