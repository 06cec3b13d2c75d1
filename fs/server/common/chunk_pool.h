#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <mutex>
#include <span>
#include <vector>

namespace vorl::fs {

// Chunks of one size, for a stream of buffers that one thread fills and another empties.
// The heap would give their pages back to the system and fault them in again, which costs
// as much as filling them.
//
// Any thread may use it. It keeps the most that was ever out, and outlives its chunks.
// Unlike the process's spare pages, all of it goes back to the system when it ends.
class ChunkPool {
 public:
  explicit ChunkPool(size_t chunkSize) : chunkSize_(chunkSize) {}
  ~ChunkPool();

  size_t chunkSize() const { return chunkSize_; }
  char* Take();
  void GiveBack(std::span<const iovec> chunks);

 private:
  static constexpr size_t SlabSize = 32 << 20;  // only what is touched takes memory

  const size_t chunkSize_;

  std::mutex mtx_;  // guards all below
  std::vector<char*> slabs_;
  size_t usedOfSlab_ = SlabSize;
  std::vector<char*> free_;
};

}  // namespace vorl::fs
