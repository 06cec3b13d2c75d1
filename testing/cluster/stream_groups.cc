/*
 * Divides the partitions of a stream's topics among the listeners of a group, and runs a separate
 * protocol in which members join a group and get a leader elected. Requests take mtx_, are checked
 * for a cut-off client and go through EnterLocked, which finds or makes the Group and drops silent
 * members. Assignments then balances against the stored topics, numbers the changes of a share and
 * repeats them in heartbeat replies until the listener acknowledges. Joiners has its own member
 * list and states. A topic's owners and last number are written to the stream, so the numbering
 * goes on when a group is made anew.
 */
#include "testing/cluster/stream_groups.h"

#include <algorithm>
#include <system_error>

#include "fs/common/rowfmt/documents/document_context.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/comparators.h"

namespace vorl::fs::standin {
namespace {

constexpr char AssignFamily[] = "partitionAssigns";

}  // namespace

// Which member reads which partitions, in one group of one stream.
class StreamGroups::Assignments {
 public:
  Assignments(const StreamGroups* service, const FidMsg& stream, std::string group)
      : service_(service), stream_(stream), group_(std::move(group)) {}

  // Returns false for a listener that hasn't subscribed or has been removed by Expire. Callers
  // answer ENOENT then.
  bool Hear(const std::string& listener, int64_t now) {
    const auto member = members_.find(listener);
    if (member != members_.end()) member->second.lastHeard = now;
    return member != members_.end();
  }

  // With full discovery the wanted list is complete, so the listener's shares in other topics go.
  // Without it, the wanted topics are added to what it has. The reply covers unsubscribed and
  // wanted topics, but not those dropped by full discovery alone.
  void Subscribe(const SubscriptionRequest& request, int64_t now, SubscriptionResponse* reply) {
    const std::string& listener = request.listenerid();
    const auto& wanted = request.subscriptiontopics();
    // This comes before any balancing, because Store looks up the client id of each share's
    // listener in members_.
    members_[listener] = {request.clientid(), now};
    for (auto& [name, topic] : topics_) {
      if (request.fulldiscovery() && std::count(wanted.begin(), wanted.end(), name) == 0) {
        topic.shares.erase(listener);
      }
    }
    for (const std::string& name : request.unsubscriptiontopics()) {
      Topic& topic = topics_[name];
      // Balancing first finds out whether the topic exists and what its last number is. Describe
      // needs the first, and the number below continues the second.
      Balance(name, &topic);
      topic.shares.erase(listener);
      // The share is already gone, so an empty one with a fresh number stands in for it in the
      // reply. The freed partitions go to others in BalanceAll below.
      Share none = {.seq = ++topic.seq};
      Describe(name, topic, &none, reply->add_subscriptions());
    }
    // A listener that subscribes again keeps its share and number, because try_emplace leaves an
    // existing entry alone.
    for (const std::string& name : wanted) topics_[name].shares.try_emplace(listener);
    BalanceAll();
    // Described after balancing, even if nothing changed, so the listener gets its full current
    // share of each wanted topic.
    for (const std::string& name : wanted) {
      Describe(name, topics_[name], &topics_[name].shares[listener], reply->add_subscriptions());
    }
  }

  // Releases the partitions whose loss the listener now knows of, and stops the repeats of its
  // latest share. The balancing at the end can then give the released partitions to others.
  void Acknowledge(const SubscriptionUpdateAck& request) {
    for (const TopicSubscription& ack : request.topicacks()) {
      const auto topic = topics_.find(ack.topic());
      if (topic == topics_.end() || !topic->second.shares.count(request.listenerid())) continue;
      Share& share = topic->second.shares[request.listenerid()];
      // An acknowledged number above all that this member was sent belongs to an earlier topic of
      // the same name. While the topic is missing, acknowledgements have no number.
      if (!share.told || (topic->second.uniq != 0 && ack.assignseqnum() > *share.told)) continue;
      // A late acknowledgement still releases what was lost up to its number. If partition 3 was
      // lost at number 7 and partition 2 at 9, then acknowledging 8 frees partition 3 alone.
      std::erase_if(share.losing,
                    [&](const auto& loss) { return loss.second <= ack.assignseqnum(); });
      // The listener has yet to learn of a newer share, so this one stays unacknowledged and
      // TellNews sends it again.
      if (topic->second.uniq != 0 && ack.assignseqnum() != share.seq) continue;
      share.isAcknowledged = true;
      // While the topic is missing the flag has to stay, because it makes the share count as
      // waiting once the topic is made.
      if (topic->second.uniq != 0) share.isNewTopic = false;
    }
    BalanceAll();
  }

