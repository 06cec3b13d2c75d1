#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/compress/compressor.h"

namespace vorl::fs {

// Hands zlib its memory, piece by piece, from an arena of fixed size. Nothing
// goes back: the arena is whole again at the next Init.
struct MemInfo {
  void Init(uint8_t* arena, int32_t length);
  void DeInit() const;  // everything was given back

  // zlib's allocation functions, with the MemInfo as their opaque pointer.
  // Null when too little is left, which zlib reports.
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
  // A compressed block in one piece. Also holds what no codec could shrink.
  uint8_t ioBuf[9216];
};

// The calling thread's own, made at its first call and freed when it ends.
CompressorScratchMem* CreateCompressScratchMem();

}  // namespace vorl::fs
