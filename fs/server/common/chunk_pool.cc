#include "fs/server/common/chunk_pool.h"

#include <sys/mman.h>

#include <new>
#include <utility>

#include "fs/common/poison.h"

namespace vorl::fs {

ChunkPool::~ChunkPool() {
  for (char* slab : slabs_) {
    ASAN_UNPOISON_MEMORY_REGION(slab, slab == slabs_.back() ? usedOfSlab_ : SlabSize);
    munmap(slab, SlabSize);
  }
}

char* ChunkPool::Take() {
  std::lock_guard lock(mtx_);
  if (!free_.empty()) {
    char* const chunk = free_.back();
    free_.pop_back();
    ASAN_UNPOISON_MEMORY_REGION(chunk, chunkSize_);
    return chunk;
  }
  if (chunkSize_ > SlabSize - usedOfSlab_) {
    slabs_.reserve(slabs_.size() + 1);
    // GiveBack needs no memory, for this has room for all chunks.
    free_.reserve((slabs_.size() + 1) * (SlabSize / chunkSize_));
    void* const slab =
        mmap(nullptr, SlabSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (slab == MAP_FAILED) throw std::bad_alloc();
    madvise(slab, SlabSize, MADV_HUGEPAGE);
    slabs_.push_back(static_cast<char*>(slab));
    usedOfSlab_ = 0;
  }
  return slabs_.back() + std::exchange(usedOfSlab_, usedOfSlab_ + chunkSize_);
}

// Puts the last chunk back first. So Take hands chunks that lie side by side
// out one after the other again.
void ChunkPool::GiveBack(std::span<const iovec> chunks) {
  std::lock_guard lock(mtx_);
  for (auto chunk = chunks.rbegin(); chunk != chunks.rend(); ++chunk) {
    free_.push_back(static_cast<char*>(chunk->iov_base));
    ASAN_POISON_MEMORY_REGION(chunk->iov_base, chunkSize_);
  }
}

}  // namespace vorl::fs
