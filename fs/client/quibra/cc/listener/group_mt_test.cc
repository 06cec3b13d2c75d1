// Consumers in groups.

#include "fs/client/quibra/cc/listener/group.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <future>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "testing/cluster/stream_groups.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using testing::ElementsAre;

constexpr int Streams = QuibraServerProgramId;
constexpr int Always = 1 << 30;

// A member of the group "g". Only heartbeats and failures make it ask the group's server again.
class Member : public TestConsumer {
 public:
  explicit Member(const std::string& name, Settings settings = {})
      : TestConsumer(With(name, std::move(settings))) {
    onAssign = [this](auto tps) { Note('+', tps); };
    onRevoke = [this](auto tps) { Note('-', tps); };
  }
  ~Member() { Destroy(); }

  bool Has(size_t partitions) const {
    return Eventually([&] { return Assignment().size() == partitions; });
  }
  void AwaitSubscription() const {
    EXPECT_TRUE(Eventually([this] {
      const ListenerLock lock = listener()->Lock();
      return !listener()->subscriptions().subscribePendingLocked();
    }));
  }
  void Note(char sign, std::span<streams_topic_partition_t> tps) {
    std::lock_guard<std::mutex> hold(mtx_);
    told_ += sign;
    for (streams_topic_partition_t tp : tps) told_ += std::to_string(PartitionIdOf(tp));
  }
  // Compares what the rebalance callbacks have got, once that is as long as `expected`.
  testing::AssertionResult WasTold(const std::string& expected) {
    std::string told;
    Eventually([&] {
      std::lock_guard<std::mutex> hold(mtx_);
      return (told = told_).size() >= expected.size();
    });
    return told == expected ? testing::AssertionSuccess() : testing::AssertionFailure() << told;
  }
  ListenerImpl* listener() const { return As<ListenerImpl>(streams_consumer_t(*this)); }
  Group& group() const { return listener()->group(); }
  void Refresh() const { listener()->subscriptions().RefreshTopicSubscriptions(nullptr); }
  void ScanUnknown() const { listener()->subscriptions().ScanUnknownTopics(); }

 private:
  static Settings With(const std::string& name, Settings settings) {
    settings.insert({{"group.id", "g"}, {"client.id", name}, {"metadata.max.age.ms", "999999999"}});
    return settings;
  }

  std::mutex mtx_;
  std::string told_;
};

class Groups : public ListenerTest {
 protected:
  Groups() {
    groups_.SetSilenceLimit(Always);
    AddTopic(2);
  }
  ~Groups() override { groups_.CutOff("a", false); }

  std::string Owners(const std::string& topic = "t") {
    std::string owners;
    for (const auto& [partition, owner] : groups_.Owners(fid_, "g", topic)) owners += owner;
    return owners;
  }
  bool OwnersBecome(const std::string& owners) {
    return Eventually([&] { return Owners() == owners; });
  }
  bool MoreCalls(int procedure, int count) {
    const int before = Calls(Streams, procedure);
    return Eventually([&] { return Calls(Streams, procedure) >= before + count; });
  }
  // A partition's cursor, as the group's next member would find it.
  int64_t Cursor(int partition) {
    return TestConsumer({{"group.id", "g"}}).Committed(TestPartition(topic_, partition));
  }
  void WithholdNews() {
    Forge<HeartbeatResponse>(
        Streams, ListenerHeartbeatProc,
        [](HeartbeatResponse* reply) { reply->clear_perstreamsubscrresp(); }, Always);
  }
  standin::Node& MetaServer() {
    for (int i = 0;; ++i) {
      for (const standin::Request& call : cluster_.server(i).Log()) {
        SubscriptionRequest request;
        if (call.program == Streams && call.procedure == ListenerSubscriptionProc &&
            request.ParseFromString(call.message) && MetaTablet() == request.tabletfid()) {
          return cluster_.server(i);
        }
      }
    }
  }
  // Holds up a request of this member at the server. Until EndDelays(), its further requests wait
  // behind this one.
  void HoldUpRequestsOf(const Member& member) {
    MetaServer().Inject(Streams, ListenerSubscriptionProc, {.delayMillis = Fault::Long});
    member.Refresh();
    ASSERT_TRUE(MetaServer().WaitForDelayed(1));
  }
  // Holds up a heartbeat until EndDelays(). Its reply then assigns only partition 0 of "t", or
  // nothing, under the number `seq`.
  void HoldUpAHeartbeat(int64_t seq, bool assignsNothing = false) {
    const auto forge = [=, tablet = MetaTablet()](HeartbeatResponse* reply) {
      reply->Clear();
      reply->set_status(0);
      SubscriptionResponse* const news = reply->add_perstreamsubscrresp();
      tablet.CopyTo(news->mutable_fid());
      TopicSubscription* const old = news->add_subscriptions();
      old->set_topic("t");
      old->set_assignseqnum(seq);
      if (assignsNothing) return;
      old->set_topicuniq(1);
      old->add_feedids(0);
    };
    MetaServer().Inject(
        Streams, ListenerHeartbeatProc,
        {.delayMillis = Fault::Long, .forge = standin::Change<HeartbeatResponse>(forge)});
    ASSERT_TRUE(MetaServer().WaitForDelayed(1));
  }
  Fid MetaTablet() { return tables_.Tablets(fid_).front().fid(); }

  standin::StreamGroups& groups_ = streams_.groups();
};

