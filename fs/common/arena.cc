/*
 * Gets memory in blocks, chains them from newest to oldest, and frees the whole chain at once.
 * Small requests share a standard block, while large ones get their own.
 */
#include "fs/common/arena.h"

#include <algorithm>
#include <new>

namespace vorl::fs {

// The order must match ArenaDbg::Id, whose values index this table.
const char* const ArenaDbg::Names[TagMax] = {
    "TagMisc",       "TagPut",      "TagLogWriter",       "TagMemIndex",
    "TagBucketRec",  "TagSpill",    "TagPrefetchScanner", "TagColSet",
    "TagValueCache", "TagSpillGet", "TagSpillScan",       "TagQuibra",
};
bool ArenaDbg::MemDebugEnabled = false;
std::atomic<int64_t> ArenaDbg::AllocCnt[TagMax];
std::atomic<int64_t> ArenaDbg::AllocByteCnt[TagMax];

Arena::Arena(int tag, int blockSize) : blockSize_(std::min(blockSize, MaxBlockSize)), tag_(tag) {
  // The flag must not change while an arena lives, or the counts no longer balance.
  if (ArenaDbg::MemDebugEnabled) ++ArenaDbg::AllocCnt[tag_];
}

Arena::~Arena() {
  FreeMem();
  if (ArenaDbg::MemDebugEnabled) --ArenaDbg::AllocCnt[tag_];
  // Marks the arena as destroyed, which a memory dump shows. The compiler would
  // drop a plain store.
  static_cast<volatile int&>(tag_) = ArenaDbg::TagMax;
}

void* Arena::AllocateSlow(size_t bytes) {
  if (bytes == 0) return nullptr;
  // The current block stays in use: with 100 bytes left, a request for 2000 leaves them available,
  // but one for 200 starts a new block and abandons them.
  if (bytes > LargeRequest || bytes > static_cast<size_t>(blockSize_)) return NewBlock(bytes);
  allocPtr_ = NewBlock(blockSize_);
  allocBytesLeft_ = blockSize_;
  return Take(bytes);
}

uint8_t* Arena::NewBlock(size_t bytes) {
  auto* block = static_cast<Block*>(::operator new(sizeof(Block) + bytes));
  *block = {blocks_, bytes};
  blocks_ = block;
  blocksMemSz_ += bytes;
  if (ArenaDbg::MemDebugEnabled) ArenaDbg::AllocByteCnt[tag_] += bytes;
  // The header takes 16 bytes, so the memory behind it keeps the alignment that AllocateAligned
  // needs.
  return reinterpret_cast<uint8_t*>(block + 1);
}

void Arena::FreeMem() {
  size_t freedBytes = 0;
  while (blocks_) {
    Block* block = blocks_;
    blocks_ = block->prev;
    freedBytes += block->len;
    ::operator delete(block);
  }
  VORL_ASSERT(freedBytes == blocksMemSz_);
  if (ArenaDbg::MemDebugEnabled) ArenaDbg::AllocByteCnt[tag_] -= freedBytes;
  blocksMemSz_ = 0;
  blockSize_ = MaxBlockSize;
  allocPtr_ = nullptr;
  allocBytesLeft_ = 0;
}

}  // namespace vorl::fs
