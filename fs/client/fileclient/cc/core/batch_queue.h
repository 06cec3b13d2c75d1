#pragma once

#include <atomic>
#include <cstdint>

namespace vorl::fs {

// What a BatchQueue keeps on each of its items. The queue's owner sets the first three members
// before it queues the item, and doesn't change them until the item has left the queue.
class BatchItem {
 public:
  // Whose work this is: any address that nobody else uses. An item without a flow is on its own.
  const void* flow = nullptr;
  bool isIdle = false;  // nobody waits for it
  // The item is a part of one that has had its turn. It starts before all others, without a flow.
  bool isPart = false;

 private:
  friend class Batch;
  friend class BatchQueue;

  BatchItem* next_ = nullptr;  // the next item of its batch or flow
  // Only the first item of a batch or flow uses these:
  BatchItem* last_ = nullptr;
  int count_ = 0;                  // of a batch
  BatchItem* behind_ = nullptr;    // the first item of the next batch or flow in the line
  BatchItem* inBucket_ = nullptr;  // the first item of another flow with the same hash
};

// Items that a thread has taken from a queue together, and hasn't begun yet. That thread takes one
// item after the other. Meanwhile, any other thread may take away all that are left.
class Batch {
 public:
  // The next item; null if none is left.
  BatchItem* Pop() {
    // For a moment no thread sees any item here, so no item can go to two threads.
    BatchItem* const first = first_.exchange(nullptr, std::memory_order_acquire);
    if (first) first_.store(first->next_, std::memory_order_release);
    return first;
  }
  // Removes each item for which `take` answers true. The others keep their order.
  template <class Take>
  void TakeEach(Take take) {
    BatchItem* first = first_.exchange(nullptr, std::memory_order_acquire);
    for (BatchItem** place = &first; *place;) {
      BatchItem* const item = *place;
      BatchItem* const next = item->next_;
      take(item) ? void(*place = next) : void(place = &item->next_);
    }
    first_.store(first, std::memory_order_release);
  }
  bool empty() const { return !first_.load(std::memory_order_relaxed); }

 private:
  friend class BatchQueue;
  std::atomic<BatchItem*> first_{nullptr};
};

// Items that start by turns: each flow starts one item in each turn, in the order of arrival.
//
//   Insert -> newcomers: flows that had nothing queued -> Take -> done
//             served: the rest of a flow that has had a turn -^
//             idle: flows whose first item nobody waits for  -^
//
// The lines that have something start items alternately. So a flow with a single item waits
// only for others of that kind, however much the busy flows have queued, and these share the rest.
//
// Small items without a flow form batches when they are inserted. To look for a batch only when one
// is taken would hold the owner's lock for long.
//
// Not thread-safe: the owner locks. It owns no item, and needs no memory for them.
class BatchQueue {
 public:
  bool empty() const {
    return !lines_[Newcomers].first && !lines_[Served].first && !lines_[Idle].first;
  }

  // Puts the item behind those of its flow. If the flow has none here, it joins the newcomers, or
  // if the item is idle, the idle flows. An item without a flow joins the newcomers' last batch
  // if that has fewer than `most` items.
  void Insert(BatchItem* item, int most);
  // Takes back what is left of a batch, which then comes first. Answers the number of its items.
  int PutBack(Batch* rest);
  // Moves the first batch, or one item of a flow, to `taken`, which must be empty. Answers the
  // number of items.
  int Take(Batch* taken);

 private:
  // Batches and flows, each linked by its first item.
  struct Line {
    void PushFront(BatchItem* group);
    void PushBack(BatchItem* group);
    BatchItem* PopFront();

    BatchItem* first = nullptr;
    BatchItem* last = nullptr;
  };

  BatchItem** PlaceOf(const void* flow);

  enum { Newcomers, Served, Idle, NumLines };

  Line lines_[NumLines];
  int last_ = Idle;              // the line that has started an item last
  BatchItem* flows_[1024] = {};  // the first items of all flows, by their hashes
};

}  // namespace vorl::fs
