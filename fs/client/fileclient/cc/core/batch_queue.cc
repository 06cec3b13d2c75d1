#include "fs/client/fileclient/cc/core/batch_queue.h"

#include <utility>

namespace vorl::fs {

void BatchQueue::Insert(BatchItem* item, int most) {
  BatchItem* before = tail_;
  const bool isLatest = !before || before->arrival <= item->arrival;
  if (!isLatest) {
    before = lastPlace_ && lastPlace_->arrival < item->arrival ? lastPlace_ : nullptr;
    for (BatchItem* next = before ? before->nextBatch_ : head_; next->arrival < item->arrival;
         next = next->nextBatch_) {
      before = next;
    }
  }
  item->next_ = nullptr;
  if (before && before->count_ < most && !before->isLarge && !item->isLarge &&
      before->last_->arrival < item->arrival) {
    before->last_ = before->last_->next_ = item;
    before->count_++;
    if (!isLatest) lastPlace_ = before;
    return;
  }
  item->last_ = item;
  item->count_ = 1;
  item->nextBatch_ = std::exchange(before ? before->nextBatch_ : head_, item);
  if (before == tail_) tail_ = item;
  if (!isLatest) lastPlace_ = item;
}

int BatchQueue::Take(Batch* taken) {
  BatchItem* const first = head_;
  if (!first) return 0;
  head_ = first->nextBatch_;
  if (!head_) tail_ = nullptr;
  if (lastPlace_ == first) lastPlace_ = nullptr;
  taken->first_.store(first, std::memory_order_release);
  return first->count_;
}

}  // namespace vorl::fs