  // Adds each of the listener's shares that isn't acknowledged, so a lost reply is made good by
  // the next heartbeat. Balancing first picks up topics that were made, changed or deleted since
  // the last request.
  void TellNews(const std::string& listener, SubscriptionResponse* reply) {
    BalanceAll();
    for (auto& [name, topic] : topics_) {
      const auto share = topic.shares.find(listener);
      if (share == topic.shares.end() || share->second.isAcknowledged) continue;
      Describe(name, topic, &share->second, reply->add_subscriptions());
    }
  }

  // Removes each member for which `goes` returns true. `goes` gets the member's client id and the
  // time of its last request.
  template <class Goes>
  void Expire(Goes goes) {
    // The predicate also erases the member's shares, with the partitions it was still losing.
    // Nobody has to wait for an acknowledgement from a member that is gone.
    const auto count = std::erase_if(members_, [&](const auto& member) {
      if (!goes(member.second.clientId, member.second.lastHeard)) return false;
      for (auto& [name, topic] : topics_) topic.shares.erase(member.first);
      return true;
    });
    if (count > 0) BalanceAll();
  }

  // A partition that is still being lost has no owner here, because it has left its old share and
  // Spread gives it to nobody yet.
  std::map<int, std::string> Owners(const std::string& name) {
    std::map<int, std::string> owners;
    for (const auto& [listener, share] : topics_[name].shares) {
      for (const int partition : share.partitions) owners[partition] = members_[listener].clientId;
    }
    return owners;
  }

 private:
  struct Member {
    std::string clientId;
    int64_t lastHeard;
  };
  // What one member has of a topic.
  struct Share {
    // No partition is in two shares, or in one share and any `losing` list, because Spread hands
    // out just those that neither holds.
    std::set<int> partitions = {};
    std::map<int, int64_t> losing = {};  // still the member's, until it acknowledges this number
    int64_t seq = 0;                     // 0: none yet
    std::optional<int64_t> told = {};    // the highest number that was sent to the member
    // While this is false, TellNews sends the share again.
    bool isAcknowledged = false;
    bool isNewTopic = false;  // a member was waiting for the topic when it was made
  };
  struct Topic {
    int uniq = 0;  // 0 while it is missing
    // The last number given out. All members draw from this one sequence, so a share's numbers
    // rise but may have gaps.
    int64_t seq = 0;
    std::map<std::string, Share> shares;  // by listener id
    std::map<int, std::string> stored;    // the owners in the stored assignment row
  };

  // Writes a share into a reply and notes its number as told, which Acknowledge needs to accept an
  // answer. For a missing topic it sends ENOENT without a number, and marks the share as waiting
  // for the topic.
  static void Describe(const std::string& name, const Topic& topic, Share* share,
                       TopicSubscription* to) {
    share->told = share->seq;
    to->set_topic(name);
    if (topic.uniq == 0) {
      share->isNewTopic = true;
      return to->set_error(ENOENT);
    }
    to->set_topicuniq(topic.uniq);
    to->set_assignseqnum(share->seq);
    if (share->isNewTopic) to->set_newtopic(true);
    to->mutable_feedids()->Add(share->partitions.begin(), share->partitions.end());
  }

  void BalanceAll() {
    for (auto& [name, topic] : topics_) Balance(name, &topic);
  }

