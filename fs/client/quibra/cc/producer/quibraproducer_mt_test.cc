// Partitions, puts and topics, with one writer thread.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/client/quibra/cc/producer/producertopicentry.h"
#include "fs/common/host/user_database.h"

namespace vorl::fs {
namespace {

using testing::Each;
using testing::ElementsAre;

// What a producer has told its observer about topics.
class News {
 public:
  TopicObserver observer() {
    return [this](std::span<const TopicNews> news) {
      EXPECT_EQ(ThreadIdentity::Peek(), nullptr);
      std::lock_guard<std::mutex> hold(mtx_);
      for (const TopicNews& topic : news) told_[topic.topicFullName].push_back(topic.numPartitions);
    };
  }
  std::vector<int> Of(const std::string& topic) {
    std::lock_guard<std::mutex> hold(mtx_);
    return told_[topic];
  }

 private:
  std::mutex mtx_;
  std::map<std::string, std::vector<int>> told_;
};

class Producer : public ProducerTest<1> {
 protected:
  // Moves the clock on step by step until the condition holds.
  static bool AsTimeGoesBy(uint64_t step, const std::function<bool()>& holds) {
    return Eventually([&] {
      if (holds()) return true;
      clock().Advance(step);
      return false;
    });
  }
  int Reads() { return Calls(Tables, GetProc) + Calls(Tables, MultiTabletGetProc); }
  void FailReads(int status, int times) {
    for (const int procedure : {GetProc, MultiTabletGetProc}) {
      tables_.Inject(fid_, {.status = status, .times = times, .procedure = procedure});
    }
  }
  void MakeStreamAnew() {
    cluster_.files().Remove(path_);
    AddStream();
  }
  static std::string Head() { return standin::AppendKey(standin::PartitionPrefix("t", 0, 1)); }
};

TEST(ProducerKeys, HashTheSameForGood) {
  const std::pair<const char*, int> cases[] = {
      {"a", 1563341436},
      {"abc", 819168619},
      {"abcd", 2114544539},
      {"\x80\x81\x82\x83", 1352778411},
      {"0123456789abcdef", 2036939107},
  };
  for (const auto& [key, hash] : cases) EXPECT_EQ(CalculateTopicFeedHashFromKey(key), hash) << key;
}

TEST(ProducerSizes, AreRankedAndCapped) {
  const std::pair<uint64_t, int> buckets[] = {{1023, 0},    {1024, 1},       {2048, 2},
                                              {8191, 3},    {8192, 4},       {131071, 18},
                                              {131072, 19}, {1ull << 40, 19}};
  for (const auto& [size, index] : buckets) EXPECT_EQ(SizeBuckets::IndexOf(size), index) << size;
  const struct {
    int64_t memory;
    uint64_t threshold, cap;
  } pools[] = {
      {0, 7168, 2072}, {-1, 7168, 2072}, {10240, 7168, 2072}, {4294967296, 3006477107, 1288489189}};
  for (const auto& [memory, threshold, cap] : pools) {
    BufferPool pool(memory);
    EXPECT_EQ(pool.forceFlushThreshSz(), threshold);
    EXPECT_EQ(pool.GetClaimForRecord(UINT64_MAX, true), cap);
  }
}

TEST_F(Producer, StoresWhatItWasGiven) {
  const standin::StreamOptions kinds[] = {{}, {.compression = FCT_LZ4}, {.wireSecurity = true}};
  for (const standin::StreamOptions& options : kinds) {
    const std::string path = NewPath(), large(100'000, 'x');
    fid_ = cluster_.AddStream(path, options);
    TestProducer producer;
    const Sent& first = producer.Send("/vorl/one" + path + ":t", 0, "", "key");
    producer.Send(path + ":t", 0, "");
    EXPECT_EQ(producer.Buffered(), 1);
    EXPECT_EQ(producer.Deliver(path + ":t", 0, large), "0@2");
    EXPECT_EQ(first.Result(), "0@0");
    EXPECT_EQ(producer.Buffered(), 0);

    const auto stored = streams_.Read(fid_, "t", 0);
    ASSERT_EQ(stored.size(), 3u);
    EXPECT_EQ(stored[0].key + '|' + stored[0].value + '|' + stored[1].key, "key||");
    EXPECT_TRUE(stored[2].value == large);
    EXPECT_EQ(stored[2].producer, GetUserName(geteuid()));
    const size_t size = tables_.Get(fid_, tables_.Keys(fid_).back())["default"].size();
    EXPECT_EQ(size < large.size(), options.compression == FCT_LZ4);
  }
  const FidMsg far = StreamWorld::Get().two.AddStream(path_);
  EXPECT_EQ(TestProducer({{"client.id", "me"}}).Deliver("/vorl/two" + t_), "0@0");
  EXPECT_EQ(StreamWorld::Get().two.streams().Read(far, "t", 0).at(0).producer, "me");
}

TEST_F(Producer, ChoosesByIndexByKeyOrInTurn) {
  AddStream({.partitions = 10});
  TestProducer producer;
  EXPECT_EQ(producer.Deliver(t_, 3, "v", "abc"), "3@0");
  EXPECT_EQ(producer.Deliver(t_, -1, "v", "abc"), "9@0");
  EXPECT_EQ(producer.Deliver(t_, 10), "22 -1@-1");

  std::vector<const Sent*> sent;
  for (int i = 0; i < 640; ++i) sent.push_back(&producer.Send(t_, -1));
  producer.Flush();
  for (size_t i = 64; i < sent.size(); ++i) {
    ASSERT_EQ(sent[i]->partition, (sent[i - 64]->partition + 1) % 10) << i;
  }

  // The first send finds the partition's id, 1, and keeps it in the handle. The second must not
  // take the id for an index.
  streams_.PutTopic(fid_, "ids", {.partitions = {1, 7}});
  streams_topic_partition_t tp;
  streams_topic_partition_create(Topic("ids").c_str(), 0, &tp);
  producer.Send(tp, "a");
  const Sent& second = producer.Send(tp, "b");
  producer.Flush();
  EXPECT_EQ(second.Result(), "0@1");
  int id;
  streams_topic_partition_get_partition_id(tp, &id);
  streams_topic_partition_destroy(tp);
  EXPECT_EQ(id, 1);
  EXPECT_THAT(Values("ids", 1), ElementsAre("a", "b"));

  streams_.PutTopic(fid_, "none", {});
  EXPECT_EQ(producer.Deliver(Topic("none"), -1), "22 -1@-1");
}

TEST_F(Producer, PutsAFlushSizeAtATimeAndAsksNothingElse) {
  AddStream();
  // With a "buffer.memory" of "0" the pool is so small that each of these records claims only a
  // quarter of its size.
  for (const char* memory : {"33554432", "0"}) {
    TestProducer producer({{"buffer.memory", memory}});
    producer.Deliver(t_);
    ForgetCalls();
    const size_t rows = tables_.Keys(fid_).size();
    for (int i = 0; i < 64; ++i) producer.Send(t_, 0, std::string(8192, 'v'));
    EXPECT_TRUE(Eventually([&] { return producer.Buffered() == 0; }));
    if (memory[0] != '0') {
      EXPECT_EQ(Puts(), 4);
    }
    EXPECT_GE(tables_.Keys(fid_).size() - rows, 32u);
    int others = -Puts();
    for (int procedure = 0; procedure < 128; ++procedure) {
      others += Calls(Tables, procedure) + Calls(FileServerProgramId, procedure);
    }
    EXPECT_EQ(others, 0);
  }
}

TEST_F(Producer, FlushesTheFullestWhenMemoryIsShort) {
  AddStream({.partitions = 3});
  TestProducer producer({{"buffer.memory", "10240"}});
  const Sent& small = producer.Send(t_, 0, std::string(1000, 'v'));
  const Sent& large = producer.Send(t_, 1, std::string(5000, 'v'));
  producer.Send(t_, 2, std::string(1167, 'v'));
  GiveItAChance();
  EXPECT_EQ(Puts(), 0);
  producer.Send(t_, 2, "");
  EXPECT_TRUE(Eventually([&] { return large.calls == 1; }));
  GiveItAChance();
  EXPECT_EQ(small.calls, 0);
}

TEST_F(Producer, LetsNoRecordWaitLongerThanItsTime) {
  AddStream();
  for (const int millis : {3000, 1, 0}) {
    TestProducer producer({{"streams.buffer.max.time.ms", std::to_string(millis)}});
    const Sent& sent = producer.Send(t_, 0);
    const uint64_t half = std::max(millis / 2, 1);
    clock().Advance(half - 1);
    GiveItAChance();
    EXPECT_EQ(sent.calls, 0) << millis;
    EXPECT_TRUE(AsTimeGoesBy(half, [&] { return sent.calls == 1; }));
  }
}

TEST_F(Producer, GoesByTheStatusOfEachRow) {
  using Statuses = std::vector<int>;
  const struct {
    const char* what;
    std::vector<Statuses> replies;  // the n-th gives row r the offset 1000 n + 100 r
    const char* results;            // of each row's last record
    std::vector<uint64_t> sleeps = {};
  } cases[] = {
      {"all are taken", {{0, 0, 0}}, "0@1063, 0@1163, 0@1200"},
      {"busy five times",
       {{11, 11, 11}, {11, 11, 11}, {11, 11, 11}, {11, 11, 11}, {11, 11, 11}, {0, 0, 0}},
       "0@6063, 0@6163, 0@6200",
       {100, 200, 300, 400, 500}},
      {"the first refused decides", {{34, 11, 11}, {0, 0, 0}}, "0@2063, 0@2163, 0@2200"},
      {"wrong tablets",
       {{34, 34, 34}, {34, 34, 34}, {34, 34, 34}, {0, 0, 0}},
       "0@4063, 0@4163, 0@4200",
       {100, 200}},
      {"wrong tablets, but not in a row",
       {{34, 34, 34}, {11, 11, 11}, {34, 34, 34}, {0, 0, 0}},
       "0@4063, 0@4163, 0@4200",
       {100}},
      {"only the rest goes again", {{0, 11, 11}, {0, 0}}, "0@1063, 0@2063, 0@2100", {100}},
      {"refused between two", {{0, 34, 0}}, "0@1063, 34 0@-1, 0@1200"},
      {"refused before and behind", {{11, 0, 13}}, "11 0@-1, 0@1163, 13 0@-1"},
      {"denied", {{13, 11, 11}}, "13 0@-1, 13 0@-1, 13 0@-1"},
      {"an unknown status", {{0, 5, 2}}, "0@1063, 22 0@-1, 22 0@-1"},
      {"too few statuses", {{0, 0}}, "22 0@-1, 22 0@-1, 22 0@-1"},
  };
  AddStream();
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    TestProducer producer;
    std::vector<const Sent*> sent;
    for (int i = 0; i < 129; ++i) sent.push_back(&producer.Send(t_, 0));
    int base = 0;
    for (const Statuses& statuses : one.replies) {
      Forge<PutResponse>(Tables, PutProc, [statuses, base = base += 1000](PutResponse* reply) {
        EXPECT_TRUE(reply->rowstatus_size() == std::ssize(statuses) || base == 1000);
        reply->mutable_rowstatus()->Assign(statuses.begin(), statuses.end());
        for (int row = 0; row < reply->quibraseqnum_size(); ++row) {
          reply->set_quibraseqnum(row, base + 100 * row);
        }
      });
    }
    ForgetCalls();
    clock().TakeSleeps();
    EXPECT_EQ(producer.Flush(), 0);
    EXPECT_EQ(sent[63]->Result() + ", " + sent[127]->Result() + ", " + sent[128]->Result(),
              one.results);
    EXPECT_EQ(Puts(), std::ssize(one.replies));
    EXPECT_EQ(clock().TakeSleeps(), one.sleeps);
    Heal();
  }
}

TEST_F(Producer, BelievesNoOffsetThatCannotBe) {
  AddStream();
  TestProducer producer;
  for (const int64_t offset : {int64_t{-1}, INT64_MAX}) {
    Forge<PutResponse>(Tables, PutProc,
                       [=](PutResponse* reply) { reply->set_quibraseqnum(0, offset); });
    EXPECT_EQ(producer.Deliver(t_), "22 0@-1");
  }
  Forge<PutResponse>(Tables, PutProc, [](PutResponse* reply) { reply->clear_quibraseqnum(); });
  EXPECT_EQ(producer.Deliver(t_), "22 0@-1");
}

TEST_F(Producer, FollowsItsTablet) {
  AddStream();
  TestProducer producer;
  EXPECT_EQ(producer.Deliver(t_), "0@0");
  clock().TakeSleeps();
  tables_.Split(fid_, "\3p");
  EXPECT_EQ(producer.Deliver(t_), "0@1");
  EXPECT_EQ(Puts(), 3);
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre());
  tables_.Move(fid_, Head());
  EXPECT_EQ(producer.Deliver(t_), "0@2");
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100)) << "the first look-up finds the old place";

  // It moves again behind each of the first look-ups, and may do so during a pause, too.
  int moves = 3;
  Forge<TabletLookupResponse>(
      Tables, TabletLookupProc, [&](auto*) { moves-- > 0 ? tables_.Move(fid_, Head()) : void(); },
      100);
  const int before = Puts();
  tables_.Move(fid_, Head());
  EXPECT_EQ(producer.Deliver(t_), "0@3");
  EXPECT_EQ(Puts() - before, 7) << "none goes to a place that was looked up before a pause";
  Heal();

  // The old server refuses the tablet earlier than the map names its new place.
  clock().TakeSleeps();
  Inject(Tables, PutProc, {.times = 12, .status = ESTALE});
  EXPECT_EQ(producer.Deliver(t_), "0@4");
  EXPECT_THAT(clock().TakeSleeps(), ElementsAre(100, 200, 300, 400, 500));
  Inject(Tables, PutProc, {.times = 100, .status = ESTALE});
  EXPECT_EQ(producer.Deliver(t_), "116 0@-1");
  Heal();
  EXPECT_EQ(producer.Deliver(t_), "0@5");
}

