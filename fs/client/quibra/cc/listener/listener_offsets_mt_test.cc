// Where a consumer starts, what it commits, and how it keeps up with its topics.
#include <gmock/gmock.h>

#include <future>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/listener/listenerresultset.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int Tables = DBServerProgramId, Streams = QuibraServerProgramId;
constexpr int Always = INT32_MAX;

class Offsets : public ListenerTest {
 protected:
  static std::string CursorKey(int partition, int uniq = 1) {
    char key[40];
    snprintf(key, sizeof key, "\3ctt:%08xp%03xGg", uniq, partition);
    return key;
  }
  // Stores a cursor of the group "g".
  void PutCursor(int partition, const std::map<std::string, int64_t>& fields) {
    Arena arena;
    Document* const root = Document::Alloc(&arena, true, false);
    std::list<std::string> paths;
    for (const auto& [name, value] : fields) {
      root->set(StringRef(paths.emplace_back("v." + name)), value);
    }
    char bytes[256];
    BufferSink sink(bytes, sizeof bytes);
    ByteWriter out(AppendBytes, &sink);
    ASSERT_EQ(0, root->RowColSerialize(&out, false));
    tables_.Put(fid_, CursorKey(partition), {{"cursors", std::string(bytes, sink.count)}});
  }
  // A field of the stored cursor, or -1 if there is none.
  int64_t Stored(int partition, const char* path = "v.c", int uniq = 1) {
    const std::string bytes = tables_.Get(fid_, CursorKey(partition, uniq))["cursors"];
    Arena arena;
    Document* const root = Document::Alloc(&arena, true, false);
    ByteReader in(bytes.data(), bytes.size());
    int64_t value = -1;
    if (!bytes.empty() && root->ParseFromRowCol(&in, /*fullDecode=*/true) == 0) {
      root->getLong(StringRef(path), &value);
    }
    return value;
  }
  void FailCursors(int status, int procedure, int times = Always) {
    tables_.Inject(fid_, {.status = status,
                          .times = times,
                          .matches = [](std::string_view key) { return key[1] == 'c'; },
                          .procedure = procedure});
  }
  void EndDelays() {
    for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  }
  static void Refresh(streams_consumer_t consumer, bool unknownOnly = false) {
    Subscriptions& subscriptions = As<ListenerImpl>(consumer)->subscriptions();
    unknownOnly ? subscriptions.ScanUnknownTopics()
                : subscriptions.RefreshTopicSubscriptions(nullptr);
  }
  // Notes the rebalance callbacks: "+01" if the partitions 0 and 1 are assigned, "-01" if they are
  // revoked.
  void Note(TestConsumer* consumer) {
    const auto note = [this](char sign, std::span<streams_topic_partition_t> tps) {
      std::string event(1, sign);
      for (streams_topic_partition_t tp : tps) event += std::to_string(PartitionIdOf(tp));
      std::lock_guard<std::mutex> hold(mtx_);
      events_.push_back(event);
    };
    consumer->onAssign = std::bind_front(note, '+');
    consumer->onRevoke = std::bind_front(note, '-');
  }
  std::vector<std::string> TakeEvents() {
    std::lock_guard<std::mutex> hold(mtx_);
    return std::exchange(events_, {});
  }

  const TestPartition tp_{topic_, 0}, tp1_{topic_, 1};
  std::mutex mtx_;
  std::vector<std::string> events_;
};

// What commit callbacks were told, as in "0=5 1=7 E0": each partition with its offset, and the
// error.
struct Commits {
  static void Done(streams_topic_partition_t* tps, int64_t* offsets, uint32_t count, int32_t error,
                   void* arg) {
    std::set<std::string> rows;
    for (uint32_t i = 0; i < count; ++i) {
      rows.insert(std::to_string(PartitionIdOf(tps[i])) + "=" + std::to_string(offsets[i]) + " ");
    }
    std::string text;
    for (const std::string& row : rows) text += row;
    auto* const self = static_cast<Commits*>(arg);
    std::lock_guard<std::mutex> hold(self->mtx);
    self->told.push_back(text + "E" + std::to_string(error));
  }
  std::vector<std::string> Take(size_t count) {
    Eventually([&] {
      std::lock_guard<std::mutex> hold(mtx);
      return told.size() >= count;
    });
    std::lock_guard<std::mutex> hold(mtx);
    return std::exchange(told, {});
  }

  std::mutex mtx;
  std::vector<std::string> told;
};

