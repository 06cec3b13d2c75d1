/*
 * Checks both kinds of buffer list against values worked out by hand or cut from a string. The
 * IovArray tests cover growth and who frees a buffer. The IOVHandler tests read ranges back by
 * copying and mapping, with offsets around empty entries and the borders of the 8192-byte buffers.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <numeric>
#include <string>
#include <vector>

#include "fs/server/common/iov_array.h"
#include "fs/server/common/iov_handler.h"

namespace vorl::fs {
namespace {

// The 9th and the 17th entry make the array grow, from 8 to 16 and then to 24.
TEST(IovArray, MovesToTheHeapAndKeepsItsEntries) {
  char buffers[20];
  IovArray array;
  for (int i = 0; i < 20; ++i) {
    array.AddIov(&buffers[i], i);
    ASSERT_EQ(array.niovs(), i + 1);
  }
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(array.iovs()[i].iov_base, &buffers[i]);
    EXPECT_EQ(array.iovs()[i].iov_len, static_cast<size_t>(i));
  }
  array.Clear();  // frees nothing, for the buffers aren't its own
  EXPECT_EQ(array.niovs(), 0);
}

TEST(IovArray, GivesBuffersAway) {
  IovArray array;
  for (int i = 0; i < 3; ++i) {
    array.AddIov(100);
    memset(array.iovs()[i].iov_base, i, 100);
  }
  char* taken = static_cast<char*>(array.iovs()[1].iov_base);
  array.ResetIov(1);
  EXPECT_EQ(array.iovs()[1].iov_base, nullptr);
  EXPECT_EQ(array.iovs()[1].iov_len, 0u);
  EXPECT_EQ(array.niovs(), 3);
  // Frees buffers 0 and 2. Entry 1 is null by now, so the taken buffer lives on and the test must
  // delete it.
  array.Clear();
  EXPECT_EQ(taken[99], 1);
  delete[] taken;

  array.AddIov(8);
  taken = static_cast<char*>(array.iovs()[0].iov_base);
  array.Reset();
  EXPECT_EQ(array.niovs(), 1);
  EXPECT_EQ(array.iovs()[0].iov_base, nullptr);
  delete[] taken;
}

std::string Text(size_t length) {
  std::string text(length, 0);
  // Gives 0, 3, 7, 11 and so on. Neighbours differ, so a copy that is off by one byte shows.
  for (size_t i = 0; i < length; ++i) text[i] = i * 31 >> 3;
  return text;
}

std::string Join(const std::vector<iovec>& pieces) {
  std::string text;
  for (const iovec& piece : pieces) text.append(static_cast<char*>(piece.iov_base), piece.iov_len);
  return text;
}

TEST(IOVHandler, AllocatesWholeBuffers) {
  struct Case {
    size_t bytes;
    std::vector<size_t> lengths;
  };
  const Case kCases[] = {{0, {}}, {1, {1}}, {8192, {8192}}, {20000, {8192, 8192, 3616}}};
  for (const Case& c : kCases) {
    IOVHandler handler;
    handler.AllocInit(c.bytes);
    std::vector<iovec> entries(8);
    int count;
    ASSERT_EQ(handler.Map(0, c.bytes, entries.data(), 8, &count), 0);
    ASSERT_EQ(count, static_cast<int>(c.lengths.size()));
    for (int i = 0; i < count; ++i) EXPECT_EQ(entries[i].iov_len, c.lengths[i]);
  }
}

// A list with empty entries in all places where they can lie.
TEST(IOVHandler, EveryRangeOfAList) {
  std::string text = Text(12);
  char* p = text.data();
  // Only three entries hold bytes (3, 1 and 8), so three pieces are enough for every range.
  const iovec kList[] = {{p, 0}, {p, 3}, {p + 3, 0}, {p + 3, 0}, {p + 3, 1}, {p + 4, 8}, {p, 0}};
  IOVHandler handler(kList, 7, text.size());
  for (size_t offset = 0; offset <= text.size(); ++offset) {
    for (size_t bytes = 0; offset + bytes <= text.size(); ++bytes) {
      const std::string expected = text.substr(offset, bytes);
      std::string out(bytes, 0);
      handler.CopyOut(out.data(), bytes, offset);
      EXPECT_EQ(out, expected);

      std::vector<iovec> pieces(3);
      int count = -1;
      // CopyOut has left the cursor behind the range, so Map has to seek back, unless the range is
      // empty.
      EXPECT_EQ(handler.Map(offset, bytes, pieces.data(), 3, &count), 0);
      pieces.resize(count);
      EXPECT_EQ(Join(pieces), expected);
      for (const iovec& piece : pieces) EXPECT_GT(piece.iov_len, 0u);
    }
  }
}

TEST(IOVHandler, CopiesBetweenLists) {
  const std::string text = Text(20000);
  IOVHandler handler;
  handler.AllocInit(text.size());
  handler.CopyIn(text.data(), 9000, 0);
  // The cursor already stands at 9000, which is 808 bytes into the second buffer, so this copy
  // doesn't seek.
  handler.CopyIn(text.data() + 9000, 11000, 9000);
  handler.SeekToOffset(8192);

  char a[10], b[9000], c[5];
  const iovec kLists[] = {{a, sizeof(a)}, {b, sizeof(b)}, {c, sizeof(c)}};
  // The range begins 5 bytes before the second buffer, so `a` is filled from two buffers. As 10 +
  // 9000 + 2 = 9012, `c` gets 2 of its 5 bytes.
  ASSERT_EQ(handler.CopyOutIovec(kLists, 3, 8187, 9012), 9012u);
  EXPECT_EQ(std::string(a, 10) + std::string(b, 9000) + std::string(c, 2), text.substr(8187, 9012));
  EXPECT_EQ(handler.CopyOutIovec(kLists, 1, 0, 9012), 10u);
}

TEST(IOVHandler, MapStopsWhenTheListIsFull) {
  IOVHandler handler;
  handler.AllocInit(20000);
  iovec pieces[2];
  int count;
  // The pieces would be 192, 8192 and 1616 bytes, one too many.
  EXPECT_EQ(handler.Map(8000, 10000, pieces, 2, &count), E2BIG);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(pieces[0].iov_len, 192u);
  // 192 + 8192 = 8384, which fills both entries exactly.
  EXPECT_EQ(handler.Map(8000, 8384, pieces, 2, &count), 0);
}

}  // namespace
}  // namespace vorl::fs