TEST_F(Groups, ASecondMemberGoesOnFromWhatTheFirstCommitsAsItLetsGo) {
  Append(1, 5);
  Member a("a"), b("b");
  a.onRevoke = [&](auto tps) {
    EXPECT_THAT(a.Assignment(), ElementsAre(0, 1));
    char** names;
    uint32_t count;
    EXPECT_EQ(0, streams_consumer_get_subscription(a, &names, &count));
    free(names[0]);
    free(names);
    EXPECT_EQ(EDEADLK, streams_consumer_unsubscribe(a));
    EXPECT_FALSE(a.Poll(0)) << "what is committed here is the last word";
    // However long the callback takes, heartbeats go on, and the partition goes to nobody else.
    EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 8));
    EXPECT_EQ("a", Owners());
    EXPECT_EQ(0, a.Commit(tps[0], a.Position(tps[0])));
    a.Note('-', tps);
  };
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  EXPECT_EQ("0 1 2", a.Next(3));

  ASSERT_EQ(0, b.Subscribe({topic_}));
  EXPECT_EQ("3 4", b.Next(2));
  EXPECT_TRUE(a.WasTold("+01-1"));
  EXPECT_TRUE(b.WasTold("+1"));
  EXPECT_EQ("ab", Owners());

  // A close neither commits nor runs callbacks, and frees the partition at once.
  b.Destroy();
  EXPECT_EQ("3 4", a.Next(2));
  EXPECT_TRUE(a.WasTold("+01-1+1"));
  EXPECT_TRUE(b.WasTold("+1"));
}

TEST_F(Groups, AnExpiredMembersLateCommitChangesNothing) {
  const TestPartition first(topic_, 0);
  Member a("a"), b("b");
  a.onRevoke = [&](auto tps) {
    EXPECT_EQ(0, a.Commit(first, 4));
    a.Note('-', tps);
  };
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  groups_.CutOff("a", true);
  groups_.Expire("a");
  ASSERT_EQ(0, b.Subscribe({topic_}));
  ASSERT_TRUE(b.Has(2));
  EXPECT_EQ(0, b.Commit(first, 7));
  EXPECT_EQ(0, a.Commit(first, 3));
  EXPECT_EQ(7, Cursor(0));

  groups_.CutOff("a", false);
  EXPECT_TRUE(a.WasTold("+01-01+1"));
  EXPECT_TRUE(OwnersBecome("ba"));
  EXPECT_EQ(7, Cursor(0)) << "nor does that of its callback";
}

TEST_F(Groups, AnExpiredMemberGoesOnWhereOthersHaveLeftOff) {
  const TestPartition first(topic_, 0);
  Append(0, 9);
  Member a("a"), b("b");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  EXPECT_EQ("0 1 2", a.Next(3));
  groups_.CutOff("a", true);
  groups_.Expire("a");
  ASSERT_EQ(0, b.Subscribe({topic_}));
  ASSERT_TRUE(b.Has(2));
  EXPECT_EQ(0, b.Commit(first, 7));
  b.Destroy();
  ASSERT_TRUE(OwnersBecome(""));

  groups_.CutOff("a", false);
  ASSERT_TRUE(OwnersBecome("aa"));
  EXPECT_TRUE(Eventually([&] {
    EXPECT_EQ(0, streams_consumer_commit_all_sync(a));
    EXPECT_EQ(7, Cursor(0));
    return a.Position(first) == 7;
  }));
  EXPECT_TRUE(a.WasTold("+01-0+0")) << "nobody has committed the other one";
  EXPECT_EQ("7 8", a.Next(2));
  EXPECT_EQ(0, streams_consumer_commit_all_sync(a));
  EXPECT_EQ(9, Cursor(0));
}

// If the partition was started anew without its cursor, the member would read all messages again,
// or with "latest" skip the rest.
TEST_F(Groups, AMemberWhoseCursorHasGoneGoesOn) {
  Append(0, 9);
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  EXPECT_EQ("0 1 2", a.Next(3));
  EXPECT_EQ(0, streams_consumer_commit_all_sync(a));
  {
    Member b("b");
    ASSERT_EQ(0, b.Subscribe({topic_}));
    ASSERT_TRUE(b.Has(1));
  }
  ASSERT_TRUE(a.WasTold("+01-1+1"));
  tables_.Delete(fid_, QuibraKeyFormat::EncodeListenerCommitOffsetKey("t", 1, 0, "g"));
  EXPECT_EQ("3", a.Next());
  EXPECT_EQ(0, streams_consumer_commit_all_sync(a));
  const int acknowledged = Calls(Streams, ListenerSubscrUpdateAckProc);
  a.Refresh();
  EXPECT_TRUE(
      Eventually([&] { return Calls(Streams, ListenerSubscrUpdateAckProc) > acknowledged; }));
  EXPECT_EQ("4", a.Next());
  EXPECT_TRUE(a.WasTold("+01-1+1"));
}

// Otherwise the next owner would start behind the messages that have come since.
TEST_F(Groups, NoPartitionChangesHandsWhileItsFirstStartIsBeingStored) {
  const uint64_t moment = ListenerImpl::momentMillis.exchange(Always);
  const Member::Settings latest = {{"auto.offset.reset", "latest"}, {"enable.auto.commit", "true"}};
  Member a("a", latest), b("b", latest);
  Inject(DBServerProgramId, JsonUpdateAndGetProc, {.times = 2, .delayMillis = Fault::Long});
  EXPECT_EQ(0, a.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([this] { return Calls(DBServerProgramId, JsonUpdateAndGetProc) == 2; }));
  Append(1, 1);
  EXPECT_EQ(0, b.Subscribe({topic_}));
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 8));
  EXPECT_TRUE(b.Assignment().empty());
  for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  EXPECT_EQ("0", b.Next());
  ListenerImpl::momentMillis = moment;
}