  // Brings one topic in line with its stored record. A deleted topic counts as missing, with uniq
  // 0. A changed uniq means another topic under the same name, so all shares start over.
  void Balance(const std::string& name, Topic* topic) {
    const std::optional<StreamTopic> record = service_->streams_->FindTopic(stream_, name);
    const int uniq = record && !record->isDeleted ? record->uniq : 0;
    if (uniq != topic->uniq) {
      // The topic is new. If a member was waiting for it, no message may be skipped, whichever
      // member gets the partition.
      const bool isAwaited =
          std::any_of(topic->shares.begin(), topic->shares.end(), [](const auto& member) {
            // A first subscription to an existing topic also gets here, since uniq starts at 0.
            // Nothing has been told then, so it doesn't count as waiting.
            return member.second.isNewTopic || member.second.told.has_value();
          });
      // Clears partitions, losses, the number and what was told, since all of these belong to the
      // earlier topic.
      for (auto& [listener, share] : topic->shares) share = {.isNewTopic = isAwaited};
      *topic = {uniq, uniq ? StoredSeq(name, uniq) : 0, std::move(topic->shares), {}};
    }
    // There is nothing to divide. Past this line the record exists, because a uniq other than 0
    // was taken from it.
    if (uniq == 0) return;
    // Spread raises the number whenever it changes a share, so comparing it tells Store that the
    // row is out of date.
    const int64_t before = topic->seq;
    Spread({record->partitions.begin(), record->partitions.end()}, topic);
    Store(name, *record, topic->seq != before, topic);
  }

  // Divides the partitions evenly and moves as few as it can: if some are left over, the members
  // that have most already keep them.
  static void Spread(std::set<int> free, Topic* topic) {
    // Taken before the erasures below, because the even share is worked out from all partitions,
    // not just from the free ones.
    const size_t total = free.size();
    std::vector<Share*> shares;
    for (auto& [listener, share] : topic->shares) {
      shares.push_back(&share);
      for (const int partition : share.partitions) free.erase(partition);
      // Partitions that a member hasn't yet agreed to give up aren't free, so two members never
      // read the same one. The member that is due to get them stays short until a later pass.
      for (const auto& [partition, seq] : share.losing) free.erase(partition);
    }
    // Largest shares come first, since the first ones may keep one more. The sort is stable, so
    // ties stay in listener id order and repeated passes don't move partitions around.
    std::stable_sort(shares.begin(), shares.end(), [](const Share* a, const Share* b) {
      return a->partitions.size() > b->partitions.size();
    });
    for (size_t i = 0; i < shares.size(); ++i) {
      Share& share = *shares[i];
      // With 7 partitions and 3 members, the members are due 3, 2 and 2.
      const size_t due = total / shares.size() + (i < total % shares.size());
      const size_t had = share.partitions.size();
      while (share.partitions.size() > due) {
        // The highest partitions go first. The number is the one this share gets below, as its
        // size has changed. If A has 0 to 3 and B subscribes, A keeps 0 and 1 and is losing 3 and
        // 2, while B gets an empty share. Once A acknowledges, the next pass gives 2 and 3 to B.
        share.losing[share.partitions.extract(*share.partitions.rbegin()).value()] = topic->seq + 1;
      }
      while (share.partitions.size() < due && !free.empty()) {
        share.partitions.insert(free.extract(free.begin()));
      }
      // One pass either shrinks or grows a share, so an equal size means equal partitions. A share
      // without a number gets one even when it is empty, so that its listener has something to
      // acknowledge.
      if (share.seq != 0 && share.partitions.size() == had) continue;
      share.seq = ++topic->seq;
      share.isAcknowledged = false;
    }
  }

