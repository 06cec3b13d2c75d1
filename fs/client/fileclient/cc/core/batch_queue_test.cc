#include "fs/client/fileclient/cc/core/batch_queue.h"

#include <gtest/gtest.h>

#include <cctype>
#include <deque>
#include <random>
#include <string>
#include <string_view>

namespace vorl::fs {
namespace {

struct Item : BatchItem {
  std::string name;
};

std::string Rest(Batch* batch) {
  std::string names;
  while (BatchItem* const item = batch->Pop()) names += static_cast<Item*>(item)->name;
  return names;
}

std::string TakeAll(BatchQueue* queue) {
  std::string batches;
  Batch batch;
  while (const int count = queue->Take(&batch)) {
    const std::string names = Rest(&batch);
    EXPECT_EQ(names.size(), count);
    batches += (batches.empty() ? "" : " ") + names;
  }
  EXPECT_TRUE(queue->empty());
  return batches;
}

TEST(BatchQueue, LetsFlowsTakeTurnsAndFormsBatchesOfTheOthers) {
  const struct {
    const char* what;
    int most;
    std::string_view inserted;  // a letter is a flow, an upper-case one idle; '*' is a part
    std::string_view taken;
  } cases[] = {
      {"nothing", 3, "", ""},
      {"batches", 2, "12345", "12 34 5"},
      {"a part comes first, and alone", 3, "12*3", "* 123"},
      {"a part that is last", 3, "*12", "* 12"},
      {"flows form no batches", 3, "1a2b", "1 a 2 b"},
      {"a flow that is alone", 1, "aaa", "a a a"},
      {"each newcomer waits for one busy flow at most", 1, "aaaaabcd", "a a b a c a d a"},
      {"busy flows take turns", 1, "aaabbbccc", "a a b a c b c b c"},
      {"nobody waits for these", 1, "ABCde", "d A e B C"},
      {"an idle item behind others of its flow", 1, "aAb", "a A b"},
      {"a busy flow doesn't wait for all idle ones", 1, "aaaBCDEF", "a a B a C D E F"},
  };
  const char flows[128] = {};
  for (const auto& c : cases) {
    BatchQueue queue;
    std::deque<Item> items;
    for (const char name : c.inserted) {
      Item& item = items.emplace_back();
      item.name = name;
      item.isPart = name == '*';
      item.isIdle = isupper(name);
      if (isalpha(name)) item.flow = &flows[tolower(name)];
      queue.Insert(&item, c.most);
    }
    EXPECT_EQ(TakeAll(&queue), c.taken) << c.what;

    Item again;  // the queue can be used again once it was emptied
    queue.Insert(&again, 1);
    Batch batch;
    EXPECT_EQ(queue.Take(&batch), 1) << c.what;
  }
}

// Far more flows than the queue has buckets for.
TEST(BatchQueue, StartsTheItemsOfEachFlowInTheirOrder) {
  constexpr int Flows = 5000;
  std::mt19937 random(1);
  BatchQueue queue;
  std::deque<Item> items;
  std::deque<BatchItem*> queued[Flows];
  size_t numQueued = 0;
  for (int i = 0; i < 100'000; i++) {
    if (random() % 2) {
      const int flow = random() % (i % 1000 ? Flows : 3);
      Item& item = items.emplace_back();
      item.flow = &queued[flow];
      item.isIdle = random() % 2;
      queued[flow].push_back(&item);
      queue.Insert(&item, 3);
      numQueued++;
    } else if (Batch batch; queue.Take(&batch)) {
      BatchItem* const item = batch.Pop();
      auto* const flow = static_cast<std::deque<BatchItem*>*>(const_cast<void*>(item->flow));
      ASSERT_EQ(item, flow->front());
      flow->pop_front();
      numQueued--;
    }
    ASSERT_EQ(queue.empty(), numQueued == 0);
  }
}

TEST(Batch, GivesUpItsRestAtAnyTime) {
  Item items[4];
  BatchQueue queue;
  for (int i = 0; i < 4; i++) {
    items[i].name = std::to_string(i);
    queue.Insert(&items[i], 4);
  }
  Batch batch;
  queue.Take(&batch);
  EXPECT_EQ(batch.Pop(), &items[0]);
  batch.TakeEach([&](BatchItem* item) { return item == &items[2]; });
  Item later;
  later.name = "l";
  queue.Insert(&later, 1);
  EXPECT_EQ(queue.PutBack(&batch), 2);
  EXPECT_TRUE(batch.empty());
  batch.TakeEach([](BatchItem*) { return ADD_FAILURE(), true; });
  EXPECT_EQ(queue.PutBack(&batch), 0);
  EXPECT_EQ(TakeAll(&queue), "13 l");
}

}  // namespace
}  // namespace vorl::fs