// When the commit is sent again, it must not be refused because of the cursor that its first try
// has written.
TEST_F(Groups, ACommitWhoseReplyIsLostIsKnownAgainAfterARebalance) {
  const TestPartition first(topic_, 0);
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  {
    Member b("b");
    ASSERT_EQ(0, b.Subscribe({topic_}));
    ASSERT_TRUE(b.Has(1));
  }
  ASSERT_TRUE(a.Has(2));
  Inject(DBServerProgramId, JsonUpdateAndGetProc, {.loseReply = true, .hangUp = true});
  EXPECT_EQ(0, a.Commit(first, 5));
  EXPECT_EQ(5, a.Committed(first));
  EXPECT_EQ(0, a.Commit(first, 6));
  EXPECT_EQ(6, Cursor(0));
}

TEST_F(Groups, WhatWaitsToBeRevokedBringsNothingAndIsInNobodysWay) {
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  Append(0, 2);
  ASSERT_EQ("0", a.Next());
  HoldUpRequestsOf(a);
  for (int i = 0; i < 5; ++i) a.Refresh();
  ASSERT_EQ(0, streams_consumer_unsubscribe(a));
  EXPECT_FALSE(a.Poll(0));
  ASSERT_EQ(0, a.Assign(topic_, {0}));
  EXPECT_EQ("0 1", a.Next(2));

  MetaServer().EndDelays();
  EXPECT_TRUE(OwnersBecome(""));
  EXPECT_EQ(3, Calls(Streams, ListenerSubscriptionProc));
  Append(0, 1);
  EXPECT_EQ("2", a.Next());
}

TEST_F(Groups, TheServerHearsOnlyOfTheLastOfManyChanges) {
  Append(0, 1);
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  HoldUpRequestsOf(a);
  const int before = Calls(Streams, ListenerSubscriptionProc);
  const size_t memory = mallinfo2().uordblks;
  for (int i = 0; i < 10'000; ++i) ASSERT_EQ(0, a.Subscribe({topic_}));
  EXPECT_LT(mallinfo2().uordblks, memory + 1'000'000);
  MetaServer().EndDelays();
  EXPECT_EQ("0", a.Next());
  EXPECT_TRUE(a.WasTold("+01-01+01"));
  EXPECT_EQ(before + 2, Calls(Streams, ListenerSubscriptionProc));
}

// Otherwise the server would give a partition to others before its revoke callback has committed.
TEST_F(Groups, ALossThatAnUnsubscriptionOvertakesIsNotAcknowledged) {
  streams_.AddTopic(fid_, "u", 1);
  Member a("a");
  std::promise<void> begun, end;
  std::atomic<int> calls = 0;
  a.onRevoke = [&](auto) {
    if (calls++) return;
    begun.set_value();
    end.get_future().wait();
  };
  ASSERT_EQ(0, a.Subscribe({topic_, Topic("u")}));
  ASSERT_TRUE(a.Has(3));
  Forge<HeartbeatResponse>(Streams, ListenerHeartbeatProc,
                           [tablet = MetaTablet()](HeartbeatResponse* reply) {
                             reply->Clear();
                             reply->set_status(0);
                             SubscriptionResponse* const news = reply->add_perstreamsubscrresp();
                             tablet.CopyTo(news->mutable_fid());
                             for (const char* topic : {"t", "u"}) {
                               TopicSubscription* const lost = news->add_subscriptions();
                               lost->set_topic(topic);
                               lost->set_error(ENOENT);
                             }
                           });
  begun.get_future().wait();
  const int acknowledged = Calls(Streams, ListenerSubscrUpdateAckProc);
  ASSERT_EQ(0, streams_consumer_unsubscribe(a));
  end.set_value();
  EXPECT_TRUE(OwnersBecome(""));
  EXPECT_EQ(acknowledged, Calls(Streams, ListenerSubscrUpdateAckProc));
}

TEST_F(Groups, UnsubscribingRevokesBeforeTheServerHandsOn) {
  Member a("a");
  a.onRevoke = [&](auto tps) {
    EXPECT_EQ("aa", Owners());
    a.Note('-', tps);
  };
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  Append(0, 1);
  ASSERT_EQ(0, streams_consumer_unsubscribe(a));
  EXPECT_FALSE(a.Poll(0));
  EXPECT_TRUE(OwnersBecome(""));
  EXPECT_TRUE(a.WasTold("+01-01"));
}

TEST_F(Groups, OnceAMemberIsDestroyedItsProcessMayEnd) {
  for (const bool failsFirst : {false, true}) {
    Member a("a");
    ASSERT_EQ(0, a.Subscribe({topic_}));
    ASSERT_TRUE(a.Has(2));
    if (failsFirst) {
      Inject(Streams, ListenerSubscriptionProc, {.times = Always, .status = EIO});
      ASSERT_EQ(0, streams_consumer_unsubscribe(a));
      ASSERT_TRUE(MoreCalls(ListenerSubscriptionProc, 1));
      Heal();
    }
    const uint64_t start = Clock::Get().SteadyMillis();
    a.Destroy();
    if (Clock::Get().SteadyMillis() - start < ListenerImpl::momentMillis) {
      EXPECT_EQ("", Owners());
    }
    EXPECT_TRUE(OwnersBecome(""));
  }
}

TEST_F(Groups, AMemberSaysFarewellToNoHungServerForLong) {
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  HoldUpRequestsOf(a);
  a.Destroy();
  EXPECT_EQ("aa", Owners());
  MetaServer().EndDelays();
  EXPECT_TRUE(OwnersBecome(""));
}

TEST_F(Groups, AFailedUnsubscriptionLeavesNobodyDeafAndIsMadeUpFor) {
  streams_.AddTopic(fid_, "u", 1);
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  Inject(Streams, ListenerSubscriptionProc, {.times = Always, .status = EIO});
  ASSERT_EQ(0, streams_consumer_unsubscribe(a));
  ASSERT_TRUE(a.Has(0));
  // There are no heartbeats meanwhile, for they would keep the partitions from the other members.
  EXPECT_TRUE(Eventually([this] {
    const int beats = Calls(Streams, ListenerHeartbeatProc);
    return MoreCalls(ListenerSubscriptionProc, 3) && beats == Calls(Streams, ListenerHeartbeatProc);
  }));
  ASSERT_EQ(0, a.Subscribe({topic_}));
  EXPECT_FALSE(a.Poll(0));
  EXPECT_TRUE(MoreCalls(ListenerSubscriptionProc, 3));
  Heal();
  Append(0, 1);
  EXPECT_EQ("0", a.Next());

  // A failed unsubscription isn't made up for if the topic has been subscribed again.
  Inject(Streams, ListenerSubscriptionProc, {.status = EIO});
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.WasTold("+01-01+01-01+01"));
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
  EXPECT_EQ("aa", Owners());
  Heal();

  Inject(Streams, ListenerSubscriptionProc, {.status = EIO});
  ASSERT_EQ(0, a.Subscribe({Topic("u")}));
  EXPECT_TRUE(OwnersBecome(""));
  EXPECT_TRUE(a.WasTold("+01-01+01-01+01-01+0"));
}

