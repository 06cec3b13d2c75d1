#include "fs/client/fileclient/cc/core/batch_queue.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <deque>
#include <random>
#include <set>
#include <string>
#include <vector>

namespace vorl::fs {
namespace {

std::string Rest(Batch* batch) {
  std::string arrivals;
  while (const BatchItem* const item = batch->Pop()) arrivals += std::to_string(item->arrival);
  return arrivals;
}

// Each item is named by its arrival, one digit.
TEST(BatchQueue, FormsBatchesInTheOrderOfArrival) {
  const struct {
    const char* what;
    int most;
    std::vector<int> inserted;  // a negative number stands for a large item
    const char* batches;
  } cases[] = {
      {"nothing", 3, {}, ""},
      {"a batch is full", 2, {1, 2, 3, 4, 5}, "12 34 5 "},
      {"each alone", 1, {1, 2, 3}, "1 2 3 "},
      {"a large item among small ones", 3, {1, 2, -3, 4, 5}, "12 3 45 "},
      {"older ones come back, one by one", 3, {7, 8, 1, 2, 3, 4}, "123 4 78 "},
      {"older ones come back, the last first", 1, {7, 4, 3, 2, 1}, "1 2 3 4 7 "},
      {"a late one between two batches", 2, {1, 2, 6, 7, 4}, "12 4 67 "},
      {"a late one fills up the batch before it", 3, {1, 2, -6, 4}, "124 6 "},
      {"a late one from the midst of a batch", 3, {1, 3, 2, 4}, "13 24 "},
      {"a part takes the place of the whole", 3, {2, 3, -1, -1}, "1 1 23 "},
  };
  for (const auto& c : cases) {
    BatchQueue queue;
    std::deque<BatchItem> items;
    for (const int arrival : c.inserted) {
      BatchItem& item = items.emplace_back();
      item.arrival = std::abs(arrival);
      item.isLarge = arrival < 0;
      queue.Insert(&item, c.most);
    }
    std::string batches;
    while (!queue.empty()) {
      const std::string first = std::to_string(queue.firstArrival());
      Batch batch;
      const size_t count = queue.Take(&batch);
      const std::string taken = Rest(&batch);
      EXPECT_EQ(taken.size(), count) << c.what;
      EXPECT_EQ(taken.substr(0, 1), first) << c.what;
      batches += taken + ' ';
    }
    EXPECT_EQ(batches, c.batches) << c.what;
    Batch none;
    EXPECT_EQ(queue.Take(&none), 0) << c.what;

    // A queue can be used again once it was emptied.
    BatchItem again;
    queue.Insert(&again, 1);
    EXPECT_EQ(queue.Take(&none), 1) << c.what;
  }
}

TEST(BatchQueue, BeginsWithTheEarliestItemWhateverCameBetween) {
  for (const int most : {1, 3}) {
    std::mt19937 random(1);
    BatchQueue queue;
    std::deque<BatchItem> items;
    std::multiset<uint64_t> queued;
    for (int i = 0; i < 20000; i++) {
      if (queued.size() < 50 && random() % 5 < 3) {
        BatchItem& item = items.emplace_back();
        item.arrival = 100 + i - random() % 3 * 40;  // two of three overtake others
        queued.insert(item.arrival);
        queue.Insert(&item, most);
      } else if (!queued.empty()) {
        ASSERT_EQ(queue.firstArrival(), *queued.begin());
        Batch batch;
        queue.Take(&batch);
        while (const BatchItem* const item = batch.Pop()) queued.erase(queued.find(item->arrival));
      }
    }
    EXPECT_EQ(queue.empty(), queued.empty());
  }
}

TEST(Batch, GivesUpItsRestAtAnyTime) {
  BatchItem items[3];
  BatchQueue queue;
  for (int i = 0; i < 3; i++) {
    items[i].arrival = i;
    queue.Insert(&items[i], 3);
  }
  Batch batch, rest;
  queue.Take(&batch);
  EXPECT_EQ(batch.Pop(), &items[0]);
  BatchItem* const next = batch.Pop();
  batch.PushFront(next);
  EXPECT_EQ(batch.Pop(), next);
  rest.TakeAll(&batch);
  EXPECT_TRUE(batch.empty());
  batch.PushFront(next);
  EXPECT_EQ(Rest(&batch), "1") << "what was behind it has gone";
  EXPECT_EQ(Rest(&rest), "2");
}

}  // namespace
}  // namespace vorl::fs