TEST_F(Producer, WaitsForATicketThatServersTake) {
  AddStream();
  TestProducer producer;
  EXPECT_EQ(producer.Deliver(t_), "0@0");
  int delivered = 0;
  for (const int procedure : {TabletLookupProc, PutProc}) {
    tables_.Move(fid_, Head());
    Inject(Tables, procedure, {.times = 2, .refuse = 3});
    EXPECT_EQ(producer.Deliver(t_), "0@" + std::to_string(++delivered)) << procedure;
    Heal();
  }
}

TEST_F(Producer, GivesItsThreadBackWhileAServerIsBusy) {
  AddStream({.partitions = 2});
  TestProducer producer({{"streams.parallel.flushers.per.partition", "false"}});
  producer.Partitions(t_);
  tables_.Inject(fid_, {.status = EAGAIN, .times = INT32_MAX, .matches = [](std::string_view key) {
                          return key == Head();
                        }});
  clock().TakeSleeps();
  const std::string full(QuibraSendBuffer::FlushSize, 'v');
  const Sent &held = producer.Send(t_, 0, full), &behind = producer.Send(t_, 0, full);
  const Sent& other = producer.Send(t_, 1, full);
  EXPECT_TRUE(Eventually([&] { return other.calls == 1 && Puts() > 15; }));
  EXPECT_EQ(held.calls, 0);
  tables_.Heal(fid_);
  producer.Flush();
  EXPECT_EQ(held.Result() + ", " + behind.Result(), "0@0, 0@1");
  const std::vector<uint64_t> sleeps = clock().TakeSleeps();
  EXPECT_EQ(*std::max_element(sleeps.begin(), sleeps.end()), 1000u);
}

