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
  PROCESS_UPDATE = 3,  // sends no subscription: applies and acknowledges what waits
};

// Told what happens in a group that the consumer has joined. Called on the writer pool, one call at
// a time.
class QuibraJoinCallback {
 public:
  virtual ~QuibraJoinCallback() = default;
  // A leader has been elected.
  virtual void OnJoin(const JoinGroupInfo& info) = 0;
  // The consumer has to join again.
  virtual void OnRejoin(const JoinGroupInfo& info) = 0;
};

// A consumer as a member of its group. The server of each stream's meta tablet decides which of the
// stream's partitions this member reads:
//
//   subscription  ->  assignment  ->  applied, with callbacks  ->  acknowledged
//   heartbeat     ->  assignment that has changed  ->  the same
//
// The server gives a partition to another member only once this member has acknowledged that it has
// lost it. So nothing is acknowledged before it has been applied. Whatever fails is made up for at
// the next heartbeat.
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

  // Queues an item. The items of a stream run one at a time, in the order in which they were
  // queued. After Close() only UNSUBSCRIBE_TOPICS still does something. If the item `isSubscribes`,
  // the first poll after the subscription waits for it.
  void EnqueueSubscriptionWorkItemLocked(SubscriptionWorkItemType type,
                                         const std::string& streamName,
                                         std::vector<TopicRef> topics = {},
                                         bool isSubscribes = false);
  // Call this after the close. Waits until each server has heard which topics the member leaves,
  // but only for a moment. A server that hasn't heard it keeps the partitions from the other
  // members until it misses this one's heartbeats.
  void SayFarewellLocked(ListenerLock& lock);

  // Heartbeats and the join (metaserverhbworkitem.cc).

  // Starts the heartbeats that are due, and other work that has failed before. Waits for nothing.
  void Heartbeat();
  // Joins a group, through the consumer's default stream. The member id that the answer gives is
  // the consumer's listener id from now on. Every failure is told as a JoinStatus. `callback` may
  // be null.
  JoinGroupResponse Join(const JoinGroupDesc& desc, std::shared_ptr<QuibraJoinCallback> callback);

 private:
  using RpcBindingAndClusterClient = std::pair<RpcBinding*, ClusterClient*>;
  // A number that rises with each request, each heartbeat and each update that is applied. It tells
  // which came first.
  using Tick = uint64_t;

  struct SubscrWorkItem {
    SubscriptionWorkItemType type;
    std::vector<TopicRef> topicList;
    bool isSubscribes;
  };

  // A topic for which the server has been asked for partitions.
  struct Membership {
    TopicRef topic;
    Tick askedAt = 0;  // when the server was first asked
    Tick appliedAt = 0;
    std::optional<TopicUpdate> pending = {};
    Tick pendingSince = 0;  // when the request or heartbeat was sent that has brought it
    std::optional<int64_t> unacknowledged = {};
  };

  struct SubscrWorkQueue {
    std::deque<SubscrWorkItem> waiting;
    bool workInProgress = false;

    NameMap<Membership> topics;     // by their own names
    std::set<std::string> leaving;  // topics whose end the server hasn't confirmed
    bool askAgain = false;

    // What the last successful request has found. While `server` has no binding, there are no
    // heartbeats.
    StreamRef sinfo;
    bool isSnapshot = false;
    RpcBindingAndClusterClient server;
    Fid metaTablet;
  };
  using Queues = std::map<std::string, SubscrWorkQueue>;
  // A stream's name and queue. The entry stays in the map while work is in progress.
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
  void InstallLocked(SubscrWorkQueue* queue, Membership* member,
                     const TopicSubscription& assignment, Tick sentAt);
  void ProcessUpdateWorkItems(Stream* stream);
  void Acknowledge(Stream* stream);

  // metaserverhbworkitem.cc
  void CatchUpLocked(Stream* stream);
  int Send(const RpcBindingAndClusterClient& server, ListenerLock& lock, HeartbeatRequest* request,
           HeartbeatResponse* reply, MetaServerHBWorkItem* item);
  // Has the pool run `send`, unless the last heartbeat of this item is still under way.
  void RunOneLocked(MetaServerHBWorkItem* item, std::function<void()> send);
  // Call this after heartbeats for this container have failed. If another server has taken over the
  // container, the member turns to that one. Waits for nothing.
  void SeekSuccessorLocked(const RpcBindingAndClusterClient& server, uint32_t cid);
  void FollowSuccessor(const RpcBindingAndClusterClient& server, uint32_t cid);
  void SendHeartbeat(const RpcBindingAndClusterClient& server);
  void TakeNewsLocked(const RpcBindingAndClusterClient& server, const SubscriptionResponse& news,
                      Tick sentAt);
  // Finds the server for the heartbeats of the join. If it is `lost`, which may be null, its
  // location is looked up afresh.
  int InitJoinerHBWorkItem(const RpcBinding* lost);
  void SendJoinHeartbeat();
  void CheckAndInvokeJoinCallback(ListenerLock& lock, const JoinGroupInfo& info);

  ListenerImpl* const listener_;

  Queues perStreamSubscrWorkQMap_;
  std::condition_variable idleCV_;  // a queue has no work in progress any more
  std::map<RpcBindingAndClusterClient, MetaServerHBWorkItem> perServerHBWorkItemMap_;
  // The servers and containers for which FollowSuccessor() is under way.
  std::set<std::pair<RpcBindingAndClusterClient, uint32_t>> seeking_;
  Tick tick_ = 0;

  RpcBindingAndClusterClient joinServer_;  // without a binding until a join has succeeded
  uint32_t joinCid_ = 0;                   // the container of its meta tablet
  MetaServerHBWorkItem joinerHBWorkItem_;
  std::shared_ptr<QuibraJoinCallback> joinCallback_;
  uint64_t groupGenerationID_ = 0;
};

}  // namespace vorl::fs
