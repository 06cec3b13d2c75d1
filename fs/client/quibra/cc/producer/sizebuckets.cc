#include "fs/client/quibra/cc/producer/sizebuckets.h"

#include <algorithm>
#include <bit>

#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"

namespace vorl::fs {
namespace {

constexpr uint64_t CountedExactly = 8192;

}  // namespace

// The buckets' limits double from 1 KiB to 8 KiB, and then rise in steps of 8 KiB.
int SizeBuckets::IndexOf(uint64_t size) {
  if (size < 8192) return std::bit_width(size >> 10);
  return std::min<uint64_t>((size >> 13) + 3, NumBuckets - 1);
}

bool SizeBuckets::AdjustBucket(QuibraSendBuffer* buffer, Place* place, uint64_t size,
                               bool holdsRecords) {
  // Senders to different partitions would hold each other up at the sum. So a large size is counted
  // with some more in advance, and the sum needn't change with each record.
  const uint64_t ahead = size < CountedExactly ? 0 : size / 8;
  if (size > place->size_ || size + ahead < place->size_) {
    flushPendingSize_.fetch_add(size + ahead - place->size_, std::memory_order_relaxed);
    place->size_ = size + ahead;
  }
  const int from = place->index_;
  const int to = size > 0 ? IndexOf(size) : holdsRecords ? Unranked : Nowhere;
  if (to == from) return false;

  std::lock_guard<std::mutex> hold(bucketsMtx_);
  if (from == Nowhere) {
    sizeBuckets_[to].push_front(buffer->shared_from_this());
    place->node_ = sizeBuckets_[to].begin();
    place->index_ = to;
    return ++count_ == 1;
  }
  place->index_ = to;
  if (to == Nowhere) {
    sizeBuckets_[from].erase(place->node_);  // the caller keeps the buffer alive
    --count_;
  } else {
    sizeBuckets_[to].splice(sizeBuckets_[to].begin(), sizeBuckets_[from], place->node_);
  }
  return false;
}

std::shared_ptr<QuibraSendBuffer> SizeBuckets::Fullest() {
  std::lock_guard<std::mutex> hold(bucketsMtx_);
  for (int index = NumBuckets - 1; index >= 0; --index) {
    List& bucket = sizeBuckets_[index];
    if (bucket.empty()) continue;
    bucket.splice(bucket.end(), bucket, bucket.begin());
    return bucket.back();
  }
  return nullptr;
}

std::vector<std::shared_ptr<QuibraSendBuffer>> SizeBuckets::All() {
  std::vector<std::shared_ptr<QuibraSendBuffer>> all;
  std::lock_guard<std::mutex> hold(bucketsMtx_);
  all.reserve(count_);
  for (const List& bucket : sizeBuckets_) all.insert(all.end(), bucket.begin(), bucket.end());
  return all;
}

int SizeBuckets::Count() {
  std::lock_guard<std::mutex> hold(bucketsMtx_);
  return count_;
}

}  // namespace vorl::fs