TEST_F(Producer, UsesCountKeysOnceTheServersDo) {
  standin::Cluster& cluster = StreamWorld::Get().two;
  cluster.tables().SetExtendedStreamSupport(false);
  int err;
  LookupOrAddCluster("/vorl/two/", &err)->dbStreamsExtendedSupportEnabled_ = false;
  const FidMsg stream = cluster.AddStream(path_);
  TestProducer producer;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(producer.Deliver("/vorl/two" + t_), "0@" + std::to_string(i));
    cluster.tables().SetExtendedStreamSupport(true);
  }
  const std::string prefix = "\3p000tt:00000001000000000000000";
  EXPECT_THAT(cluster.tables().Keys(stream),
              ElementsAre("\3Tt", prefix + "0", prefix + "1", prefix + "210"));
}

TEST_F(Producer, RefusesAtOnceAndKeepsNoClaim) {
  AddStream({.autoCreate = false});
  streams_.AddTopic(fid_, "t", 1);
  TestProducer producer({{"buffer.memory", "0"}, {"message.max.bytes", "2000"}});
  const std::string most(2000, 'v');
  for (int round = 0; round < 6; ++round) {
    EXPECT_EQ(producer.Send(t_, 0, most + 'v').Result(), "7 -1@-1");
    EXPECT_EQ(producer.Send(t_, 1, most).refusal, EINVAL);
    EXPECT_EQ(producer.Send(Topic("missing"), 0, most).Result(), "1 -1@-1");
    EXPECT_EQ(producer.Send("/missing:t", 0, most).Result(), "22 -1@-1");
  }
  EXPECT_EQ(producer.Partitions(Topic("missing")), -EPERM);
  EXPECT_EQ(producer.Partitions(""), -EINVAL);
  EXPECT_EQ(producer.Deliver(t_, 0, most, most), "0@0");

  // These bytes can't be read: the records have to be refused for their size alone.
  const size_t huge = size_t{3} << 30;
  void* const nothing = mmap(nullptr, huge, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(nothing, MAP_FAILED);
  const auto bytes = [&](size_t size) {
    return std::string_view(static_cast<char*>(nothing), size);
  };
  for (const auto& [key, value] : {std::pair{size_t{0}, huge}, {huge, size_t{1}}, {1 << 30, 1}}) {
    ProducerRecordC record(nullptr, bytes(key), bytes(value));
    EXPECT_EQ(producer->Send(&record), E2BIG);
  }
  munmap(nothing, huge);
}

TEST_F(Producer, KeepsWhatWaitsWhenATopicGrows) {
  AddStream({.partitions = 3});
  News news;
  TestProducer producer({}, {.observer = news.observer()});
  const Sent& waiting = producer.Send(t_, 2);
  streams_.AddTopic(fid_, "t", 5);
  EXPECT_EQ(producer.Send(t_, 4).refusal, EINVAL);
  Forge<PutResponse>(Tables, PutProc, [](PutResponse* reply) { reply->set_topicmetaold(true); });
  const Sent& telling = producer.Send(t_, 0, std::string(QuibraSendBuffer::FlushSize, 'v'));
  EXPECT_TRUE(Eventually([&] { return !news.Of(t_).empty(); }));
  EXPECT_THAT(news.Of(t_), ElementsAre(3));
  EXPECT_EQ(waiting.calls, 0);
  EXPECT_EQ(producer.Deliver(t_, 4), "4@0");
  EXPECT_EQ(waiting.Result() + ", " + telling.Result(), "2@0, 0@0");
}

TEST_F(Producer, FailsWhatWaitsForATopicThatIsNoMore) {
  const struct {
    const char* what;
    std::function<void()> change;
    int partitions;
  } cases[] = {
      {"deleted", [&] { streams_.DeleteTopic(fid_, "t"); }, 1},
      {"made anew", [&] { streams_.PutTopic(fid_, "t", {2, 9, false, {0, 1, 2}}); }, 3},
      {"renumbered", [&] { streams_.PutTopic(fid_, "t", {1, 9, false, {5, 6}}); }, 2},
      {"without a record", [&] { tables_.Delete(fid_, "\3Tt"); }, 1},
      {"in another stream", [&] { MakeStreamAnew(), streams_.AddTopic(fid_, "t", 4); }, 4},
  };
  AddStream();
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    MakeStreamAnew();
    TestProducer producer({{"metadata.max.age.ms", "1000"}});
    streams_topic_partition_t tp;
    streams_topic_partition_create(t_.c_str(), 0, &tp);
    const Sent& waiting = producer.Send(tp);
    one.change();
    EXPECT_TRUE(AsTimeGoesBy(1000, [&] { return waiting.calls == 1; }));
    EXPECT_EQ(waiting.Result(), "-2 0@-1");
    const Sent& next = producer.Send(tp);
    producer.Flush();
    EXPECT_EQ(next.Result(), "0@0");
    EXPECT_EQ(producer.Partitions(t_), one.partitions);
    streams_topic_partition_destroy(tp);
  }
}

