// Tests which rows wait for each other: those with the same key, and in a stream those of the same
// feed.

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <cstring>
#include <future>
#include <list>
#include <map>
#include <thread>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tableops/put_rig_testing.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using enum PutRig::How;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::Pair;
using Rows = PutRig::Rows;

constexpr char Async = ApiCommonPut::AsyncPut;
// How long a test waits for a thread to do something wrong. On a slow machine this may be too short
// to see a fault, but a correct thread never fails the test.
constexpr auto AWhile = 50ms;

// One of the writer pool's two threads is busy, so that rows leave one after the other. The first
// request waits until the test opens `first_`.
struct OneByOne : PutRig {
  explicit OneByOne(const standin::TableOptions& options = {.families = {{"f"}}})
      : PutRig(options) {
    busy_.WaitForArrivals(1);
  }
  ~OneByOne() { busy_.Open(); }

  // The worker runs the callbacks itself, so they come in the order in which the rows have left.
  TestRow* Telling(const std::string& key) {
    return new TestRow(key, {.type = Async, .hasBriefCallBack = true, .done = told_.Of(key)});
  }

  Gate busy_, first_;
  const PoolWork work_{[this] { busy_.Pass(); }};
  const PutRecorder recorder_{this, [this](size_t number, PutResponse*) {
                                if (number == 0) first_.Pass();
                              }};
};

TEST(Order, OnlyBuffersWithACommonKeyWaitForEachOther) {
  struct Case {
    const char* what;
    const char* first;  // the first buffer's keys
    const char* second;
    uid_t secondUser = 1001;
    bool encodedElsewhere = false;
    bool isRowMut = false;
    bool waits = true;
  };
  const Case cases[] = {
      {"one key", "a", "a"},
      {"one of several", "abc", "xcy"},
      {"another user", "a", "a", 1002},
      {"encoded elsewhere", "a", "a", 1001, true},
      {"a row mutation", "a", "a", 1001, false, true},
      {"no common key", "abc", "xyz", 1001, false, false, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig;
    Gate server;
    const PutRecorder recorder(&rig, [&](size_t number, PutResponse* reply) {
      if (number > 0) return;
      server.Pass();
      reply->set_status(EPERM);  // the other buffer waits only for an answer, not for success
    });
    const auto put = [&](std::string_view keys, uid_t uid, bool isEncoded) {
      const ThreadIdentity as(TestUser(uid));
      Rows rows;
      for (const char key : keys) {
        rows.push_back(rig.Telling({key}));
        if (isEncoded) static_cast<TestRow*>(rows.back())->PreEncoded(1);
      }
      EXPECT_EQ(0, rig.Put(rows, Send, c.isRowMut));
    };
    put(c.first, 1001, false);
    server.WaitForArrivals(1);
    put(c.second, c.secondUser, c.encodedElsewhere);
    if (c.waits) {
      std::this_thread::sleep_for(AWhile);
      EXPECT_EQ(1u, recorder.puts().size());
    } else {
      rig.told_.Once(strlen(c.second));
    }
    server.Open();
    EXPECT_EQ(0, rig.Flush());
    EXPECT_EQ(2u, recorder.puts().size());
  }
}

TEST(Order, CallbacksHoldNobodyUp) {
  PutRig rig;
  Gate callback;
  rig.Put("k", Send, {.type = Async, .done = [&](int) { callback.Pass(); }});
  callback.WaitForArrivals(1);
  EXPECT_EQ(0, rig.Put("k", SendAndWait));
  callback.Open();
  EXPECT_EQ(0, rig.Flush());
}

// Each buffer waits for the earlier ones that share a key with it, and for no others.
TEST(Order, AWholeChainIsSentInItsOrder) {
  PutRig rig;
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t, PutResponse*) { server.Pass(); });
  for (const std::string keys : {"ab", "bc", "cd", "ad", "a"}) {
    rig.Put(Rows{rig.Telling(keys.substr(0, 1)), rig.Telling(keys.substr(keys.size() - 1))}, Send);
  }
  server.Open();
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ("a,b b,c c,d a,d a,a", recorder.Keys());
}

