#include <gmock/gmock.h>

#include <future>

#include "testing/cluster/stream_fetch.h"
#include "testing/cluster/stream_groups.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

class ForConsumers : public TableServers {
 protected:
  ForConsumers() {
    table_ = cluster_.AddStream("/s");
    streams_.AddTopic(table_, "t", 4);
  }

  template <class Reply, class Request>
  Reply Send(int procedure, Request request, std::string* bulk = nullptr) {
    request.mutable_creds()->set_uid(7);
    return PlainClient(cluster_.server(server_ >= 0 ? server_ : MasterOf(TabletOf(""))).port())
        .Call<Reply>(QuibraServerProgramId, procedure, request, {}, bulk);
  }

  // Sends a notification fetch that scans these partitions from their start. Returns, say, "2 0
  // -1+0": the rows that each scan found, then partitions reported inactive (-) and active (+).
  std::string FetchAll(std::initializer_list<int> partitions, uint32_t room = 1 << 20) {
    MessageFetchRequest request;
    request.set_listenerid("a");
    request.set_bufsz(room);
    request.set_canwait(true);
    request.set_isnotificationrpc(true);
    request.set_notificationrpcseq(++fetches_);
    for (const int partition : partitions) {
      ScanRequest* scan = request.add_requests();
      scan->set_clientid(partition);
      scan->set_startkey(MessageKey(PartitionPrefix("t", partition, 1), 0));
      scan->set_endkey(MessageKey(PartitionPrefix("t", partition, 1), INT64_MAX));
      scan->set_bufsz(65536);
      *scan->mutable_tablet() = TabletOf(scan->startkey());
    }
    std::string bulk;
    const auto reply = Send<MessageFetchResponse>(MessageFetchProc, request, &bulk);
    std::string text = reply.isnewlistener() ? "new " : "";
    for (const ScanResponse& scan : reply.responses())
      text += std::to_string(scan.rows_size()) + ' ';
    for (const auto& feed : reply.activetoinactivefeeds()) {
      text += '-' + std::to_string(PartitionKey::Of(feed.topicname())->partition);
    }
    for (const auto& feed : reply.inactivetoactivefeeds()) {
      text += '+' + std::to_string(PartitionKey::Of(feed.topicname())->partition);
    }
    return text;
  }

  // Returns "seq:partitions", or the error.
  static std::string Text(const SubscriptionResponse& reply) {
    if (reply.status() != 0) return std::to_string(reply.status());
    const TopicSubscription& topic = reply.subscriptions(0);
    if (topic.error()) return "missing";
    std::string text =
        (topic.newtopic() ? "new " : "") + std::to_string(topic.assignseqnum()) + ':';
    for (const int id : topic.feedids()) text += std::to_string(id);
    return text;
  }
  template <class Request>
  static Request From(const std::string& member) {
    Request request;
    request.set_listenerid(member);
    request.set_listenergrpid("g");
    return request;
  }
  std::string Subscribe(const std::string& member, const char* topic = "t", bool leaves = false) {
    auto request = From<SubscriptionRequest>(member);
    request.set_clientid("client-" + member);
    *request.mutable_tabletfid() = TabletOf("");
    *(leaves ? request.add_unsubscriptiontopics() : request.add_subscriptiontopics()) = topic;
    return Text(Send<SubscriptionResponse>(ListenerSubscriptionProc, request));
  }
  void Ack(const std::string& member, int64_t seq, const char* topic = "t") {
    auto request = From<SubscriptionUpdateAck>(member);
    *request.mutable_tabletfid() = TabletOf("");
    request.add_topicacks()->set_topic(topic);
    request.mutable_topicacks(0)->set_assignseqnum(seq);
    EXPECT_EQ(0,
              Send<SubscriptionUpdateAckResponse>(ListenerSubscrUpdateAckProc, request).status());
  }
  std::string Beat(const std::string& member) {
    auto request = From<HeartbeatRequest>(member);
    *request.add_streamfids() = TabletOf("");
    const auto reply = Send<HeartbeatResponse>(ListenerHeartbeatProc, request);
    if (reply.status() != 0) return std::to_string(reply.status());
    return reply.perstreamsubscrresp().empty() ? "" : Text(reply.perstreamsubscrresp(0));
  }

  std::string Join(const std::string& member) {
    JoinGroupRequest request;
    *request.mutable_metatabletfid() = TabletOf("");
    request.mutable_joindesc()->set_groupid("g");
    request.mutable_joindesc()->set_memberid(member);
    return Send<JoinGroupResponse>(QuibraJoinGroupProc, request).memberid();
  }
  JoinGroupInfo JoinBeat(const std::string& member, uint64_t generation) {
    auto request = From<HeartbeatRequest>(member);
    request.set_hbtype(HB_JOIN);
    request.set_groupgenerationid(generation);
    return Send<HeartbeatResponse>(ListenerHeartbeatProc, request).joininfo();
  }

