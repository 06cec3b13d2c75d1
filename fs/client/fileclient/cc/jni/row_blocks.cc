#include "fs/client/fileclient/cc/jni/row_blocks.h"

#include <bit>
#include <cstdlib>
#include <map>
#include <mutex>
#include <new>
#include <utility>

namespace vorl::fs {
namespace {

constexpr size_t SmallestKept = 2 << 10, LargestKept = 1 << 20, MaxKeptBytes = 32 << 20;

struct alignas(std::max_align_t) Head {
  size_t size;  // of the block, this head included
  Head* next;
};

struct Kept {
  Head* TakeLocked(std::map<size_t, Head*>::iterator list) {
    Head* const head = std::exchange(list->second, list->second->next);
    if (!list->second) bySize.erase(list);
    bytes -= head->size;
    return head;
  }

  std::mutex mtx;  // guards all below
  std::map<size_t, Head*> bySize;
  size_t bytes = 0;
};
// Never destroyed: Java's threads go on while the process ends.
Kept& kept = *new Kept;

bool IsKept(size_t size) {
  return size >= SmallestKept && size <= LargestKept;
}

}  // namespace

void* AllocRowBlock(size_t size) {
  size += sizeof(Head);
  if (IsKept(size)) {
    const size_t step = std::bit_floor(size) / 8;
    size = (size + step - 1) / step * step;
    std::lock_guard<std::mutex> hold(kept.mtx);
    const auto list = kept.bySize.find(size);
    if (list != kept.bySize.end()) return kept.TakeLocked(list) + 1;
    // Free a kept block of another size, or sizes that nobody asks for any more would fill the
    // room.
    if (kept.bytes + size > MaxKeptBytes) free(kept.TakeLocked(kept.bySize.begin()));
  }
  void* const memory = malloc(size);
  return memory ? new (memory) Head{size, nullptr} + 1 : nullptr;
}

void FreeRowBlock(void* block) {
  Head* const head = static_cast<Head*>(block) - 1;
  if (IsKept(head->size)) {
    std::lock_guard<std::mutex> hold(kept.mtx);
    if (kept.bytes + head->size <= MaxKeptBytes) {
      kept.bytes += head->size;
      head->next = std::exchange(kept.bySize[head->size], head);
      return;
    }
  }
  free(head);
}

}  // namespace vorl::fs
