/*
 * Adds up the values that the store's destructor callback sees, so that a block missed or freed
 * twice changes the sum. One test ends the threads before the store, the other the store before
 * the threads.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <thread>
#include <vector>

#include "fs/common/host/thread_local_store.h"

namespace vorl::fs {
namespace {

std::atomic<int> sum;  // of the values in destroyed blocks

void AddUp(void* block) {
  sum += *static_cast<int*>(block);
}

void Write(ThreadLocalStore* store, int value) {
  EXPECT_EQ(store->getLocalStore(), nullptr);
  int* block = static_cast<int*>(store->createLocalStore(48));
  ASSERT_NE(block, nullptr);
  EXPECT_EQ(store->getLocalStore(), block);
  *block = value;
}

TEST(ThreadLocalStore, FreesABlockWithItsThread) {
  sum = 0;
  ThreadLocalStore store(AddUp);
  Write(&store, 1000);
  std::vector<std::thread> threads;
  for (int i = 1; i <= 8; ++i) threads.emplace_back(Write, &store, i);
  for (std::thread& thread : threads) thread.join();
  // 1 + 2 + ... + 8 = 36. The 1000 is missing, because the main thread still runs.
  EXPECT_EQ(sum, 36);

  store.deleteLocalStore();
  store.deleteLocalStore();
  EXPECT_EQ(sum, 1036);
  EXPECT_EQ(store.getLocalStore(), nullptr);
}

TEST(ThreadLocalStore, FreesTheBlocksOfLivingThreads) {
  sum = 0;
  // Two threads and the main one meet at each barrier: both blocks exist before the store goes,
  // and both threads outlive it.
  std::barrier written(3), destroyed(3);
  std::vector<std::thread> threads;
  {
    ThreadLocalStore store(AddUp);
    for (int i = 1; i <= 2; ++i) {
      threads.emplace_back([&, i] {
        Write(&store, i);
        written.arrive_and_wait();
        destroyed.arrive_and_wait();
      });
    }
    written.arrive_and_wait();
  }
  EXPECT_EQ(sum, 3);
  destroyed.arrive_and_wait();
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(sum, 3);
}

}  // namespace
}  // namespace vorl::fs