TEST_F(Groups, FailuresTakeNoPartitionAway) {
  Member a("a", {{"metadata.max.age.ms", "500"}});
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  Inject(Streams, ListenerSubscriptionProc, {.times = 3, .status = EIO});
  Forge<SubscriptionResponse>(Streams, ListenerSubscriptionProc, [](SubscriptionResponse* reply) {
    reply->mutable_subscriptions(0)->set_error(EIO);
  });
  EXPECT_TRUE(MoreCalls(ListenerSubscriptionProc, 6));
  EXPECT_TRUE(a.WasTold("+01"));

  Inject(Streams, ListenerSubscriptionProc, {.times = Always, .status = EACCES});
  EXPECT_EQ("E13", a.Next());
  const TestPartition first(topic_, 0);
  TestConsumer other({{"group.id", "g"}});
  ASSERT_EQ(0, other.Assign(topic_, {0}));
  EXPECT_EQ(0, other.Commit(first, 1));
  Heal();
  EXPECT_TRUE(a.WasTold("+01-01+01"));
  EXPECT_EQ(1, a.Position(first)) << "what others have read meanwhile isn't read again";
}

TEST_F(Groups, AContainerWithoutServersTakesNoPartitionAway) {
  const struct {
    const char* what;
    const char* group;
    bool reopens;
    bool isReplaced = false;
  } cases[] = {{"alone", "", false},
               {"alone, with the stream to be opened again", "", true},
               {"in a group", "g", false},
               {"in a group, with the stream to be opened again", "g", true},
               {"alone, with another stream at its path", "", false, true},
               {"in a group, with another stream at its path", "g", false, true}};
  constexpr int LookUp = rada::ContainerLookupProc;
  standin::Node& rada = cluster_.rada();
  Append(0, 2);
  for (const auto& [what, group, reopens, isReplaced] : cases) {
    SCOPED_TRACE(what);
    Member a("a", {{"group.id", group}});
    ASSERT_EQ(0, a.Subscribe({topic_}));
    EXPECT_EQ("0", a.Next());
    ASSERT_TRUE(a.WasTold("+01"));
    // The partitions are paused, for their fetches would look for servers, too.
    const TestPartition first(topic_, 0), second(topic_, 1);
    const streams_topic_partition_t both[] = {first, second};
    ASSERT_EQ(0, streams_consumer_pause(a, both, 2));
    if (reopens) a.listener()->CloseStream(a.listener()->LookupFid(fid_), ESTALE);
    if (isReplaced) {
      cluster_.files().Rename(path_, path_ + "-old");
      cluster_.AddStream(path_, {});
    }

    rada.Inject(
        RadaProgramId, LookUp,
        {.times = Always, .forge = standin::Change<rada::ContainerLookupResponse>([](auto* reply) {
                            reply->clear_containers();
                          })});
    const int before = rada.Calls(RadaProgramId, LookUp);
    EXPECT_TRUE(Eventually([&, reopens = reopens] {
      GetDefaultClusterClient()->cidCache_.RemoveEntryForCid(MetaTablet().cid());
      if (reopens) GetDefaultClusterClient()->cidCache_.RemoveEntryForCid(fid_.cid());
      a.Refresh();
      return rada.Calls(RadaProgramId, LookUp) > before + 10;
    }));
    rada.Heal();
    a.Refresh();
    ASSERT_EQ(0, streams_consumer_resume(a, both, 2));
    EXPECT_EQ("1", a.Next());
    EXPECT_TRUE(a.WasTold("+01"));
    if (isReplaced) {
      cluster_.files().Remove(path_);
      cluster_.files().Rename(path_ + "-old", path_);
    }
  }
}

