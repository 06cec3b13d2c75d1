#pragma once

#include <atomic>
#include <cstdint>

namespace vorl::fs {

// What a BatchQueue keeps on each of its items. The queue's owner sets the first two members before
// it queues the item.
class BatchItem {
 public:
  uint64_t arrival = 0;  // its place in the order of all items
  bool isLarge = false;  // it shares its batch with no other item

 private:
  friend class Batch;
  friend class BatchQueue;

  BatchItem* next_ = nullptr;  // the next item of its batch
  // Only a batch's first item uses these:
  BatchItem* nextBatch_ = nullptr;
  BatchItem* last_ = nullptr;
  int count_ = 0;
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
  // Gives back what Pop has answered.
  void PushFront(BatchItem* item) {
    item->next_ = first_.exchange(nullptr, std::memory_order_acquire);
    first_.store(item, std::memory_order_release);
  }
  // Moves all items that are left in `other` to this batch, which must be empty.
  void TakeAll(Batch* other) {
    first_.store(other->first_.exchange(nullptr, std::memory_order_acquire),
                 std::memory_order_release);
  }
  bool empty() const { return !first_.load(std::memory_order_relaxed); }

 private:
  friend class BatchQueue;
  std::atomic<BatchItem*> first_{nullptr};
};

// Items in the order of their arrival. Small items form batches when they are inserted. To look for
// a batch only when one is taken would hold the owner's lock for long.
//
// Not thread-safe: the owner locks. It owns no item.
class BatchQueue {
 public:
  bool empty() const { return !head_; }
  // The arrival of the first item. The queue must not be empty.
  uint64_t firstArrival() const { return head_->arrival; }

  // Puts the item behind those that arrived earlier. It joins their last batch if that has fewer
  // than `most` items, and ends with an item that arrived earlier. Quick if the item is the latest,
  // the earliest, or arrived soon after the last one that was neither.
  void Insert(BatchItem* item, int most);
  // Moves the first batch to `taken`, which must be empty. Answers the number of its items.
  int Take(Batch* taken);

 private:
  BatchItem* head_ = nullptr;  // the first item of the first batch
  BatchItem* tail_ = nullptr;  // the first item of the last batch
  // The first item of the batch that last got an item which wasn't the latest. The next such item
  // mostly belongs right behind it. Null if that batch was taken.
  BatchItem* lastPlace_ = nullptr;
};

}  // namespace vorl::fs
