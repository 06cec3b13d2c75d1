#include "fs/client/fileclient/cc/libhbase/open_puts.h"

#include <gtest/gtest.h>

#include "fs/common/host/background_thread.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

// Each pause ends at once, after a call of `meanwhile_`.
class PausesClock : public ManualClock {
 public:
  bool IdleUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& wake,
                 uint64_t deadline, const std::function<bool()>& done) override {
    if (IsThreadOfLibrary()) return ManualClock::IdleUntil(lock, wake, deadline, done);
    if (done()) return true;
    longest_ = std::max(longest_, deadline - SteadyMillis());
    Advance(deadline - SteadyMillis());
    ++pauses_;
    lock.unlock();
    if (meanwhile_) meanwhile_();
    lock.lock();
    return done();
  }

  int pauses_ = 0;
  uint64_t longest_ = 0;
  std::function<void()> meanwhile_;
};

// A callback is due, for its pool has no thread yet.
class OpenPutsTest : public testing::Test {
 protected:
  struct Callback final : WorkItem {
    ServerName Server() override { return NoServer; }
    void Run(JNIEnv**) override {}
  };

  OpenPutsTest() {
    pool_.Enq(&callback_, 0);
    Send(OpenPuts::Most);
  }
  ~OpenPutsTest() override { EXPECT_EQ(0, pool_.Start(1, DefaultStack)); }

  void Send(int count) {
    while (count-- > 0) puts_.NoteSent();
  }
  void CallBack(int count) {
    while (count-- > 0) puts_.NoteCalledBack();
  }

  PausesClock clock_;
  Callback callback_;
  WorkerPool pool_{{.limit = 0}};
  OpenPuts puts_{&pool_};
};

TEST_F(OpenPutsTest, WaitForSlowCallbacks) {
  EXPECT_EQ(0, clock_.pauses_);
  clock_.meanwhile_ = [this] { CallBack(2); };
  Send(10'000);
  EXPECT_EQ(5'000, clock_.pauses_);
}

TEST_F(OpenPutsTest, GoOnIfNoCallbackReturns) {
  const uint64_t before = clock_.SteadyMillis();
  Send(1);
  EXPECT_LT(clock_.SteadyMillis() - before, 100u);
  for (int i = 0; i < 10'000; ++i) {
    Send(10);
    clock_.Advance(1);
  }
  EXPECT_LT(clock_.SteadyMillis() - before, 30'000u);

  // Once the callbacks have caught up, the pauses are short again.
  CallBack(120'000);
  clock_.Advance(10'000);
  clock_.longest_ = 0;
  Send(20'000);
  EXPECT_EQ(clock_.longest_, 20u);
}

TEST_F(OpenPutsTest, GetTheirLimitBackWhenCallbacksReturn) {
  Send(1000);
  EXPECT_EQ(clock_.pauses_, 1);
  clock_.Advance(1000);
  int returned = 0;
  clock_.meanwhile_ = [&] {
    CallBack(16);
    returned += 16;
  };
  Send(3000);
  EXPECT_GE(returned, 4000);
}

// The sender holds a lock that the callbacks need.
TEST_F(OpenPutsTest, MakeShortPausesIfCallbacksReturnOnlyBetweenThem) {
  for (int i = 0; i < 10'000; ++i) {
    Send(10);
    CallBack(1);
    clock_.Advance(1);
  }
  EXPECT_GT(clock_.pauses_, 10);
  EXPECT_LE(clock_.longest_, 40u);
}

// They write to a disk that now and then does nothing for 200 ms.
TEST_F(OpenPutsTest, WaitForCallbacksThatSometimesStop) {
  uint64_t end = clock_.SteadyMillis();
  int returned = 0;
  clock_.meanwhile_ = [&] {
    if (clock_.SteadyMillis() < end) return;
    CallBack(16);
    returned += 16;
    if (returned % 1600 == 0) end = clock_.SteadyMillis() + 200;
  };
  Send(50'000);
  EXPECT_LT(50'000 - returned, 1000);
}

// One returns each second, and ten puts are sent in a millisecond.
TEST_F(OpenPutsTest, WaitForVerySlowCallbacks) {
  const uint64_t start = clock_.SteadyMillis();
  int returned = 0;
  clock_.meanwhile_ = [&] {
    const int due = (clock_.SteadyMillis() - start) / 1000 - returned;
    CallBack(due);
    returned += due;
  };
  for (int i = 0; i < 10'000; ++i) {
    Send(10);
    clock_.Advance(1);
    clock_.meanwhile_();
  }
  EXPECT_LT(100'000 - returned, 60'000);
}

TEST_F(OpenPutsTest, GoOnThoughCallbacksPutAsMuchAsReturns) {
  clock_.meanwhile_ = [this] {
    BackgroundThread worker;
    const auto putAgain = [this] {
      for (int i = 0; i < 100; ++i) {
        puts_.NoteSent();
        puts_.NoteCalledBack();
      }
    };
    ASSERT_EQ(0, StartBackgroundThread(putAgain, &worker));
    worker.join();
  };
  Send(1);
  EXPECT_EQ(11, clock_.pauses_);
}

}  // namespace
}  // namespace vorl::fs