TEST_F(Producer, LearnsFromAPutThatItsTopicOrStreamWasMadeAnew) {
  AddStream();
  TestProducer producer;
  const auto recovers = [&] { return producer.Deliver(t_) == "0@0"; };
  // The record may be refused by the server. Or it is refused at once, if a refresh for an earlier
  // failure has already noticed the change.
  const auto isRefused = testing::AnyOf("116 0@-1", "-2 0@-1", "-22 0@-1");
  EXPECT_TRUE(recovers());
  streams_.DeleteTopic(fid_, "t");
  // The server needn't say that the topic's metadata is old.
  Forge<PutResponse>(
      Tables, PutProc, [](PutResponse* reply) { reply->clear_topicmetaold(); }, INT32_MAX);
  EXPECT_EQ(producer.Deliver(t_), "2 0@-1");
  EXPECT_TRUE(Eventually(recovers));
  Heal();
  EXPECT_EQ(streams_.FindTopic(fid_, "t")->uniq, 2);

  MakeStreamAnew();
  EXPECT_EQ(producer.Deliver(t_), "116 0@-1");
  EXPECT_TRUE(Eventually(recovers));

  // If the stream can't be opened when its topics are to be read, they are read later.
  MakeStreamAnew();
  Inject(FileServerProgramId, PathWalkPlusProc, {.times = 1000, .status = ENOSYS});
  EXPECT_THAT(producer.Deliver(t_), isRefused);
  GiveItAChance();
  Heal();
  EXPECT_TRUE(Eventually(recovers));

  // This time the new stream is open before the put, and its topic looks just like the old one.
  const Sent& old = producer.Send(t_, 0);
  MakeStreamAnew();
  streams_.AddTopic(fid_, "t", 1);
  EXPECT_EQ(producer.Partitions(Topic("other")), 1);
  producer.Flush();
  EXPECT_THAT(old.Result(), isRefused);
  EXPECT_TRUE(Eventually(recovers));

  cluster_.files().Remove(path_);
  EXPECT_THAT(producer.Deliver(t_), isRefused);
  EXPECT_EQ(producer.Deliver(t_), "-22 0@-1");
}

