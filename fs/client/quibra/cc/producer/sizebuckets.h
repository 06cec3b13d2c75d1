#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace vorl::fs {

class QuibraSendBuffer;

// All send buffers of a producer that hold records, also those that their topic has given up. They
// are ranked by how many bytes a flush could take from them now. A send buffer stays alive while it
// is in here.
//
// Part of its producer; any thread may call.
class SizeBuckets {
  using List = std::list<std::shared_ptr<QuibraSendBuffer>>;

 public:
  static constexpr int NumBuckets = 20;

  // The place of a send buffer in these buckets. Part of that buffer, and guarded by its mutex.
  class Place {
    friend class SizeBuckets;
    int index_ = Nowhere;
    uint64_t size_ = 0;
    List::iterator node_;
  };

  static int IndexOf(uint64_t size);

  // Call this with the buffer's mutex held, when what it holds has changed. `size` is what a flush
  // could take from it now. Answers true if the buffer has just got its first records, and no other
  // buffer holds any.
  bool AdjustBucket(QuibraSendBuffer* buffer, Place* place, uint64_t size, bool holdsRecords);

  // The sum of all buffers' `size`. A large size may count for an eighth more.
  uint64_t flushPendingSize() const { return flushPendingSize_.load(std::memory_order_relaxed); }
  // A buffer from which a flush can take most, or null if there is nothing to flush. If several are
  // about equal, each call answers another of them.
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