TEST_F(Offsets, AnAutomaticCommitIsTakenBackWithAResultThatIsUnread) {
  AddTopic(1);
  Append(0, 2);
  TestConsumer consumer(
      {{"group.id", "g"}, {"enable.auto.commit", "true"}, {"auto.commit.interval.ms", "100"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  auto* const listener = As<ListenerImpl>(static_cast<streams_consumer_t>(consumer));
  ListenerResultSet result(listener->config());
  EXPECT_EQ(0, listener->Poll(&result, 1000'000));
  EXPECT_TRUE(Eventually([&] { return Stored(0) == 2; }));
  listener->Unread(result);
  EXPECT_TRUE(Eventually([&] { return Stored(0) == 0; }));
}

TEST_F(Offsets, WhereItStarts) {
  enum Then { Nothing, Cursor, ToBeginning, ToEnd, IntoARow };
  constexpr int End = -100, None = -ENOENT;
  struct Case {
    const char* reset;
    Then then;
    int start;
  };
  const Case cases[] = {
      {"latest", Nothing, End}, {"earliest", Nothing, 0}, {"none", Nothing, None},
      {"latest", Cursor, 1},    {"none", Cursor, 1},      {"latest", ToBeginning, 0},
      {"earliest", ToEnd, End}, {"none", IntoARow, 127},
  };
  for (const int stored : {0, 1, 200}) {
    for (const Case& c : cases) {
      for (const std::string group : {"", "g"}) {
        for (const bool fails : {false, true}) {
          if ((c.then == Cursor && (group.empty() || !stored)) || c.start > stored) continue;
          SCOPED_TRACE(testing::Message() << stored << " messages, " << c.reset << ", case "
                                          << c.then << ", group " << group << ", fails " << fails);
          const std::string path = NewPath();
          const TestPartition tp(path + ":t", 0);
          fid_ = cluster_.AddStream(path);
          streams_.AddTopic(fid_, "t", 1);
          if (stored) Append(0, stored);
          if (c.then == Cursor) PutCursor(0, {{"c", 1}});
          if (fails) {
            FailCursors(EIO, GetProc, 1);
            Inject(Streams, TopicFeedStatProc, {.refuse = 2});
          }
          TestConsumer consumer({{"auto.offset.reset", c.reset}, {"group.id", group}});
          ASSERT_EQ(0, consumer.Assign(path + ":t", {0}));
          if (c.then == ToEnd && fails) {
            EXPECT_EQ(ENOSYS, streams_consumer_seek_to_end(consumer, tp.list(), 1));
          }
          Heal();
          EXPECT_EQ(0, c.then == ToBeginning
                           ? streams_consumer_seek_to_beginning(consumer, tp.list(), 1)
                       : c.then == ToEnd    ? streams_consumer_seek_to_end(consumer, tp.list(), 1)
                       : c.then == IntoARow ? streams_consumer_seek(consumer, tp, 127)
                                            : 0);
          const int start = c.start == End ? stored : c.start;
          int64_t position = consumer.Position(tp);
          // The first call may have met the fault.
          if (fails && position != start) position = consumer.Position(tp);
          EXPECT_EQ(start, position);
          Append(0, 1);
          std::string first = consumer.Next();
          if (fails && first == "E22") first = consumer.Next();
          EXPECT_EQ(start == None ? "E2" : std::to_string(start), first);
          EXPECT_EQ(start == None ? None : start + 1, consumer.Position(tp));
        }
      }
    }
  }
}

TEST_F(Offsets, LatestIsSettledWhenTheAssignmentReturns) {
  AddTopic(1);
  Append(0, 3);
  FailCursors(EIO, GetProc);
  TestConsumer consumer({{"auto.offset.reset", "latest"}, {"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  Append(0, 1);
  Inject(Tables, GetProc, {.times = Always, .status = EACCES});
  Refresh(consumer);
  Heal();
  Refresh(consumer);
  tables_.Heal(fid_);
  Polled polled = consumer.Take(1).at(0);
  while (polled.error) polled = consumer.Take(1).at(0);
  EXPECT_EQ(3, polled.offset);
}

TEST_F(Offsets, NoPartitionStartsWithoutItsCursor) {
  AddTopic(2);
  Append(0, 10);
  Append(1, 1);
  PutCursor(0, {{"c", 4}});
  for (const int status : {ENOSYS, EACCES}) {
    TestConsumer consumer({{"auto.offset.reset", "latest"}, {"group.id", "g"}});
    Inject(Tables, GetProc, {});  // this one reads the topic's record
    Inject(Tables, GetProc, {.times = Always, .status = status});
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    EXPECT_EQ(-status, consumer.Position(tp_));
    streams_consumer_pause(consumer, tp_.list(), 1);
    streams_consumer_resume(consumer, tp_.list(), 1);
    if (status == EACCES) {
      EXPECT_EQ("E13 E13", consumer.Next(2));
    } else {
      EXPECT_FALSE(consumer.Poll(2500));
    }
    EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
    Heal();
    std::string first;
    while ((first = consumer.Next()) == "E13") continue;
    EXPECT_EQ("4", first);
  }

  PutCursor(0, {{"other", 4}});
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
  EXPECT_THAT(consumer.Next(2), testing::AnyOf("E22 0", "0 E22"));
  EXPECT_EQ(-EINVAL, consumer.Committed(tp_));
}

// If a container has no server, a table answers -ENOENT. The application must not get that as
// ENOENT, which tells that there is no cursor, or no topic.
TEST_F(Offsets, AContainerWithoutAServerIsNoMissingCursor) {
  AddTopic(1);
  Append(0, 2);
  PutCursor(0, {{"c", 1}});
  TestConsumer consumer({{"auto.offset.reset", "none"}, {"group.id", "g"}});
  Inject(Tables, GetProc, {});  // this one reads the topic's record
  Inject(Tables, GetProc, {.times = Always, .status = ENOSYS});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  cluster_.rada().Inject(
      RadaProgramId, rada::ContainerLookupProc,
      {.times = Always, .forge = standin::Change<rada::ContainerLookupResponse>([](auto* reply) {
                          reply->clear_containers();
                        })});
  int64_t position = 0;
  EXPECT_TRUE(Eventually([&] {
    GetDefaultClusterClient()->cidCache_.RemoveEntryForCid(
        tables_.Tablets(fid_).front().fid().cid());
    return (position = consumer.Position(tp_)) != -ENOSYS;
  }));
  EXPECT_EQ(-EHOSTUNREACH, position);
  EXPECT_EQ(-EHOSTUNREACH, consumer.Committed(tp_));
  EXPECT_FALSE(consumer.Poll(1500));
  cluster_.rada().Heal();
  Heal();
  EXPECT_EQ("1", consumer.Next());
}

TEST_F(Offsets, ASeekWinsOverACursorThatIsBeingRead) {
  AddTopic(1);
  Append(0, 9);
  PutCursor(0, {{"c", 7}});
  for (const int status : {0, EACCES}) {
    SCOPED_TRACE(status);
    ForgetCalls();
    TestConsumer consumer({{"group.id", "g"}});
    Inject(Tables, GetProc, {});  // this one reads the topic's record
    Inject(Tables, GetProc, {.times = 2, .delayMillis = Fault::Long, .status = status});
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    auto position = std::async(std::launch::async, [&] { return consumer.Position(tp_); });
    EXPECT_TRUE(Eventually([&] { return Calls(Tables, GetProc) == 3; }));
    EXPECT_EQ(0, streams_consumer_seek(consumer, tp_, 2));
    while (position.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      EndDelays();
    }
    EXPECT_EQ(2, position.get());
    EXPECT_EQ("2 3 4 5 6 7 8", consumer.Next(7));
    EXPECT_FALSE(consumer.Poll(1000));
    Heal();
  }
}

TEST_F(Offsets, ReadsAllCursorsInOneGet) {
  AddTopic(50);
  std::vector<int> ids;
  for (int p = 0; p < 50; ++p) {
    ids.push_back(p);
    Append(p, 3);
    PutCursor(p, {{"c", 2}});
  }
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, ids));
  for (const Polled& polled : consumer.Take(50)) EXPECT_EQ(2, polled.offset);
  EXPECT_EQ(2, Calls(Tables, GetProc) + Calls(Tables, MultiTabletGetProc));
  EXPECT_EQ(0, Calls(Streams, TopicFeedStatProc));
}

TEST_F(Offsets, ASeekThatFailsMovesNothing) {
  AddTopic(2);
  Append(0, 5);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ("0 1", consumer.Next(2));
  const streams_topic_partition_t both[] = {tp_, tp1_};
  EXPECT_EQ(ENOENT, streams_consumer_seek_to_beginning(consumer, both, 2));
  Inject(Streams, TopicFeedStatProc, {.refuse = 2});
  EXPECT_EQ(ENOSYS, streams_consumer_seek_to_end(consumer, both, 1));
  EXPECT_EQ(EINVAL, streams_consumer_seek(consumer, tp_, -1));
  EXPECT_EQ(-ENOENT, consumer.Position(tp1_));
  EXPECT_EQ("2", consumer.Next());
}

TEST_F(Offsets, WithoutAGroupCommitsStayInMemory) {
  AddTopic(2);
  Append(0, 42);
  Commits commits;
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ(-ENOMSG, consumer.Committed(tp_));
  EXPECT_EQ(-ENOENT, consumer.Committed(tp1_));
  EXPECT_EQ(-EINVAL, consumer.Committed(TestPartition(topic_, 2)));
  consumer.Take(42);
  ForgetCalls();
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(0, streams_consumer_commit_all_async(consumer, Commits::Done, &commits));
  }
  EXPECT_THAT(commits.Take(0), ElementsAre("0=42 E0", "E0"));
  EXPECT_EQ(42, consumer.Committed(tp_));
  EXPECT_EQ(0, consumer.Commit(tp_, 7));
  EXPECT_EQ(7, consumer.Committed(tp_));
  EXPECT_EQ(0, Calls(Tables, JsonUpdateAndGetProc) + Calls(Tables, GetProc));
}

TEST_F(Offsets, AGroupStoresItsCursorsOnCondition) {
  AddTopic(2);
  Append(0, 5);
  streams_.PutTopic(fid_, "t", {.updateSeq = 7, .partitions = {0, 1}});
  {
    TestConsumer consumer({{"group.id", "g"}});
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    EXPECT_EQ(-ENOMSG, consumer.Committed(tp_));
    const int64_t time = consumer.Take(2).at(1).timestamp;
    EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
    EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
    EXPECT_EQ(0, consumer.Commit(tp1_, 3));
    EXPECT_EQ(1, Calls(Tables, JsonUpdateAndGetProc));
    EXPECT_THAT((std::vector{Stored(0), Stored(0, "v.t"), Stored(0, "v.aS"), Stored(1)}),
                ElementsAre(2, time, 7, -1));
    EXPECT_EQ("2", consumer.Next());
  }
  EXPECT_EQ(2, Stored(0)) << "closing commits nothing";

  TestConsumer consumer({{"group.id", "g"}});
  EXPECT_EQ(2, consumer.Committed(tp_));
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ("2", consumer.Next());
  const streams_topic_partition_t twice[] = {tp_, tp_};
  const int64_t cursors[] = {4, 3};
  EXPECT_EQ(0, streams_consumer_commit_sync(consumer, twice, cursors, 2));
  EXPECT_EQ(3, Stored(0));

  PutCursor(0, {{"c", 1}, {"aS", 8}});
  EXPECT_EQ(0, consumer.Commit(tp_, 5));
  EXPECT_EQ(3, consumer.Committed(tp_));
  // After a seek, the commit counts as the partition's first one, but isn't written either.
  EXPECT_EQ(0, streams_consumer_seek(consumer, tp_, 0));
  EXPECT_EQ(0, consumer.Commit(tp_, 5));
  EXPECT_EQ(1, Stored(0));
}

TEST_F(Offsets, ACommitAsksABusyTabletWithoutEnd) {
  AddTopic(1);
  Append(0, 1);
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  consumer.Take(1);
  tables_.Inject(fid_, {.status = EAGAIN, .times = 20});
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(1, Stored(0));
}

TEST_F(Offsets, ACommitTellsItsErrorAndEachRowHasItsOwn) {
  AddTopic(2);
  Append(0, 1);
  Append(1, 1);
  Commits commits;
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
  consumer.Take(2);
  tables_.Inject(fid_, {.status = EACCES, .times = 2, .matches = [](std::string_view key) {
                          return key == CursorKey(0);
                        }});
  EXPECT_EQ(EACCES, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(std::pair(-1l, 1l), std::pair(Stored(0), Stored(1)));
  for (const char* told : {"0=1 E13", "0=1 E0", "E0"}) {
    EXPECT_EQ(0, streams_consumer_commit_all_async(consumer, Commits::Done, &commits));
    EXPECT_THAT(commits.Take(1), ElementsAre(told));
  }

  // A commit that fails may have been written all the same.
  Forge<UpdateAndGetResponse>(Tables, JsonUpdateAndGetProc,
                              [](UpdateAndGetResponse* reply) { reply->clear_rows(); });
  EXPECT_NE(0, consumer.Commit(tp_, 0));
  EXPECT_EQ(0, Stored(0));
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(1, Stored(0));
}

// A mirror has no master server, and so it can't store a cursor.
TEST_F(Offsets, AMirrorIsReadWithoutCommits) {
  cluster_.files().MakeVolume(path_, path_.substr(1));
  const std::string stream = path_ + "/s";
  fid_ = cluster_.AddStream(stream);
  streams_.AddTopic(fid_, "t", 1);
  Append(0, 3);
  const int cid = tables_.Tablets(fid_).front().fid().cid();
  cluster_.PlaceContainer(cid, {1});
  cluster_.rada().Inject(
      RadaProgramId, rada::ContainerLookupProc,
      {.times = Always, .forge = standin::Change<rada::ContainerLookupResponse>([cid](auto* reply) {
                          for (rada::ContainerInfo& container : *reply->mutable_containers()) {
                            if (container.containerid() != cid) continue;
                            container.set_mirrorcontainer(1);
                            container.clear_mserver();
                          }
                        })});

  TestConsumer consumer({{"group.id", "g"}, {"auto.offset.reset", "latest"}});
  const TestPartition partition(stream + ":t", 0);
  ASSERT_EQ(0, consumer.Assign(stream + ":t", {0}));
  EXPECT_EQ(3, consumer.Position(partition));
  ASSERT_EQ(0, streams_consumer_seek_to_beginning(consumer, partition.list(), 1));
  EXPECT_EQ("0 1 2", consumer.Next(3));
  Append(0, 1);
  EXPECT_EQ("3", consumer.Next());
  const int before = Calls(Tables, ScanProc);
  EXPECT_FALSE(consumer.Poll(5000));
  EXPECT_LE(Calls(Tables, ScanProc) - before, 20) << "while nothing comes";
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(0, consumer.Commit(partition, 1));
  EXPECT_EQ(-ENOMSG, consumer.Committed(partition));
  EXPECT_EQ(0, Calls(Tables, JsonUpdateAndGetProc));
  cluster_.rada().Heal();
}

TEST_F(Offsets, CommitsTakeEffectInTheOrderOfTheirCalls) {
  AddTopic(1);
  Append(0, 9);
  Commits commits;
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  consumer.Take(9);
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));

  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = 100});
  const int64_t cursors[] = {1, 2, 3};
  for (const int64_t& cursor : cursors) {
    EXPECT_EQ(0, streams_consumer_commit_async(consumer, tp_.list(), &cursor, 1, Commits::Done,
                                               &commits));
  }
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_THAT(commits.Take(3), ElementsAre("0=1 E0", "0=2 E0", "0=3 E0"));
  EXPECT_EQ(9, Stored(0));
}

// The order holds also if the consumer has given the partition up between two commits, and has got
// it again.
TEST_F(Offsets, AnEarlierAssignmentsCommitComesFirst) {
  AddTopic(1);
  Append(0, 9);
  Commits commits;
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = 300});
  const int64_t early = 1;
  EXPECT_EQ(
      0, streams_consumer_commit_async(consumer, tp_.list(), &early, 1, Commits::Done, &commits));
  EXPECT_TRUE(Eventually([&] { return Calls(Tables, JsonUpdateAndGetProc) == 1; }));
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ(0, consumer.Commit(tp_, 5));
  EXPECT_THAT(commits.Take(1), ElementsAre("0=1 E0"));
  EXPECT_EQ(5, Stored(0));
}