TEST_F(Producer, FindsTheStreamOfAVolumeThatWasMadeAnew) {
  const std::string volume = NewPath(), stream = volume + "/s", topic = stream + ":t";
  const auto make = [&] {
    cluster_.AddVolume({.name = volume.substr(1), .mountDir = volume});
    cluster_.AddStream(stream);
  };
  make();
  TestProducer producer, asking;
  EXPECT_EQ(producer.Deliver(topic), "0@0");
  EXPECT_EQ(asking.Partitions(topic), 1);
  cluster_.files().Remove(volume);
  make();
  EXPECT_EQ(asking.Partitions(stream + ":other"), 1);
  EXPECT_EQ(producer.Deliver(topic), "116 0@-1");
  EXPECT_TRUE(Eventually([&] { return producer.Deliver(topic) == "0@0"; }));
}

TEST_F(Producer, TellsAnOutageFromAMissingTopic) {
  AddStream();
  TestProducer producer;
  EXPECT_EQ(producer.Deliver(t_), "0@0");
  for (const int procedure : {PutProc, GetProc}) {
    Inject(Tables, procedure, {.times = 1000, .status = ENODEV});
  }
  cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc,
                         {.times = 1000, .status = ENOENT});
  EXPECT_EQ(producer.Deliver(t_), "113 0@-1");
  EXPECT_EQ(producer.Partitions(Topic("other")), -EHOSTUNREACH);
  Heal();
  cluster_.rada().Heal();
  EXPECT_EQ(producer.Deliver(t_), "0@1");
}

TEST_F(Producer, KeepsItsTopicsWhenAReadFailsOrIsBehind) {
  AddStream({.partitions = 2});
  News news;
  TestProducer producer({{"metadata.max.age.ms", "1000"}}, {.observer = news.observer()});
  const Sent& waiting = producer.Send(t_, 1);
  const auto passes = [&](size_t count) {
    count += news.Of(t_).size();
    return AsTimeGoesBy(1000, [&] { return news.Of(t_).size() >= count; });
  };
  FailReads(EIO, 2);
  EXPECT_TRUE(passes(1));
  EXPECT_GE(Reads(), 4);
  streams_.PutTopic(fid_, "t", {.updateSeq = 0, .partitions = {0}});
  EXPECT_TRUE(passes(3));
  EXPECT_THAT(news.Of(t_), Each(2));
  producer.Flush();
  EXPECT_EQ(waiting.Result(), "1@0");
}

