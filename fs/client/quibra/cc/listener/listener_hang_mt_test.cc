// A server hangs, and partitions on other servers must still be read.
#include <gmock/gmock.h>

#include <future>

#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/listener/messagefetcher.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using testing::ElementsAre;

// Consumers read from a simulated cluster in which chosen servers hold back their answers, and the
// tests check that whatever doesn't need those servers goes on. The fixture splits the stream's
// table by key, so that a test knows which server holds which rows, and then delays chosen
// procedures there. EndHanging lifts the faults and lets the held requests go, after which several
// tests check that the delayed part arrives too. Split works on the stream in fid_, so a test that
// makes a stream of its own has to set fid_ first.
constexpr int Tables = DBServerProgramId, Streams = QuibraServerProgramId;
constexpr int Always = INT32_MAX;

// A reply that its server has made, but holds back until the test releases it.
struct HeldReply {
  // May be called once per object, because a promise gives out its future a single time. The
  // future is shared so that the hook can be copied. The hook refers to this object, which must
  // outlive it.
  Fault Hold() {
    return {.forge = [this, released = release.get_future().share()](standin::Frame&) {
      isThere = true;
      released.wait();
    }};
  }

  // Setting the value lets the reply go. A promise that is destroyed unset makes its future ready
  // too, so a test that ends early doesn't leave the hook waiting.
  std::promise<void> release;
  std::atomic<bool> isThere = false;
};

class Hanging : public ListenerTest {
 protected:
  static constexpr int Half = 20;  // more than the scans that may wait for one server

  // Splits the table, so that the rows from this key on lie on another server. Answers that server.
  int Split(const std::string& key) {
    tables_.Split(fid_, key);
    const auto tablets = tables_.Tablets(fid_);
    const auto found = std::find_if(tablets.begin(), tablets.end(),
                                    [&](const auto& tablet) { return tablet.startkey() == key; });
    // Some server must be master of the tablet's container, for the search has no other end.
    int server = 0;
    while (!cluster_.IsMaster(found->fid().cid(), server)) ++server;
    return server;
  }
  void Hang(int server) {
    // Reads of the table are delayed, but neither its updates nor the lookups of tablets. Tests
    // that need those to hang inject them by themselves.
    for (const int procedure : {ScanProc, GetProc, MultiTabletGetProc})
      Hang(server, Tables, procedure);
    for (const int procedure : {MessageFetchProc, TopicFeedStatProc})
      Hang(server, Streams, procedure);
  }
  void Hang(int server, int program, int procedure) {
    cluster_.server(server).Inject(program, procedure,
                                   {.times = Always, .delayMillis = Fault::Long});
  }
  void EndHanging() { EndHanging(cluster_); }
  // Heals before it ends the delays, so that a request that comes between the two calls isn't held
  // up again. It takes the cluster as an argument because some tests hang the second one.
  static void EndHanging(standin::Cluster& cluster) {
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      cluster.server(i).Heal();
      cluster.server(i).EndDelays();
    }
  }
  // Doesn't wait itself, so it is meant to be polled, as within Eventually.
  static bool AnyDelayed(standin::Cluster& cluster) {
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      if (cluster.server(i).WaitForDelayed(1, std::chrono::milliseconds(0))) return true;
    }
    return false;
  }
  // Makes a stream with the topic "t". The first half of its partitions lies on the server that is
  // the answer, and the second half on a third one.
  int AddHalves(const std::string& path, bool wasRead) {
    fid_ = cluster_.AddStream(path);
    streams_.AddTopic(fid_, "t", 2 * Half);
    for (int p = 0; p < 2 * Half; ++p) Append(p, 1);
    if (wasRead) {
      // Reading before the splits makes the library learn where the rows lie, and the splits then
      // make that knowledge out of date.
      TestConsumer consumer;
      EXPECT_EQ(0, consumer.Assign(path + ":t", {0}));
      EXPECT_EQ("0", consumer.Next());
    }
    // The first split takes along the rows of all 40 partitions, and the second takes those of 20
    // to 39 away again. If both answers were the same server, hanging it would stop the healthy
    // half as well.
    const int first = Split(standin::PartitionPrefix("t", 0, 1));
    EXPECT_NE(first, Split(standin::PartitionPrefix("t", Half, 1)));
    return first;
  }
  static std::vector<int> All() {
    std::vector<int> ids(2 * Half);
    for (int i = 0; i < 2 * Half; ++i) ids[i] = i;
    return ids;
  }
  // Expects one message of each partition whose server doesn't hang, and no others.
  static void ExpectHealthyHalf(const TestConsumer& consumer, int64_t offset) {
    std::set<int> read;
    // Takes 20 messages and finds 20 different partitions, none below 20, so these are exactly the
    // partitions 20 to 39.
    for (const Polled& polled : consumer.Take(Half)) {
      EXPECT_EQ(offset, polled.offset);
      EXPECT_GE(polled.partition, Half);
      read.insert(polled.partition);
    }
    EXPECT_EQ(size_t{Half}, read.size());
  }
};