TEST(Order, OfTwoLiveBuffersOnlyOneHasAKey) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  const std::pair<uid_t, const char*> rows[] = {{1001, "a"}, {1002, "a"}, {1002, "b"},
                                                {1001, "c"}, {1001, "b"}, {1002, "b"}};
  for (const auto& [uid, key] : rows) {
    const ThreadIdentity as(TestUser(uid));
    rig.Put(key);
  }
  rig.Flush();
  EXPECT_EQ("a a,b b,c b", recorder.Keys());
}

// If two threads that put rows at the same time made two buffers, a key could be in both, and its
// rows would be sent in any order.
TEST(Order, WritersThatBeginABufferSideBySideShareIt) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  rig.InjectIntoTables(TabletLookupProc, {.times = 2, .delayMillis = standin::Fault::Long});
  auto puts = std::async(std::launch::async, [&] {
    auto other = std::async(std::launch::async, [&] { rig.Put("a"); });
    rig.Put("b");
    other.get();
  });
  EXPECT_EQ(std::future_status::timeout, puts.wait_for(AWhile));
  rig.EndDelaysUntil(puts);
  for (const char* key : {"a", "b"}) rig.Put(key);
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ("a,a,b,b", recorder.Keys());
}

TEST(Order, ARowGoesAgainBehindAnEarlierOneOfItsKey) {
  PutRig rig;
  const PutRecorder recorder(&rig, [](size_t number, PutResponse* reply) {
    if (number == 0) reply->set_rowstatus(1, EAGAIN);
  });
  for (const char* key : {"a", "b", "b", "b", "c"}) rig.Put(key);
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ("a,b,b,b,c b,b,b", recorder.Keys());
}

// If each answer woke all waiting threads, nearly all of the processors' time would go there.
TEST(Order, AnAnswerWakesOnlyTheThreadsThatWaitForIt) {
  PutRig rig;
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) {
    if (number == 0) server.Pass();
  });
  long wakes = 0;
  std::thread waiting([&] {
    EXPECT_EQ(0, rig.Put("a", SendAndWait));
    rusage used;
    getrusage(RUSAGE_THREAD, &used);
    wakes = used.ru_nvcsw;
  });
  server.WaitForArrivals(1);
  constexpr int Others = 500;
  for (int i = 0; i < Others; ++i) EXPECT_EQ(0, rig.Put("b", SendAndWait));
  server.Open();
  waiting.join();
  EXPECT_LT(wakes, Others / 2);
}

// One thread reads many rows that wait for older ones. Another thread reads only the last of them.
TEST(Order, ARowLeavesInTheTurnOfItsLatestReader) {
  OneByOne rig;
  Rows older;
  for (int i = 100; i < 200; ++i) older.push_back(new TestRow(std::to_string(i)));
  rig.Put(older, Send);
  const Changed<int> small(TARGET_PUTBUFFER_SIZE, 1);  // each row needs a request of its own
  for (int i = 100; i < 200; ++i) rig.Put(Rows{rig.Telling(std::to_string(i))}, Send);
  for (int i = 100; i < 200; ++i) rig.BeginRead(std::to_string(i));
  std::thread([&] { rig.BeginRead("199"); }).join();
  rig.first_.Open();
  EXPECT_THAT(rig.told_.First(10), Contains(Pair("199", 0)));
}

TEST(Order, AReadTakesAllOlderRowsOfItsKeyIntoItsTurn) {
  OneByOne rig;
  rig.Put("k", Send);
  rig.first_.WaitForArrivals(1);
  const Changed<int> small(TARGET_PUTBUFFER_SIZE, 1);  // each row needs a request of its own
  for (int i = 0; i < 3; ++i) rig.Put(Rows{rig.Telling("k")}, Send);
  for (int i = 100; i < 200; ++i) rig.Put(Rows{rig.Telling(std::to_string(i))}, Send);
  std::thread([&] { EXPECT_TRUE(rig.BeginRead("k")); }).join();
  rig.first_.Open();
  const Told::List told = rig.told_.First(10);
  EXPECT_EQ(3, std::count(told.begin(), told.end(), std::pair<std::string, int>("k", 0)));
}

