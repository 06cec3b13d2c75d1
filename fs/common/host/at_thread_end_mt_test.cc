#include "fs/common/host/at_thread_end.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace vorl::fs {
namespace {

std::atomic<int> numCalled;
constinit thread_local AtThreadEnd count([] { ++numCalled; });

// Another function that runs at the thread's end. It uses `count` again.
constinit thread_local bool hasCleanedUp = false;
constinit thread_local AtThreadEnd cleanUp([] { hasCleanedUp = count.Arm(); });

TEST(AtThreadEnd, CallsWhatItsThreadHasArmedOnceAndAgainAfterLaterUse) {
  const struct {
    const char* what;
    std::vector<AtThreadEnd* (*)()> armed;
    int calls;
  } cases[] = {
      {"nothing armed", {}, 0},
      {"armed twice", {[] { return &count; }, [] { return &count; }}, 1},
      {"used again before its turn", {[] { return &count; }, [] { return &cleanUp; }}, 1},
      {"used again after its turn", {[] { return &cleanUp; }, [] { return &count; }}, 2},
  };
  for (const auto& c : cases) {
    numCalled = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&c] {
        for (const auto each : c.armed) EXPECT_TRUE(each()->Arm());
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(numCalled, 4 * c.calls) << c.what;
  }
}

}  // namespace
}  // namespace vorl::fs
