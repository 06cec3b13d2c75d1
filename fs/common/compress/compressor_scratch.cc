/*
 * Keeps one scratch memory per thread and gives zlib pieces of it. Allocation only moves curr_
 * forward; freeing only counts, which lets DeInit find a piece that was not given back.
 */
#include "fs/common/compress/compressor_scratch.h"

#include <new>
#include <utility>

#include "fs/common/assert.h"
#include "fs/common/host/at_thread_end.h"

namespace vorl::fs {
namespace {

constinit thread_local CompressorScratchMem* threadScratch = nullptr;
constinit thread_local AtThreadEnd freeScratch([] {
  // The pointer becomes null, so a later call in this thread doesn't get freed memory.
  delete std::exchange(threadScratch, nullptr);
});

}  // namespace

void MemInfo::Init(uint8_t* arena, int32_t length) {
  *this = {arena, arena, 0, 0, length, length};
}

void MemInfo::DeInit() const {
  VORL_ASSERT(numAllocs_ == numFrees_);
}

void* MemInfo::DumbAlloc(void* memInfo, unsigned items, unsigned size) {
  auto* self = static_cast<MemInfo*>(memInfo);
  // In 32 bits, 0xFFFFFFFF times itself would be 1 and could pass the check below.
  const uint64_t bytes = uint64_t{items} * size;
  if (bytes > static_cast<uint64_t>(self->left_)) return nullptr;
  void* piece = self->curr_;
  self->curr_ += bytes;
  self->left_ -= static_cast<int32_t>(bytes);
  ++self->numAllocs_;
  return piece;
}

void MemInfo::DumbFree(void* memInfo, void* piece) {
  auto* self = static_cast<MemInfo*>(memInfo);
  VORL_ASSERT(self->numFrees_ < self->numAllocs_);
  VORL_ASSERT(piece >= self->scratch_ && piece < self->curr_);
  ++self->numFrees_;
}

CompressorScratchMem* CreateCompressScratchMem() {
  if (!threadScratch) {
    // Comes before the allocation, so that a failure leaves no memory without an owner.
    if (!freeScratch.Arm()) throw std::bad_alloc();
    threadScratch = new CompressorScratchMem;
  }
  return threadScratch;
}

}  // namespace vorl::fs
