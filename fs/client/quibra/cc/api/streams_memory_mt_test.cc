// The C functions for streams in a process that is short of memory.

#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/common/scarce_memory_testing.h"
#include "fs/common/scarce_threads_testing.h"

namespace vorl::fs {
namespace {

std::atomic<int> numStored{0};
thread_local int numRefused = 0;

void OnRecord(int32_t err, streams_producer_record_t, int, int64_t, void*) {
  allocationsLeft = INT64_MAX;
  err == 0 ? void(++numStored) : void(++numRefused);
}

class StreamMemoryTest : public ListenerTest {
 protected:
  StreamMemoryTest() { AddStream(); }

  static void SendInScarcity(streams_producer_t producer, streams_topic_partition_t tp, int count) {
    const std::string value(1000, 'v');
    std::vector<streams_producer_record_t> records(count);
    numStored = 0;
    for (streams_producer_record_t& record : records) {
      IN_SCARCITY(
          streams_producer_record_create(tp, nullptr, 0, value.data(), value.size(), &record));
      IN_SCARCITY([&] {
        numRefused = 0;
        const int err = streams_producer_send(producer, record, OnRecord, nullptr);
        allocationsLeft = INT64_MAX;
        EXPECT_EQ(numRefused, err != 0);
        return err;
      }());
    }
    IN_SCARCITY(streams_producer_flush(producer));
    EXPECT_EQ(numStored, count);
    for (streams_producer_record_t record : records) {
      EXPECT_EQ(streams_producer_record_destroy(record), 0);
    }
  }
};

TEST_F(StreamMemoryTest, RecordsAreCalledBackOnceAndArriveOnce) {
  constexpr int Records = 300;
  const std::string topic = Topic("t");
  streams_producer_t producer = nullptr;
  IN_SCARCITY(streams_producer_create(nullptr, &producer));
  int partitions = 0;
  ASSERT_EQ(streams_producer_get_num_partitions(producer, topic.c_str(), &partitions), 0);
  streams_topic_partition_t tp = nullptr;
  IN_SCARCITY(streams_topic_partition_create(topic.c_str(), 0, &tp));
  SendInScarcity(producer, tp, Records);

  streams_config_t config = nullptr;
  IN_SCARCITY(streams_config_create(&config));
  ASSERT_EQ(streams_config_set(config, "auto.offset.reset", "earliest"), 0);
  streams_consumer_t consumer = nullptr;
  IN_SCARCITY(streams_consumer_create(config, &consumer));
  IN_SCARCITY(streams_consumer_assign_partitions(consumer, &tp, 1));
  for (int seen = 0; seen < Records;) {
    streams_consumer_record_t* polled = nullptr;
    uint32_t count = 0;
    IN_SCARCITY(streams_consumer_poll(consumer, 1000, &polled, &count));
    if (count == 0) continue;
    int64_t offset = -1;
    EXPECT_EQ(streams_msg_get_offset(polled[0], 0, &offset), 0);
    ASSERT_EQ(offset, seen++);
    streams_consumer_record_destroy(polled[0]);
  }
  streams_topic_partition_t* assigned = nullptr;
  uint32_t count = 0;
  IN_SCARCITY(streams_consumer_get_assignment(consumer, &assigned, &count));
  ASSERT_EQ(count, 1u);
  EXPECT_EQ(streams_topic_partition_destroy(assigned[0]), 0);
  free(assigned);
  EXPECT_EQ(streams_consumer_destroy(consumer), 0);
  EXPECT_EQ(streams_producer_destroy(producer), 0);
  EXPECT_EQ(streams_topic_partition_destroy(tp), 0);
  EXPECT_EQ(streams_config_destroy(config), 0);
}

// Without a flusher a producer begins a flush in each send. If that fails, the producer already has
// the record, so the send must not answer the error.
TEST_F(StreamMemoryTest, AProducerWithoutAFlusherCallsBackOnceToo) {
  streams_producer_t first = nullptr, producer = nullptr;
  // This producer starts the threads that all producers share.
  ASSERT_EQ(streams_producer_create(nullptr, &first), 0);
  threadsLeft = 0;
  ASSERT_EQ(streams_producer_create(nullptr, &producer), 0);
  streams_topic_partition_t tp = nullptr;
  ASSERT_EQ(streams_topic_partition_create(Topic("t").c_str(), 0, &tp), 0);
  SendInScarcity(producer, tp, 30);
  threadsLeft = -1;
  EXPECT_EQ(streams_producer_destroy(producer), 0);
  EXPECT_EQ(streams_producer_destroy(first), 0);
  EXPECT_EQ(streams_topic_partition_destroy(tp), 0);
}

TEST_F(StreamMemoryTest, ASubscriptionIsMadeOrRefusedAsAWhole) {
  constexpr int Partitions = 3;
  streams_.AddTopic(fid_, "t", Partitions);
  for (int p = 0; p < Partitions; ++p) {
    streams_.Append(fid_, "t", p, std::vector<standin::StreamMessage>(1));
  }
  const std::string topic = Topic("t");
  const char* names[] = {topic.c_str()};
  for (const bool isInGroup : {false, true}) {
    streams_config_t config = nullptr;
    ASSERT_EQ(streams_config_create(&config), 0);
    ASSERT_EQ(streams_config_set(config, "auto.offset.reset", "earliest"), 0);
    ASSERT_EQ(streams_config_set(config, "enable.auto.commit", "false"), 0);
    if (isInGroup) {
      ASSERT_EQ(streams_config_set(config, "group.id", "g"), 0);
    }
    streams_consumer_t consumer = nullptr;
    IN_SCARCITY(streams_consumer_create(config, &consumer));
    for (int round = 0; round < 2; ++round) {
      IN_SCARCITY(streams_consumer_subscribe_topics(consumer, names, 1, nullptr, nullptr, nullptr));
      for (int seen = 0; seen < Partitions;) {
        streams_consumer_record_t* polled = nullptr;
        uint32_t count = 0;
        IN_SCARCITY(streams_consumer_poll(consumer, 1000, &polled, &count));
        if (count) streams_consumer_record_destroy(polled[0]);
        seen += count;
      }
      IN_SCARCITY(streams_consumer_unsubscribe(consumer));
    }
    EXPECT_EQ(streams_consumer_destroy(consumer), 0);
    EXPECT_EQ(streams_config_destroy(config), 0);
  }
}

}  // namespace
}  // namespace vorl::fs
