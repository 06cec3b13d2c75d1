#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace vorl::fs {

class QuibraSendBuffer;

// All send buffers of a producer that hold records, whether their topic still has them or not,
// ranked by what a flush could take of them now. It pins them.
//
// Part of its producer; any thread may call.
class SizeBuckets {
  using List = std::list<std::shared_ptr<QuibraSendBuffer>>;

 public:
  static constexpr int NumBuckets = 20;

  // Part of a send buffer, and guarded by its mutex.
  class Place {
    friend class SizeBuckets;
    int index_ = Nowhere;
    uint64_t size_ = 0;
    List::iterator node_;
  };

  static int IndexOf(uint64_t size);

  // With the buffer's mutex. `size` is what a flush could take. True if it is the only one that
  // holds records now, and has just begun to.
  bool AdjustBucket(QuibraSendBuffer* buffer, Place* place, uint64_t size, bool holdsRecords);

  // The sum of those sizes. Large ones may count for an eighth more.
  uint64_t flushPendingSize() const { return flushPendingSize_.load(std::memory_order_relaxed); }
  // Null if there is nothing to flush. Who asks next gets another one of its class.
  std::shared_ptr<QuibraSendBuffer> Fullest();
  std::vector<std::shared_ptr<QuibraSendBuffer>> All();
  int Count();

 private:
  static constexpr int Nowhere = -1;
  static constexpr int Unranked = NumBuckets;  // holds records, but has nothing to flush now

  alignas(64) std::atomic<uint64_t> flushPendingSize_{0};

  alignas(64) std::mutex bucketsMtx_;  // guards all below; innermost
  List sizeBuckets_[NumBuckets + 1];
  int count_ = 0;
};

}  // namespace vorl::fs