  // Reads the last number that Store wrote for this topic and group, or 0 if there is no row. A
  // group that is made anew goes on from there instead of giving out old numbers again.
  int64_t StoredSeq(const std::string& name, int uniq) const {
    int64_t seq = 0;
    try {
      const std::string bytes =
          service_->tables_->Get(stream_, AssignmentKey(name, uniq, group_))[AssignFamily];
      Arena arena;
      Document* doc = bytes.empty() ? nullptr : ParseDocument(bytes, true, &arena);
      if (doc) doc->getLong(StringRef("v.aS"), &seq);
    } catch (const std::system_error&) {
      // The stream has just been removed.
    }
    return seq;
  }

  // Writes the owners and the last number as one row. Partitions that are being lost are left out,
  // so the row may name no owner for them.
  void Store(const std::string& name, const StreamTopic& record, bool hasNewSeq, Topic* topic) {
    std::map<int, std::string> owners;
    for (const auto& [listener, share] : topic->shares) {
      for (const int id : share.partitions)
        owners[id] = listener + ':' + members_[listener].clientId;
    }
    if (!hasNewSeq && owners == topic->stored) return;
    topic->stored = std::move(owners);

    int64_t count = 0;
    // One more than the highest partition id, not the number of ids: 0, 1 and 4 give 5.
    for (const int id : record.partitions) count = std::max<int64_t>(count, id + 1);
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    doc->set(StringRef("v.aS"), topic->seq);
    doc->set(StringRef("v.nF"), count);
    // A deque doesn't move its elements when it grows, so the paths given to the document stay in
    // place until it is serialized. Partition 10 has the path "v.p00a".
    std::deque<std::string> paths;
    for (const auto& [id, owner] : topic->stored) {
      doc->set(StringRef(paths.emplace_back("v." + AssignmentField(id))), owner);
    }
    std::string bytes;
    ByteWriter writer(PrintToString, &bytes);
    doc->RowColSerialize(&writer, false);
    try {
      service_->tables_->Put(stream_, AssignmentKey(name, topic->uniq, group_),
                             {{AssignFamily, bytes}});
    } catch (const std::system_error&) {
      // The stream has just been removed.
    }
  }

  const StreamGroups* const service_;
  const FidMsg stream_;
  const std::string group_;
  // Each listener that has a share is in here: Subscribe adds it first, and Expire removes it
  // together with its shares.
  std::map<std::string, Member> members_;  // by listener id
  // Topics stay after their last share is gone, so their numbers go on when someone subscribes
  // again.
  std::map<std::string, Topic> topics_;
};

// The members of a group that have joined it to divide the work among themselves.
class StreamGroups::Joiners {
 public:
  bool Has(const std::string& id) const { return members_.count(id) > 0; }

  // Makes the settled members join again. If A is running and B joins, A must join and B waits.
  // A's heartbeat tells it so, A joins, and as both have now joined, Elect succeeds.
  void Join(const std::string& id, const JoinGroupDesc& desc, int64_t now) {
    Unsettle();
    members_[id] = {desc, now, Member::Joined};
    Elect();
  }

  // Answers from the member's state. The member must exist, because at() throws otherwise.
  void Heartbeat(const HeartbeatRequest& request, int64_t now, JoinGroupInfo* info) {
    Member& member = members_.at(request.listenerid());
    member.lastHeard = now;
    switch (member.state) {
      case Member::MustJoin:
        return info->set_joinstatus(REBALANCE_IN_PROGRESS);
      case Member::Joined:
        return info->set_joinstatus(JOIN_IN_PROGRESS);
      case Member::Running:
        return info->set_joinstatus(request.groupgenerationid() == elected_.groupgenerationid()
                                        ? MEMBER_RUNNING
                                        : ILLEGAL_GENERATION);
      case Member::Elected:
        *info = elected_;
        // The result is sent in full just once. Later heartbeats are checked against its
        // generation.
        member.state = Member::Running;
    }
  }

  template <class Goes>
  void Expire(Goes goes) {
    const auto isGone = [&](const auto& member) {
      return goes(member.first, member.second.lastHeard);
    };
    // A departure unsettles the rest like a new member does. Electing right away matters if the
    // one that left was the last that hadn't joined again.
    if (std::erase_if(members_, isGone) == 0) return;
    Unsettle();
    Elect();
  }

