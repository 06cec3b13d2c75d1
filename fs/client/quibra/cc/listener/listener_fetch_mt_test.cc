// Fetching and polling: what comes, in which order, and what it costs.
#include <gmock/gmock.h>

#include <future>

#include "fs/client/fileclient/cc/tables/reply_rows.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/listener/listenerresultset.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/common/quibra/message_row_reader.h"
#include "fs/common/quibra/message_row_testing.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using standin::Frame;
using testing::ElementsAre;

constexpr char Markers[] = "streams.negativeoffset.record.on.eof";
constexpr int Streams = QuibraServerProgramId;

ListenerImpl* Inside(streams_consumer_t consumer) {
  return As<ListenerImpl>(consumer);
}

// Waits until `holds` is true for all partitions. Answers the consumer's lock, so that this stays
// so.
ListenerLock HoldWhen(streams_consumer_t consumer, std::function<bool(const FeedBuffer&)> holds) {
  ListenerLock held;
  EXPECT_TRUE(Eventually([&] {
    ListenerLock lock = Inside(consumer)->Lock();
    for (const auto& [handle, feed] : Inside(consumer)->fetching().feedsLocked()) {
      if (!holds(*feed)) return false;
    }
    held = std::move(lock);
    return true;
  }));
  return held;
}
bool IsIdle(const FeedBuffer& feed) {
  return feed.listType_ == FeedsListTypeInactive;
}

std::vector<int> Range(int count) {
  std::vector<int> ids(count);
  for (int i = 0; i < count; ++i) ids[i] = i;
  return ids;
}

// The short forms of the records, by partition.
std::map<int, std::string> Shorts(const std::vector<Polled>& polled) {
  std::map<int, std::string> texts;
  for (const Polled& one : polled) {
    std::string& text = texts[one.partition];
    text += (text.empty() ? "" : " ") + one.Short();
  }
  return texts;
}

class Fetching : public ListenerTest {
 protected:
  void ForgetListeners() {
    for (int i = 0; i < StreamWorld::Servers; ++i) streams_.fetches().ForgetListeners(i);
  }
  void ExpectAllInOrder(const TestConsumer& consumer, int partitions, int each) {
    std::vector<int64_t> next(partitions);
    for (const Polled& polled : consumer.Take(partitions * each)) {
      ASSERT_EQ(next.at(polled.partition)++, polled.offset) << "error " << polled.error;
    }
    EXPECT_EQ(std::vector<int64_t>(partitions, each), next);
  }
  void PutRow(int partition, int64_t offset, int count, const std::string& document) {
    tables_.Put(fid_,
                standin::MessageKey(standin::PartitionPrefix("t", partition, 1), offset, count),
                {{"default", document}});
  }
  // Polls as Java does. The answer has "0,1" for a record with these offsets, "E7" for one with
  // that error.
  std::string PollMany(const TestConsumer& consumer, uint64_t timeout = 1000'000,
                       bool unread = false) {
    ListenerResultSet result(Inside(consumer)->config());
    EXPECT_EQ(0, Inside(consumer)->Poll(&result, timeout));
    const std::vector<int64_t> numbers = result.EncodeJniResultSet();
    std::string text;
    for (size_t at = 0; at < numbers.size(); at += 7 + 8 * numbers[at + 6]) {
      if (at) text += " ";
      if (numbers[at + 5]) text += "E" + std::to_string(numbers[at + 5]);
      for (int i = 0; i < numbers[at + 6]; ++i) {
        text += (i ? "," : "") + std::to_string(numbers[at + 7 + 8 * i]);
      }
    }
    if (unread) Inside(consumer)->Unread(result);
    return text;
  }
};

