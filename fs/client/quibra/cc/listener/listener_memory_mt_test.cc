// A consumer whose own threads now and then find no memory.

#include <atomic>
#include <cstdlib>

#include "fs/client/quibra/cc/api/consumer_calls.h"
#include "fs/client/quibra/cc/listener/commit.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/common/replaced_new_testing.h"
#include "testing/cluster/stream_groups.h"

namespace {

// These count the allocations of the library's threads.
std::atomic<uint64_t> allocations{0};
std::atomic<uint64_t> every{0};  // 2: every second one fails; 0: none
std::atomic<uint64_t> only{0};   // the number of one that fails

}  // namespace

// Fails an allocation by returning null. Numbers start at 1, so an `only` of 0 matches none.
// `every` is read once, because another thread may set it to 0 between the test and the division.
static void* AllocateIfAllowed(size_t size) {
  if (!IsLibraryThread()) return malloc(size);
  const uint64_t number = ++allocations, nth = every;
  return number == only || (nth && number % nth == 0) ? nullptr : malloc(size);
}

namespace vorl::fs {
namespace {

using ListenerMemory = ListenerTest;

TEST_F(ListenerMemory, EveryMessageComesOnceAndInOrder) {
  constexpr int Partitions = 6, Rounds = 200;
  AddTopic(Partitions);
  TestConsumer consumer({{"group.id", "g"}, {"enable.auto.commit", "true"}});
  every = 1009;
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  int64_t next[Partitions] = {};
  for (int round = 1; round <= Rounds; ++round) {
    for (int p = 0; p < Partitions; ++p) Append(p, 3);
    // Waits for all 18 messages of the round before more are sent. An ENOMEM is passed over
    // without being counted, so the message it held up must still come.
    for (int missing = 3 * Partitions; missing > 0;) {
      const std::vector<Polled> polled = consumer.Take(1);
      ASSERT_EQ(1u, polled.size());
      if (polled[0].error == ENOMEM) continue;
      ASSERT_EQ(0, polled[0].error);
      // The expected offset goes up by one per message, so a repeated message fails here just as a
      // gap does.
      ASSERT_EQ(next[polled[0].partition]++, polled[0].offset);
      --missing;
    }
  }
  every = 0;
}

TEST_F(ListenerMemory, EachPartitionIsAssignedOnce) {
  constexpr int Partitions = 3;
  AddTopic(Partitions);
  // Each round fails one allocation later than the last. The loop ends after a round with fewer
  // than nth allocations, since by then every point has had its turn: with 50 allocations, round
  // 51 is the last.
  for (uint64_t nth = 1; allocations >= only; ++nth) {
    TestConsumer consumer({{"group.id", "g" + std::to_string(nth)}});
    std::atomic<int> numHeld{0};
    // Counts what is held at the moment, so a partition that is assigned twice without a
    // revocation would keep the sum from settling at 3.
    consumer.onAssign = [&](auto partitions) { numHeld += partitions.size(); };
    consumer.onRevoke = [&](auto partitions) { numHeld -= partitions.size(); };
    allocations = 0;
    only = nth;
    ASSERT_EQ(0, consumer.Subscribe({topic_}));
    ASSERT_TRUE(Eventually([&] { return numHeld == Partitions; })) << nth << ": " << numHeld;
  }
  only = 0;
}

TEST_F(ListenerMemory, EveryUnsubscriptionReachesTheServer) {
  AddStream();
  const std::vector<std::string> names = {"a", "b", "c", "d", "e", "f", "g", "h"};
  std::vector<std::string> topics;
  for (const std::string& name : names) {
    streams_.AddTopic(fid_, name, 1);
    topics.push_back(Topic(name));
  }
  for (uint64_t nth = 1; allocations >= only; ++nth) {
    const std::string group = "g" + std::to_string(nth);
    const auto isFree = [&](const std::string& name) {
      // Asks the simulated server and not the consumer, which may believe that it has left when
      // the request was never sent.
      return streams_.groups().Owners(fid_, group, name).empty();
    };
    TestConsumer consumer({{"group.id", group}});
    ASSERT_EQ(0, consumer.Subscribe(topics));
    // Nothing fails up to here, because the count has already passed the last round's number. The
    // failure is armed only once all eight topics are assigned, so it strikes the unsubscription.
    ASSERT_TRUE(Eventually([&] { return consumer.Assignment().size() == topics.size(); }));
    allocations = 0;
    only = nth;
    ASSERT_EQ(0, streams_consumer_unsubscribe(consumer));
    ASSERT_TRUE(Eventually([&] { return std::all_of(names.begin(), names.end(), isFree); })) << nth;
  }
  only = 0;
}

TEST_F(ListenerMemory, ACallbackThatFindsNoneStopsNoOther) {
  // Static, because a local class can't use the automatic variables of its function.
  static std::atomic<int> calls{0};
  struct Failing : ListenerCommitCallback {
    void OnCommitCompletion(const FeedHandles&, std::span<const int64_t>, int) override {
      ++calls;
      throw std::bad_alloc();
    }
  };
  AddTopic(1);
  TestConsumer consumer({{"group.id", "g"}});
  for (int i = 1; i <= 3; ++i) {
    ASSERT_EQ(0, Pinned(consumer)->commits().CommitAll(false, std::make_unique<Failing>()));
    // The second and third calls show that the thread which runs the callbacks outlives an
    // exception from one of them.
    EXPECT_TRUE(Eventually([i] { return calls == i; }));
  }
}

}  // namespace
}  // namespace vorl::fs
