#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <mutex>
#include <span>
#include <vector>

namespace vorl::fs {

// A pool of chunks of one size, for buffers that one thread fills and another empties, again and
// again. The heap would give their pages back to the system and get new ones each time, which takes
// as long as filling them.
//
// Any thread may use a pool. It keeps all chunks that it has made. When it is destroyed, all its
// memory goes back to the system, so all chunks must have come back before.
class ChunkPool {
 public:
  explicit ChunkPool(size_t chunkSize) : chunkSize_(chunkSize) {}
  ~ChunkPool();

  size_t chunkSize() const { return chunkSize_; }
  char* Take();
  void GiveBack(std::span<const iovec> chunks);

 private:
  static constexpr size_t SlabSize = 32 << 20;  // a page takes memory only once it has been used

  const size_t chunkSize_;

  std::mutex mtx_;  // guards all below
  std::vector<char*> slabs_;
  size_t usedOfSlab_ = SlabSize;
  std::vector<char*> free_;
};

}  // namespace vorl::fs
