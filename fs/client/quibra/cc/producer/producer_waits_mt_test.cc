// When senders, flushes and callbacks wait for each other, and when they must not. The writer pool
// has two threads.
#include <deque>
#include <future>
#include <latch>

#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"
#include "fs/common/host/unsent_data.h"

namespace vorl::fs {
namespace {

const std::string Full(QuibraSendBuffer::FlushSize, 'v');
// Eight of these take all room of a partition if they wait for their callbacks.
const std::string Large(QuibraSendBuffer::MostUncalled / 8, 'v');

// Holds a callback until the test lets it go.
struct Gate {
  std::function<void()> Stop() {
    return [this] {
      reached = true;
      EXPECT_TRUE(Eventually([this] { return open.load(); }));
    };
  }
  bool WaitUntilReached() const {
    return Eventually([this] { return reached.load(); });
  }
  std::atomic<bool> reached = false, open = false;
};

template <class T>
bool IsDone(const std::future<T>& work) {
  return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

template <class T>
bool StillWaits(const std::future<T>& work) {
  GiveItAChance();
  return !IsDone(work);
}

// Until then, a sender may wait for the server, and not for callbacks.
bool AllAreAnswered() {
  return UnsentData::NumHolders(UnsentData::Streams) == 0;
}

template <class Work>
auto Aside(Work work) {
  return std::async(std::launch::async, work);
}

class ProducerWaits : public ProducerTest<2>, public testing::WithParamInterface<const char*> {
 protected:
  ProducerWaits() { AddStream({.partitions = 2}); }
  TestProducer::Settings With(const char* memory) const {
    return {{"buffer.memory", memory},
            {"message.max.bytes", "4194304"},
            {"streams.parallel.flushers.per.partition", GetParam()}};
  }

  // Gives the two partitions different servers, and answers the first one's.
  standin::Node& SplitPartitions() {
    tables_.Split(fid_, "\3p001");
    const auto tablets = tables_.Tablets(fid_);
    const auto masterOf = [&](const TabletDesc& tablet) {
      int server = 0;
      while (!cluster_.IsMaster(tablet.fid().cid(), server)) ++server;
      return server;
    };
    EXPECT_NE(masterOf(tablets[0]), masterOf(tablets[1]));
    return cluster_.server(masterOf(tablets[0]));
  }
};
using ProducerOrder = ProducerWaits;  // for tests that choose their own settings
INSTANTIATE_TEST_SUITE_P(ParallelFlushers, ProducerWaits, testing::Values("true", "false"));

TEST(ProducerPool, ServesWaitersInTheOrderOfTheirArrival) {
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.GetClaimForRecord(2048, true);
  auto large = Aside([&] { return pool.GetClaimForRecord(1000, true); });
  EXPECT_TRUE(StillWaits(large));
  pool.ReleaseClaim(10);
  // Until the large claim waits in the pool's queue, small ones may still be granted before it.
  std::future<uint64_t> small;
  while (small = Aside([&] { return pool.GetClaimForRecord(10, true); }), !StillWaits(small)) {
    pool.ReleaseClaim(small.get());
  }
  pool.ReleaseClaim(989);
  EXPECT_TRUE(StillWaits(large));
  pool.ReleaseClaim(11);
  EXPECT_EQ(large.get() + small.get(), 1010u);
  EXPECT_EQ(pool.BytesUsed(), 10240u);
}

TEST(ProducerPool, CountsSmallClaimsOfManyThreadsOnce) {
  constexpr int64_t Memory = 1 << 20;
  BufferPool pool(Memory);
  std::atomic<uint64_t> claimed = 0;
  std::vector<std::future<void>> threads;
  for (int thread = 0; thread < 20; ++thread) {
    threads.push_back(Aside([&] {
      for (uint64_t size = 1; size < 250; ++size) claimed += pool.TryClaim(size);
    }));
  }
  threads.clear();
  EXPECT_EQ(claimed, 20u * 249 * 250 / 2);
  EXPECT_GE(pool.BytesUsed(), claimed);
  pool.ReleaseClaim(claimed);
  EXPECT_LT(pool.BytesUsed(), Memory / 256u);
  // Now the pool has room for three of the largest claims. If it hadn't, this loop would wait for
  // ever.
  for (int i = 0; i < 3; ++i) pool.GetClaimForRecord(UINT64_MAX, true);
}

TEST(ProducerPool, LetsASenderInThoughCallbacksTakeAllRoom) {
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.GetClaimForRecord(2048, true);
  auto first = Aside([&] { return pool.GetClaimForRecord(100, true); });
  EXPECT_TRUE(StillWaits(first));
  auto second = Aside([&] { return pool.GetClaimForRecord(100, true); });
  EXPECT_TRUE(StillWaits(second));
  const auto callBack = [&] {
    pool.GetClaimForRecord(400, false);
    pool.ReleaseClaim(400);
  };
  for (auto* waiter : {&first, &second}) {
    callBack();
    EXPECT_TRUE(StillWaits(*waiter));
    callBack();
    EXPECT_EQ(waiter->get(), 100u);
  }
  EXPECT_EQ(pool.BytesUsed(), 10440u);
}

// The callbacks may need a lock that the sender holds.
TEST(ProducerPool, LetsASenderInThoughOthersGoOnWithoutAClaim) {
  ManualClock& clock = ManualClock::ForGood();
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.NoteAnswered(pool.GetClaimForRecord(2048, true));
  auto sender = Aside([&] { return pool.GetClaimForRecord(2048, true); });
  for (int i = 0; i < 5 && StillWaits(sender); ++i) {
    std::atomic<bool> needsNone = false;
    auto other =
        Aside([&] { return pool.GetClaimForRecord(1, true, [&] { return needsNone.load(); }); });
    EXPECT_TRUE(StillWaits(other));
    needsNone = true;
    EXPECT_EQ(other.get(), 0u);
    clock.Advance(20);
  }
  EXPECT_TRUE(IsDone(sender));
  pool.NoteCalledBack(2048);
}

// Its next record would wait as long again.
TEST(ProducerPool, ExcusesBytesThoughTheSenderThenNeedsNoClaim) {
  ManualClock& clock = ManualClock::ForGood();
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.NoteAnswered(pool.GetClaimForRecord(2048, true));
  const uint64_t end = Clock::Get().SteadyMillis() + 20;
  auto sender = Aside([&] {
    return pool.GetClaimForRecord(2048, true, [&] { return Clock::Get().SteadyMillis() >= end; });
  });
  EXPECT_TRUE(StillWaits(sender));
  clock.Advance(20);
  EXPECT_EQ(sender.get(), 0u);
  auto next = Aside([&] { return pool.GetClaimForRecord(2048, true); });
  EXPECT_TRUE(Eventually([&] { return IsDone(next); }));
  pool.NoteCalledBack(2048);
}

TEST(ProducerPool, ClaimsWithoutALineOnceTheLastWaiterHasLeft) {
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.GetClaimForRecord(2048, true);
  EXPECT_EQ(pool.GetClaimForRecord(1, true, [] { return true; }), 0u);
  pool.ReleaseClaim(1);
  EXPECT_EQ(pool.TryClaim(1), 1u);
}

TEST_P(ProducerWaits, HoldSendersBackButNoCallback) {
  const struct {
    const char* memory;
    std::string value;
    int fitting;
  } limits[] = {{"10240", std::string(2048, 'v'), 5}, {"33554432", Large, 8}};
  for (const auto& limit : limits) {
    TestProducer producer(With(limit.memory));
    Gate first, rest;
    std::atomic<int> accepted = 0, again = 0;
    const auto sendsMore = [&] {
      first.Stop()();
      for (int i = 0; i < 20; ++i) producer.Send(t_, 0, limit.value, "", [&] { ++again; });
    };
    auto sender = Aside([&] {
      for (int i = 0; i < 30; ++i, ++accepted) {
        producer.Send(t_, 0, limit.value, "", i == 0 ? sendsMore : rest.Stop());
      }
    });
    EXPECT_TRUE(Eventually([&] { return accepted >= limit.fitting; }));
    EXPECT_TRUE(StillWaits(sender));
    EXPECT_EQ(accepted, limit.fitting);
    first.open = rest.open = true;
    sender.get();
    producer.Flush();
    producer.Flush();
    EXPECT_EQ(again, 20);
  }
  EXPECT_EQ(Values("t").size(), 100u);
}

// A callback's record begins a row. If senders filled it without waiting, each callback would let
// 63 more records in. But a sender that goes on fills it, and doesn't wait for each record.
TEST_P(ProducerWaits, HoldSendersBackThoughACallbackBeginsARow) {
  Gate first, gate;
  TestProducer producer(With("33554432"));
  const auto sendsAsMuch = [&] {
    first.Stop()();
    producer.Send(t_, 0, Large, "", gate.Stop());
    producer.Send(t_, 0);
  };
  producer.Send(t_, 0, "v", "", [&] {
    for (int i = 0; i < 8; ++i) producer.Send(t_, 0, Large, "", i ? gate.Stop() : sendsAsMuch);
    producer.Send(t_, 0);
  });
  producer.Flush();
  auto sender = Aside([&] {
    for (int i = 0; i < 10; ++i) producer.Send(t_, 0);
  });
  EXPECT_TRUE(StillWaits(sender));
  first.open = true;
  EXPECT_TRUE(Eventually([&] { return IsDone(sender); }));
  gate.open = true;
}

// A record takes more memory than its bytes, and that counts.
TEST_P(ProducerWaits, HoldSendersOfSmallRecordsBack) {
  Gate gate;
  TestProducer producer(With("33554432"));
  std::atomic<int> accepted = 0;
  auto sender = Aside([&] {
    for (; accepted < 60'000; ++accepted) {
      producer.Send(t_, 0, std::string(100, 'v'), "", gate.Stop());
    }
  });
  EXPECT_TRUE(Eventually([&] { return accepted > 40'000; }));
  EXPECT_TRUE(StillWaits(sender));
  gate.open = true;
}

// When the server answers, a send that waits for it goes on, however long the callbacks take.
TEST_P(ProducerWaits, EndOnceTheServerAnswers) {
  Gate gate;
  TestProducer producer(With("33554432"));
  producer.Deliver(t_);
  Inject(Tables, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  for (int i = 0; i < 8; ++i) producer.Send(t_, 0, Full, "", gate.Stop());
  auto sender = Aside([&] {
    ManualClock::sleepsUntilWoken = true;
    producer.Send(t_, 0, Full);
  });
  EXPECT_TRUE(StillWaits(sender));
  EXPECT_TRUE(AnyDelayed());
  Heal();
  for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  EXPECT_TRUE(Eventually([&] { return IsDone(sender); }));
  gate.open = true;
}

// The callbacks may need a lock that the sender holds.
TEST_P(ProducerWaits, EndThoughNoCallbackReturns) {
  const struct {
    const char* memory;
    size_t size;
    bool isBusy = false;  // each put takes one row, and the server is too busy for the others
  } cases[] = {{"10240", 2048}, {"33554432", 1 << 16}, {"33554432", 1 << 16, true}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::string(one.memory) + (one.isBusy ? ", busy" : ""));
    if (one.isBusy) {
      Forge<PutResponse>(
          Tables, PutProc,
          [](PutResponse* reply) {
            for (int row = 1; row < reply->rowstatus_size(); ++row)
              reply->set_rowstatus(row, EAGAIN);
          },
          1000);
    }
    TestProducer producer(With(one.memory));
    Gate gate;
    auto sender = Aside([&] {
      for (int i = 0; i < 60; ++i)
        producer.Send(t_, 0, std::string(one.size, 'v'), "", gate.Stop());
    });
    EXPECT_TRUE(Eventually([&] { return clock().Advance(100), IsDone(sender); }));
    gate.open = true;
    sender.get();
    producer.Flush();
    Heal();
  }
}

// One partition's callbacks may take as many threads as they get. Others still run, also those of
// the partition with the same number in another topic.
TEST_P(ProducerWaits, HoldUpNoCallbackOfAnotherPartition) {
  Gate gate;
  std::atomic<int> called = 0;
  TestProducer producer(With("33554432"));
  for (int i = 0; i < 100; ++i) producer.Send(t_, 0, Full, "", gate.Stop());
  EXPECT_TRUE(Eventually(AllAreAnswered));
  producer.Send(t_, 1, Full, "", [&] { ++called; });
  producer.Send(Topic("other"), 0, Full, "", [&] { ++called; });
  EXPECT_TRUE(Eventually([&] { return clock().Advance(10), called == 2; }));
  gate.open = true;
}

// A thread that holds a lock which callbacks need may send a lot before it gives the lock back.
TEST_P(ProducerWaits, EndSoonThoughNoCallbackReturns) {
  Gate gate;
  TestProducer producer(With("33554432"));
  auto sender = Aside([&] {
    for (int i = 0; i < 160; ++i) producer.Send(t_, 0, std::string(1 << 16, 'v'), "", gate.Stop());
  });
  const uint64_t start = clock().SteadyMillis();
  EXPECT_TRUE(Eventually([&] { return clock().Advance(1), IsDone(sender); }));
  EXPECT_LT(clock().SteadyMillis() - start, 5000u);
  gate.open = true;
}

TEST_P(ProducerWaits, LetSendersInThoughCallbacksTakeAllRoom) {
  struct Endless {
    static void SendAgain(int32_t, streams_producer_record_t record, int, int64_t, void* self) {
      Endless& endless = *static_cast<Endless*>(self);
      if (endless.goesOn) streams_producer_send(endless.producer, record, SendAgain, self);
    }
    streams_producer_t producer;
    std::atomic<bool> goesOn = true;
  };
  const std::pair<const char*, std::string> limits[] = {{"10240", std::string(2048, 'v')},
                                                        {"33554432", Full}};
  streams_topic_partition_t tp;
  streams_topic_partition_create(t_.c_str(), 0, &tp);
  for (const auto& limit : limits) {
    const std::string& value = limit.second;
    TestProducer producer(With(limit.first));
    Endless endless = {producer.handle()};
    std::vector<streams_producer_record_t> records(8);
    std::latch isFull(1);
    // In a callback, no send waits.
    producer.Send(t_, 1, "v", "", [&] {
      for (streams_producer_record_t& record : records) {
        streams_producer_record_create(tp, nullptr, 0, value.data(), value.size(), &record);
        streams_producer_send(endless.producer, record, Endless::SendAgain, &endless);
      }
      isFull.count_down();
    });
    producer.Flush();
    isFull.wait();
    std::vector<std::future<void>> senders;
    for (int i = 0; i < 4; ++i) {
      senders.push_back(Aside([&] {
        for (int i = 0; i < 4; ++i) producer.Send(t_, 0, value);
      }));
    }
    EXPECT_TRUE(Eventually([&] { return std::ranges::all_of(senders, IsDone<void>); }))
        << limit.first;
    endless.goesOn = false;
    senders.clear();
    producer->Close();
    for (const streams_producer_record_t record : records) streams_producer_record_destroy(record);
  }
  streams_topic_partition_destroy(tp);
}

TEST_P(ProducerWaits, HoldManySendersBack) {
  Gate first, rest;
  TestProducer producer(With("33554432"));
  std::atomic<int> accepted = 0;
  std::vector<std::future<void>> senders;
  for (int i = 0; i < 20; ++i) {
    if (i == 8) {
      EXPECT_TRUE(Eventually([&] { return accepted == 8; }));
    }
    senders.push_back(Aside([&, i] {
      producer.Send(t_, 0, Large, "", (i < 8 ? first : rest).Stop());
      ++accepted;
    }));
  }
  EXPECT_TRUE(Eventually(AllAreAnswered));
  GiveItAChance();
  EXPECT_EQ(accepted, 8);
  first.open = true;
  EXPECT_TRUE(Eventually([&] { return accepted == 16; }));
  GiveItAChance();
  EXPECT_EQ(accepted, 16);
  rest.open = true;
  senders.clear();
}

TEST_P(ProducerWaits, FlushForEveryEarlierRecord) {
  TestProducer producer(With("33554432"));
  for (const int slow : {0, 1, 2}) {
    Gate gate;
    std::vector<const Sent*> sent;
    for (int i = 0; i < 3; ++i) {
      sent.push_back(
          &producer.Send(t_, 0, i < 2 ? Full : "v", "", i == slow ? gate.Stop() : nullptr));
    }
    auto one = Aside([&] { return producer.Flush(); }),
         two = Aside([&] { return producer.Flush(); });
    EXPECT_TRUE(gate.WaitUntilReached());
    EXPECT_TRUE(StillWaits(one) && StillWaits(two)) << slow;
    EXPECT_EQ(producer.Buffered(), 1);
    gate.open = true;
    EXPECT_EQ(one.get() + two.get(), 0);
    for (const Sent* record : sent) EXPECT_EQ(record->calls, 1);
  }
}

TEST_F(ProducerOrder, LetsNoLaterPutEndAFlush) {
  TestProducer producer;
  Gate earlier, later;
  producer.Send(t_, 0, "v", "", earlier.Stop());
  auto flush = Aside([&] { return producer.Flush(); });
  EXPECT_TRUE(earlier.WaitUntilReached());
  // The first of these two puts ends, and wakes the waiting flush, while the second is under way.
  Gate passing;
  producer.Send(t_, 0, Full, "", passing.Stop());
  EXPECT_TRUE(passing.WaitUntilReached());
  producer.Send(t_, 0, Full, "", later.Stop());
  passing.open = true;
  EXPECT_TRUE(later.WaitUntilReached());
  EXPECT_TRUE(StillWaits(flush));
  earlier.open = true;
  EXPECT_EQ(flush.get(), 0);
  later.open = true;
  producer.Flush();
}

TEST_P(ProducerWaits, EndSoonWhateverOthersHaveQueued) {
  TestProducer producer(With("33554432"));
  streams_topic_partition_t tp;
  streams_topic_partition_create(t_.c_str(), 0, &tp);
  producer.Send(tp);
  producer.Flush();
  const auto buffer = As<QuibraTopicFeed>(tp)->GetCachedSendBufferWithRefCount();
  for (const bool hasOlderRequest : {false, true}) {
    // Both threads of the pool are busy, and 10 items wait. Then one thread goes on.
    Gate busy[2];
    const Sent* last = nullptr;
    std::atomic<int> numFirst = 0;
    std::deque<PoolWork> others;  // its end waits for all of them
    const auto start = [&](auto work) {
      others.emplace_back(work, PoolTerms{WriteQueue::Streams});
    };
    for (Gate& gate : busy) start(gate.Stop());
    EXPECT_TRUE(busy[0].WaitUntilReached() && busy[1].WaitUntilReached());
    for (int i = 0; i < 10; ++i) {
      start([&] {
        std::this_thread::sleep_for(
            std::chrono::milliseconds(5));  // the callback has its own thread, which has to wake up
        numFirst += last->calls == 0;
      });
    }
    if (hasOlderRequest) producer.Send(tp, Full);
    last = &producer.Send(tp);
    const int64_t mark = buffer->BeginFlush();
    busy[0].open = true;
    buffer->WaitForFlush(mark);
    EXPECT_LE(numFirst, 5);
    busy[1].open = true;
  }
  streams_topic_partition_destroy(tp);
}

// Records are sent on the pool's own threads, as a callback of a consumer might do it. Such a
// thread may wait for room, but the pool has to go on flushing meanwhile.
TEST_P(ProducerWaits, TakeNoThreadFromTheWriterPool) {
  const std::pair<const char*, std::string> limits[] = {{"10240", std::string(2048, 'v')},
                                                        {"33554432", Full}};
  for (const auto& limit : limits) {
    std::latch bothThreads(2);
    std::function<void()> work = [&] {
      TestProducer producer(With(limit.first));
      bothThreads.arrive_and_wait();
      for (int i = 0; i < 12; ++i) producer.Send(t_, 0, limit.second);
    };
    const auto run = [](JNIEnv*, void* what, int) { (*static_cast<decltype(work)*>(what))(); };
    for (AsyncReqBuffer* item :
         {g_WriteQueue.ScheduleAsyncRequest(run, &work, WriteQueue::Streams),
          g_WriteQueue.ScheduleAsyncRequest(run, &work, WriteQueue::Streams)}) {
      item->WaitOnCompletion();
      item->Free(nullptr);
    }
  }
  EXPECT_EQ(Values("t").size(), 48u);
}

TEST_P(ProducerWaits, LetWhoHearsOfTopicsFlushAndClose) {
  // The observer may be called once more after the test has ended.
  static std::atomic<QuibraProducer*> self = nullptr;
  std::atomic<int> flushed = -1;
  TestProducer::Settings settings = With("10240");
  settings["metadata.max.age.ms"] = "1000";
  TestProducer producer(settings, {.observer = [&](auto) {
                          if (QuibraProducer* const own = self.exchange(nullptr)) {
                            flushed = own->Flush();
                            own->Close();
                          }
                        }});
  const Sent& waiting = producer.Send(t_, 0);
  self = producer.operator->();
  EXPECT_TRUE(Eventually([&] { return clock().Advance(1000), waiting.calls == 1; }));
  EXPECT_EQ(flushed, EDEADLK);
  EXPECT_EQ(waiting.Result(), "0@0");
}

TEST_P(ProducerWaits, LetCallbacksFlushOthersButNotTheirOwn) {
  TestProducer producer(With("10240")), other;
  std::latch bothThreads(2);
  for (const int partition : {0, 1}) {
    producer.Send(t_, partition, "v", "", [&] {
      EXPECT_EQ(producer.Flush(), EDEADLK);
      bothThreads.arrive_and_wait();
      EXPECT_THAT(other.Deliver(Topic("u")), testing::StartsWith("0@"));
    });
  }
  producer.Flush();
  EXPECT_EQ(Values("u").size(), 2u);
}

TEST_P(ProducerWaits, LetNoCircleOfProducersWaitForItself) {
  for (const bool closes : {false, true}) {
    TestProducer producers[3];
    std::latch allAreCalledBack(3);
    std::atomic<int> refused = 0;
    std::vector<const Sent*> sent;
    for (int i = 0; i < 3; ++i) {
      sent.push_back(&producers[i].Send(t_, 0, Full, "", [&, i] {
        const WriteQueue::BlockingScope blocking;
        allAreCalledBack.arrive_and_wait();
        TestProducer& next = producers[(i + 1) % 3];
        refused += (closes ? next->Close() : next.Flush()) == EDEADLK;
      }));
    }
    for (const Sent* record : sent) ASSERT_TRUE(Eventually([&] { return record->calls == 1; }));
    EXPECT_EQ(refused, closes ? 0 : 1);
  }
}

TEST_F(ProducerOrder, HoldsWhenATopicIsReadAgain) {
  TestProducer producer({{"streams.parallel.flushers.per.partition", "false"}});
  Gate gate;
  producer.Send(t_, 0, Full, "", gate.Stop());
  const Sent& earlier = producer.Send(t_, 0);
  EXPECT_TRUE(gate.WaitUntilReached());
  int count;
  uint32_t uniq;
  EXPECT_EQ(producer->GetNumPartitionsTopicUniqAndTag(t_, &count, &uniq, nullptr, false, true), 0);
  const Sent& later = producer.Send(t_, 0, Full);
  GiveItAChance();
  gate.open = true;
  producer.Flush();
  EXPECT_EQ(earlier.Result() + ", " + later.Result(), "0@1, 0@2");
}

TEST_F(ProducerOrder, HoldsForCallbacksButTheyHoldUpNoPut) {
  TestProducer producer({{"streams.parallel.flushers.per.partition", "false"}});
  Gate gates[2];  // as many as the writer pool has threads
  for (const int partition : {0, 1}) {
    producer.Send(t_, partition, Full, "", gates[partition].Stop());
    EXPECT_TRUE(gates[partition].WaitUntilReached());
  }
  const Sent& later = producer.Send(t_, 0, Full);
  EXPECT_TRUE(Eventually([&] { return Values("t").size() == 2; }));
  GiveItAChance();
  EXPECT_EQ(later.calls, 0);
  gates[0].open = gates[1].open = true;
  producer.Flush();
  EXPECT_EQ(later.calls, 1);
}

TEST_P(ProducerWaits, LetNoSenderWaitForATopicThatIsNoMore) {
  TestProducer producer(With("33554432"));
  Inject(Tables, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  for (int i = 0; i < 8; ++i) producer.Send(t_, 0, Full);
  auto sender = Aside([&] { return producer.Send(t_, 0, Full).refusal; });
  EXPECT_TRUE(StillWaits(sender));
  streams_.PutTopic(fid_, "t", {2, 9, false, {0, 1}});
  int count;
  uint32_t uniq;
  EXPECT_EQ(producer->GetNumPartitionsTopicUniqAndTag(t_, &count, &uniq, nullptr, false, true), 0);
  EXPECT_TRUE(Eventually([&] { return IsDone(sender); }));
  EXPECT_TRUE(AnyDelayed());
  Heal();
  for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  EXPECT_EQ(sender.get(), 0);
}

TEST_P(ProducerWaits, HoldSendersBackWhileTheWriterPoolsQueueIsFull) {
  TestProducer producer(With("33554432"));
  producer.Partitions(Topic("u"));
  Gate first, second;
  producer.Send(t_, 0, Full, "", [&] {
    first.Stop()();
    producer.Send(Topic("u"), 0, Full);
    second.Stop()();
  });
  EXPECT_TRUE(first.WaitUntilReached());
  Gate others;
  const auto stop = [](JNIEnv*, void* gate, int) { static_cast<Gate*>(gate)->Stop()(); };
  std::vector<AsyncReqBuffer*> items = {
      g_WriteQueue.ScheduleAsyncRequest(stop, &others, WriteQueue::Streams)};
  EXPECT_TRUE(others.WaitUntilReached());
  while (!g_WriteQueue.IsFull(WriteQueue::Streams, NoServer))
    items.push_back(g_WriteQueue.ScheduleAsyncRequest(stop, &others, WriteQueue::Streams));

  auto sender = Aside([&] { return producer.Send(t_, 1, Full).refusal; });
  EXPECT_TRUE(StillWaits(sender));
  // The full queue holds the sender back, but not the send in the callback.
  first.open = true;
  EXPECT_TRUE(second.WaitUntilReached());
  second.open = others.open = true;
  EXPECT_EQ(sender.get(), 0);
  for (AsyncReqBuffer* item : items) {
    item->WaitOnCompletion();
    item->Free(nullptr);
  }
  producer.Flush();
}

TEST_F(ProducerOrder, NeedsNoServerButThePartitionsOwn) {
  TestProducer producer({{"streams.parallel.flushers.per.partition", "true"}}), other;
  standin::Node& hung = SplitPartitions();
  for (const int partition : {0, 1}) {
    EXPECT_THAT(producer.Deliver(t_, partition), testing::EndsWith("@0"));
    EXPECT_THAT(other.Deliver(t_, partition), testing::EndsWith("@1"));
  }
  hung.Inject(Tables, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  for (int i = 0; i < 8; ++i) producer.Send(t_, 0, Full);
  ASSERT_TRUE(hung.WaitForDelayed(2));
  const Sent& sent = other.Send(t_, 1, Full);
  GiveItAChance();
  EXPECT_EQ(sent.calls, 0);
  clock().Advance(WorkerPool::OverdueMillis);
  EXPECT_TRUE(Eventually([&] { return sent.calls == 1; }));
  hung.Heal();
  hung.EndDelays();
}

// The records of a partition whose server hangs take all the producer's memory.
TEST_P(ProducerWaits, HoldUpNoSenderThatNeedsLittleMemory) {
  standin::Node& hung = SplitPartitions();
  TestProducer producer(With("10240"));
  for (const int partition : {0, 1}) producer.Deliver(t_, partition);
  hung.Inject(Tables, PutProc, {.times = 1000, .delayMillis = standin::Fault::Long});
  const std::string value(2048, 'v');
  for (int i = 0; i < 5; ++i) producer.Send(t_, 0, value);
  auto sender = Aside([&] { producer.Send(t_, 0, value); });
  EXPECT_TRUE(StillWaits(sender));

  Gate gate;
  const PoolWork running(gate.Stop(), {.lane = WriteQueue::Streams});
  const PoolWork queued(gate.Stop(), {.lane = WriteQueue::Streams});
  std::atomic<int> accepted = 0;
  auto other = Aside([&] {
    for (; accepted < 40; ++accepted) producer.Send(t_, 1, std::string(100, 'v'));
  });
  // The other partition may hold half its share. While flushes wait for a thread, its batches get
  // some time to fill.
  EXPECT_TRUE(Eventually([&] { return accepted == 17; }));
  EXPECT_TRUE(StillWaits(other));
  EXPECT_EQ(accepted, 17);
  clock().Advance(200);
  EXPECT_TRUE(Eventually([&] { return accepted == 18; }));
  gate.open = true;
  EXPECT_TRUE(Eventually([&] { return IsDone(other); }));
  EXPECT_TRUE(Eventually([&] { return Values("t", 1).size() > 17; }));
  EXPECT_TRUE(StillWaits(sender));
  hung.Heal();
  hung.EndDelays();
  sender.get();
}

TEST_F(ProducerOrder, HoldsForAThreadThatSendsWhileItEnds) {
  struct AtEnd {
    ~AtEnd() { work(); }
    std::function<void()> work;
  };
  TestProducer one, two;
  EXPECT_EQ(one.Partitions(t_) + two.Partitions(t_), 4);
  std::thread([&] {
    thread_local AtEnd atEnd;
    atEnd.work = [&] { EXPECT_EQ(two.Deliver(t_), "0@1"); };
    EXPECT_EQ(one.Deliver(t_), "0@0");
  }).join();
  EXPECT_EQ(one.Deliver(t_), "0@2");
}

TEST_P(ProducerWaits, LetACallbackDestroyAll) {
  struct Run {
    streams_producer_t producer;
    streams_topic_partition_t tp;
    std::atomic<int> calls = 0;
  };
  constexpr int Records = 300;
  const std::string value(20, 'v');
  for (int round = 0; round < 20; ++round) {
    streams_config_t config;
    streams_config_create(&config);
    for (const auto& [name, text] : With("10240"))
      streams_config_set(config, name.c_str(), text.c_str());
    Run run;
    streams_producer_create(config, &run.producer);
    streams_config_destroy(config);
    streams_topic_partition_create(t_.c_str(), -1, &run.tp);
    const auto done = [](int32_t err, streams_producer_record_t record, int, int64_t, void* ctx) {
      Run& run = *static_cast<Run*>(ctx);
      EXPECT_EQ(err, 0);
      EXPECT_EQ(streams_producer_record_destroy(record), 0);
      const streams_producer_t producer = run.producer;
      const streams_topic_partition_t tp = run.tp;
      const int calls = ++run.calls;
      if (calls == 1) {
        EXPECT_EQ(streams_producer_destroy(producer), 0);
      }
      if (calls == Records) streams_topic_partition_destroy(tp);
    };
    for (int i = 0; i < Records; ++i) {
      streams_producer_record_t record;
      streams_producer_record_create(run.tp, nullptr, 0, value.data(), value.size(), &record);
      ASSERT_EQ(streams_producer_send(run.producer, record, done, &run), 0);
    }
    // This flush is under way when the first callback destroys the producer.
    EXPECT_EQ(streams_producer_flush(run.producer), 0);
    EXPECT_EQ(run.calls, Records);
  }
}

TEST_P(ProducerWaits, CloseForSendersThatWaitAndForTheirRecords) {
  TestProducer producer(With("10240"));
  Gate gate;
  const std::string value(2048, 'v');
  for (int i = 0; i < 5; ++i) producer.Send(t_, 0, value, "", gate.Stop());
  EXPECT_TRUE(gate.WaitUntilReached());
  streams_topic_partition_t tp;
  streams_topic_partition_create(t_.c_str(), 0, &tp);
  ProducerRecordC record(As<QuibraTopicFeed>(tp), "", value);
  int calls = 0;
  record.BeginUse(
      [](int32_t err, auto, int, int64_t, void* count) { *static_cast<int*>(count) += !err; },
      &calls);
  auto sender = Aside([&] { return producer->Send(&record); });
  EXPECT_TRUE(StillWaits(sender));
  auto closer = Aside([&] { return producer->Close(); });
  EXPECT_TRUE(Eventually([&] { return producer->magic() == 0; }));
  EXPECT_TRUE(StillWaits(closer));
  EXPECT_EQ(producer->Close(), 0);
  EXPECT_EQ(producer->Flush(), EINVAL);
  gate.open = true;
  closer.get();
  EXPECT_EQ(calls, sender.get() == 0);
  EXPECT_EQ(Values("t").size(), 5u + calls);
  EXPECT_EQ(producer->Send(&record), EINVAL);
  streams_topic_partition_destroy(tp);
}

TEST_P(ProducerWaits, ShareAHandleThatOutlivesThem) {
  streams_topic_partition_t tp;
  streams_topic_partition_create(t_.c_str(), 0, &tp);
  for (int round = 0; round < 2; ++round) {
    TestProducer one({{"client.id", "one"}}), two({{"client.id", "two"}});
    const Sent &first = one.Send(tp), &second = two.Send(tp);
    two.Flush();
    EXPECT_EQ(first.calls * 10 + second.calls, 1);
    // After a record for another topic, the thread finds the send buffer through the handle.
    two.Send(Topic("u"), 0);
    EXPECT_EQ(two.Send(tp).refusal, 0);
  }
  streams_topic_partition_destroy(tp);
  std::string producers;
  for (const auto& message : streams_.Read(fid_, "t", 0)) producers += message.producer + ' ';
  EXPECT_EQ(producers, "two two one two two one ");
}

}  // namespace
}  // namespace vorl::fs