 private:
  struct Member {
    JoinGroupDesc desc;
    int64_t lastHeard;
    // MustJoin waits for the member to call Join, Joined waits for the other members, Elected has
    // a result that the member hasn't fetched, and Running has fetched it.
    enum { MustJoin, Joined, Elected, Running } state;
  };

  void Unsettle() {
    for (auto& [id, member] : members_) {
      // Members that have already joined in this round don't have to do it twice.
      if (member.state != Member::Joined) member.state = Member::MustJoin;
    }
  }

  // Returns what the member offers for this protocol, or null.
  static const MemberProtocol* Offer(const Member& member, const std::string& protocol) {
    for (const MemberProtocol& offer : member.desc.memberprotocols()) {
      if (offer.protocol() == protocol) return &offer;
    }
    return nullptr;
  }

  // Elects the oldest member as leader, once all have joined. Takes the first of the leader's
  // protocols that all members offer.
  void Elect() {
    const auto all = [this](auto holds) {
      return std::all_of(members_.begin(), members_.end(),
                         [&](const auto& member) { return holds(member.second); });
    };
    if (members_.empty() || !all([](const Member& m) { return m.state == Member::Joined; })) return;
    // Read before Clear() wipes it. The higher number makes Heartbeat answer ILLEGAL_GENERATION to
    // a member that still names the earlier one.
    const uint64_t generation = elected_.groupgenerationid() + 1;
    elected_.Clear();
    elected_.set_joinstatus(LEADER_ELECTED);
    elected_.set_groupgenerationid(generation);
    elected_.set_groupleaderid(members_.begin()->first);
    // The leader's order decides. If it offers x and then y, and another member offers just y, the
    // group gets y. If they have none in common, the protocol stays unset.
    for (const MemberProtocol& offer : members_.begin()->second.desc.memberprotocols()) {
      if (!all([&](const Member& m) { return Offer(m, offer.protocol()); })) continue;
      elected_.set_groupprotocol(offer.protocol());
      break;
    }
    for (auto& [id, member] : members_) {
      member.state = Member::Elected;
      // Needs the namespace, because plain Member is the struct of this class.
      fs::Member* listed = elected_.add_members();
      listed->set_memberid(id);
      if (const MemberProtocol* offer = Offer(member, elected_.groupprotocol())) {
        listed->set_membermetadata(offer->membermetadata());
      }
    }
  }

  std::map<std::string, Member> members_;  // by member id; the oldest member has the lowest
  JoinGroupInfo elected_;
};

// One group as kept by one server for one meta tablet. EnterLocked replaces it when either
// differs.
struct StreamGroups::Group {
  int server;
  FidMsg metaTablet;
  Assignments assignments;
  Joiners joiners = {};