TEST_F(Fetching, BringsKeysValuesAndTimesOfAnyKindOfStream) {
  int round = 0;
  for (const standin::StreamOptions& options : {standin::StreamOptions{}, {.wireSecurity = true}}) {
    const std::string path = path_ + "-" + std::to_string(++round);
    const FidMsg fid = cluster_.AddStream(path, options);
    streams_.AddTopic(fid, "t", 2);
    TestConsumer consumer;
    ASSERT_EQ(0, consumer.Assign("/vorl/one" + path + ":t", {0, 1}));
    {
      const ListenerLock held = HoldWhen(consumer, IsIdle);
      ForgetListeners();
      for (int p : {0, 1}) {
        streams_.Append(fid, "t", p,
                        {{"key", "value"}, {"", std::string(200'000, 'v')}, {"k", ""}});
      }
    }
    for (const Polled& polled : consumer.Take(6)) {
      const standin::StreamMessage sent =
          streams_.Read(fid, "t", polled.partition).at(polled.offset);
      EXPECT_EQ(path + ":t", polled.topic);
      EXPECT_EQ(sent.key, polled.key);
      EXPECT_TRUE(sent.value == polled.value);
      EXPECT_EQ(sent.timestamp, polled.timestamp);
    }
  }
  EXPECT_EQ(0, Calls(DBServerProgramId, ScanProc)) << "the topic's record has told their server";
}

TEST_F(Fetching, ReadsAProducersCompressedRowsWithoutATree) {
  AddTopic(1, {.compression = FCT_LZ4});
  const std::string value(20'000, 'v');
  ASSERT_EQ("0@0", TestProducer().Deliver(topic_, 0, value, "key"));
  const std::string stored = tables_.Get(fid_, tables_.Keys(fid_).back())["default"];
  EXPECT_LT(stored.size(), value.size() / 10);
  Arena arena;
  RowMessages row;
  EXPECT_TRUE(ReadPlainMessageRow(StringRef(stored), &arena, &row));

  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  const Polled polled = consumer.Take(1).at(0);
  EXPECT_TRUE(polled.key == "key" && polled.value == value);
}

TEST_F(Fetching, ReadsTwoClustersAtOnce) {
  standin::Cluster& other = StreamWorld::Get().two;
  const FidMsg there = other.AddStream(path_);
  other.streams().AddTopic(there, "t", 1);
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Subscribe({topic_, "/vorl/two" + topic_}));
  HoldWhen(consumer, IsIdle);
  other.streams().Append(there, "t", 0, {{"", "far"}});
  EXPECT_EQ("/vorl/two" + topic_, consumer.Take(1).at(0).topic);
  Append(0, 1);
  EXPECT_EQ(topic_, consumer.Take(1).at(0).topic);
}

// Three partitions get two messages each, which come in one reply.
TEST_F(Fetching, LosesNothingToAForgedReply) {
  using Reply = MessageFetchResponse;
  const auto firstValue = [](Reply* reply) {
    return reply->mutable_responses(0)->mutable_rows(0)->mutable_values(0);
  };
  struct Case {
    const char* what;
    std::function<void(Reply*, std::string* payload)> forge;
    const char* first = "0 1";  // what the partition with the forged response brings
    bool isSecure = false;
  };
  const Case cases[] = {
      {"one response too many", [](Reply* reply, std::string*) { reply->add_responses(); }},
      {"too few responses",
       [](Reply* reply, std::string* payload) {
         reply->mutable_responses()->DeleteSubrange(1, 2);
         payload->resize(*ReplyRows::LengthOf(reply->responses(0)));
       }},
      {"no response",
       [](Reply* reply, std::string* payload) {
         reply->clear_responses();
         payload->clear();
       }},
      {"a row of no bytes",
       [](Reply* reply, std::string* payload) {
         payload->erase(0, *ReplyRows::LengthOf(reply->responses(0)));
         reply->mutable_responses(0)->mutable_rows(0)->Clear();
       },
       "E22 0 1"},
      {"rows beside an error",
       [](Reply* reply, auto) { reply->mutable_responses(0)->set_status(5); }},
      {"a length above the payload",
       [&](Reply* reply, auto) { firstValue(reply)->set_length(1 << 30); }},
      {"lengths whose sum wraps",
       [&](Reply* reply, auto) {
         for (int i = 0; i < 4; ++i) {
           auto* const value = reply->mutable_responses(0)->mutable_rows(0)->add_values();
           value->set_id(1);
           value->set_length(1 << 30);
         }
       }},
      {"a payload one byte short", [](auto, std::string* payload) { payload->pop_back(); }},
      {"a payload one byte long", [](auto, std::string* payload) { payload->push_back(0); }},
      {"no payload", [](auto, std::string* payload) { payload->clear(); }},
      {"the key of another partition", [](auto, std::string* payload) { (*payload)[4] = '7'; },
       "E22 0 1"},
      {"a next key beyond the partition",
       [](Reply* reply, auto) { reply->mutable_responses(0)->set_nextkey("z"); }},
      {"encrypted, and one byte short", [](auto, std::string* payload) { payload->pop_back(); },
       "0 1", true},
      {"encrypted, and changed", [](auto, std::string* payload) { (*payload)[20] ^= 1; }, "0 1",
       true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    const std::string path = NewPath();
    fid_ = cluster_.AddStream(path, {.wireSecurity = c.isSecure});
    streams_.AddTopic(fid_, "t", 3);
    TestConsumer consumer;
    ASSERT_EQ(0, consumer.Assign(path + ":t", {0, 1, 2}));
    const auto forged = std::make_shared<std::atomic<int>>(-1);
    {
      const ListenerLock held = HoldWhen(consumer, IsIdle);
      ForgetListeners();
      for (int p = 0; p < 3; ++p) Append(p, 2);
      Inject(Streams, MessageFetchProc,
             {.times = 1000, .forge = [forged, forge = c.forge](Frame& frame) {
                Reply reply;
                reply.ParseFromString(frame.message);
                if (frame.bulk.empty() || *forged != -1) return;
                EXPECT_EQ(3, reply.responses_size());
                // Partitions come in any order.
                *forged = reply.has_msgfetchkey() ? 0 : frame.bulk[4] - '0';
                forge(&reply, &frame.bulk);
                frame.message = reply.SerializeAsString();
              }});
    }
    std::map<int, std::string> got = Shorts(consumer.Take(c.first[0] == 'E' ? 7 : 6));
    ASSERT_NE(-1, *forged);
    for (int p = 0; p < 3; ++p) EXPECT_EQ(p == *forged ? c.first : "0 1", got[p]) << p;
    Append(*forged, 1);
    EXPECT_EQ("2", consumer.Next());
    Heal();
  }
}

TEST_F(Fetching, ReportsADamagedRowOnceAndGoesOn) {
  AddTopic(1);
  const TestPartition tp(topic_, 0);
  const std::string empty("\x00\x15\x00", 3), good = MessageRowBytes({{"", "a"}, {"", "b"}}, "me");
  PutRow(0, 0, 2, good);
  PutRow(0, 2, 2, empty);
  PutRow(0, 4, 2, good);
  PutRow(0, 6, 0, empty);
  PutRow(0, 8, 2, good);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  EXPECT_EQ("0 1 E22", consumer.Next(3));
  streams_consumer_pause(consumer, tp.list(), 1);
  streams_consumer_resume(consumer, tp.list(), 1);
  Subscriptions& subscriptions = Inside(consumer)->subscriptions();
  Inject(DBServerProgramId, GetProc, {.times = INT32_MAX, .status = EACCES});
  subscriptions.RefreshTopicSubscriptions(nullptr);
  Heal();
  subscriptions.RefreshTopicSubscriptions(nullptr);
  EXPECT_EQ("E13 4 5 E22 8 9", consumer.Next(6));

  for (const auto& [offset, expected] :
       {std::pair{3, "E22 4"}, {4, "4 5"}, {7, "E22 8"}, {8, "8 9"}}) {
    ASSERT_EQ(0, streams_consumer_seek(consumer, tp, offset));
    EXPECT_EQ(expected, consumer.Next(2)) << "from " << offset;
  }
  // No record has both messages and an error.
  ASSERT_EQ(0, streams_consumer_seek(consumer, tp, 0));
  for (const char* expected : {"0,1", "E22", "4,5", "E22", "8,9"}) {
    EXPECT_EQ(expected, PollMany(consumer));
  }
}

TEST_F(Fetching, AResultThatIsUnreadComesAgain) {
  AddTopic(2);
  PutRow(0, 0, 2, MessageRowBytes({{"", "a"}, {"", "b"}}, "me"));
  PutRow(0, 2, 2, std::string("\x00\x15\x00", 3));
  PutRow(0, 4, 1, MessageRowBytes({{"", "c"}}, "me"));
  const struct {
    const char* what;
    int partition;
    std::vector<const char*> polls;
  } cases[] = {
      {"messages and a damaged row", 0, {"0,1", "E22", "4"}},
      {"the end of an empty partition", 1, {"-1001"}},
  };
  for (const auto& c : cases) {
    TestConsumer consumer({{Markers, c.partition ? "true" : "false"}});
    ASSERT_EQ(0, consumer.Assign(topic_, {c.partition}));
    for (const char* expected : c.polls) {
      EXPECT_EQ(expected, PollMany(consumer, 1000'000, /*unread=*/true)) << c.what;
      EXPECT_EQ(expected, PollMany(consumer)) << c.what << ", again";
    }
  }
}

TEST_F(Fetching, AMessageThatIsTooLargeStopsItsPartitionAloneUntilASeek) {
  AddTopic(2);
  streams_.Append(fid_, "t", 0, {{"", "small"}, {"k", std::string(1000, 'v')}, {"", "small"}});
  TestConsumer consumer({{"max.partition.fetch.bytes", "1000"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
  const uint64_t start = Clock::Get().SteadyMillis();
  EXPECT_EQ("0 E7 E7 E7", consumer.Next(4));
  EXPECT_GE(Clock::Get().SteadyMillis() - start, 2000u);

  Append(1, 3);
  for (int64_t next = 0; next < 3;) {
    const Polled polled = consumer.Take(1).at(0);
    EXPECT_EQ(polled.partition == 0 ? "E7" : std::to_string(next++), polled.Short());
  }
  const TestPartition tp(topic_, 0);
  EXPECT_EQ(1, consumer.Position(tp));
  ASSERT_EQ(0, streams_consumer_seek(consumer, tp, 2));
  EXPECT_EQ("2", consumer.Next());
}

TEST_F(Fetching, AnErrorComesBehindTheRowsBeforeItAndAgainWhileItLasts) {
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  int64_t next = 0;
  for (const int status : {EACCES, ESTALE}) {
    Append(0, 2);
    HoldWhen(consumer, [](const FeedBuffer& feed) { return IsIdle(feed) && feed.heldBytes_ > 0; });
    Inject(DBServerProgramId, ScanProc, {.times = 1000, .status = status});
    Inject(Streams, MessageFetchProc, {.times = 1000, .status = status});
    ForgetListeners();
    HoldWhen(consumer, [](const FeedBuffer& feed) { return feed.error_ != 0; });
    EXPECT_EQ(std::to_string(next) + "," + std::to_string(next + 1), PollMany(consumer));
    if (status == EACCES) {
      EXPECT_EQ("E13", PollMany(consumer, 0));
      EXPECT_EQ("E13", consumer.Next());
    } else {
      EXPECT_FALSE(consumer.Poll(2500));
    }
    Heal();
    Append(0, 1);
    std::string after;
    while ((after = consumer.Next()) == "E13") continue;
    EXPECT_EQ(std::to_string(next + 2), after);
    next += 3;
    HoldWhen(consumer, IsIdle);
  }
}

TEST_F(Fetching, FollowsItsTablets) {
  AddTopic(3);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1, 2}));
  const std::string middle = standin::PartitionPrefix("t", 1, 1);
  const std::function<void()> changes[] = {
      [] {},
      [&] { tables_.Split(fid_, middle); },
      [&] { tables_.Move(fid_, middle); },
      [&] { tables_.Split(fid_, standin::MessageKey(middle, 1)); },
      [&] { tables_.Merge(fid_, ""); },
      [&] { ForgetListeners(); },
      [&] { Inject(Streams, MessageFetchProc, {.loseReply = true, .hangUp = true}); },
  };
  int offset = 0;
  for (const auto& change : changes) {
    HoldWhen(consumer, IsIdle);
    change();
    for (int p = 0; p < 3; ++p) Append(p, 1);
    const std::string one = std::to_string(offset++);
    EXPECT_EQ((std::map<int, std::string>{{0, one}, {1, one}, {2, one}}), Shorts(consumer.Take(3)));
  }
  ASSERT_EQ(0, streams_consumer_seek_to_beginning(consumer, TestPartition(topic_, 1).list(), 1));
  EXPECT_EQ("0 1 2 3 4 5 6", consumer.Next(7));
}

// The server gets the request from before the seek, takes the partition for active, and so sends no
// notice for it.
TEST_F(Fetching, AFetchThatASeekHasOvertakenLeavesNoPartitionDeaf) {
  AddTopic(1);
  const TestPartition tp(topic_, 0);
  for (int i = 0; i < 3; ++i) Append(0, 1, 100'000);
  // If the server greeted a new listener, all partitions would become active.
  const auto noGreeting = [](MessageFetchResponse* reply) { reply->clear_isnewlistener(); };
  Inject(Streams, MessageFetchProc,
         {.delayMillis = Fault::Long, .forge = standin::Change<MessageFetchResponse>(noGreeting)});
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  ASSERT_TRUE(Eventually([&] { return Calls(Streams, MessageFetchProc) > 0; }));
  ASSERT_EQ(0, streams_consumer_seek_to_end(consumer, tp.list(), 1));
  ASSERT_TRUE(Eventually([&] {
    EXPECT_FALSE(consumer.Poll(1));  // which passes over the rows before the end
    const ListenerLock lock = Inside(consumer)->Lock();
    return IsIdle(*Inside(consumer)->fetching().feedsLocked().begin()->second);
  }));
  const int before = Calls(Streams, MessageFetchProc);
  ASSERT_TRUE(Eventually([&] {
    for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
    return Calls(Streams, MessageFetchProc) > before;
  }));
  Append(0, 1);
  EXPECT_EQ("3", consumer.Next());
}

TEST_F(Fetching, TakesNoRowsFromAFetchThatASeekHasOvertaken) {
  AddTopic(1);
  for (int i = 0; i < 3; ++i) Append(0, 1, 100'000);
  Inject(Streams, MessageFetchProc, {});
  Inject(Streams, MessageFetchProc, {.delayMillis = Fault::Long});
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  ASSERT_EQ("0", consumer.Next());
  ASSERT_TRUE(Eventually([&] { return Calls(Streams, MessageFetchProc) > 1; }));
  ASSERT_EQ(0, streams_consumer_seek(consumer, TestPartition(topic_, 0), 0));
  ASSERT_TRUE(Eventually([&] {
    for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
    const ListenerLock lock = Inside(consumer)->Lock();
    return Inside(consumer)->fetching().feedsLocked().begin()->second.use_count() == 1;
  }));
  EXPECT_EQ("0 1 2", consumer.Next(3));
}

TEST_F(Fetching, IdlePartitionsCostFewFetches) {
  constexpr int Partitions = 200;
  AddTopic(Partitions);
  for (const bool notices : {true, false}) {
    SCOPED_TRACE(notices ? "with notices" : "without");
    streams_.fetches().SetNotices(notices);
    TestConsumer consumer({{"auto.offset.reset", "latest"}});
    ASSERT_EQ(0, consumer.Assign(topic_, Range(Partitions)));
    HoldWhen(consumer, [notices](const FeedBuffer& feed) {
      return notices ? IsIdle(feed) : feed.restMillis_ == 100;
    });
    const uint64_t start = Clock::Get().SteadyMillis();
    ForgetCalls();
    EXPECT_FALSE(consumer.Poll(4000));
    const int fetches = Calls(Streams, MessageFetchProc);
    const int millis = Clock::Get().SteadyMillis() - start;
    // The server lets a request wait for a second of real time. A request has 64 partitions at
    // most.
    EXPECT_LE(fetches, notices ? 3 + millis / QuickClock::Factor / 1000 : 20 * (millis / 100 + 1));
    EXPECT_EQ(0, Calls(DBServerProgramId, ScanProc));
    const int64_t late = Append(77, 1);
    EXPECT_EQ(std::to_string(late), consumer.Next());
  }
}

// The failed fetch may still wait at the server, and take the notice that the consumer needs.
TEST_F(Fetching, BelievesNoNoticeFromBeforeAFailedFetchWasReplaced) {
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  const auto asked = std::make_shared<std::atomic<int>>(0);
  {
    const ListenerLock held = HoldWhen(consumer, IsIdle);
    Inject(Streams, MessageFetchProc, {.status = EIO});
    Forge<MessageFetchResponse>(
        Streams, MessageFetchProc,
        [asked](MessageFetchResponse* reply) { *asked += reply->responses_size(); }, INT32_MAX);
  }
  HoldWhen(consumer, [&](const FeedBuffer& feed) { return *asked > 0 && IsIdle(feed); });
  EXPECT_GE(*asked, 2);
}

// The failed fetch may reach its server long after later ones, and nobody reads the notice in its
// reply.
TEST_F(Fetching, AFailedFetchThatTakesANoticeLeavesNoPartitionDeaf) {
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  const auto asked = std::make_shared<std::atomic<int>>(0);
  {
    const ListenerLock held = HoldWhen(consumer, IsIdle);
    Inject(Streams, MessageFetchProc, {.drop = true});
    Forge<MessageFetchResponse>(
        Streams, MessageFetchProc,
        [asked](MessageFetchResponse* reply) {
          *asked += reply->responses_size();
          reply->clear_inactivetoactivefeeds();
        },
        INT32_MAX);
  }
  for (const char* next : {"0", "1"}) {
    {
      const ListenerLock held =
          HoldWhen(consumer, [&](const FeedBuffer& feed) { return *asked > 0 && IsIdle(feed); });
      Append(0, 1);
    }
    ASSERT_EQ(next, consumer.Next());
  }
}

// As if the partition's tablet had got another server, and the former one didn't tell.
TEST_F(Fetching, APartitionWithoutNoticesIsFetchedNowAndThen) {
  AddTopic(1);
  Forge<MessageFetchResponse>(
      Streams, MessageFetchProc,
      [](MessageFetchResponse* reply) { reply->clear_inactivetoactivefeeds(); }, INT32_MAX);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  for (const char* next : {"0", "1"}) {
    ListenerLock held = HoldWhen(consumer, IsIdle);
    Append(0, 1);
    QuickClock::Use().Skip(30 * 60'000);
    Inside(consumer)->AtLocked(0, [] {});  // so that the timers look at the clock again
    held.unlock();
    ASSERT_EQ(next, consumer.Next());
  }
}

// Until the server has answered a notification fetch, it calls the consumer new in each reply.
TEST_F(Fetching, DoesNotSpinWhileANotificationFetchIsHeldUp) {
  AddTopic(3);
  Inject(Streams, MessageFetchProc, {.delayMillis = Fault::Long});
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  ASSERT_TRUE(Eventually([this] { return AnyDelayed(); }));
  ASSERT_EQ(0, consumer.Assign(topic_, {1, 2}));
  EXPECT_FALSE(consumer.Poll(4000));
  EXPECT_LE(Calls(Streams, MessageFetchProc), 5);
}

// Replies come on several connections, so one may overtake another.
TEST_F(Fetching, BelievesNoNoticeThatItsOppositeHasOvertaken) {
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  const auto overtaken = std::make_shared<std::atomic<bool>>(false);
  {
    const ListenerLock held = HoldWhen(consumer, IsIdle);
    Forge<MessageFetchResponse>(
        Streams, MessageFetchProc,
        [this, overtaken, listener = Inside(consumer)](MessageFetchResponse* reply) {
          if (*overtaken) reply->clear_inactivetoactivefeeds();
          if (reply->activetoinactivefeeds().empty() || overtaken->exchange(true)) return;
          Append(0, 1);
          const ListenerLock lock = listener->Lock();
          FetchScheduler& scheduler = listener->fetching();
          scheduler.ActivateLocked(scheduler.feedsLocked().begin()->second.get());
        },
        INT32_MAX);
  }
  Append(0, 1);
  EXPECT_EQ("0 1", consumer.Next(2));
}

TEST_F(Fetching, BelievesNoNoticeThatComesWithRows) {
  AddTopic(1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  HoldWhen(consumer, IsIdle);
  Forge<MessageFetchResponse>(
      Streams, MessageFetchProc,
      [fid = fid_](MessageFetchResponse* reply) {
        if (reply->responses().empty() || reply->responses(0).rows().empty()) return;
        MessageFetchResponse::FeedInfo* const notice = reply->add_activetoinactivefeeds();
        *notice->mutable_tablefid() = fid;
        notice->set_topicname(standin::PartitionPrefix("t", 0, 1));
      },
      INT32_MAX);
  for (const char* next : {"0", "1"}) {
    Append(0, 1);
    ASSERT_EQ(next, consumer.Next());
  }
}

TEST_F(Fetching, NoAnswerMakesItSpin) {
  AddTopic(1);
  using Reply = MessageFetchResponse;
  struct Case {
    const char* what;
    Fault fault;
  };
  const auto forged = [](std::function<void(Reply*)> change) {
    return Fault{.forge = standin::Change<Reply>(change)};
  };
  const auto notice = [fid = fid_](Reply::FeedInfo* info) {
    *info->mutable_tablefid() = fid;
    info->set_topicname(standin::PartitionPrefix("t", 0, 1));
  };
  const Case cases[] = {
      {"an unknown procedure", {.refuse = 2}},
      {"no responses", forged([](Reply* reply) { reply->clear_responses(); })},
      {"inactive, but no wait",
       forged([=](Reply* reply) { notice(reply->add_activetoinactivefeeds()); })},
      {"always a new listener", forged([=](Reply* reply) {
         notice(reply->add_activetoinactivefeeds());
         reply->set_isnewlistener(true);
       })},
      {"always active", forged([=](Reply* reply) { notice(reply->add_inactivetoactivefeeds()); })},
  };
  streams_.fetches().SetNotices(false);
  for (Case c : cases) {
    c.fault.times = INT32_MAX;
    Inject(Streams, MessageFetchProc, c.fault);
    ForgetCalls();
    const uint64_t start = Clock::Get().SteadyMillis();
    TestConsumer consumer;
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    EXPECT_FALSE(consumer.Poll(6000));
    const int fetches = Calls(Streams, MessageFetchProc);
    EXPECT_LE(fetches, 90 + (Clock::Get().SteadyMillis() - start) / 10) << c.what;
    Heal();
  }
}

TEST_F(Fetching, KeepsWithinItsBudgetAndGoesOnWithAny) {
  constexpr int Partitions = 20, Each = 12, Size = 20'000;
  AddTopic(Partitions);
  for (int i = 0; i < Partitions * Each; ++i) Append(i % Partitions, 1, Size);
  for (const int64_t budget : {0, 1, 300'000}) {
    TestConsumer consumer({{"buffer.memory", std::to_string(budget)}});
    ASSERT_EQ(0, consumer.Assign(topic_, Range(Partitions)));
    {
      const ListenerLock held = HoldWhen(consumer, [&](const FeedBuffer& feed) {
        return feed.listType_ != FeedsListTypeInfilling &&
               !Inside(consumer)->fetching().hasData_.empty();
      });
      int64_t bytes = 0;
      for (const auto& [handle, feed] : Inside(consumer)->fetching().feedsLocked()) {
        if (feed->scanner_) bytes += feed->scanner_->MemoryUsage();
      }
      EXPECT_EQ(bytes, Inside(consumer)->fetching().curBufferMemoryInUse_);
      EXPECT_GE(bytes, budget);
      EXPECT_LE(bytes, budget * 4 / 3 + 100'000);
    }
    ExpectAllInOrder(consumer, Partitions, Each);
    const ListenerLock held = HoldWhen(consumer, IsIdle);
    EXPECT_EQ(0, Inside(consumer)->fetching().curBufferMemoryInUse_);
  }
}

TEST_F(Fetching, NoPartitionKeepsTheOthersWaiting) {
  AddTopic(2);
  for (int i = 0; i < 40; ++i) Append(i % 2, 1, 40'000);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
  std::vector<Polled> polled;
  for (int i = 0; i < 10; ++i) {
    HoldWhen(consumer, [](const FeedBuffer& feed) { return feed.listType_ == FeedsListTypeNone; });
    polled.push_back(consumer.Take(1).at(0));
  }
  EXPECT_EQ(2u, Shorts(polled).size());
}

TEST_F(Fetching, PauseAndResumeLoseAndRepeatNothing) {
  AddTopic(2);
  const TestPartition tp(topic_, 0), unread(topic_, 5);
  Append(0, 300, 1000);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
  EXPECT_EQ(0, streams_consumer_pause(consumer, unread.list(), 1));
  for (int64_t next = 0; next < 280;) {
    for (const Polled& polled : consumer.Take(35)) ASSERT_EQ(next++, polled.offset);
    ASSERT_EQ(0, streams_consumer_pause(consumer, tp.list(), 1));
    if (next == 140) {
      EXPECT_EQ(0, streams_consumer_seek(consumer, tp, next = 175));
    }
    const int64_t other = Append(1, 1);
    const Polled polled = consumer.Take(1).at(0);
    EXPECT_EQ(std::pair(1, other), std::pair(polled.partition, polled.offset));
    EXPECT_FALSE(consumer.Poll(20));
    EXPECT_EQ(next, consumer.Position(tp));
    ASSERT_EQ(0, streams_consumer_resume(consumer, tp.list(), 1));
  }
}

TEST_F(Fetching, MarksEachEndOnce) {
  AddTopic(1);
  streams_.fetches().SetNotices(false);
  TestConsumer consumer({{Markers, "true"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  const Polled marker = consumer.Take(1).at(0);
  EXPECT_EQ("end", marker.Short());
  EXPECT_EQ("0", marker.key + marker.value + std::to_string(marker.timestamp));
  EXPECT_FALSE(consumer.Poll(500));
  Append(0, 2);
  // The end is known before poll gets there.
  HoldWhen(consumer, [](const FeedBuffer& feed) { return feed.atEnd_ && feed.heldBytes_ > 0; });
  EXPECT_EQ("0 1 end", consumer.Next(3));
  EXPECT_FALSE(consumer.Poll(500));
  ASSERT_EQ(0, streams_consumer_seek(consumer, TestPartition(topic_, 0), 1));
  EXPECT_EQ("1 end", consumer.Next(2));
}

TEST_F(Fetching, APollOfManyHasItsLimits) {
  AddTopic(1);
  const auto poll = [&](TestConsumer::Settings settings, int polls) {
    TestConsumer consumer(settings);
    EXPECT_EQ(0, consumer.Assign(topic_, {0}));
    std::vector<std::string> results;
    while (polls-- > 0) results.push_back(PollMany(consumer));
    return results;
  };
  const auto of = [](size_t size) { return standin::StreamMessage{"", std::string(size, 'v')}; };
  streams_.Append(fid_, "t", 0, {of(600), of(400), of(1), of(200'000), of(1)});
  EXPECT_THAT(poll({}, 3), ElementsAre("0,1,2", "3", "4"));
  EXPECT_THAT(poll({{"max.partition.fetch.bytes", "1000"}}, 3), ElementsAre("0,1", "2", "E7"));

  TestConsumer patient({{"fetch.min.bytes", "100"}});
  ASSERT_EQ(0, patient.Assign(topic_, {0}));
  ASSERT_EQ(0, streams_consumer_seek(patient, TestPartition(topic_, 0), 4));
  const uint64_t start = Clock::Get().SteadyMillis();
  EXPECT_EQ("4", PollMany(patient, UINT64_MAX));
  EXPECT_GE(Clock::Get().SteadyMillis() - start, 500u);
}

TEST_F(Fetching, AWakeUpCountsOnlyWhileAPollWaits) {
  AddTopic(1);
  Append(0, 1);
  TestConsumer consumer;
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  HoldWhen(consumer, IsIdle);
  EXPECT_FALSE(consumer.Poll(0)) << "the first one brings nothing";
  EXPECT_TRUE(consumer.Poll(0));
  EXPECT_EQ(0, streams_consumer_wakeup(consumer));
  EXPECT_FALSE(consumer.Poll(10));

  auto poll = std::async(std::launch::async, [&] {
    streams_consumer_record_t* records;
    uint32_t count;
    return streams_consumer_poll(consumer, UINT64_MAX, &records, &count);
  });
  while (poll.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    streams_consumer_wakeup(consumer);
  }
  EXPECT_EQ(EINTR, poll.get());
}

}  // namespace
}  // namespace vorl::fs
