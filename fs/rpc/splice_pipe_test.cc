/*
 * Checks how vectors are cut at page boundaries, and that a stream sent through a SplicePipe
 * arrives whole and in order. The first test only computes with StartsWithPages; the second writes
 * to a socket pair and reads from it in turn, in one thread.
 */
#include "fs/rpc/splice_pipe.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <vector>

#include "fs/common/stats.h"

namespace vorl::fs {
namespace {

constexpr size_t Page = SplicePipe::PageSize;

struct Memory {
  alignas(Page) char bytes[600 * Page];
};

TEST(SplicePipe, FindsPages) {
  static Memory memory;
  // The sizes of the pieces in which vectors of (offset, length) are sent: "P" stands before whole
  // pages, "p" before other bytes.
  const auto pieces = [](const std::vector<std::pair<size_t, size_t>>& vectors) {
    std::vector<iovec> left;
    for (const auto& [offset, length] : vectors) left.push_back({memory.bytes + offset, length});
    std::string out;
    while (!left.empty()) {
      // StartsWithPages changes its vectors, so it gets a copy, and `left` keeps what is still to
      // be sent.
      std::vector<iovec> now = left;
      int count = now.size();
      out += StartsWithPages(now.data(), &count) ? " P" : " p";
      size_t size = 0;
      for (int i = 0; i < count; ++i) size += now[i].iov_len;
      out += std::to_string(size);
      while (size > 0) {
        const size_t take = std::min(size, left[0].iov_len);
        left[0] = {static_cast<char*>(left[0].iov_base) + take, left[0].iov_len - take};
        size -= take;
        if (left[0].iov_len == 0) left.erase(left.begin());
      }
    }
    return out;
  };
  EXPECT_EQ(pieces({{Page - 100, 10'000}}), " p100 P8192 p1708");
  EXPECT_EQ(pieces({{0, 2 * Page}, {8 * Page, Page}}), " P12288");
  // The single byte behind the first page goes alone, because the next vector starts with a whole
  // page.
  EXPECT_EQ(pieces({{0, Page + 1}, {8 * Page, Page}}), " P4096 p1 P4096");
  // The first vector is a page long but starts at offset 1, so it covers no whole page: 4096 + 50
  // = 4146.
  EXPECT_EQ(pieces({{1, Page}, {2, 50}}), " p4146");
  EXPECT_EQ(pieces({{0, 100}, {Page, Page - 1}}), " p4195");
}

TEST(SplicePipe, WritesWhatASocketTakes) {
  static Memory memory;
  // 7 * 4096 is a multiple of 256, so without i / Page all pages would be alike and swapped ones
  // wouldn't be noticed.
  for (size_t i = 0; i < sizeof memory.bytes; ++i) memory.bytes[i] = i * 7 + i / Page;
  int pair[2];
  // Neither end may block, since the same thread has to read to make room for the next write.
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, pair), 0);
  char head[] = "head";
  const std::string wanted = head + std::string(memory.bytes + 50, sizeof memory.bytes - 50);
  const uint64_t splicedBefore = serverStats->rpc.splicedBytes;

  SplicePipe pipe;
  size_t written = 0;
  std::string got;
  while (got.size() < wanted.size()) {
    if (written < wanted.size()) {
      const bool headLeft = written == 0;
      // The stream is 4 bytes of head and then the memory from offset 50. After 4050 bytes
      // written, the offset is 50 + 4046 = 4096, the first page boundary.
      const size_t offset = 50 + (headLeft ? 0 : written - 4);
      iovec data = {memory.bytes + offset, sizeof memory.bytes - offset};
      iovec iov[] = {{head, 4}, data};
      const ssize_t n =
          headLeft ? pipe.Write(pair[0], iov, 2, 1) : pipe.Write(pair[0], &data, 1, 0);
      if (n > 0) written += n;
      if (n < 0) {
        ASSERT_EQ(errno, EAGAIN);
      }
    }
    char some[10'000];
    const ssize_t n = read(pair[1], some, sizeof some);
    if (n > 0) got.append(some, n);
  }
  EXPECT_TRUE(got == wanted);
  // The 4046 bytes before the first boundary are sent by copying, and the other 599 pages go
  // through the pipe.
  EXPECT_EQ(serverStats->rpc.splicedBytes - splicedBefore, sizeof memory.bytes - Page);
  close(pair[0]);
  close(pair[1]);
}

}  // namespace
}  // namespace vorl::fs
