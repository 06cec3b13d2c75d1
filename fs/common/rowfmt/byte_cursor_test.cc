/*
 * Checks the edges of reading, passing on and collecting bytes: a failed read leaves the position
 * alone, and a sink that has once overflowed takes nothing more.
 */
#include "fs/common/rowfmt/byte_cursor.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

TEST(ByteReader, StaysWhereItIsWhenTheInputEnds) {
  for (const bool partial : {false, true}) {
    ByteReader in("abc", 3, partial);
    uint32_t word = 7;
    EXPECT_EQ(in.Read(&word, 4), partial ? 999 : 22);
    EXPECT_EQ(in.Take(4), nullptr);
    EXPECT_EQ(in.i, 0u);
    int64_t number;
    // Fewer than 8 bytes are left, so ReadUint copies just three into a zeroed number.
    EXPECT_EQ(in.ReadUint(3, &number), 0);
    EXPECT_EQ(number, 0x636261);
    EXPECT_EQ(in.Left(), 0u);
  }
}

TEST(ByteWriter, HandsOnEachPiece) {
  int calls = 0;
  ByteWriter writer([](void* count, const uint8_t*, uint64_t) { ++*static_cast<int*>(count); },
                    &calls);
  writer.Write("12345", 5);
  writer.Write("678", 3);
  EXPECT_EQ(writer.curOffset, 8u);
  EXPECT_EQ(calls, 2);
}

TEST(BufferSink, KeepsToItsBuffer) {
  char buffer[6] = "-----";
  // The sink may use 4 of the 6 bytes: after "abc" one is free, so "de" is dropped whole.
  BufferSink sink(buffer, 4);
  ByteWriter writer(AppendBytes, &sink);
  writer.Write("abc", 3);
  EXPECT_FALSE(sink.overflowed);
  writer.Write("de", 2);
  writer.Write("f", 1);  // would fit, but not behind what is missing
  EXPECT_TRUE(sink.overflowed);
  EXPECT_STREQ(buffer, "abc--");
}

}  // namespace
}  // namespace vorl::fs