TEST_F(Groups, TheScanFindsAMissingTopicThatNoHeartbeatBrings) {
  WithholdNews();
  Member a("a", {{"auto.offset.reset", "latest"}});
  ASSERT_EQ(0, a.Subscribe({topic_, Topic("late")}));
  a.AwaitSubscription();
  a.ScanUnknown();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 2));
  EXPECT_EQ(1, Calls(Streams, ListenerSubscriptionProc)) << "it is still missing";

  // The server doesn't say either that the topic is new.
  Forge<SubscriptionResponse>(Streams, ListenerSubscriptionProc, [](SubscriptionResponse* reply) {
    reply->mutable_subscriptions(0)->clear_newtopic();
  });
  streams_.AddTopic(fid_, "late", 1);
  streams_.Append(fid_, "late", 0, std::vector<standin::StreamMessage>(2));
  a.ScanUnknown();
  EXPECT_EQ("0 1", a.Next(2));
  EXPECT_EQ("aa", Owners()) << "the other topic stays";

  a.ScanUnknown();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 2));
  EXPECT_EQ(2, Calls(Streams, ListenerSubscriptionProc)) << "it is no longer missing";
}

TEST_F(Groups, AnAcknowledgementIsRepeatedAndCommitsKeepTheirNumber) {
  Member a("a");
  Inject(Streams, ListenerSubscrUpdateAckProc, {.times = Always, .status = EIO});
  WithholdNews();
  {
    Member former("former");
    ASSERT_EQ(0, former.Subscribe({topic_}));
    ASSERT_TRUE(former.Has(2));
    EXPECT_EQ(0, former.Commit(TestPartition(topic_, 0), 1));
  }
  ASSERT_TRUE(OwnersBecome(""));
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  EXPECT_TRUE(MoreCalls(ListenerSubscrUpdateAckProc, 3));
  EXPECT_EQ(0, a.Commit(TestPartition(topic_, 0), 2));
  EXPECT_EQ(2, Cursor(0));

  Heal();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 3));
  EXPECT_TRUE(Eventually([this] {
    const int acks = Calls(Streams, ListenerSubscrUpdateAckProc);
    return MoreCalls(ListenerHeartbeatProc, 3) &&
           acks == Calls(Streams, ListenerSubscrUpdateAckProc);
  }));
}

TEST_F(Groups, FollowsATopicThatComesGrowsAndIsMadeAnew) {
  Member a("a", {{"auto.offset.reset", "latest"}});
  const auto append = [this](int partition, int count) {
    streams_.Append(fid_, "late", partition, std::vector<standin::StreamMessage>(count));
  };
  ASSERT_EQ(0, a.Subscribe({Topic("late")}));
  a.AwaitSubscription();
  groups_.CutOff("a", true);
  streams_.AddTopic(fid_, "late", 1);
  append(0, 2);
  groups_.CutOff("a", false);
  EXPECT_EQ("0 1", a.Next(2));

  streams_.AddTopic(fid_, "late", 2);
  EXPECT_TRUE(a.WasTold("+0+1"));

  // The topic is made anew, and its numbers start from 1 again.
  groups_.CutOff("a", true);
  streams_.DeleteTopic(fid_, "late");
  streams_.AddTopic(fid_, "late", 1);
  append(0, 1);
  groups_.CutOff("a", false);
  EXPECT_EQ("0", a.Next());
  EXPECT_TRUE(a.WasTold("+0+1-01+0"));

  streams_.DeleteTopic(fid_, "late");
  EXPECT_TRUE(a.WasTold("+0+1-01+0-0"));
}

TEST_F(Groups, FollowsAStreamThatComesMovesAndIsMadeAnew) {
  cluster_.files().Remove(path_);
  Member a("a"), b("b");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  a.AwaitSubscription();
  AddTopic(2);
  Append(0, 2);
  EXPECT_EQ("0 1", a.Next(2));

  // The new server doesn't know the group, and heartbeats must go to that server.
  tables_.Move(fid_, "");
  const Fid moved = MetaTablet();
  ASSERT_TRUE(Eventually([&] {
    const auto acks = Requests<SubscriptionUpdateAck>(Streams, ListenerSubscrUpdateAckProc);
    return std::any_of(acks.begin(), acks.end(),
                       [&](const auto& ack) { return moved == ack.tabletfid(); });
  }));
  EXPECT_TRUE(Eventually([&] {
    const auto beats = Requests<HeartbeatRequest>(Streams, ListenerHeartbeatProc);
    return std::any_of(beats.begin(), beats.end(), [&](const auto& beat) {
      return beat.streamfids_size() == 1 && moved == beat.streamfids(0);
    });
  }));
  ASSERT_EQ(0, b.Subscribe({topic_}));
  EXPECT_TRUE(b.Has(1));
  b.Destroy();
  EXPECT_TRUE(a.Has(2));

  cluster_.files().Remove(path_);
  AddTopic(2);
  Append(0, 1);
  EXPECT_EQ("0", a.Next());
}

TEST_F(Groups, StaysWithARenamedStreamWhoseTabletMoves) {
  for (const std::string group : {"", "g"}) {
    for (const bool isReplaced : {false, true}) {
      SCOPED_TRACE(group + (isReplaced ? ", with another stream at its path" : ""));
      Member a("a", {{"group.id", group}});
      ASSERT_EQ(0, a.Subscribe({topic_}));
      ASSERT_TRUE(a.Has(2));
      cluster_.files().Rename(path_, path_ + "-old");
      if (isReplaced) cluster_.AddStream(path_, {});
      tables_.Move(fid_, "");
      a.Refresh();
      EXPECT_TRUE(group.empty() || MoreCalls(ListenerHeartbeatProc, 3));
      Append(0, 1);
      EXPECT_EQ("0", a.Next());
      EXPECT_TRUE(a.WasTold("+01"));
      if (isReplaced) cluster_.files().Remove(path_);
      cluster_.files().Remove(path_ + "-old");
      AddTopic(2);
    }
  }
}

