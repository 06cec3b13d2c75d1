// Consumers and producers that are made while the system has few threads left.

#include <chrono>
#include <functional>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/common/scarce_threads_testing.h"

namespace vorl::fs {
namespace {

using FewThreads = ListenerTest;

TEST_F(FewThreads, AConsumerHasAllOrIsNotMade) {
  AddTopic(1);
  Append(0, 1);
  TestConsumer first;  // starts the threads that all consumers share
  streams_config_t config;
  ASSERT_EQ(0, streams_config_create(&config));
  ASSERT_EQ(0, streams_config_set(config, "group.id", "g"));
  constexpr int Needed = 5;
  for (int threads = 0; threads <= Needed; ++threads) {
    streams_consumer_t consumer;
    threadsLeft = threads;
    const int err = streams_consumer_create(config, &consumer);
    threadsLeft = -1;
    EXPECT_EQ(threads < Needed ? EAGAIN : 0, err) << threads;
    if (!err) {
      EXPECT_EQ(0, streams_consumer_destroy(consumer));
    }
  }
  streams_config_destroy(config);
}

TEST_F(FewThreads, AProducersRecordsNeedNoneOfItsOwn) {
  AddTopic(1);
  EXPECT_EQ("0@0", TestProducer().Deliver(topic_));
  threadsLeft = 0;
  TestProducer producer;
  const Sent& sent = producer.Send(topic_, 0);
  threadsLeft = -1;
  EXPECT_TRUE(Eventually([&] { return sent.calls == 1; }));
  EXPECT_EQ("0@1", sent.Result());
}

struct Item final : WorkItem {
  explicit Item(std::function<void()> work) : work(std::move(work)) {}
  ServerName Server() override { return NoServer; }
  void Run(JNIEnv**) override {
    work();
    delete this;
  }
  const std::function<void()> work;
};

// An item is queued while no thread can be started for it. The only worker waits for that item, so
// nothing else happens in the pool that could start one.
TEST(FewThreadsInAPool, AnItemWithoutAWorkerGetsOneLater) {
  std::latch held(1), looked(1), done(1);
  WorkerPool pool({});
  ASSERT_EQ(0, pool.Start(1, 1 << 20));
  // Once an item has had to wait, a thread of the pool looks after the others that wait.
  pool.Enq(new Item([&] { held.wait(); }), 0);
  pool.Enq(new Item([&] { looked.count_down(); }), 0);
  held.count_down();
  looked.wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(250));

  pool.Enq(new Item([&] {
             const WorkerPool::BlockingScope blocking;
             threadsLeft = 0;
             pool.Enq(new Item([&] { done.count_down(); }), 0);
             threadsLeft = -1;
             done.wait();
           }),
           0);
  done.wait();
}

}  // namespace
}  // namespace vorl::fs
