#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>

#include "fs/common/dispatch.h"
#include "fs/common/replaced_new_testing.h"

inline thread_local constinit size_t largestBlock = SIZE_MAX;

static void* AllocateIfAllowed(size_t size) {
  return size <= largestBlock ? malloc(size) : nullptr;
}

namespace vorl::fs {

// As long as such an object lives, the RPC thread can't allocate a block larger than `largest`.
// Other threads can, such as those of a stand-in cluster in the same process.
class LittleMemory {
 public:
  explicit LittleMemory(size_t largest) { Leave(largest); }
  ~LittleMemory() { Leave(SIZE_MAX); }

 private:
  void Leave(size_t largest) {
    largest_ = largest;
    isLeft_ = false;
    const auto leave = [](void* arg, int) {
      auto* const self = static_cast<LittleMemory*>(arg);
      largestBlock = self->largest_;
      self->isLeft_ = true;
      self->isLeft_.notify_one();
    };
    GlobalDispatch::ExecuteAt(CpuQ_Rpc, leave, this, 0, 0, &item_);
    isLeft_.wait(false);
  }

  size_t largest_ = 0;
  std::atomic<bool> isLeft_{false};
  GlobalDispatchWA item_;
};

}  // namespace vorl::fs
