#include "fs/client/fileclient/cc/libhbase/open_puts.h"

#include <gtest/gtest.h>

#include "fs/common/host/background_thread.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

// Each sleep ends at once, after a call of `meanwhile_`.
class SleepsClock : public ManualClock {
 public:
  void SleepFor(uint64_t millis) override {
    Advance(millis);
    if (meanwhile_) meanwhile_();
  }

  std::function<void()> meanwhile_;
};

// Too many callbacks are due, for their pool has no thread yet.
class OpenPutsTest : public testing::Test {
 protected:
  struct Callback final : WorkItem {
    ServerName Server() override { return NoServer; }
    void Run(JNIEnv**) override {}
  };

  OpenPutsTest() { pool_.Enq(&callback_, 0); }
  ~OpenPutsTest() override { EXPECT_EQ(0, pool_.Start(1, DefaultStack)); }

  // Answers for how many milliseconds the sends have waited.
  uint64_t Send(int count) {
    const uint64_t before = clock_.SteadyMillis();
    while (count-- > 0) puts_.NoteSent();
    return clock_.SteadyMillis() - before;
  }

  SleepsClock clock_;
  Callback callback_;
  WorkerPool pool_{{.limit = 0}};
  OpenPuts puts_{&pool_};
};

TEST_F(OpenPutsTest, WaitForOneCallbackEach) {
  for (const int atOnce : {1, 100}) {
    clock_.meanwhile_ = [&] {
      for (int i = 0; i < atOnce; ++i) puts_.NoteCalledBack();
    };
    EXPECT_EQ(10'000u / atOnce, Send(10'000));
  }
}

// The sender may hold a lock that the callbacks need.
TEST_F(OpenPutsTest, GoOnIfNoCallbackReturns) {
  EXPECT_EQ(500u, Send(OpenPuts::LetInAtOnce));
  EXPECT_EQ(500u, Send(1));
}

TEST_F(OpenPutsTest, GoOnIfCallbacksStopBeforeTheyLetSendsIn) {
  BackgroundThread worker;
  ASSERT_EQ(0, StartBackgroundThread([&] { EXPECT_EQ(0u, Send(100)); }, &worker));
  worker.join();
  int millis = 0;
  clock_.meanwhile_ = [&] {
    if (++millis <= 100) puts_.NoteCalledBack();
  };
  EXPECT_EQ(500u, Send(OpenPuts::LetInAtOnce));
}

TEST_F(OpenPutsTest, WaitAlsoAfterManyQuickCallbacks) {
  for (int i = 0; i < OpenPuts::MostDue; ++i) puts_.NoteCalledBack();
  EXPECT_EQ(500u, Send(OpenPuts::LetInAtOnce));
}

// A callback may put another row, and waits for no room. So its return lets nobody in.
TEST_F(OpenPutsTest, WaitLongerIfCallbacksPutRows) {
  const struct {
    int returned, put;  // in each millisecond
    uint64_t millis;    // that 2000 sends wait
  } cases[] = {{2, 1, 2000}, {100, 50, 40}, {1, 1, 1000}, {1, 2, 1000}};
  for (const auto& one : cases) {
    clock_.meanwhile_ = [&] {
      for (int i = 0; i < one.returned; ++i) puts_.NoteCalledBack();
      BackgroundThread worker;
      ASSERT_EQ(0, StartBackgroundThread([&] { EXPECT_EQ(0u, Send(one.put)); }, &worker));
      worker.join();
    };
    EXPECT_EQ(one.millis, Send(2000)) << one.returned << ", " << one.put;
  }
}

}  // namespace
}  // namespace vorl::fs