TEST_F(Hanging, NewPartitionsOfOtherServersAreRead) {
  for (const bool wasRead : {false, true}) {
    for (const std::string reset : {"earliest", "latest"}) {
      SCOPED_TRACE(testing::Message() << reset << ", the caches are out of date: " << wasRead);
      const std::string path = NewPath();
      // The argument is evaluated first, so the stream is filled, read and split before the server
      // hangs.
      Hang(AddHalves(path, wasRead));
      TestConsumer consumer({{"auto.offset.reset", reset}});
      ASSERT_EQ(0, consumer.Assign(path + ":t", All()));
      // The positions must be known before more is appended: an end that is looked up afterwards
      // would be 2, and message 1 would be skipped. Only the healthy half is asked, as the other
      // half's server doesn't answer.
      if (reset == "latest") {
        for (int p = Half; p < 2 * Half; ++p) {
          EXPECT_EQ(1, consumer.Position(TestPartition(path + ":t", p)));
        }
        for (int p = 0; p < 2 * Half; ++p) Append(p, 1);
      }
      // The comparison serves as the offset: 0 for "earliest", and 1 for "latest", which starts
      // behind the first message.
      ExpectHealthyHalf(consumer, reset == "latest");
      EndHanging();
    }
  }
}

TEST_F(Hanging, AMemberReadsWhatOthersHaveAndGivesPartitionsBack) {
  // With "latest", a partition without a cursor would start at its end, which is 2 once the second
  // message is there. Message 1 can thus come only by way of the cursor that the first consumer
  // commits.
  const TestConsumer::Settings settings = {{"group.id", "g"}, {"auto.offset.reset", "latest"}};
  const std::string topic = path_ + ":t";
  const int hung = AddHalves(path_, false);
  {
    TestConsumer first({{"group.id", "g"}});
    ASSERT_EQ(0, first.Subscribe({topic}));
    EXPECT_EQ(size_t{2 * Half}, first.Take(2 * Half).size());
    EXPECT_EQ(0, streams_consumer_commit_all_sync(first));
  }
  for (int p = 0; p < 2 * Half; ++p) Append(p, 1);
  Hang(hung);
  TestConsumer member(settings);
  ASSERT_EQ(0, member.Subscribe({topic}));
  ExpectHealthyHalf(member, 1);
  TestConsumer next(settings);
  ASSERT_EQ(0, next.Subscribe({topic}));
  // The newcomer gets 20 of the 40 partitions only if the member gives them up, and it has to do
  // so while the server still hangs.
  EXPECT_TRUE(Eventually([&] { return next.Assignment().size() == Half; }));
  EndHanging();
}

TEST_F(Hanging, ACursorKeepsNoOtherTopicWaiting) {
  for (const std::string caches : {"know the servers", "learn them soon", "learn them late"}) {
    SCOPED_TRACE("the caches " + caches);
    const std::string path = NewPath();
    fid_ = cluster_.AddStream(path);
    for (const std::string topic : {"t", "u"}) {
      streams_.AddTopic(fid_, topic, 1);
      streams_.Append(fid_, topic, 0, {{.value = "v"}});
    }
    // The two splits give the keys from the first up to the second a tablet of their own, so that
    // hanging its server holds up the cursor of u, but not that of t.
    const int hung = Split("\3ctu:");
    Split("\3p");
    if (caches == "know the servers") {
      TestConsumer consumer({{"group.id", "g"}});
      ASSERT_EQ(0, consumer.Subscribe({path + ":t", path + ":u"}));
      EXPECT_EQ("0 0", consumer.Next(2));
    }
    // Only gets are delayed, so the messages themselves can still be fetched.
    Hang(hung, Tables, GetProc);
    if (caches == "learn them late") {
      Inject(Tables, TabletLookupProc, {.times = Always, .delayMillis = 150});
    }
    TestConsumer consumer({{"group.id", "g"}, {"metadata.max.age.ms", "500"}});
    ASSERT_EQ(0, consumer.Subscribe({path + ":t", path + ":u"}));
    EXPECT_EQ(path + ":t", consumer.Take(1).at(0).topic);
    // Raises t from one partition to two. The short metadata age lets the running consumer find
    // the new one soon, and its message must come while u is still waiting.
    streams_.AddTopic(fid_, "t", 2);
    Append(1, 1);
    EXPECT_EQ(path + ":t", consumer.Take(1).at(0).topic);
    EndHanging();
    // The message of u was held up, not lost.
    EXPECT_EQ(path + ":u", consumer.Take(1).at(0).topic);
  }
}