// When a synchronous commit of all returns, the application may end the process. So it has to wait
// for a commit of the same offsets that is under way.
TEST_F(Offsets, ACommitOfAllWaitsForTheSameOneUnderWay) {
  AddTopic(1);
  Append(0, 3);
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  consumer.Take(3);
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = 300});
  EXPECT_EQ(0, streams_consumer_commit_all_async(consumer, nullptr, nullptr));
  EXPECT_TRUE(Eventually([&] { return Calls(Tables, JsonUpdateAndGetProc) == 1; }));
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(3, Stored(0));
}

TEST_F(Offsets, ARepeatedCommitOfAllEndsAsTheOneUnderWay) {
  AddTopic(1);
  Append(0, 3);
  Commits commits;
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  consumer.Take(3);
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = Fault::Long, .status = EACCES});
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(0, streams_consumer_commit_all_async(consumer, Commits::Done, &commits));
  }
  EXPECT_TRUE(Eventually([this] { return AnyDelayed(); }));
  EXPECT_THAT(commits.Take(0), IsEmpty());
  EndDelays();
  EXPECT_THAT(commits.Take(3), ElementsAre("0=3 E13", "0=3 E13", "0=3 E13"));
  EXPECT_EQ(1, Calls(Tables, JsonUpdateAndGetProc));
}

