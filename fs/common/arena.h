#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "fs/common/assert.h"

namespace vorl::fs {

// Counts the arenas and their memory by what they are used for. Counts only while `MemDebugEnabled`
// is on; the library leaves it off.
struct ArenaDbg {
  enum Id {
    TagMisc,
    TagPut,
    TagLogWriter,
    TagMemIndex,
    TagBucketRec,
    TagSpill,
    TagPrefetchScanner,
    TagColSet,
    TagValueCache,
    TagSpillGet,
    TagSpillScan,
    TagQuibra,
    TagMax
  };

  static const char* const Names[TagMax];
  static bool MemDebugEnabled;
  static std::atomic<int64_t> AllocCnt[TagMax];      // live arenas
  static std::atomic<int64_t> AllocByteCnt[TagMax];  // bytes of their blocks
};

// Memory for the short-lived data of one request: handed out piece by piece, freed all at once.
//
// Only one thread may use an arena at a time. Its pieces live until FreeMem is called or the arena
// is destroyed.
class Arena {
 public:
  Arena() : Arena(ArenaDbg::TagMisc) {}
  explicit Arena(int tag, int blockSize = MaxBlockSize);
  ~Arena();

  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // Null for 0 bytes. The memory is neither aligned nor cleared.
  void* Allocate(size_t bytes) {
    if (bytes > allocBytesLeft_ || bytes == 0) return AllocateSlow(bytes);
    return Take(bytes);
  }

  // Like Allocate, but the memory is aligned to 8 bytes.
  void* AllocateAligned(size_t bytes) {
    const size_t padding = -reinterpret_cast<uintptr_t>(allocPtr_) & (Alignment - 1);
    if (bytes == 0 || padding > allocBytesLeft_ || bytes > allocBytesLeft_ - padding) {
      return AllocateSlow(bytes);
    }
    Take(padding);
    return Take(bytes);
  }

  void FreeMem();

  // Code that keeps several arenas can link them into a list with these two.
  void setNext(Arena* next) { next_ = next; }
  Arena* getNext() const { return next_; }

  size_t blocksMemSz() const { return blocksMemSz_; }
  int tag() const { return tag_; }

 private:
  static constexpr int MaxBlockSize = 4096;
  static constexpr size_t LargeRequest = 1024;  // a larger request gets a block of its own
  static constexpr size_t Alignment = 8;

  // Stands in front of the memory that it describes.
  struct alignas(16) Block {
    Block* prev;
    size_t len;
  };

  void* Take(size_t bytes) {
    uint8_t* p = allocPtr_;
    allocPtr_ += bytes;
    allocBytesLeft_ -= bytes;
    return p;
  }
  void* AllocateSlow(size_t bytes);
  uint8_t* NewBlock(size_t bytes);

  Block* blocks_ = nullptr;  // the newest block, linked to the older ones
  int blockSize_;
  int tag_;
  size_t blocksMemSz_ = 0;
  uint8_t* allocPtr_ = nullptr;  // the free part of the current standard block
  size_t allocBytesLeft_ = 0;
  Arena* next_ = nullptr;
};

}  // namespace vorl::fs
