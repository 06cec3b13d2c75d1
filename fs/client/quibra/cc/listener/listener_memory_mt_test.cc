// A consumer whose own threads now and then find no memory.

#include <atomic>
#include <cstdlib>

#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/common/replaced_new_testing.h"

namespace {

std::atomic<bool> isScarce{false};
std::atomic<uint64_t> allocations{0};

}  // namespace

static void* AllocateIfAllowed(size_t size) {
  constexpr int Every = 1009;
  const bool fails = isScarce && IsLibraryThread() && ++allocations % Every == 0;
  return fails ? nullptr : malloc(size);
}

namespace vorl::fs {
namespace {

using ListenerMemory = ListenerTest;

TEST_F(ListenerMemory, EveryMessageComesOnceAndInOrder) {
  constexpr int Partitions = 6, Rounds = 200;
  AddTopic(Partitions);
  TestConsumer consumer({{"group.id", "g"}, {"enable.auto.commit", "true"}});
  isScarce = true;
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  int64_t next[Partitions] = {};
  for (int round = 1; round <= Rounds; ++round) {
    for (int p = 0; p < Partitions; ++p) Append(p, 3);
    for (int missing = 3 * Partitions; missing > 0;) {
      const std::vector<Polled> polled = consumer.Take(1);
      ASSERT_EQ(1u, polled.size());
      if (polled[0].error == ENOMEM) continue;
      ASSERT_EQ(0, polled[0].error);
      ASSERT_EQ(next[polled[0].partition]++, polled[0].offset);
      --missing;
    }
  }
  isScarce = false;
}

}  // namespace
}  // namespace vorl::fs