  StreamService& streams_ = cluster_.streams();
  int server_ = -1;
  uint64_t fetches_ = 0;
};

TEST_F(ForConsumers, FetchesTellWhenAPartitionRunsDryAndWhenItFlowsAgain) {
  for (const int partition : {0, 0, 0, 1, 1}) streams_.Append(table_, "t", partition, {{"k", "v"}});
  EXPECT_EQ("new 3 2 0 0 -2-3", FetchAll({0, 1, 2, 3}));
  EXPECT_EQ("1 1 ", FetchAll({0, 1}, 1)) << "a row each, however little room";

  server_ = MasterOf(TabletOf(""));
  auto waiting = std::async([&] {
    std::string news;
    while (news.empty()) news = FetchAll({});
    return news;
  });
  cluster_.server(server_).WaitForCalls(QuibraServerProgramId, MessageFetchProc, 3);
  streams_.Append(table_, "t", 0, {{"k", "of one that is active"}});
  streams_.Append(table_, "t", 2, {{"k", "v"}});
  EXPECT_EQ("+2", waiting.get());
  tables_.Move(table_, "");
  EXPECT_EQ("+3", FetchAll({}));

  server_ = -1;
  streams_.fetches().SetNotices(false);
  EXPECT_EQ("new 0 ", FetchAll({3}));
}

TEST_F(ForConsumers, APartitionChangesHandsOnlyOnceItsOwnerHasLetGo) {
  EXPECT_EQ("2", Beat("a"));
  EXPECT_EQ("1:0123", Subscribe("a"));
  EXPECT_EQ("3:", Subscribe("b"));
  Ack("b", 3);
  Ack("a", 1);
  EXPECT_EQ("", Beat("b"));
  EXPECT_EQ("2:01", Beat("a"));
  Ack("a", 2);
  EXPECT_EQ("", Beat("a"));
  EXPECT_EQ("4:23", Beat("b"));

  streams_.AddTopic(table_, "t", 5);
  EXPECT_EQ("5:014", Beat("a"));
  tables_.AdvanceClock(6000);
  Beat("b");
  tables_.AdvanceClock(6000);
  EXPECT_EQ("6:01234", Beat("b"));
  EXPECT_EQ("2", Beat("a"));

  const int master = MasterOf(TabletOf(""));
  cluster_.KillServer(master);
  EXPECT_EQ("2", Beat("b"));
  EXPECT_EQ("7:01234", Subscribe("a")) << "numbers go on";
  EXPECT_EQ("8:", Subscribe("a", "t", true));
  EXPECT_EQ("9:01234", Subscribe("b"));
  EXPECT_EQ("client-b", streams_.groups().Owners(table_, "g", "t")[4]);
  EXPECT_THAT(tables_.Get(table_, "\3att:00000001Gg")["partitionAssigns"],
              testing::AllOf(testing::HasSubstr("p004"), testing::HasSubstr("b:client-b")));
}

TEST_F(ForConsumers, ATopicThatComesLaterIsNew) {
  EXPECT_EQ("missing", Subscribe("a", "u"));
  Ack("a", 0, "u");
  EXPECT_EQ("", Beat("a"));
  streams_.AddTopic(table_, "u", 2);
  EXPECT_EQ("new 1:01", Beat("a"));
  Ack("a", 1, "u");
  streams_.DeleteTopic(table_, "u");
  EXPECT_EQ("missing", Beat("a"));
  streams_.AddTopic(table_, "u", 1);
  Ack("a", 1, "u");
  EXPECT_EQ("new 1:0", Beat("a"));

  streams_.DeleteTopic(table_, "u");
  EXPECT_EQ("missing", Beat("a"));
  streams_.AddTopic(table_, "u", 2);
  EXPECT_EQ("new 2:1", Subscribe("b", "u")) << "which another member has waited for";
}

TEST_F(ForConsumers, ALeaderIsElectedOnceAllHaveJoinedAgain) {
  const std::string first = Join("");
  EXPECT_EQ(LEADER_ELECTED, JoinBeat(first, 0).joinstatus());
  EXPECT_EQ(MEMBER_RUNNING, JoinBeat(first, 1).joinstatus());
  const std::string second = Join("");
  EXPECT_EQ(JOIN_IN_PROGRESS, JoinBeat(second, 0).joinstatus());
  EXPECT_EQ(REBALANCE_IN_PROGRESS, JoinBeat(first, 1).joinstatus());
  EXPECT_EQ(first, Join(first));
  const JoinGroupInfo info = JoinBeat(second, 0);
  EXPECT_EQ(2, info.members_size());
  EXPECT_EQ(first, info.groupleaderid());
  EXPECT_EQ(2u, info.groupgenerationid());
  EXPECT_EQ(ILLEGAL_GENERATION, JoinBeat(second, 0).joinstatus());
  streams_.groups().Expire(first);
  EXPECT_EQ(REBALANCE_IN_PROGRESS, JoinBeat(second, 2).joinstatus());
}

}  // namespace
}  // namespace vorl::fs::standin