TEST_F(Producer, TakesNoLateAnswerAboutATopicForOneAboutItsSuccessor) {
  AddStream();
  News news;
  TestProducer producer({{"metadata.max.age.ms", "1000"}}, {.observer = news.observer()});
  EXPECT_EQ(producer.Partitions(t_), 1);
  Inject(Tables, GetProc, {.delayMillis = standin::Fault::Long, .status = ENOENT});
  EXPECT_TRUE(AsTimeGoesBy(1000, [this] { return AnyDelayed(); }));
  Heal();
  tables_.Delete(fid_, "\3Tt");
  int count;
  uint32_t uniq;
  EXPECT_EQ(producer->GetNumPartitionsTopicUniqAndTag(t_, &count, &uniq, nullptr, false, true),
            ENOENT);
  EXPECT_EQ(producer.Partitions(t_), 1);
  for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  EXPECT_TRUE(AsTimeGoesBy(1000, [&] { return !news.Of(t_).empty(); })) << "it is still known";
}

TEST_F(Producer, ReadsAHundredTopicsAtOnce) {
  AddStream();
  News news;
  TestProducer producer({{"metadata.max.age.ms", "1000"}}, {.observer = news.observer()});
  for (int i = 0; i < 101; ++i) producer.Partitions(t_ + std::to_string(i));
  ForgetCalls();
  clock().Advance(1000);
  for (int i = 0; i < 101; ++i) {
    ASSERT_TRUE(Eventually([&] { return !news.Of(t_ + std::to_string(i)).empty(); }));
  }
  EXPECT_EQ(Reads(), 2);
}

