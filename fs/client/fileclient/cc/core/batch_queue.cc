#include "fs/client/fileclient/cc/core/batch_queue.h"

#include <utility>

namespace vorl::fs {

void BatchQueue::Insert(BatchItem* item, int most) {
  BatchItem* before = tail_;
  if (before && before->arrival > item->arrival) {
    before = nullptr;
    for (BatchItem* next = head_; next->arrival < item->arrival; next = next->nextBatch_) {
      before = next;
    }
  }
  item->next_ = nullptr;
  if (before && before->count_ < most && !before->isLarge && !item->isLarge &&
      before->last_->arrival < item->arrival) {
    before->last_ = before->last_->next_ = item;
    before->count_++;
    return;
  }
  item->last_ = item;
  item->count_ = 1;
  item->nextBatch_ = std::exchange(before ? before->nextBatch_ : head_, item);
  if (before == tail_) tail_ = item;
}

int BatchQueue::Take(Batch* taken) {
  BatchItem* const first = head_;
  if (!first) return 0;
  head_ = first->nextBatch_;
  if (!head_) tail_ = nullptr;
  taken->first_.store(first, std::memory_order_release);
  return first->count_;
}

}  // namespace vorl::fs
