#include "fs/client/fileclient/cc/core/batch_queue.h"

#include <iterator>
#include <utility>

namespace vorl::fs {

void BatchQueue::Line::PushFront(BatchItem* group) {
  group->behind_ = std::exchange(first, group);
  if (!last) last = group;
}

void BatchQueue::Line::PushBack(BatchItem* group) {
  group->behind_ = nullptr;
  (last ? last->behind_ : first) = group;
  last = group;
}

BatchItem* BatchQueue::Line::PopFront() {
  BatchItem* const group = first;
  first = group->behind_;
  if (!first) last = nullptr;
  return group;
}

// Finds the pointer to the flow's first item, or the null pointer that ends its bucket.
BatchItem** BatchQueue::PlaceOf(const void* flow) {
  const uint64_t hash = reinterpret_cast<uintptr_t>(flow) * 0x9E3779B97F4A7C15;
  BatchItem** place = &flows_[(hash >> 32) % std::size(flows_)];
  while (*place && (*place)->flow != flow) place = &(*place)->inBucket_;
  return place;
}

void BatchQueue::Insert(BatchItem* item, int most) {
  item->next_ = item->inBucket_ = nullptr;
  item->last_ = item;
  item->count_ = 1;
  if (item->isPart) {
    item->flow = nullptr;
    lines_[Newcomers].PushFront(item);
  } else if (item->flow) {
    BatchItem** const place = PlaceOf(item->flow);
    if (BatchItem* const first = *place) {
      first->last_ = first->last_->next_ = item;
    } else {
      *place = item;
      lines_[item->isIdle ? Idle : Newcomers].PushBack(item);
    }
  } else if (BatchItem* const batch = lines_[Newcomers].last;
             batch && !batch->flow && !batch->isPart && batch->count_ < most) {
    batch->last_ = batch->last_->next_ = item;
    batch->count_++;
  } else {
    lines_[Newcomers].PushBack(item);
  }
}

int BatchQueue::PutBack(Batch* rest) {
  BatchItem* const first = rest->first_.exchange(nullptr, std::memory_order_acquire);
  if (!first) return 0;
  first->last_ = first;
  first->count_ = 1;
  for (; first->last_->next_; first->last_ = first->last_->next_) first->count_++;
  lines_[Newcomers].PushFront(first);
  return first->count_;
}

int BatchQueue::Take(Batch* taken) {
  if (empty()) return 0;
  do {
    last_ = (last_ + 1) % NumLines;
  } while (!lines_[last_].first);
  BatchItem* const first = lines_[last_].PopFront();
  if (first->flow) {
    BatchItem** const place = PlaceOf(first->flow);
    *place = first->inBucket_;
    if (BatchItem* const next = std::exchange(first->next_, nullptr)) {
      next->last_ = first->last_;
      next->inBucket_ = std::exchange(*place, next);
      lines_[Served].PushBack(next);
    }
  }
  taken->first_.store(first, std::memory_order_release);
  return first->count_;
}

}  // namespace vorl::fs
