/*
 * Checks the arena by what it takes and gives: how many bytes its blocks hold after given
 * requests, the alignment of pieces, a new start after FreeMem, and the debug counters. Each test
 * makes its own arena, but the counters and their switch belong to the whole process. The last
 * test covers the copies of strings that StringRef puts into an arena.
 */
#include "fs/common/arena.h"

#include <gtest/gtest.h>

#include "fs/common/string_ref.h"

namespace vorl::fs {
namespace {

TEST(Arena, TakesBlocksAsRequestsNeedThem) {
  struct Case {
    const char* what;
    int blockSize;
    std::vector<size_t> requests;
    size_t memory;
  };
  // Four requests of 1000 fit into 4096 bytes and the fifth doesn't, hence 8192. In the third case
  // 3100 bytes are in use when 1025 come and get memory of exactly their size; the 900 after them
  // still fit into the first block.
  const Case kCases[] = {
      {"nothing for 0 bytes", 4096, {0}, 0},
      {"five of 1000 need a second block", 4096, {1000, 1000, 1000, 1000, 1000}, 8192},
      {"a large one leaves the current block in use",
       4096,
       {1000, 1000, 1000, 100, 1025, 900},
       4096 + 1025},
      {"1024 is not large", 4096, {1024, 1024, 1024, 1024}, 4096},
      {"more than a small block holds", 512, {600, 100}, 600 + 512},
      {"block size is at most 4096", 100000, {1}, 4096},
  };
  for (const Case& c : kCases) {
    Arena arena(ArenaDbg::TagPut, c.blockSize);
    for (size_t bytes : c.requests) {
      void* p = arena.Allocate(bytes);
      ASSERT_EQ(p == nullptr, bytes == 0) << c.what;
      // Writes to the whole piece, so that a memory checker can notice one that is too short.
      if (p) memset(p, 0xA5, bytes);
    }
    EXPECT_EQ(arena.blocksMemSz(), c.memory) << c.what;
  }
}

TEST(Arena, AlignsAcrossTheEndOfABlock) {
  Arena arena;
  // Pieces of 1 to 7 bytes put the position off by changing amounts before each aligned request.
  // Together the requests need many blocks, so that aligned pieces also come up near a block's
  // end.
  for (int i = 1; i < 3000; ++i) {
    memset(arena.Allocate(i % 7 + 1), 1, i % 7 + 1);
    void* p = arena.AllocateAligned(i % 61 + 1);
    ASSERT_EQ(reinterpret_cast<uintptr_t>(p) % 8, 0u);
    memset(p, 2, i % 61 + 1);
  }
  EXPECT_EQ(arena.AllocateAligned(0), nullptr);
}

TEST(Arena, ServesAgainAfterFreeMem) {
  Arena arena(ArenaDbg::TagMisc, 512);
  arena.Allocate(100);
  arena.FreeMem();
  EXPECT_EQ(arena.blocksMemSz(), 0u);
  arena.Allocate(100);
  // The block after FreeMem has 4096 bytes, not the 512 that the constructor was given.
  EXPECT_EQ(arena.blocksMemSz(), 4096u);
}

TEST(Arena, CountsWhileAskedTo) {
  ArenaDbg::MemDebugEnabled = true;
  {
    Arena arena(ArenaDbg::TagSpill);
    arena.Allocate(1);
    EXPECT_EQ(ArenaDbg::AllocCnt[ArenaDbg::TagSpill], 1);
    // Whole blocks are counted: a request of 1 byte shows as one allocation of 4096.
    EXPECT_EQ(ArenaDbg::AllocByteCnt[ArenaDbg::TagSpill], 4096);
  }
  EXPECT_EQ(ArenaDbg::AllocCnt[ArenaDbg::TagSpill], 0);
  EXPECT_EQ(ArenaDbg::AllocByteCnt[ArenaDbg::TagSpill], 0);
  ArenaDbg::MemDebugEnabled = false;
}

TEST(Arena, MarksItselfWhenDestroyed) {
  alignas(Arena) char memory[sizeof(Arena)];
  auto* arena = new (memory) Arena(ArenaDbg::TagPut);
  arena->~Arena();
  EXPECT_EQ(arena->tag(), ArenaDbg::TagMax);
}

TEST(StringRef, CopiesEndInNul) {
  Arena arena;
  StringRef copy = StringRef::CopyMem(StringRef("a\0b", 3), &arena);
  EXPECT_EQ(copy.ToString(), std::string("a\0b", 3));
  EXPECT_EQ(copy.data_[3], '\0');
  // An empty string gives null data, and here even needs no arena.
  EXPECT_EQ(StringRef::CopyMem(StringRef("x", uint64_t{0}), nullptr).data_, nullptr);
}

}  // namespace
}  // namespace vorl::fs