// Many rows wait for a server here. Callers that put more rows for it must wait, or the number of
// waiting rows would have no limit but their bytes.
TEST(Order, WritersToTheirServerWaitForThoseThatWait) {
  PutRig rig({.families = {{"f"}}, .splitKeys = {"m"}});  // its tablets are on two servers
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse*) {
    if (number == 1) server.Pass();
  });
  EXPECT_EQ(0, rig.Put("k", SendAndWait));  // from now on, the client knows the key's server
  std::atomic<int> taken = 0;
  std::thread writer([&] {
    while (taken < WriteQueue::SoftLimit + 100 && rig.Put("k", Send, {.type = Async}) == 0) ++taken;
  });
  while (taken <= WriteQueue::SoftLimit) std::this_thread::yield();
  std::this_thread::sleep_for(AWhile);
  EXPECT_LE(taken, WriteQueue::SoftLimit + 2);
  auto other = std::async(std::launch::async, [&] { return rig.Put("z", SendAndWait); });
  EXPECT_EQ(std::future_status::ready, other.wait_for(60s));
  server.Open();
  writer.join();
  EXPECT_EQ(0, rig.Flush());
}

// Other tables have filled the writer pool's queue. Only what could fill it further has to wait.
TEST(Order, ATableWaitsForRoomOnlyWithWhatCouldFillTheQueue) {
  const struct {
    const char* what;
    bool isQuiet;  // nothing of the table is under way
    PutRig::How how;
    std::vector<const char*> keys;
    bool waits;
  } cases[] = {
      {"a row that is buffered", true, Keep, {"z"}, false},
      {"an asynchronous put", true, Send, {"z"}, false},
      {"a put that waits for its answer", false, SendAndWait, {"z"}, false},
      {"the second buffer of such a put", false, SendAndWait, {"b", "z"}, true},
      {"one more buffered row", false, Keep, {"z"}, true},
      {"one more asynchronous put", false, Send, {"z"}, true},
  };
  for (const auto& c : cases) {
    for (const bool isRowMut : {false, true}) {
      if (isRowMut && c.keys.size() > 1) continue;
      SCOPED_TRACE(std::string(c.what) + (isRowMut ? ", of a row mutation" : ""));
      PutRig rig({.families = {{"f"}}, .splitKeys = {"m"}});
      Gate gate;
      std::list<PoolWork> others;
      while (others.size() < WriteQueue::SoftLimit + 10) others.emplace_back([&] { gate.Pass(); });
      gate.WaitForArrivals(2);
      if (!c.isQuiet) rig.Put("a", Send);
      auto put = std::async(std::launch::async, [&] {
        Rows rows;
        for (const char* key : c.keys) rows.push_back(new TestRow(key));
        return rig.Put(rows, c.how, isRowMut);
      });
      // Whether the put has returned, or waits for nothing but its answer.
      const auto goesOn = [&] {
        return put.wait_for(1ms) == std::future_status::ready || rig.puts().ServerOfRange("z", "z");
      };
      if (c.waits) std::this_thread::sleep_for(AWhile);
      bool hasGoneOn = goesOn();
      for (int i = 0; !c.waits && !hasGoneOn && i < 10'000; ++i) hasGoneOn = goesOn();
      EXPECT_EQ(!c.waits, hasGoneOn);
      gate.Open();
      EXPECT_EQ(0, put.get());
      EXPECT_EQ(0, rig.Flush());
    }
  }
}

TEST(Feeds, OneBufferAtATimeButFeedsSideBySide) {
  PutRig rig(Stream());
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t number, PutResponse* reply) {
    if (number > 0) return;
    server.Pass();
    reply->set_status(EPERM);
  });
  rig.Put(Rows{rig.Telling("a:1"), rig.Telling("b:1")});
  rig.Put(Rows{rig.Telling("a:2")}, Send);
  server.WaitForArrivals(1);
  rig.Put(Rows{rig.Telling("a:3")}, Send);
  EXPECT_EQ(0, rig.Put(Rows{rig.Telling("b:2")}, SendAndWait));
  EXPECT_EQ("a:1,a:2 b:1,b:2", recorder.Keys());
  server.Open();
  rig.Flush();
  EXPECT_THAT(rig.told_.Now(), ElementsAre(Pair("b:1", 0), Pair("b:2", 0), Pair("a:1", EPERM),
                                           Pair("a:2", EPERM), Pair("a:3", 0)));
}