TEST_F(Offsets, ACommitThatWaitsKeepsTheSequenceOfItsCall) {
  AddTopic(1);
  Commits commits;
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = Fault::Long});
  const int64_t cursor = 1;
  for (int i = 0; i < 2; ++i) {
    streams_consumer_commit_async(consumer, tp_.list(), &cursor, 1, Commits::Done, &commits);
  }
  streams_.PutTopic(fid_, "t", {.updateSeq = 9, .partitions = {0}});
  Refresh(consumer);
  ASSERT_TRUE(Eventually([&] { return EndDelays(), Calls(Tables, JsonUpdateAndGetProc) == 2; }));
  commits.Take(2);
  EXPECT_EQ(1, Stored(0, "v.aS"));
  EXPECT_EQ(0, consumer.Commit(tp_, 1));
  EXPECT_EQ(9, Stored(0, "v.aS"));
}

TEST_F(Offsets, CommitsByItselfWhatWasPolled) {
  AddTopic(1);
  Append(0, 5);
  TestConsumer consumer(
      {{"group.id", "g"}, {"enable.auto.commit", "true"}, {"auto.commit.interval.ms", "0"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  consumer.Take(3);
  EXPECT_TRUE(Eventually([&] { return Stored(0) == 3; }));
}

// Groups with "latest", which is the default of consumers.

class GroupStarts : public Offsets {
 protected:
  static TestConsumer::Settings With(TestConsumer::Settings settings) {
    settings.insert({{"group.id", "g"},
                     {"auto.offset.reset", "latest"},
                     {"enable.auto.commit", "true"},
                     {"auto.commit.interval.ms", "100"}});
    return settings;
  }
};

TEST_F(GroupStarts, WhatComesWhileAPartitionChangesHandsIsRead) {
  const struct {
    const char* what;
    Fault fault;  // of the first owner's writes
  } cases[] = {
      {"healthy", {.times = 0}},
      {"slow", {.times = Always, .delayMillis = 10}},
      {"the first writes fail", {.times = 6, .status = EIO}},
      {"its reply is lost", {.loseReply = true, .hangUp = true}},
  };
  for (const auto& [what, fault] : cases) {
    SCOPED_TRACE(what);
    const std::string topic = NewPath() + ":t";
    fid_ = cluster_.AddStream(topic.substr(0, topic.size() - 2));
    streams_.AddTopic(fid_, "t", 2);
    for (int p : {0, 1}) Append(p, 3);
    if (fault.times) Inject(Tables, JsonUpdateAndGetProc, fault);
    TestConsumer first(With({}));
    first.onRevoke = [&](auto tps) { Append(PartitionIdOf(tps[0]), 1); };
    ASSERT_EQ(0, first.Subscribe({topic}));
    ASSERT_TRUE(Eventually([&] { return first.Assignment().size() == 2; }));
    EXPECT_TRUE(Eventually(
        [&, &status = fault.status] { return status == 0 || Stored(0) + Stored(1) == 6; }));

    TestConsumer second(With({}));
    ASSERT_EQ(0, second.Subscribe({topic}));
    EXPECT_EQ("3", second.Next());
    Heal();
  }
}

TEST_F(GroupStarts, OneThatCouldntBeStoredIsBeforeItsPartitionGoes) {
  const uint64_t moment = ListenerImpl::momentMillis.exchange(Always);
  AddTopic(2);
  FailCursors(EIO, JsonUpdateAndGetProc);
  const TestConsumer::Settings seldom = {{"auto.commit.interval.ms", "999999999"}};
  TestConsumer first(With(seldom)), second(With(seldom));
  EXPECT_EQ(0, first.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([&] { return first.Position(tp_) == 0 && first.Position(tp1_) == 0; }));
  EXPECT_EQ(-2, Stored(0) + Stored(1));
  tables_.Heal(fid_);
  for (const int partition : {0, 1}) Append(partition, 1);
  EXPECT_EQ(0, second.Subscribe({topic_}));
  EXPECT_EQ("0", second.Next());
  ListenerImpl::momentMillis = moment;
}

TEST_F(GroupStarts, TheFirstOwnersStartStays) {
  AddTopic(1);
  Append(0, 5);
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = Fault::Long});
  TestConsumer late(With({}));
  ASSERT_EQ(0, late.Subscribe({topic_}));
  ASSERT_TRUE(Eventually([this] { return AnyDelayed(); }));
  PutCursor(0, {{"c", 2}, {"aS", 0}});
  EndDelays();
  EXPECT_EQ("2", late.Next());
}

TEST_F(GroupStarts, OnlyMembersWithAutoCommitStoreItUnasked) {
  const struct {
    const char* what;
    TestConsumer::Settings settings;
    int64_t start;
    bool isMember = true;
  } cases[] = {
      {"latest", {}, 3},
      {"earliest", {{"auto.offset.reset", "earliest"}}, -1},
      {"without auto-commit", {{"enable.auto.commit", "false"}}, -1},
      {"with partitions of its own choice", {}, -1, false},
  };
  for (const auto& [what, settings, start, isMember] : cases) {
    SCOPED_TRACE(what);
    const std::string topic = NewPath() + ":t";
    fid_ = cluster_.AddStream(topic.substr(0, topic.size() - 2));
    streams_.AddTopic(fid_, "t", 1);
    Append(0, 3);
    const TestPartition partition(topic, 0);
    TestConsumer consumer(With(settings));
    ASSERT_EQ(0, isMember ? consumer.Subscribe({topic}) : consumer.Assign(topic, {0}));
    int64_t position = -1;
    EXPECT_TRUE(Eventually([&] { return (position = consumer.Position(partition)) >= 0; }));
    EXPECT_EQ(start, Stored(0));
    // If the application asks for a commit of all, the start is stored, too.
    EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
    const bool starts = isMember && !settings.count("auto.offset.reset");
    EXPECT_EQ(starts ? 3 : -1, Stored(0));
  }
}

TEST_F(GroupStarts, ACommitOfAllReplacesNoOthersStart) {
  AddTopic(1);
  Append(0, 3);
  TestConsumer consumer(With({{"enable.auto.commit", "false"}}));
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([&] { return consumer.Position(tp_) == 3; }));
  PutCursor(0, {{"c", 1}, {"aS", 0}});
  EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
  EXPECT_EQ(1, Stored(0));
}