  // The predicate's first argument is a client id for `assignments` but a member id for `joiners`.
  template <class Goes>
  void Expire(Goes goes) {
    assignments.Expire(goes);
    joiners.Expire(goes);
  }
};

StreamGroups::StreamGroups(TableService* tables, const StreamService* streams)
    : tables_(tables), streams_(streams) {}

// Defined here because the map's unique_ptr needs the complete Group to delete it.
StreamGroups::~StreamGroups() = default;

// The handlers keep a plain pointer to this object, so it must outlive the calls that the server
// takes.
void StreamGroups::Serve(const TableServer& server) {
  constexpr int Program = QuibraServerProgramId;
  server.Teach<SubscriptionRequest, SubscriptionResponse>(
      ListenerSubscriptionProc, std::bind_front(&StreamGroups::Subscribe, this), Program);
  server.Teach<SubscriptionUpdateAck, SubscriptionUpdateAckResponse>(
      ListenerSubscrUpdateAckProc, std::bind_front(&StreamGroups::Acknowledge, this), Program);
  server.Teach<HeartbeatRequest, HeartbeatResponse>(
      ListenerHeartbeatProc, std::bind_front(&StreamGroups::Heartbeat, this), Program);
  server.Teach<JoinGroupRequest, JoinGroupResponse>(
      QuibraJoinGroupProc, std::bind_front(&StreamGroups::Join, this), Program);
}

int StreamGroups::EnterLocked(const TableServer& server, const FidMsg& metaTablet,
                              const std::string& name, Group** group) {
  FidMsg stream;
  {
    // The inner block ends this visit before the group is expired. Balancing visits the stream's
    // tablets itself, through FindTopic and the stored row.
    Visit visit(server.tables);
    if (const int refusal = visit.Enter(server, metaTablet)) return refusal;
    if (!visit.schema().attr.isquibratable()) return EINVAL;
    // Groups are served by the tablet that holds the empty key, which is the stream's first.
    if (!visit.tablet().Holds("")) return ERANGE;
    stream = visit.tablet().table->fid;
  }
  std::unique_ptr<Group>& kept = groups_[{Tables::KeyOf(stream), name}];
  // groups_ is shared by all servers, so a group kept by another server or for another tablet is
  // thrown away here, as if its memory had been lost.
  if (!kept || kept->server != server.number ||
      Tables::KeyOf(kept->metaTablet) != Tables::KeyOf(metaTablet)) {
    kept.reset(new Group{server.number, metaTablet, {this, stream, name}});
  }
  // At time 50'000 with a limit of 10'000, a member last heard at 39'999 goes and one heard at
  // 40'000 stays. This runs before the caller is marked as heard, so its own late request doesn't
  // save it.
  const int64_t silentSince = tables_->Now() - silenceLimit_;
  kept->Expire([&](const std::string&, int64_t lastHeard) { return lastHeard < silentSince; });
  *group = kept.get();
  return 0;
}

// A listener that never subscribed has no client id on record, so its id is looked up as it is.
// This covers the member ids of Join.
bool StreamGroups::IsCutOffLocked(const std::string& listener) const {
  const auto client = clientOf_.find(listener);
  return cutOff_.count(client == clientOf_.end() ? listener : client->second) > 0;
}

int StreamGroups::Subscribe(const TableServer& server, const SubscriptionRequest& request,
                            SubscriptionResponse* reply, Call&) {
  if (request.listenerid().empty() || request.listenergrpid().empty()) return EINVAL;
  std::lock_guard<std::mutex> hold(mtx_);
  // Recorded before the check below, which finds the client through this map.
  clientOf_[request.listenerid()] = request.clientid();
  if (IsCutOffLocked(request.listenerid())) return ETIMEDOUT;
  Group* group;
  if (const int refusal =
          EnterLocked(server, request.tabletfid(), request.listenergrpid(), &group)) {
    return refusal;
  }
  *reply->mutable_fid() = request.tabletfid();
  group->assignments.Subscribe(request, tables_->Now(), reply);
  return 0;
}

int StreamGroups::Acknowledge(const TableServer& server, const SubscriptionUpdateAck& request,
                              SubscriptionUpdateAckResponse*, Call&) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (IsCutOffLocked(request.listenerid())) return ETIMEDOUT;
  Group* group;
  if (const int refusal =
          EnterLocked(server, request.tabletfid(), request.listenergrpid(), &group)) {
    return refusal;
  }
  if (!group->assignments.Hear(request.listenerid(), tables_->Now())) return ENOENT;
  group->assignments.Acknowledge(request);
  return 0;
}

