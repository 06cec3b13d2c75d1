#include "fs/client/fileclient/cc/core/busy_mark.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>
#include <thread>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

// Work of one server, for a pool with a single thread for each.
struct Item final : WorkItem {
  explicit Item(std::function<void()> work) : work(std::move(work)) {}
  ServerName Server() override { return 8; }
  void Run(JNIEnv**) override { work(); }
  const std::function<void()> work;
};

TEST(BusyMark, KeepsItsRequestApartFromItsServersOtherWork) {
  ManualClock clock;
  BusyPlaces places;
  std::latch waits(1), end(1), done(1);
  Item busy([&] {
    BusyMark mark(places);
    mark.Set(1);
    waits.count_down();
    end.wait();
  });
  Item other([&] { done.count_down(); });
  WorkerPool pool({});
  pool.Start(1, 1 << 20);
  pool.Enq(&busy, 0);
  waits.wait();
  clock.Advance(WorkerPool::OverdueMillis);
  pool.Enq(&other, 0);
  done.wait();
  EXPECT_EQ(pool.numSlowServers(), 1);
  end.count_down();
  while (pool.numSlowServers() > 0) std::this_thread::yield();  // it is forgotten at once
}

}  // namespace
}  // namespace vorl::fs