TEST_F(GroupStarts, WhoMayNotWriteReadsAndIsNotAskedAgain) {
  AddTopic(1);
  Append(0, 3);
  FailCursors(EACCES, 0);
  TestConsumer consumer(With({}));
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([&] { return Calls(Streams, MessageFetchProc) > 0; }));
  EXPECT_FALSE(consumer.Poll(1000));
  EXPECT_EQ(1, Calls(Tables, JsonUpdateAndGetProc));
  Append(0, 1);
  EXPECT_EQ("3", consumer.Next());
  tables_.Heal(fid_);
}

TEST_F(GroupStarts, APausedPartitionHasOneToo) {
  AddTopic(1);
  TestConsumer consumer(With({}));
  consumer.onAssign = [&](auto tps) { streams_consumer_pause(consumer, tps.data(), tps.size()); };
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  EXPECT_TRUE(Eventually([&] { return Stored(0) == 0; }));
}

// Topics.

TEST_F(Offsets, ASubscriptionReplacesTheLastOfItsKind) {
  AddTopic(2);
  streams_.AddTopic(fid_, "u", 1);
  TestConsumer consumer;
  Note(&consumer);
  const auto names = [&] {
    char** list;
    uint32_t count;
    EXPECT_EQ(0, streams_consumer_get_subscription(consumer, &list, &count));
    std::vector<std::string> texts(list, list + count);
    std::for_each(list, list + count, free);
    free(list);
    return texts;
  };
  ASSERT_EQ(0, consumer.Subscribe({topic_, "invalid", "/vorl/one" + topic_}));
  EXPECT_THAT(names(), ElementsAre(topic_));
  EXPECT_EQ(EINVAL, consumer.Assign(topic_, {0}));
  ASSERT_EQ(0, consumer.Subscribe({Topic("u")}));
  EXPECT_THAT(consumer.Assignment(), ElementsAre(0));
  ASSERT_EQ(0, consumer.Subscribe({}));
  EXPECT_FALSE(consumer.Poll(0));
  EXPECT_THAT(TakeEvents(), ElementsAre("+01", "-01", "+0", "-0"));

  ASSERT_EQ(0, streams_consumer_unsubscribe(consumer));
  ASSERT_EQ(0, consumer.Assign(topic_, {1, 1, 5}));
  EXPECT_EQ(EINVAL, consumer.Subscribe({topic_}));
  EXPECT_THAT(names(), IsEmpty());
  EXPECT_THAT(consumer.Assignment(), ElementsAre(1));
  streams_.AddTopic(fid_, "t", 8);
  Refresh(consumer);
  EXPECT_THAT(consumer.Assignment(), ElementsAre(1, 5));
  EXPECT_THAT(TakeEvents(), IsEmpty());
}