// Streams are handled one by one, so a refusal for one doesn't hide the news of another. A stream
// without error or news gets no entry.
int StreamGroups::Heartbeat(const TableServer& server, const HeartbeatRequest& request,
                            HeartbeatResponse* reply, Call&) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (IsCutOffLocked(request.listenerid())) return ETIMEDOUT;
  if (request.hbtype() == HB_JOIN) return JoinHeartbeatLocked(server, request, reply);
  int unknownIn = 0;
  for (const FidMsg& metaTablet : request.streamfids()) {
    Group* group;
    int status = EnterLocked(server, metaTablet, request.listenergrpid(), &group);
    if (!status && !group->assignments.Hear(request.listenerid(), tables_->Now())) status = ENOENT;
    unknownIn += status == ENOENT;
    SubscriptionResponse news;
    if (status == 0) group->assignments.TellNews(request.listenerid(), &news);
    if (status == 0 && news.subscriptions().empty()) continue;
    news.set_status(status);
    *news.mutable_fid() = metaTablet;
    *reply->add_perstreamsubscrresp() = std::move(news);
  }
  // With three streams, two of them unknown, the call succeeds and carries two ENOENT entries. If
  // all are unknown, or none was named, the whole call fails instead.
  if (unknownIn < request.streamfids_size()) return 0;
  reply->clear_perstreamsubscrresp();
  return ENOENT;
}

// A join heartbeat doesn't say which stream it is for, so this looks for the member in all groups.
int StreamGroups::JoinHeartbeatLocked(const TableServer& server, const HeartbeatRequest& request,
                                      HeartbeatResponse* reply) {
  for (const auto& [key, kept] : groups_) {
    if (key.second != request.listenergrpid() || !kept->joiners.Has(request.listenerid())) continue;
    Group* group;
    // The tablet's id is copied, because EnterLocked may replace the group that holds it.
    if (EnterLocked(server, FidMsg(kept->metaTablet), key.second, &group) != 0) break;
    // EnterLocked may just have expired this member or made an empty group, and Joiners::Heartbeat
    // throws for an unknown member.
    if (!group->joiners.Has(request.listenerid())) break;
    group->joiners.Heartbeat(request, tables_->Now(), reply->mutable_joininfo());
    return 0;
  }
  return ENOENT;
}

int StreamGroups::Join(const TableServer& server, const JoinGroupRequest& request,
                       JoinGroupResponse* reply, Call&) {
  const JoinGroupDesc& desc = request.joindesc();
  std::lock_guard<std::mutex> hold(mtx_);
  if (IsCutOffLocked(desc.memberid())) return ETIMEDOUT;
  Group* group;
  if (const int refusal = EnterLocked(server, request.metatabletfid(), desc.groupid(), &group)) {
    return refusal;
  }
  // A known member keeps its id and any other gets a new one. The first is "member-1000001". Seven
  // digits make the order of the ids as text the order of their age, by which Elect picks the
  // oldest; without them, 10 would sort before 9.
  reply->set_memberid(group->joiners.Has(desc.memberid())
                          ? desc.memberid()
                          : "member-" + std::to_string(1'000'000 + ++lastMember_));
  reply->set_joinstatus(STATUS_OK);
  group->joiners.Join(reply->memberid(), desc, tables_->Now());
  return 0;
}

std::map<int, std::string> StreamGroups::Owners(const FidMsg& stream, const std::string& group,
                                                const std::string& topic) {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = groups_.find({Tables::KeyOf(stream), group});
  if (found == groups_.end()) return {};
  return found->second->assignments.Owners(topic);
}

void StreamGroups::Expire(const std::string& clientId) {
  std::lock_guard<std::mutex> hold(mtx_);
  for (const auto& [key, group] : groups_) {
    group->Expire([&](const std::string& id, int64_t) { return id == clientId; });
  }
}

void StreamGroups::CutOff(const std::string& clientId, bool isCutOff) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (isCutOff) {
    cutOff_.insert(clientId);
  } else {
    cutOff_.erase(clientId);
  }
}

void StreamGroups::SetSilenceLimit(int64_t millis) {
  std::lock_guard<std::mutex> hold(mtx_);
  silenceLimit_ = millis;
}

void StreamGroups::ForgetGroups(int server) {
  std::lock_guard<std::mutex> hold(mtx_);
  std::erase_if(groups_, [&](const auto& group) { return group.second->server == server; });
}

}  // namespace vorl::fs::standin