TEST_F(Groups, AHeartbeatThatWasOvertakenIsDropped) {
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  ASSERT_TRUE(MoreCalls(ListenerHeartbeatProc, 1));
  HoldUpAHeartbeat(1);
  const int sent = Calls(Streams, ListenerHeartbeatProc);
  Clock::Get().SleepFor(3 * Group::HeartbeatMillis);
  EXPECT_EQ(sent, Calls(Streams, ListenerHeartbeatProc)) << "one at a time";

  // The heartbeat that hangs doesn't hold up a change of the assignment either.
  streams_.AddTopic(fid_, "t", 3);
  a.Refresh();
  ASSERT_TRUE(a.WasTold("+01+2"));
  MetaServer().EndDelays();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
  EXPECT_TRUE(a.WasTold("+01+2"));

  // Whatever its number is, a late heartbeat doesn't count for a later subscription.
  HoldUpAHeartbeat(99);
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.WasTold("+01+2-012+012"));
  MetaServer().EndDelays();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
  EXPECT_TRUE(a.WasTold("+01+2-012+012"));
}

TEST_F(Groups, AnAssignmentOfNothingNeedsNoUniq) {
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  HoldUpAHeartbeat(1);
  Forge<SubscriptionResponse>(Streams, ListenerSubscriptionProc, [](SubscriptionResponse* reply) {
    reply->mutable_subscriptions(0)->clear_topicuniq();
    reply->mutable_subscriptions(0)->clear_feedids();
    reply->mutable_subscriptions(0)->set_assignseqnum(99);
  });
  a.Refresh();
  ASSERT_TRUE(a.WasTold("+01-01"));
  MetaServer().EndDelays();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
  EXPECT_TRUE(a.WasTold("+01-01")) << "the heartbeat was overtaken";

  // If such an assignment was overtaken, it may be for a former topic of this name.
  HoldUpAHeartbeat(99, /*assignsNothing=*/true);
  streams_.DeleteTopic(fid_, "t");
  streams_.AddTopic(fid_, "t", 3);
  a.Refresh();
  ASSERT_TRUE(a.WasTold("+01-01+012"));
  const int asked = Calls(Streams, ListenerSubscriptionProc);
  MetaServer().EndDelays();
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
  EXPECT_TRUE(a.WasTold("+01-01+012"));
  EXPECT_EQ(asked + 1, Calls(Streams, ListenerSubscriptionProc)) << "it may be the latest, too";
}

TEST_F(Groups, AnAssignmentThatWaitsIsReplacedOnlyByALaterOne) {
  for (const bool isNothingLater : {false, true}) {
    SCOPED_TRACE(isNothingLater ? "nothing is later" : "nothing is earlier");
    Member a("a");
    ASSERT_EQ(0, a.Subscribe({topic_}));
    ASSERT_TRUE(a.Has(2));
    HoldUpAHeartbeat(0, /*assignsNothing=*/!isNothingLater);
    if (isNothingLater) {
      Forge<SubscriptionResponse>(Streams, ListenerSubscriptionProc, [](auto* reply) {
        reply->mutable_subscriptions(0)->clear_topicuniq();
        reply->mutable_subscriptions(0)->clear_feedids();
      });
    }
    {
      const SubscriptionTurn turn(a.listener());  // so that assignments wait
      const int asked = Calls(Streams, ListenerSubscriptionProc);
      a.Refresh();
      ASSERT_TRUE(Eventually([&] { return Calls(Streams, ListenerSubscriptionProc) > asked; }));
      Clock::Get().SleepFor(Group::HeartbeatMillis);
      WithholdNews();
      MetaServer().EndDelays();
      EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 1));
    }
    EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 4));
    // The server is asked again, for nothing may have been assigned of a former topic.
    EXPECT_TRUE(a.WasTold(isNothingLater ? "+01-01+01" : "+01"));
    Heal();
  }
}

TEST_F(Groups, AnOvertakenFirstAssignmentIsAskedForAgain) {
  const auto assignNothing = [this] {
    Forge<SubscriptionResponse>(Streams, ListenerSubscriptionProc, [](auto* reply) {
      reply->mutable_subscriptions(0)->clear_topicuniq();
      reply->mutable_subscriptions(0)->clear_feedids();
    });
  };
  Member a("a");
  const auto acknowledges = [this](const std::function<void()>& ask) {
    const int before = Calls(Streams, ListenerSubscrUpdateAckProc);
    ask();
    return Eventually([&] { return Calls(Streams, ListenerSubscrUpdateAckProc) > before; });
  };
  assignNothing();
  ASSERT_TRUE(acknowledges([&] { EXPECT_EQ(0, a.Subscribe({topic_})); }));
  HoldUpAHeartbeat(0);
  Heal();
  assignNothing();
  ASSERT_TRUE(acknowledges([&] { a.Refresh(); }));
  MetaServer().EndDelays();
  EXPECT_TRUE(a.WasTold("+01"));
}