TEST_F(Offsets, FollowsATopicThroughItsLife) {
  TestConsumer consumer({{"auto.offset.reset", "latest"}});
  Note(&consumer);
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  AddTopic(1);
  Append(0, 2);
  Refresh(consumer, /*unknownOnly=*/true);
  EXPECT_EQ("0 1", consumer.Next(2)) << "all that a missing topic gets is later";

  streams_.AddTopic(fid_, "t", 2);
  Append(1, 1);
  ForgetCalls();
  Refresh(consumer);
  EXPECT_EQ(1, Calls(Streams, TopicFeedStatProc));
  EXPECT_EQ(std::pair(2l, 1l), std::pair(consumer.Position(tp_), consumer.Position(tp1_)));
  EXPECT_THAT(TakeEvents(), ElementsAre("+0", "+01"));

  streams_.DeleteTopic(fid_, "t");
  streams_.AddTopic(fid_, "t", 1);
  Append(0, 1);
  Refresh(consumer);
  EXPECT_EQ("0", consumer.Next()) << "nor does one that is made anew skip any";
  streams_.DeleteTopic(fid_, "t");
  Refresh(consumer);
  EXPECT_THAT(TakeEvents(), ElementsAre("-01", "+0", "-0"));
}

TEST_F(Offsets, ADeletedTopicLeavesNoPlaces) {
  AddStream();
  for (const char* group : {"", "g"}) {
    streams_.AddTopic(fid_, "t", 2);
    TestConsumer consumer({{"group.id", group}});
    ASSERT_EQ(0, consumer.Subscribe({topic_}));
    ASSERT_TRUE(Eventually([&] { return consumer.Assignment().size() == 2; }));
    auto* const listener = As<ListenerImpl>(static_cast<streams_consumer_t>(consumer));
    ListenerLock lock = listener->Lock();
    const TopicRef topic = listener->fetching().feedsLocked().begin()->second->parentTopic_;
    lock.unlock();
    streams_.DeleteTopic(fid_, "t");
    Refresh(consumer);
    EXPECT_TRUE(Eventually([&] { return listener->Lock(), topic->isOnUnknownList_; }));
    lock.lock();
    EXPECT_EQ(0u, topic->places_.size()) << group;
  }
}

