#include "fs/client/fileclient/cc/paths/read_policy.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace vorl::fs {
namespace {

constexpr uint64_t K = 1024;

struct Stretch {
  uint64_t from, to;  // KiB
};

// Answers "reader:start*count", with the first two in KiB, or nothing if there is no window.
std::string Show(uint64_t reader, const Windows& windows) {
  if (windows.count == 0) return "";
  return std::to_string(reader) + ":" + std::to_string(windows.start / K) + "*" +
         std::to_string(windows.count) + " ";
}

TEST(SequentialPolicy, AsksForWindows) {
  const struct {
    const char* what;
    uint64_t chunk;
    std::vector<Stretch> runs;
    const char* windows;
  } kCases[] = {
      {"from 512 KiB on, two at a time", 0, {{0, 1600}}, "512:768*2 1024:1280*2 1536:1792*2 "},
      {"none to the chunk's end, and afresh", 1280, {{0, 2000}}, "512:768*1 1792:2048*1 "},
      {"small chunks", 512, {{0, 4096}}, ""},
      {"only at multiples of 64 KiB", 0, {{520, 600}}, "576:832*2 "},
      {"a reader who goes far back", 0, {{4096, 4200}, {1024, 1040}}, "4096:4352*2 1024:1280*2 "},
      {"not before he has shown himself", 0, {{4096, 4104}, {1024, 1040}}, "4096:4352*2 "},
  };
  for (const auto& c : kCases) {
    SequentialPolicy policy(c.chunk * K);
    std::string windows;
    for (const auto& run : c.runs) {
      for (uint64_t at = run.from; at < run.to; at += 4) {
        windows += Show(at, policy.updateReadAhead(at * K));
      }
    }
    EXPECT_EQ(windows, c.windows) << c.what;
  }
}

TEST(WindowPolicy, AsksForWindowsOrGoesAround) {
  const struct {
    const char* what;
    uint64_t chunk;
    std::vector<Stretch> runs;
    const char* windows;
    int around;
  } kCases[] = {
      {"after two full windows",
       0,
       {{0, 4096}},
       "2432:3072*2 2560:3584*2 3456:4096*2 3584:4608*2 ",
       0},
      {"in any order", 0, {{512, 1024}, {0, 512}, {1024, 2560}}, "2432:3072*2 ", 0},
      {"a block twice counts once", 0, {{0, 2304}, {2048, 2304}}, "", 0},
      {"not into the next chunk", 4096, {{0, 4096}}, "2432:3072*2 2560:3584*1 ", 0},
      {"three scattered", 0, {{9000, 9001}, {20000, 20001}, {5000, 5001}}, "", 0},
      {"four scattered", 0, {{9000, 9001}, {20000, 20001}, {5000, 5001}, {7000, 7001}}, "", 1},
      {"back to the cache after two full windows behind the next",
       0,
       {{9000, 9001}, {20000, 20001}, {5000, 5001}, {30720, 34304}},
       "34176:34816*2 ",
       23},
  };
  for (const auto& c : kCases) {
    WindowPolicy policy(c.chunk * K);
    std::string windows;
    int around = 0;
    for (const auto& run : c.runs) {
      for (uint64_t at = run.from; at < run.to; at += 128) {
        const WindowPolicy::Advice advice = policy.updateReadAhead(at * K);
        windows += Show(at, advice.ahead);
        around += advice.aroundCache;
        EXPECT_EQ(policy.skipCache(), advice.aroundCache) << c.what;
      }
    }
    EXPECT_EQ(windows, c.windows) << c.what;
    EXPECT_EQ(around, c.around) << c.what;
  }
}

TEST(ReadAheadSessions, StopAtTheLimitAndAtZero) {
  EXPECT_FALSE(TakeReadAheadSession());
  SetMaxReadAheadSessions(1);
  ReturnReadAheadSession();
  EXPECT_TRUE(TakeReadAheadSession());
  EXPECT_FALSE(TakeReadAheadSession());
  ReturnReadAheadSession();
  EXPECT_TRUE(TakeReadAheadSession());
}

}  // namespace
}  // namespace vorl::fs