TEST_F(Hanging, ACursorKeepsNoOtherCommitWaiting) {
  fid_ = cluster_.AddStream(path_);
  const std::string topics[] = {Topic("t"), Topic("u")};
  const auto appendToBoth = [this] {
    for (const std::string topic : {"t", "u"}) streams_.Append(fid_, topic, 0, {{.value = "v"}});
  };
  for (const std::string topic : {"t", "u"}) streams_.AddTopic(fid_, topic, 1);
  appendToBoth();
  const int hung = Split("\3ctu:");
  Split("\3p");
  const TestPartition t(topics[0], 0), u(topics[1], 0);
  // Never subscribes, so it takes no partition from the others in the group and just asks for the
  // cursors.
  TestConsumer other({{"group.id", "g"}});

  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Subscribe({topics[0], topics[1]}));
  EXPECT_EQ("0 0", consumer.Next(2));
  Hang(hung, Tables, JsonUpdateAndGetProc);
  ForgetCalls();
  struct Told {
    static void Done(streams_topic_partition_t*, int64_t*, uint32_t count, int32_t err, void* ctx) {
      EXPECT_EQ(0, err);
      static_cast<Told*>(ctx)->partitions += count;
      ++static_cast<Told*>(ctx)->calls;
    }
    std::atomic<int> calls = 0, partitions = 0;
  } told;
  constexpr int CommitsOfAll = 20;
  for (int i = 0; i < CommitsOfAll; ++i) {
    EXPECT_EQ(0, streams_consumer_commit_all_async(consumer, Told::Done, &told));
  }
  // The reader stands at 1 in both partitions, so a cursor of 0 for t shows that this later commit
  // took effect over the earlier ones, though they are still waiting for u.
  EXPECT_EQ(0, consumer.Commit(t, 0));
  EXPECT_EQ(0, other.Committed(t));
  EXPECT_EQ(-ENOMSG, other.Committed(u));
  EXPECT_EQ(0, told.calls);
  EndHanging();
  EXPECT_TRUE(Eventually([&] { return told.calls == CommitsOfAll; }));
  // Twenty calls that named one partition each would add up to 20, so more means that some named
  // both.
  EXPECT_GT(told.partitions, CommitsOfAll);
  EXPECT_EQ(1, other.Committed(u));
  // Twenty commits of all and one of t led to three updates, so commits that have to wait are
  // merged.
  EXPECT_EQ(3, Calls(Tables, JsonUpdateAndGetProc));
  // Leaves the group, so that the next consumer gets both partitions.
  consumer.Destroy();

  TestConsumer byItself({{"group.id", "g"}, {"enable.auto.commit", "true"}});
  ASSERT_EQ(0, byItself.Subscribe({topics[0], topics[1]}));
  Hang(hung, Tables, JsonUpdateAndGetProc);
  // The cursors are 0 for t and 1 for u. Round 1 therefore brings messages 0 and 1 of t and
  // message 1 of u, three in all, and moves the cursor of t to 2. Later rounds bring one of each,
  // while the cursor of u stays at 1.
  for (int round = 1; round <= 3; ++round) {
    appendToBoth();
    byItself.Take(2 + (round == 1));  // t's first message once more
    EXPECT_TRUE(Eventually([&] { return other.Committed(t) == 1 + round; }));
  }
  EXPECT_EQ(1, other.Committed(u));
  byItself.Destroy();  // doesn't wait for automatic commits
}