TEST_F(Offsets, FindsChangesByItself) {
  AddTopic(1);
  TestConsumer often({{"metadata.max.age.ms", "0"}}), seldom({{"metadata.max.age.ms", "100000"}});
  ASSERT_EQ(0, often.Subscribe({topic_}));
  ASSERT_EQ(0, seldom.Subscribe({Topic("u")}));
  const uint64_t start = Clock::Get().SteadyMillis();
  streams_.AddTopic(fid_, "t", 2);
  streams_.AddTopic(fid_, "u", 1);
  EXPECT_TRUE(
      Eventually([&] { return often.Assignment().size() + seldom.Assignment().size() == 3; }));
  EXPECT_LE(Calls(Tables, GetProc), 5 + (Clock::Get().SteadyMillis() - start) / 90);
}

TEST_F(Offsets, OnlyProofTakesPartitionsAway) {
  AddTopic(1);
  Append(0, 3);
  TestConsumer consumer;
  Note(&consumer);
  Inject(FileServerProgramId, PathWalkPlusProc, {.times = Always, .status = ENOSYS});
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  EXPECT_THAT(consumer.Assignment(), IsEmpty());
  const uint64_t start = Clock::Get().SteadyMillis();
  const int walks = Calls(FileServerProgramId, PathWalkPlusProc);
  EXPECT_TRUE(
      Eventually([&] { return Calls(FileServerProgramId, PathWalkPlusProc) >= 3 * walks; }));
  Heal();
  EXPECT_EQ("0", consumer.Next());
  EXPECT_LT(Clock::Get().SteadyMillis() - start, 290'000u) << "it isn't left to the refresh";

  for (const int status : {ENOSYS, ESTALE, EINVAL}) {
    Inject(Tables, GetProc, {.times = Always, .status = status});
    Refresh(consumer);
    Heal();
  }
  EXPECT_EQ("1", consumer.Next());
  EXPECT_THAT(TakeEvents(), ElementsAre("+0"));

  Inject(Tables, GetProc, {.times = Always, .status = EACCES});
  Refresh(consumer);
  EXPECT_THAT(TakeEvents(), ElementsAre("-0"));
  EXPECT_EQ("E13", consumer.Next());
}

TEST_F(Offsets, APlaceIsKeptUntilTheTopicCanBeReadAgain) {
  const struct {
    const char *what, *group, *reset;
    bool isAssigned;
  } cases[] = {{"subscribed, latest", "", "latest", false},
               {"subscribed, earliest", "", "earliest", false},
               {"assigned", "", "latest", true},
               {"assigned, behind the cursor of its group", "g", "latest", true}};
  AddStream();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    streams_.AddTopic(fid_, "t", 2);
    Append(0, 9);
    TestConsumer consumer({{"group.id", c.group}, {"auto.offset.reset", c.reset}});
    ASSERT_EQ(0, c.isAssigned ? consumer.Assign(topic_, {0, 1}) : consumer.Subscribe({topic_}));
    for (const auto& partition : {&tp_, &tp1_}) {
      ASSERT_EQ(0, streams_consumer_seek(consumer, *partition, 2));
    }
    int committed = 7;
    ASSERT_EQ(0, consumer.Commit(tp_, committed));
    const auto lose = [&](std::initializer_list<int> statuses) {
      for (const int status : statuses) {
        Inject(Tables, GetProc, {.times = Always, .status = status});
        Refresh(consumer);
        Heal();
        EXPECT_THAT(consumer.Assignment(), IsEmpty());
      }
    };
    const auto next = [&] {
      std::string text;
      while ((text = consumer.Next()) == "E13") continue;
      return text;
    };
    int position = 2;
    for (const auto& statuses : {std::initializer_list<int>{EACCES, EACCES},
                                 {ENOENT},
                                 {ENOENT, EACCES},
                                 {EACCES, ENOENT}}) {
      lose(statuses);
      Refresh(consumer);
      EXPECT_EQ(0, streams_consumer_commit_all_sync(consumer));
      EXPECT_EQ(committed, consumer.Committed(tp_));
      EXPECT_EQ(std::to_string(position), next());
      committed = ++position;
    }

    lose({EACCES});
    streams_.DeleteTopic(fid_, "t");
    streams_.AddTopic(fid_, "t", 1);
    Append(0, 1);
    Refresh(consumer);
    EXPECT_EQ("0", next()) << "made anew meanwhile";
    streams_.AddTopic(fid_, "t", 2);
    Refresh(consumer);
    EXPECT_EQ(0, consumer.Position(tp1_));
    streams_.DeleteTopic(fid_, "t");
  }
}

