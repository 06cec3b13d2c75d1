#include "fs/client/fileclient/cc/data/uncalled_bytes.h"

#include <gtest/gtest.h>

#include "fs/common/host/call_frame.h"
#include "fs/common/manual_clock.h"
#include "fs/common/scarce_memory_testing.h"

namespace vorl::fs {
namespace {

constexpr uint64_t MiB = 1 << 20;

// Each pause ends at once, after a call of `meanwhile`.
class PausesClock : public ManualClock {
 public:
  bool IdleUntil(std::unique_lock<std::mutex>&, std::condition_variable&, uint64_t deadline,
                 const std::function<bool()>& done) override {
    if (done()) return true;
    Advance(deadline - SteadyMillis());
    ++pauses_;
    if (meanwhile_) meanwhile_();
    return done();
  }

  int pauses_ = 0;
  std::function<void()> meanwhile_;
};

class UncalledBytesTest : public testing::Test {
 protected:
  // Waits until at most `limit` bytes count, those of `unsent_` included. Answers for how long.
  uint64_t Await(uint64_t limit) {
    const uint64_t before = clock_.SteadyMillis();
    bytes_.AwaitRoom(lock_, changed_, [&] { return unsent_ + bytes_.counted() <= limit; }, MiB);
    return clock_.SteadyMillis() - before;
  }

  PausesClock clock_;
  std::mutex mtx_;
  std::unique_lock<std::mutex> lock_{mtx_};
  std::condition_variable changed_;
  uint64_t unsent_ = 0;
  UncalledBytes bytes_;
};

// The more bytes are excused, the longer the next pauses. So memory grows slowly.
TEST_F(UncalledBytesTest, EndEachWaitThoughNoCallbackReturns) {
  bytes_.Add(10 * MiB);
  EXPECT_LT(Await(MiB), 1000u);
  bytes_.Add(50 * MiB);
  const uint64_t millis = Await(MiB);
  EXPECT_GT(millis, 10000u);
  EXPECT_LT(millis, 20000u);
}

// If the wait failed, others in line would stay behind this thread for good.
TEST_F(UncalledBytesTest, NeedNoMemoryToWait) {
  bytes_.Add(10 * MiB);
  allocationsLeft = 0;
  const int err = CodeOf([&] { return Await(MiB), 0; });
  allocationsLeft = INT64_MAX;
  EXPECT_EQ(0, err);
}

TEST_F(UncalledBytesTest, KeepTheLimitWhileThreadsFindRoom) {
  bytes_.Add(10 * MiB);
  clock_.meanwhile_ = [&] {
    if (clock_.pauses_ < 100) return Await(10 * MiB), void();  // another thread
    bytes_.Remove(9 * MiB);
  };
  Await(MiB);
  EXPECT_EQ(100, clock_.pauses_);
  EXPECT_EQ(0u, bytes_.excused());
}

TEST_F(UncalledBytesTest, KeepTheLimitWhileCallbacksReturn) {
  bytes_.Add(10 * MiB);
  clock_.meanwhile_ = [&] { bytes_.Remove(clock_.pauses_ < 100 ? 1 : 9 * MiB); };
  Await(MiB);
  EXPECT_EQ(100, clock_.pauses_);
  EXPECT_EQ(0u, bytes_.excused());
}

// Rows without callbacks have no bytes here. They say nothing about callbacks that are stuck.
TEST_F(UncalledBytesTest, EndEachWaitThoughRowsWithoutCallbacksEnd) {
  bytes_.Add(10 * MiB);
  clock_.meanwhile_ = [&] { bytes_.Remove(0); };
  EXPECT_LT(Await(MiB), 1000u);
}

// A few other threads may follow. But if many did, the memory would grow.
TEST_F(UncalledBytesTest, EndEachWaitThoughCallbacksWriteAsMuchAsReturns) {
  const struct {
    uint64_t returned, unsent;
    int pauses;
  } cases[] = {{MiB / 10, 0, 11}, {5 * MiB, 0, 1}, {5 * MiB, 9 * MiB, 1}};
  for (const auto& one : cases) {
    bytes_ = {};
    bytes_.Add(20 * MiB);
    bytes_.Remove(10 * MiB);  // what has returned before doesn't count
    unsent_ = one.unsent;
    clock_.meanwhile_ = [&] {
      bytes_.Remove(one.returned);
      bytes_.Add(one.returned);
    };
    clock_.pauses_ = 0;
    Await(5 * MiB);
    EXPECT_EQ(one.pauses, clock_.pauses_);
  }
}

// The same, and all room is taken by bytes that have no answer yet.
TEST_F(UncalledBytesTest, LetThreadsInOneByOne) {
  unsent_ = 2 * MiB;
  bytes_.Add(MiB);
  clock_.meanwhile_ = [&] {
    bytes_.Remove(MiB / 10);
    bytes_.Add(MiB / 10);
    if (clock_.pauses_ == 1) Await(MiB);  // another thread
  };
  Await(MiB);
  EXPECT_EQ(22, clock_.pauses_);
}

TEST_F(UncalledBytesTest, ExcuseNothingThatWaitsForAServer) {
  unsent_ = 2 * MiB;
  bytes_.Add(MiB / 2);
  clock_.meanwhile_ = [&] {
    if (clock_.pauses_ == 100) unsent_ = 0;
  };
  Await(MiB);
  EXPECT_EQ(100, clock_.pauses_);
}

// Writers are mostly faster than callbacks, so the bytes that wait never become few by themselves.
TEST_F(UncalledBytesTest, GetTheirLimitBackWhenCallbacksReturn) {
  bytes_.Add(20 * MiB);
  Await(MiB);
  for (int i = 0; i < 40; ++i) {
    bytes_.Remove(MiB);
    bytes_.Add(MiB);
  }
  EXPECT_EQ(0u, bytes_.excused());
}

}  // namespace
}  // namespace vorl::fs
