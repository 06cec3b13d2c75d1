#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace vorl::fs::standin {

// A client's pool of pages in shared memory, attached for as long as this lives.
class Segment {
 public:
  Segment(void* base, size_t size) : base_(static_cast<char*>(base)), size_(size) {}
  ~Segment();
  Segment(const Segment&) = delete;
  Segment& operator=(const Segment&) = delete;

  // Returns null unless all these bytes lie in the segment.
  char* At(uint64_t offset, uint64_t count) const {
    return offset <= size_ && count <= size_ - offset ? base_ + offset : nullptr;
  }

 private:
  char* const base_;
  const size_t size_;
};

// The segments that clients have named. Any thread may use them.
class Segments {
 public:
  // Returns null if the segment can't be attached.
  std::shared_ptr<const Segment> Attach(int id);

 private:
  std::mutex mtx_;
  std::map<int, std::shared_ptr<const Segment>> attached_;  // guarded by mtx_
};

}  // namespace vorl::fs::standin