TEST_F(Offsets, APlaceKnowsTheCommitsThatEndWhileItsPartitionIsRevoked) {
  AddTopic(1);
  Append(0, 3);
  const auto lose = [&](const TestConsumer& consumer) {
    Inject(Tables, GetProc, {.times = Always, .status = EACCES});
    Refresh(consumer);
    EXPECT_THAT(consumer.Assignment(), IsEmpty());
  };
  TestConsumer subscribed;
  subscribed.onRevoke = [&](auto) { subscribed.Commit(tp_, 2); };
  ASSERT_EQ(0, subscribed.Subscribe({topic_}));
  EXPECT_EQ(0, subscribed.Commit(tp_, 1));
  lose(subscribed);
  Heal();
  Refresh(subscribed);
  EXPECT_EQ(2, subscribed.Committed(tp_));

  TestConsumer assigned({{"group.id", "g"}});
  ASSERT_EQ(0, assigned.Assign(topic_, {0}));
  EXPECT_EQ("0 1 2", assigned.Next(3));
  EXPECT_EQ(0, assigned.Commit(tp_, 1));
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = Fault::Long});
  Commits commits;
  EXPECT_EQ(0, streams_consumer_commit_all_async(assigned, Commits::Done, &commits));
  EXPECT_TRUE(Eventually([&] { return AnyDelayed(); }));
  lose(assigned);
  EndDelays();
  EXPECT_THAT(commits.Take(1), ElementsAre("0=3 E0"));
  Heal();
  Refresh(assigned);
  EXPECT_EQ(3, assigned.Committed(tp_));
  EXPECT_EQ(0, streams_consumer_commit_all_sync(assigned));
  EXPECT_LT(0, Stored(0, "v.t")) << "the time of the last message that was read";
}

TEST_F(Offsets, ATopicThatWasMissingIsReadFromItsBeginningAlsoAfterARefusal) {
  AddStream();
  TestConsumer consumer({{"auto.offset.reset", "latest"}});
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  streams_.AddTopic(fid_, "t", 1);
  Append(0, 1);
  Inject(Tables, GetProc, {.times = Always, .status = EACCES});
  Refresh(consumer);
  Heal();
  Refresh(consumer);
  EXPECT_EQ("E13 0", consumer.Next(2));
}

TEST_F(Offsets, AStreamThatIsMadeAnewIsReadAnew) {
  AddTopic(1);
  TestConsumer consumer(
      {{"group.id", "g"}, {"auto.offset.reset", "latest"}, {"metadata.max.age.ms", "100000000"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ(0, consumer.Position(tp_));
  Append(0, 3);
  EXPECT_EQ("0 1 2", consumer.Next(3));
  {
    const SubscriptionTurn noRefresh(As<ListenerImpl>(static_cast<streams_consumer_t>(consumer)));
    cluster_.files().Remove(path_);
    AddTopic(1);
    Append(0, 1);
    EXPECT_EQ(ESTALE, streams_consumer_commit_all_sync(consumer));
  }
  EXPECT_EQ("0", consumer.Next());
  EXPECT_EQ(-1, Stored(0));

  // Now only the fetches can tell that the stream has gone.
  cluster_.files().Remove(path_);
  EXPECT_TRUE(Eventually([&] {
    for (int i = 0; i < StreamWorld::Servers; ++i) streams_.fetches().ForgetListeners(i);
    return consumer.Assignment().empty();
  }));
}

TEST_F(Offsets, ReadsRecordsByTheHundred) {
  AddStream();
  std::vector<std::string> topics;
  for (int i = 0; i < 250; ++i) topics.push_back(Topic("t" + std::to_string(i)));
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Subscribe(topics));
  EXPECT_EQ(3, Calls(Tables, GetProc));
}

}  // namespace
}  // namespace vorl::fs