TEST_F(Groups, AHeartbeatsNewsAreForTheirStreamAlone) {
  // There are more streams than servers, so some streams share their heartbeats.
  std::vector<FidMsg> streams;
  std::vector<std::string> topics;
  std::string told;
  for (int i = 0; i <= StreamWorld::Servers; ++i) {
    const std::string path = NewPath();
    streams_.AddTopic(streams.emplace_back(cluster_.AddStream(path)), "t", 1);
    topics.push_back(path + ":t");
    told += "+0";
  }
  Member a("a");
  ASSERT_EQ(0, a.Subscribe(topics));
  ASSERT_TRUE(a.WasTold(told));
  for (const FidMsg& stream : streams) {
    streams_.AddTopic(stream, "t", 2);
    ASSERT_TRUE(a.WasTold(told += "+1"));
    ASSERT_TRUE(MoreCalls(ListenerHeartbeatProc, 2 * StreamWorld::Servers));
    ASSERT_TRUE(a.WasTold(told));
  }
}

TEST_F(Groups, GetsItsPartitionsDespiteAnOddFirstReply) {
  using Change = std::function<void(SubscriptionResponse*)>;
  const std::pair<const char*, Change> cases[] = {
      {"an error that may pass",
       [](auto* reply) { reply->mutable_subscriptions(0)->set_error(EIO); }},
      {"no uniq", [](auto* reply) { reply->mutable_subscriptions(0)->clear_topicuniq(); }},
      {"the topic once more, under a lower number",
       [](auto* reply) {
         TopicSubscription* const older = reply->add_subscriptions();
         *older = reply->subscriptions(0);
         older->set_assignseqnum(older->assignseqnum() - 1);
         older->clear_feedids();
       }},
  };
  Append(1, 1);
  for (const auto& [what, change] : cases) {
    WithholdNews();
    Forge(Streams, ListenerSubscriptionProc, change);
    Member a("a");
    ASSERT_EQ(0, a.Subscribe({topic_}));
    EXPECT_EQ("0", a.Next()) << what;
    EXPECT_TRUE(a.WasTold("+01")) << what;
    a.Destroy();
    ASSERT_TRUE(OwnersBecome(""));
    Heal();
  }
}

TEST_F(Groups, OneSilentServerStopsNoOthersHeartbeats) {
  standin::Cluster& two = StreamWorld::Get().two;
  two.streams().AddTopic(two.AddStream(path_), "t", 1);
  for (int i = 0; i < StreamWorld::Servers; ++i) {
    two.server(i).Inject(Streams, ListenerHeartbeatProc, {.delayMillis = Fault::Long});
  }
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_, "/vorl/two" + topic_}));
  ASSERT_TRUE(a.Has(3));
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 5));
  for (int i = 0; i < StreamWorld::Servers; ++i) {
    two.server(i).Heal();
    two.server(i).EndDelays();
  }
}

TEST_F(Groups, AsksAgainOnceTooManyHeartbeatsHaveFailed) {
  const struct {
    const char* what;
    Fault fault;
    int tolerated;  // failures in a row
  } cases[] = {
      {"time-outs, as with a server that hangs", {.status = ETIMEDOUT}, 10},
      {"closed connections, as with a server that restarts", {.drop = true}, 10},
  };
  Member a("a");
  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(MoreCalls(ListenerHeartbeatProc, 1));
  int asked = 1;
  for (auto [what, fault, tolerated] : cases) {
    SCOPED_TRACE(what);
    for (const int misses : {tolerated, tolerated, tolerated + 1}) {
      EXPECT_EQ(asked, Calls(Streams, ListenerSubscriptionProc));
      fault.times = misses;
      Inject(Streams, ListenerHeartbeatProc, fault);
      ASSERT_TRUE(MoreCalls(ListenerHeartbeatProc, misses + 3));
      Heal();
    }
    ++asked;
    EXPECT_TRUE(Eventually([&] { return Calls(Streams, ListenerSubscriptionProc) == asked; }));
  }
  // A server that doesn't know the member is asked at once.
  Inject(Streams, ListenerHeartbeatProc, {.status = ENOENT});
  EXPECT_TRUE(Eventually([&] { return Calls(Streams, ListenerSubscriptionProc) == asked + 1; }));
  EXPECT_TRUE(a.WasTold("+01"));
}

TEST_F(Groups, ACallbackMayDestroyItsMember) {
  for (const bool onRevoke : {false, true}) {
    Member a("a"), b("b");
    std::promise<void> gone;
    (onRevoke ? a.onRevoke : a.onAssign) = [&](auto) {
      a.Destroy();
      gone.set_value();
    };
    ASSERT_EQ(0, a.Subscribe({topic_}));
    ASSERT_TRUE(!onRevoke || OwnersBecome("aa"));
    if (onRevoke) b.Subscribe({topic_});
    gone.get_future().wait();
    b.Destroy();
    EXPECT_TRUE(Eventually([] { return ListenerImpl::NumListeners() == 0; }));
    EXPECT_EQ("", Owners());
  }
}

// A join callback that joins again when it is told to.
struct Joiner : QuibraJoinCallback {
  explicit Joiner(Group* group) : group(group) {}

  static JoinGroupResponse Join(const std::shared_ptr<Joiner>& self) {
    JoinGroupDesc desc;
    desc.set_memberid(self->Id());
    desc.add_memberprotocols()->set_protocol("p");
    const JoinGroupResponse reply = self->group->Join(desc, self);
    std::lock_guard<std::mutex> hold(self->mtx);
    self->me = self;
    if (reply.joinstatus() == STATUS_OK) self->id = reply.memberid();
    return reply;
  }
  void OnJoin(const JoinGroupInfo& info) override {
    members = info.members_size();
    ++elections;
  }
  void OnRejoin(const JoinGroupInfo& info) override {
    std::unique_lock<std::mutex> lock(mtx);
    reasons.insert(info.joinstatus());
    const std::shared_ptr<Joiner> self = me.lock();
    lock.unlock();
    if (self) Join(self);
  }
  std::string Id() {
    std::lock_guard<std::mutex> hold(mtx);
    return id;
  }

