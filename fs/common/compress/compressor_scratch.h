#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/compress/compressor.h"

namespace vorl::fs {

// Gives zlib its memory, piece by piece, from an arena of fixed size. Memory
// that zlib frees can't be used again before the next Init.
struct MemInfo {
  void Init(uint8_t* arena, int32_t length);
  void DeInit() const;  // asserts that zlib has freed all pieces

  // zlib's allocation functions, with the MemInfo as their opaque pointer.
  // DumbAlloc answers null if too little is left, and zlib reports that.
  static void* DumbAlloc(void* memInfo, unsigned items, unsigned size);
  static void DumbFree(void* memInfo, void* piece);

  uint8_t* scratch_;
  uint8_t* curr_;
  int32_t numAllocs_;
  int32_t numFrees_;
  int32_t len_;
  int32_t left_;
};

struct ZLIBScratchMem {
  MemInfo mi;
  uint8_t scratch[71680];
};

// What one compression or decompression needs besides its arguments.
struct alignas(16) CompressorScratchMem {
  union {
    uint16_t lzfTable[8192];  // positions in the block, by hash
    ZLIBScratchMem zlib;
  };
  // A compressed block in one piece. Also has room for a block that compression
  // has made longer.
  uint8_t ioBuf[9216];
};

// Answers the calling thread's own scratch memory, which is made at its first
// call and freed when the thread ends.
CompressorScratchMem* CreateCompressScratchMem();

}  // namespace vorl::fs