// All messages that are sent after a server has looked up the end are read, however late its answer
// comes.
TEST_F(Hanging, LatestStartsWhereTheFirstAnswerSays) {
  AddTopic(1);
  Append(0, 3);
  HeldReply end;
  const int server = Split(standin::PartitionPrefix("t", 0, 1));
  cluster_.server(server).Inject(Streams, TopicFeedStatProc, end.Hold());
  TestConsumer consumer({{"auto.offset.reset", "latest"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  // The held answer says 3. The next two messages get the offsets 3 and 4, and a second lookup
  // would say 5 and skip them.
  ASSERT_TRUE(Eventually([&] { return end.isThere.load(); }));
  Append(0, 2);
  // Asks from another thread, because the call can't answer until the reply is released.
  auto position =
      std::async(std::launch::async, [&] { return consumer.Position(TestPartition(topic_, 0)); });
  EXPECT_FALSE(consumer.Poll(1000));
  end.release.set_value();
  EXPECT_EQ(3, position.get());
  EXPECT_EQ("3 4", consumer.Next(2));
  EXPECT_EQ(1, Calls(Streams, TopicFeedStatProc));
}

TEST_F(Hanging, LatestStartsThereHoweverLateTheCursorIs) {
  AddTopic(1);
  Append(0, 3);
  HeldReply end;
  const int server = Split(standin::PartitionPrefix("t", 0, 1));
  cluster_.server(server).Inject(Streams, TopicFeedStatProc, end.Hold());
  Inject(Tables, GetProc, {});  // the first get isn't delayed: it reads the topic's record
  Inject(Tables, GetProc, {.delayMillis = Fault::Long});
  TestConsumer consumer({{"group.id", "g"}, {"auto.offset.reset", "latest"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  // Both requests must be under way before the append: the end has been taken as 3, and the get
  // for the cursor is stuck.
  ASSERT_TRUE(Eventually([&] { return end.isThere && AnyDelayed(cluster_); }));
  Append(0, 2);
  end.release.set_value();
  // The end is known by now, but a cursor would take precedence over it, so nothing may be read
  // yet.
  EXPECT_FALSE(consumer.Poll(1000));
  EndHanging();
  EXPECT_EQ("3 4", consumer.Next(2));
  EXPECT_EQ(1, Calls(Streams, TopicFeedStatProc));
}

TEST_F(Hanging, AFailureToTellTheEndCountsForWhoStillReads) {
  AddTopic(1);
  for (const bool isRead : {true, false}) {
    SCOPED_TRACE(isRead);
    Inject(Streams, TopicFeedStatProc,
           {.delayMillis = Fault::Long, .status = isRead ? EIO : EACCES});
    TestConsumer consumer({{"auto.offset.reset", "latest"}});
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    if (!isRead) {
      EXPECT_EQ(0, streams_consumer_unsubscribe(consumer));
    }
    EndHanging();
    if (isRead) {
      // Appends anew on every try, since a message that is sent before the end is known may lie
      // before the start. A reported error would count as an answer here too.
      EXPECT_TRUE(Eventually([&] { return Append(0, 1), consumer.Poll(10).has_value(); }));
    } else {
      // After the unsubscription neither a message nor the error may come.
      EXPECT_FALSE(consumer.Poll(1000));
    }
  }
}

TEST_F(Hanging, ARefusalFromBeforeTakesNothingAway) {
  AddStream();
  TestConsumer consumer({{"metadata.max.age.ms", "100"}});
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  Inject(Tables, GetProc, {.delayMillis = Fault::Long, .status = EACCES});
  // The refusal is now on its way, but arrives only after a later refresh has found the topic.
  ASSERT_TRUE(Eventually([this] { return AnyDelayed(cluster_); }));
  streams_.AddTopic(fid_, "t", 1);
  Append(0, 1);
  EXPECT_EQ("0", consumer.Next());
  EndHanging();
  // Reads on for a while, so that the late refusal has time to arrive and would show if it took
  // the topic away.
  for (int offset = 1; offset < 20; ++offset) {
    Append(0, 1);
    ASSERT_EQ(std::to_string(offset), consumer.Next());
  }
}

// When one request fails after a long wait, the others aren't tried there one after the other, for
// their partitions may all have another server by then.
TEST_F(Hanging, PartitionsDontWaitForOneFailureAfterTheOther) {
  constexpr size_t Partitions = 2 * Half;
  AddTopic(Partitions);
  for (size_t p = 0; p < Partitions; ++p) Append(p, 1);
  standin::Node& hung = cluster_.server(Split(standin::PartitionPrefix("t", 0, 1)));
  {
    TestConsumer consumer;
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    EXPECT_EQ("0", consumer.Next());
  }
  hung.Inject(Streams, MessageFetchProc,
              {.times = Always, .delayMillis = Fault::Long, .drop = true});
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, All()));
  // Waits until as many fetches are held as may be under way at once, so that the other partitions
  // have to queue behind them.
  ASSERT_TRUE(hung.WaitForDelayed(MessageFetcher::kMaxParallelRpcs));
  // Ends the waiting but doesn't heal the server. The held fetches now fail, later ones get no
  // answer there either, and the messages have to come in another way.
  hung.EndDelays();
  EXPECT_EQ(Partitions, consumer.Take(Partitions).size());
}

TEST_F(Hanging, TheRecordsOfAStreamStopNoChangeOfOthers) {
  standin::Cluster& other = StreamWorld::Get().two;
  const std::string stream = "/vorl/two" + path_;
  other.AddStream(path_);
  AddTopic(2);
  for (const std::string group : {"", "g"}) {
    SCOPED_TRACE(group);
    TestConsumer consumer({{"group.id", group}, {"metadata.max.age.ms", "500"}});
    ASSERT_EQ(0, consumer.Subscribe({topic_, stream + ":missing"}));
    EXPECT_TRUE(Eventually([&] { return !consumer.Assignment().empty(); }));
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      other.server(i).Inject(Tables, GetProc, {.times = Always, .delayMillis = Fault::Long});
    }
    EXPECT_TRUE(Eventually([&] { return AnyDelayed(other); }));
    // Without a group the consumer itself must notice new partitions. The second increase shows
    // that its refreshes go on after the first. This round leaves four partitions, of which each
    // of the two members then gets two.
    if (group.empty()) {
      streams_.AddTopic(fid_, "t", 3);
      EXPECT_TRUE(Eventually([&] { return consumer.Assignment().size() == 3; }));
      streams_.AddTopic(fid_, "t", 4);
      EXPECT_TRUE(Eventually([&] { return consumer.Assignment().size() == 4; }));
    } else {
      TestConsumer second({{"group.id", group}});
      ASSERT_EQ(0, second.Subscribe({topic_}));
      EXPECT_TRUE(Eventually([&] { return second.Assignment().size() == 2; }));
    }
    EndHanging(other);
  }
}

// The other stream's server has answered so far, and hangs when it is asked for one more tablet.
TEST_F(Hanging, TheTabletsOfAStreamStopNoChangeOfOthers) {
  standin::Cluster& other = StreamWorld::Get().two;
  const FidMsg stream = other.AddStream(path_, {.splitKeys = {"a"}});
  other.streams().AddTopic(stream, "t", 1);
  const std::string topic = "/vorl/two" + topic_;
  AddTopic(2);
  // Opens the other stream while its server still answers, so that the subscription below gets
  // stuck at a tablet and not earlier.
  const TestConsumer opensIt;
  EXPECT_EQ(-ENOENT, opensIt.Committed(TestPartition(topic, 0)));
  for (int i = 0; i < StreamWorld::Servers; ++i) {
    other.server(i).Inject(Tables, TabletLookupProc, {.times = Always, .delayMillis = Fault::Long});
  }
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Subscribe({topic, topic_}));
  EXPECT_TRUE(Eventually([&] { return AnyDelayed(other); }));
  TestConsumer second({{"group.id", "g"}});
  ASSERT_EQ(0, second.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([&] { return second.Assignment().size() == 1; }));
  EndHanging(other);
  // Keeps one of the two partitions of the healthy topic, and now gets the single one of the other
  // stream as well.
  EXPECT_TRUE(Eventually([&] { return consumer.Assignment().size() == 2; }));
}

TEST_F(Hanging, DestroyEndsTheWaitForASubscription) {
  AddTopic(1);
  Inject(Tables, GetProc, {.times = Always, .delayMillis = Fault::Long});
  TestConsumer consumer;
  // The future of std::async waits for its thread when it is destroyed, which happens before the
  // consumer goes, as it is declared later.
  const auto hangs = std::async(std::launch::async, [&] { return consumer.Assign(topic_, {0}); });
  ASSERT_TRUE(Eventually([this] { return AnyDelayed(cluster_); }));
  auto waits =
      std::async(std::launch::async, [&] { return streams_consumer_unsubscribe(consumer); });
  const auto isOver = [&waits](int millis) {
    return waits.wait_for(std::chrono::milliseconds(millis)) == std::future_status::ready;
  };
  EXPECT_FALSE(isOver(30));
  consumer.Destroy();
  // Checked before the servers are healed, so it is Destroy that ended the wait and not an answer.
  EXPECT_TRUE(Eventually([&] { return isOver(1); }));
  EndHanging();
  EXPECT_EQ(EINVAL, waits.get());
}

TEST_F(Hanging, APollWithoutATimeOutReturns) {
  AddTopic(1);
  Append(0, 1);
  for (int i = 0; i < StreamWorld::Servers; ++i) Hang(i, Streams, ListenerSubscriptionProc);
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  // No server answers the subscription yet, so a poll that waited for it would get stuck here.
  EXPECT_FALSE(consumer.Poll(0));
  EndHanging();
  EXPECT_EQ("0", consumer.Next());
}

}  // namespace
}  // namespace vorl::fs