// In a buffer of its own, it would have to wait until the others are back.
TEST(Feeds, AMessageOnItsOwnJoinsThoseThatAreBuffered) {
  PutRig rig(Stream());
  const PutRecorder recorder(&rig);
  rig.Put("a:1");
  rig.Put("a:2", Send);
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ("a:1,a:2", recorder.Keys());
}

// While a callback waits for rows, no buffer waits for callbacks. Afterwards, all do so again.
TEST(Feeds, TheNextBufferWaitsForTheCallbacksOfTheLast) {
  const struct {
    const char* what;
    bool ownWaits;
    bool otherWaits;
  } cases[] = {
      {"no callback has waited for rows", false, false},
      {"the last one has", true, false},
      {"one of another feed has", false, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    PutRig rig(Stream());
    Gate callback;
    rig.Put("b:1", Send, {.type = Async, .done = [&](int) {
                            if (c.otherWaits) rig.Put("b:2", SendAndWait);
                          }});
    EXPECT_EQ(0, rig.Flush());
    rig.Put("a:1", Send, {.type = Async, .done = [&](int) {
                            if (c.ownWaits) rig.Put("a:2", SendAndWait);
                            callback.Pass();
                          }});
    callback.WaitForArrivals(1);
    const int sent = rig.TableCalls(PutProc);
    rig.Put("a:3", Send);
    std::this_thread::sleep_for(AWhile);
    EXPECT_EQ(sent, rig.TableCalls(PutProc));
    callback.Open();
    EXPECT_EQ(0, rig.Flush());
  }
}

TEST(Feeds, AreOnlyInStreams) {
  PutRig rig;
  const PutRecorder recorder(&rig);
  for (const char* key : {"a:1", "b:1"}) rig.Put(key);
  rig.Flush();
  EXPECT_EQ("a:1,b:1", recorder.Keys());
}

TEST(Feeds, AYoungerBufferTakesTheOlderOnesAlong) {
  PutRig rig(Stream());
  const PutRecorder recorder(&rig);
  rig.Put("a:1");
  const ThreadIdentity other(TestUser(1234));
  EXPECT_EQ(0, rig.Put("a:2", SendAndWait));
  EXPECT_EQ("a:1 a:2", recorder.Keys());
}

TEST(Feeds, AnAwaitedMessageTakesTheOlderOnesIntoItsTurn) {
  OneByOne rig(Stream());
  rig.Put("a:1", Send);
  rig.first_.WaitForArrivals(1);
  rig.Put(Rows{rig.Telling("a:2")}, Send);
  for (int i = 0; i < 100; ++i) rig.Put(Rows{rig.Telling(std::to_string(i) + ":1")}, Send);
  auto put = std::async(std::launch::async,
                        [&] { return rig.Put(Rows{rig.Telling("a:3")}, SendAndWait); });
  while (!rig.puts().ServerOfRange("a:3", "a:3")) std::this_thread::yield();
  rig.first_.Open();
  EXPECT_EQ(0, put.get());
  EXPECT_THAT(rig.told_.First(50), IsSupersetOf({Pair("a:2", 0), Pair("a:3", 0)}));
}

// Another thread's flush has sent the message before its own call flushes it.
TEST(Feeds, ACallMayFlushWhatIsStoredAlready) {
  PutRig rig(Stream());
  PutCall call = {.blocks = true};
  EXPECT_EQ(0, rig.puts().PutRow(new TestRow("a:1"), 1, &call));
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ(0, rig.puts().FlushSpecificPutBuffers(call));
}

TEST(Feeds, AnAwaitedMessageStaysInItsTurn) {
  OneByOne rig(Stream());
  rig.Put("a:1", Send);
  rig.first_.WaitForArrivals(1);
  auto put = std::async(std::launch::async,
                        [&] { return rig.Put(Rows{rig.Telling("a:2")}, SendAndWait); });
  while (!rig.puts().ServerOfRange("a:2", "a:2")) std::this_thread::yield();
  for (int i = 0; i < 100; ++i) rig.Put(Rows{rig.Telling(std::to_string(i) + ":1")}, Send);
  rig.Put(Rows{rig.Telling("a:3")}, Send);
  rig.first_.Open();
  EXPECT_EQ(0, put.get());
  EXPECT_THAT(rig.told_.First(10), Contains(Pair("a:2", 0)));
}

// The writer pool has two threads, so c:1 and d:1 wait for one of them at the same time. The kept
// messages wait for the flush.
TEST(Feeds, TakeNoRowsAlongThatOnlyShareTheirTablet) {
  PutRig rig(Stream());
  Gate server;
  const PutRecorder recorder(&rig, [&](size_t, PutResponse*) { server.Pass(); });
  rig.Put("kept:1");
  for (const char* key : {"a:1", "b:1", "c:1", "d:1"}) rig.Put(key, Send);
  rig.Put("kept:2");
  server.Open();
  EXPECT_EQ(0, rig.Flush());
  EXPECT_EQ(5u, recorder.puts().size());
  EXPECT_THAT(recorder.Keys(), testing::HasSubstr("kept:1,kept:2"));
}

TEST(Feeds, AMessageJoinsNoRowsWithoutAFeed) {
  PutRig rig(Stream());
  const PutRecorder recorder(&rig);
  for (const char* key : {":0", "meta", "a:1"}) rig.Put(key);
  rig.Flush();
  EXPECT_THAT(recorder.Keys(), testing::AnyOf(":0,meta a:1", "a:1 :0,meta"));
}

TEST(Feeds, AMessageOvertakesNoEarlierOneWithALowerKey) {
  standin::TableOptions options = Stream();
  options.splitKeys = {"a:5"};
  const std::pair<std::vector<const char*>, const char*> cases[] = {
      {{"a:7", "a:3", "a:8"}, "a:7 a:3 a:8"},
      {{"a:3", "a:7", "a:4", "a:8"}, "a:3,a:4 a:7,a:8"},  // that needs no more requests
  };
  for (const auto& [keys, sent] : cases) {
    PutRig rig(options);
    const PutRecorder recorder(&rig);
    for (const char* key : keys) rig.Put(key);
    EXPECT_EQ(0, rig.Flush());
    EXPECT_EQ(sent, recorder.Keys());
  }
}

TEST(Feeds, TwoWritersKeepTheirOrderAcrossSplits) {
  constexpr int Messages = 300;
  for (const uid_t secondUser : {1001, 1002}) {
    PutRig rig(Stream());
    const Changed<int> small(TARGET_PUTBUFFER_SIZE, 100);
    const auto write = [&](uid_t uid, char name) {
      const ThreadIdentity as(TestUser(uid));
      for (int i = 1000; i < 1000 + Messages; ++i) {
        const std::string key = "feed:" + std::to_string(i) + name;
        if (name == 'a' && i % 100 == 50) rig.servers_.Split(rig.fid_, key);
        EXPECT_EQ(0, rig.Put(Rows{rig.Telling(key)}, i % 37 ? Keep : SendAndWait));
      }
    };
    std::thread second(write, secondUser, 'b');
    write(1001, 'a');
    second.join();
    EXPECT_EQ(0, rig.Flush());

    std::map<char, std::string> last;
    for (const auto& [key, err] : rig.told_.Now()) {
      EXPECT_EQ(0, err);
      ASSERT_LT(std::exchange(last[key.back()], key), key);
    }
    EXPECT_EQ(2u * Messages, rig.told_.Now().size());
    EXPECT_EQ(2u * Messages, rig.Stored().size());
  }
}

}  // namespace
}  // namespace vorl::fs