  Group* const group;
  std::atomic<int> members{0}, elections{0};
  std::mutex mtx;  // guards all below
  std::weak_ptr<Joiner> me;
  std::string id;
  std::set<JoinStatusCode> reasons;
};

TEST_F(Groups, MembersJoinAndHearOfElections) {
  const TestConsumer::Settings home = {{"streams.consumer.default.stream", path_}};
  Member a("a", home), b("b", home);
  const auto first = std::make_shared<Joiner>(&a.group());
  const auto second = std::make_shared<Joiner>(&b.group());
  ASSERT_EQ(STATUS_OK, Joiner::Join(first).joinstatus());
  EXPECT_TRUE(Eventually([&] { return first->members == 1; }));
  ASSERT_EQ(STATUS_OK, Joiner::Join(second).joinstatus());
  EXPECT_TRUE(Eventually([&] { return first->members == 2 && second->members == 2; }));
  // If their heartbeats had a wrong generation, the members would have to join again.
  EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 8));
  EXPECT_EQ(2, first->elections);

  ASSERT_EQ(0, a.Subscribe({topic_}));
  ASSERT_TRUE(a.Has(2));
  EXPECT_THAT(Requests<SubscriptionRequest>(Streams, ListenerSubscriptionProc),
              testing::Contains(testing::Property(&SubscriptionRequest::listenerid, first->Id())));

  b.Destroy();
  tables_.Move(fid_, "");
  EXPECT_TRUE(Eventually([&] { return first->members == 1; }));
  a.Destroy();
  EXPECT_THAT(first->reasons, ElementsAre(UNKNOWN_MEMBER_ID, REBALANCE_IN_PROGRESS));
}

TEST_F(Groups, AJoinedMemberFindsTheServerThatTakesOver) {
  Member a("a", {{"streams.consumer.default.stream", path_}});
  const auto joiner = std::make_shared<Joiner>(&a.group());
  ASSERT_EQ(STATUS_OK, Joiner::Join(joiner).joinstatus());
  ASSERT_TRUE(Eventually([&] { return joiner->elections == 1; }));
  int master = 0;
  while (!cluster_.IsMaster(MetaTablet().cid(), master)) ++master;
  cluster_.KillServer(master);
  EXPECT_TRUE(Eventually([&] { return joiner->elections == 2; }));
  a.Destroy();
  cluster_.ReviveServer(master);
  EXPECT_THAT(joiner->reasons, ElementsAre(UNKNOWN_MEMBER_ID));
}

TEST_F(Groups, LookForADeadServersSuccessorWhileHeartbeatsGoOn) {
  for (const bool joins : {false, true}) {
    SCOPED_TRACE(joins ? "joined" : "subscribed");
    Member a("a", {{"streams.consumer.default.stream", path_}});
    const auto joiner = std::make_shared<Joiner>(&a.group());
    const auto timesAdmitted = [&] {
      return joins ? joiner->elections.load() : Calls(Streams, ListenerSubscriptionProc);
    };
    if (joins) {
      ASSERT_EQ(STATUS_OK, Joiner::Join(joiner).joinstatus());
    } else {
      ASSERT_EQ(0, a.Subscribe({topic_}));
    }
    ASSERT_TRUE(Eventually([&] { return timesAdmitted() == 1; }));
    ASSERT_TRUE(MoreCalls(ListenerHeartbeatProc, 2));

    // After five failures the heartbeats succeed, so they don't make the member look again.
    Inject(Streams, ListenerHeartbeatProc, {.times = 5, .drop = true});
    Forge<HeartbeatResponse>(
        Streams, ListenerHeartbeatProc,
        [](HeartbeatResponse* reply) { reply->Clear(), reply->set_status(0); }, Always);
    cluster_.KillRada(0);
    EXPECT_TRUE(MoreCalls(ListenerHeartbeatProc, 8)) << "the search must not hold them up";
    EXPECT_EQ(1, timesAdmitted());
    int master = 0;
    while (!cluster_.IsMaster(MetaTablet().cid(), master)) ++master;
    const int successor = (master + 1) % StreamWorld::Servers;
    cluster_.server(successor).Heal();
    cluster_.PlaceContainer(MetaTablet().cid(), {successor});
    cluster_.ReviveRada(0);
    EXPECT_TRUE(Eventually([&] { return timesAdmitted() == 2; }));
    Heal();
    a.Destroy();
  }
}

TEST_F(Groups, AFailedJoinTellsWhy) {
  EXPECT_EQ(STREAM_UNAVAILABLE, Member("a").group().Join({}, nullptr).joinstatus());
  EXPECT_EQ(0, Calls(Streams, QuibraJoinGroupProc));
  Member a("a", {{"streams.consumer.default.stream", path_}});
  const std::pair<Fault, JoinStatusCode> cases[] = {
      {{.status = EINVAL}, ARGUMENTS_INVALID},           {{.refuse = 2}, FUNCTION_UNAVAILABLE},
      {{.status = EACCES}, STREAM_AUTHORIZATION_FAILED}, {{.status = ERANGE}, RPC_FAILURE},
      {{.loseReply = true, .hangUp = true}, STATUS_OK},
  };
  for (const auto& [fault, status] : cases) {
    Inject(Streams, QuibraJoinGroupProc, fault);
    EXPECT_EQ(status, a.group().Join({}, nullptr).joinstatus());
    Heal();
  }
}

}  // namespace
}  // namespace vorl::fs
