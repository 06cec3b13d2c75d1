// Who waits for whom, with two writer threads.
#include <future>
#include <latch>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"
#include "fs/client/quibra/cc/quibratopicfeed.h"

namespace vorl::fs {
namespace {

const std::string Full(QuibraSendBuffer::FlushSize, 'v');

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
bool StillWaits(const std::future<T>& work) {
  GiveItAChance();
  return work.wait_for(std::chrono::seconds(0)) == std::future_status::timeout;
}

template <class Work>
auto Aside(Work work) {
  return std::async(std::launch::async, work);
}

class ProducerWaits : public ProducerTest<2>, public testing::WithParamInterface<const char*> {
 protected:
  ProducerWaits() { AddStream({.partitions = 2}); }
  TestProducer::Settings With(const char* memory) const {
    return {{"buffer.memory", memory}, {"streams.parallel.flushers.per.partition", GetParam()}};
  }
};
INSTANTIATE_TEST_SUITE_P(ParallelFlushers, ProducerWaits, testing::Values("true", "false"));

TEST(ProducerPool, ServesWaitersInTheOrderOfTheirArrival) {
  BufferPool pool(0);
  for (int i = 0; i < 5; ++i) pool.GetClaimForRecord(2048, true);
  auto large = Aside([&] { return pool.GetClaimForRecord(1000, true); });
  EXPECT_TRUE(StillWaits(large));
  pool.ReleaseClaim(10);
  // Until the first one waits, others may still come before it.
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

TEST_P(ProducerWaits, HoldSendersBackButNoCallback) {
  const struct {
    const char* memory;
    std::string value;
    int fitting;
  } limits[] = {{"10240", std::string(2048, 'v'), 5}, {"33554432", Full, 8}};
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
    // It is under way when the producer is destroyed.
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
  streams_topic_partition_create(t_.c_str(), 1, &tp);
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
  EXPECT_EQ(Values("t").size(), 5u);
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
    // The handle's own buffer serves a thread that has been at another topic.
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