TEST_F(Producer, ReadsOneStreamWhileAnotherHangsAndClosesWithoutIt) {
  AddStream();
  const std::string other = NewPath();
  const FidMsg otherFid = cluster_.AddStream(other);
  const auto serverOf = [&](const FidMsg& stream) {
    int server = 0;
    while (!cluster_.IsMaster(tables_.Tablets(stream)[0].fid().cid(), server)) ++server;
    return server;
  };
  for (int i = 0; i < 10 && serverOf(otherFid) == serverOf(fid_); ++i) tables_.Move(otherFid, "");
  ASSERT_NE(serverOf(otherFid), serverOf(fid_));
  standin::Node& hung = cluster_.server(serverOf(fid_));
  News news;
  std::optional<TestProducer> producer;
  producer.emplace(TestProducer::Settings{{"metadata.max.age.ms", "1000"}},
                   QuibraProducer::Options{.observer = news.observer()});
  EXPECT_EQ(producer->Partitions(t_), 1);
  EXPECT_EQ(producer->Partitions(other + ":t"), 1);
  const int before = hung.Calls(Tables, GetProc);
  hung.Inject(Tables, GetProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  for (int i = 0; i < 60 && news.Of(other + ":t").size() < 3; ++i) {
    clock().Advance(1000);
    GiveItAChance();
  }
  EXPECT_GE(news.Of(other + ":t").size(), 3u);
  EXPECT_EQ(hung.Calls(Tables, GetProc) - before, 1) << "one read at a time";

  producer.reset();
  EXPECT_TRUE(hung.WaitForDelayed(1, std::chrono::milliseconds(0))) << "it has waited";
  Heal();
  hung.EndDelays();
  GiveItAChance();
  EXPECT_THAT(news.Of(t_), ElementsAre());
}

TEST_F(Producer, ForgetsIdleTopicsUnlessTheyHoldRecords) {
  AddStream({.partitions = 2});
  News news;
  TestProducer producer({}, {.observer = news.observer()});
  const Sent& waiting = producer.Send(t_, 1);
  const uint64_t start = clock().SteadyMillis();
  for (const std::string& idle : {Topic("idle"), Topic("later")}) {
    producer.Partitions(idle);
    EXPECT_TRUE(AsTimeGoesBy(5000, [&] { return !news.Of(idle).empty(); }));
    EXPECT_THAT(news.Of(idle), ElementsAre(0));
  }
  EXPECT_GE(clock().SteadyMillis() - start, 600'000u);
  EXPECT_THAT(news.Of(t_), ElementsAre());
  ForgetCalls();
  EXPECT_EQ(producer.Deliver(t_, 0), "0@0");
  EXPECT_EQ(waiting.Result(), "1@0");
  EXPECT_EQ(Reads(), 0);
  EXPECT_EQ(producer.Deliver(Topic("idle")), "0@0");
  EXPECT_EQ(Reads(), 1);
}

TEST_F(Producer, KeepsATopicThatIsInUse) {
  AddStream();
  News news;
  TestProducer producer({}, {.observer = news.observer()});
  producer.Deliver(t_);
  producer.Partitions(Topic("idle"));
  EXPECT_TRUE(AsTimeGoesBy(5000, [&] {
    producer.Deliver(t_);
    return !news.Of(Topic("idle")).empty();
  }));
  // Now the producer looks for idle topics while `t_` holds no records. It must not forget the
  // topic, which was in use until now.
  clock().Advance(5000);
  GiveItAChance();
  EXPECT_THAT(news.Of(t_), ElementsAre());
}

TEST_F(Producer, ForgetsSoonerWhenItHasManyTopics) {
  AddStream();
  News news;
  TestProducer producer({}, {.observer = news.observer()});
  for (int i = 0; i <= 1000; ++i) ASSERT_EQ(producer.Partitions(t_ + std::to_string(i)), 1);
  for (int passes = 0; passes < 59 && news.Of(t_ + "0").empty(); ++passes) {
    clock().Advance(5000);
    for (int i = 0; i <= passes; ++i) GiveItAChance();
  }
  EXPECT_THAT(news.Of(t_ + "0"), ElementsAre(0));
}

TEST_F(Producer, WritesAChangeLog) {
  AddStream();
  TestProducer producer({}, {.isChangelog = true});
  TableUpstreamDesc table;
  table.set_tableuuid("one");
  ColumnFamily family;
  family.set_id(1);
  family.set_name("f");
  uint32_t uniq = 0;
  EXPECT_EQ(producer->MatchAndPossiblyCreateTopic(t_, {&family, 1, &table}, &uniq), 0);
  EXPECT_EQ(uniq, 1u);
  table.set_tableuuid("another");
  EXPECT_EQ(producer->MatchAndPossiblyCreateTopic(t_, {&family, 1, &table}, &uniq), EEXIST);

  int count;
  QuibraTopicMetaEntryTag tag;
  EXPECT_EQ(
      producer->GetNumPartitionsTopicUniqAndTag(Topic("u"), &count, &uniq, &tag, false, false),
      ENOENT);
  // Records that wait are flushed at once when their topic is read again.
  const Sent& waiting = producer.Send(t_, 0, "v", "", GiveItAChance);
  ForgetCalls();
  EXPECT_EQ(producer->GetNumPartitionsTopicUniqAndTag(t_, &count, &uniq, &tag, false, true), 0);
  EXPECT_EQ(Reads(), 1);
  EXPECT_EQ(tag.upstreamdesc().tableuuid() + tag.srccolumnfamilymap(0).name(), "onef");
  EXPECT_TRUE(Eventually([&] { return waiting.calls == 1; }));
  EXPECT_EQ(waiting.Result(), "0@0");
  int marked = 0;
  for (const PutRequest& put : Requests<PutRequest>(Tables, PutProc)) {
    marked += put.isreplop() && Fid(put.tablet()) == tables_.Tablets(fid_)[0].fid();
  }
  EXPECT_EQ(marked, 1);

  // The record waits for a stream that is removed and made again. The new one counts.
  const Sent& old = producer.Send(t_, 0);
  MakeStreamAnew();
  EXPECT_EQ(producer->MatchAndPossiblyCreateTopic(t_, {&family, 1, &table}, &uniq), 0);
  EXPECT_EQ(producer.Deliver(t_), "0@0");
  EXPECT_EQ(old.Result(), "-2 0@-1");

  // Once the topic has been read again, nothing of the former one is answered.
  const auto known = [&](bool reread) {
    return producer->GetNumPartitionsTopicUniqAndTag(t_, &count, &uniq, &tag, false, reread);
  };
  streams_.PutTopic(fid_, "t", {2, 9, false, {0, 1}});
  EXPECT_EQ(known(true), 0);
  EXPECT_EQ(std::tuple(count, uniq, tag.ByteSizeLong()), std::tuple(2, 2u, size_t{0}));
  streams_.DeleteTopic(fid_, "t");
  EXPECT_EQ(known(true), ENOENT);
  EXPECT_EQ(known(false), ENOENT);
}

TEST_F(Producer, WorksAsItsOwnUserOnAThreadThatServesOthers) {
  CredentialsMsg users[2];
  for (int i = 0; i < 2; ++i) {
    users[i].set_uid(4711 + i);
    users[i].add_gids(4711 + i);
  }
  const ThreadIdentity stillBound(TestUser(4711));
  TestProducer first({}, {.user = {&users[0]}}), second({}, {.user = {&users[1]}}), plain;
  const std::pair<TestProducer*, uid_t> producers[] = {
      {&first, 4711}, {&second, 4712}, {&plain, geteuid()}};
  for (const auto& [producer, uid] : producers) {
    const std::string path = NewPath();
    fid_ = cluster_.AddStream(path);
    const Fid table = fid_, tablet = tables_.Tablets(fid_)[0].fid();
    const auto actsForNobody = [] { EXPECT_EQ(ThreadIdentity::Peek(), nullptr); };
    // After ESTALE the stream is opened by a thread of the writer pool.
    Inject(Tables, PutProc, {.times = 100, .status = ESTALE});
    EXPECT_EQ(producer->Deliver(path + ":t"), "116 0@-1");
    Heal();
    producer->Send(path + ":t", 0, "v", "", actsForNobody);
    producer->Flush();
    EXPECT_EQ(streams_.Read(fid_, "t", 0).at(0).producer, GetUserName(uid));

    std::vector<uid_t> seen;
    for (const auto& open : Requests<GetTableSchemaRequest>(Tables, GetTableSchemaProc)) {
      if (table == open.table()) seen.push_back(open.creds().uid());
    }
    for (const auto& put : Requests<PutRequest>(Tables, PutProc)) {
      if (tablet != put.tablet()) continue;
      seen.push_back(put.creds().uid());
      EXPECT_FALSE(put.has_isreplop());
    }
    EXPECT_GE(seen.size(), 4u);
    EXPECT_THAT(seen, Each(uid));
  }

  AddStream();
  tables_.Deny(fid_, 4712, "default", AccessResponse::WRITE);
  EXPECT_EQ(second.Deliver(t_), "13 0@-1");
  EXPECT_EQ(first.Deliver(t_), "0@0");
  const CredentialsMsg nobody;
  EXPECT_EQ(QuibraProducer::GetProducer({.user = {&nobody}}), nullptr);
}

TEST_F(Producer, ChecksTheArgumentsOfItsCFunctions) {
  AddStream();
  streams_producer_t p;
  streams_topic_partition_t tp, tpOut;
  streams_producer_record_t r, sent;
  ASSERT_EQ(streams_producer_create(nullptr, &p), 0);
  streams_topic_partition_create(t_.c_str(), 0, &tp);
  const char *const key = "k", *const value = "value";
  ASSERT_EQ(streams_producer_record_create(tp, key, 1, value, 5, &r), 0);
  ASSERT_EQ(streams_producer_record_create(tp, nullptr, 0, nullptr, 0, &sent), 0);
  int calls = 0, n;
  const streams_producer_cb cb = [](int32_t, streams_producer_record_t, int, int64_t, void* count) {
    ++*static_cast<int*>(count);
  };
  ASSERT_EQ(streams_producer_send(p, sent, cb, &calls), 0);
  const void* bytes;
  uint32_t size;
  const auto notP = reinterpret_cast<streams_producer_t>(tp);
  const auto notR = reinterpret_cast<streams_producer_record_t>(tp);

#define REFUSED(call, line)                   \
  testing::internal::CaptureStderr();         \
  EXPECT_EQ(streams_producer_##call, EINVAL); \
  EXPECT_EQ(testing::internal::GetCapturedStderr(), line "\n")
  REFUSED(create(nullptr, nullptr), "Producer is NULL");
  REFUSED(create(reinterpret_cast<streams_config_t>(tp), &p), "Invalid streams_config_t");
  REFUSED(destroy(nullptr), "Producer is NULL");
  REFUSED(destroy(notP), "Invalid streams_producer_t");
  REFUSED(send(nullptr, r, cb, &calls), "producer handle is NULL");
  REFUSED(send(p, nullptr, cb, &calls), "record handle is NULL");
  REFUSED(send(notP, r, nullptr, &calls), "callback is NULL");
  REFUSED(send(notP, r, cb, &calls), "Invalid streams_producer_t send");
  REFUSED(send(p, notR, cb, &calls), "Invalid streams_producer_record_t");
  REFUSED(send(p, sent, cb, &calls), "Cannot send the record again before callback is returned");
  REFUSED(flush(notP), "Invalid streams_producer_t");
  REFUSED(get_num_partitions(p, nullptr, &n), "topic name is NULL");
  REFUSED(get_num_partitions(p, "/s:t", nullptr), "num_partitions is NULL");
  REFUSED(send_buffer_get_size(p, nullptr), "count is NULL");
  REFUSED(record_create(nullptr, key, 1, value, 5, &r), "topic partition is NULL");
  REFUSED(record_create(tp, nullptr, 1, nullptr, 5, &r), "value is NULL");
  REFUSED(record_create(tp, key, 1, value, 0, &r), "value is not NULL but value size is 0");
  REFUSED(record_create(tp, nullptr, 1, value, 5, &r), "key is NULL");
  REFUSED(record_create(tp, key, 0, value, 5, &r), "key is not NULL, but size is zero");
  REFUSED(record_create(tp, key, 1, value, 5, nullptr), "producer record is NULL");
  REFUSED(record_get_key(r, &bytes, nullptr), "key size is NULL");
  REFUSED(record_get_value(r, nullptr, &size), "value is NULL");
  REFUSED(record_get_topic_partition(r, nullptr), "topic_partition_t is NULL");
  REFUSED(record_destroy(notR), "Invalid streams_producer_record_t");
  REFUSED(record_destroy(sent), "Cannot destroy the record before the callback is returned");
#undef REFUSED

  EXPECT_TRUE(streams_producer_record_get_key(r, &bytes, &size) == 0 && bytes == key && size == 1);
  EXPECT_TRUE(!streams_producer_record_get_value(r, &bytes, &size) && bytes == value && size == 5);
  EXPECT_TRUE(streams_producer_record_get_topic_partition(r, &tpOut) == 0 && tpOut == tp);
  EXPECT_EQ(streams_producer_destroy(p), 0);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(streams_producer_record_destroy(r) + streams_producer_record_destroy(sent), 0);
  streams_topic_partition_destroy(tp);
}

}  // namespace
}  // namespace vorl::fs
