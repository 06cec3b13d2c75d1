#include "fs/common/dispatch.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

// Work that writes its number into `ran` when it runs.
struct Item {
  GlobalDispatchWA wa;
  std::vector<int>* ran = nullptr;
  static void Run(void* arg, int err) { static_cast<Item*>(arg)->ran->push_back(err); }
};

// Each test has an instance of its own: queues live as long as the process.
class DispatchTest : public testing::Test {
 protected:
  DispatchTest() : instance_(++lastInstance_) {}
  ~DispatchTest() override { CpuQKey = 0; }

  void Be(int qid) { GlobalDispatch::SetMyCpuQid(qid, instance_); }

  // Queues work that writes down `number`, as sent by queue `fromQid`.
  void Send(int fromQid, int atQid, int number) {
    Be(fromQid);
    Item* item = NewItem();
    GlobalDispatch::ExecuteAt(atQid, Item::Run, item, number, 0, &item->wa);
  }
  void SendTimed(uint64_t afterMillis, int number) {
    Item* item = NewItem();
    GlobalDispatch::AddTimed(afterMillis, Item::Run, item, number, 0, &item->wa);
  }

  // Calls Dispatch once and answers the numbers of the work that ran.
  std::vector<int> Pass(int qid, int* more = nullptr) {
    Be(qid);
    const int result = GlobalDispatch::Dispatch(false);
    if (more) *more = result;
    return std::exchange(ran_, {});
  }

  const int instance_;

 private:
  Item* NewItem() {
    items_.push_back(std::make_unique<Item>());
    items_.back()->ran = &ran_;
    return items_.back().get();
  }

  static inline int lastInstance_ = 0;
  std::vector<std::unique_ptr<Item>> items_;
  std::vector<int> ran_;
};

const std::vector<int> kNothing;

std::vector<int> Numbers(int first, int last) {
  std::vector<int> numbers;
  for (int i = first; i <= last; ++i) numbers.push_back(i);
  return numbers;
}

TEST_F(DispatchTest, RpcQueueRuns31ItemsAPass) {
  for (int i = 1; i <= 40; ++i) Send(0, CpuQ_Rpc, i);
  int more = 0;
  EXPECT_EQ(Pass(CpuQ_Rpc, &more), Numbers(1, 31));
  EXPECT_EQ(more, 1);
  Send(0, CpuQ_Rpc, 41);
  EXPECT_EQ(Pass(CpuQ_Rpc, &more), Numbers(32, 41));
  EXPECT_EQ(more, 0);
}

TEST_F(DispatchTest, WorkThatQueuesItselfLeavesTheSocketsTheirTurn) {
  struct Endless {
    GlobalDispatchWA wa;
    int runs = 0;
    static void Run(void* arg, int) {
      auto* self = static_cast<Endless*>(arg);
      ++self->runs;
      GlobalDispatch::Execute(Run, self, 0, 0, &self->wa);
    }
  } endless;
  Be(CpuQ_Rpc2);
  Endless::Run(&endless, 0);
  EXPECT_EQ(GlobalDispatch::Dispatch(true), 1);
  EXPECT_EQ(endless.runs, 1 + 31);
}

TEST_F(DispatchTest, OrdersABatchBySender) {
  ManualClock clock;
  Be(CpuQ_FS);
  SendTimed(10, 5);
  SendTimed(9, 4);
  SendTimed(10, 6);
  Send(CpuQ_FS, CpuQ_FS, 7);
  Send(CpuQ_Rpc1, CpuQ_FS, 3);
  Send(CpuQ_Rpc, CpuQ_FS, 2);
  Send(0, CpuQ_FS, 0);
  Send(0, CpuQ_FS, 1);
  clock.Advance(11);
  EXPECT_EQ(Pass(CpuQ_FS), Numbers(0, 7));
}

TEST_F(DispatchTest, TimedWorkFollowsTheClock) {
  ManualClock clock;
  timeval wait;
  Be(CpuQ_FS);
  EXPECT_FALSE(GlobalDispatch::TimeTillFirstEvent(&wait));
  SendTimed(7100, 1);
  EXPECT_TRUE(GlobalDispatch::TimeTillFirstEvent(&wait));
  EXPECT_EQ(wait.tv_sec * 1000000 + wait.tv_usec, 7100000);

  clock.Advance(7100);
  EXPECT_EQ(Pass(CpuQ_FS), kNothing) << "not in the millisecond that it is due";
  EXPECT_TRUE(GlobalDispatch::TimeTillFirstEvent(&wait));
  EXPECT_EQ(wait.tv_usec, 1000);
  clock.Advance(1);
  EXPECT_EQ(Pass(CpuQ_FS), Numbers(1, 1));

  SendTimed(100, 2);
  clock.SetWallMillis(clock.WallMillis() - 4000);
  clock.Advance(101);
  EXPECT_EQ(Pass(CpuQ_FS), kNothing) << "a small step back only delays";
  EXPECT_TRUE(GlobalDispatch::TimeTillFirstEvent(&wait));
  EXPECT_EQ(wait.tv_usec, 100000) << "but nobody sleeps longer than was asked for";
  clock.SetWallMillis(clock.WallMillis() - 3600 * 1000);
  EXPECT_EQ(Pass(CpuQ_FS), kNothing);
  clock.Advance(101);
  EXPECT_EQ(Pass(CpuQ_FS), Numbers(2, 2)) << "a large one starts the delay anew";
}

TEST_F(DispatchTest, WakesAnRpcQueueOnceWhileItSleeps) {
  int wakeUps = 0;
  const std::function<void()> wakeUp = [&] { ++wakeUps; };
  GlobalDispatch::SetWakeUp(instance_, CpuQ_Rpc, &wakeUp);
  Send(0, CpuQ_Rpc, 1);
  Send(0, CpuQ_Rpc, 2);
  EXPECT_EQ(wakeUps, 1);
  Be(CpuQ_Rpc);
  GlobalDispatch::MarkInDispatch();
  Send(CpuQ_FS, CpuQ_Rpc, 3);
  Send(CpuQ_Rpc, CpuQ_Rpc, 4);
  EXPECT_EQ(wakeUps, 1) << "awake, or itself";
  EXPECT_EQ(Pass(CpuQ_Rpc), Numbers(1, 4));
  Send(CpuQ_FS, CpuQ_Rpc, 5);
  EXPECT_EQ(wakeUps, 2);
}

TEST_F(DispatchTest, OtherInstancesHaveTheirOwnQueues) {
  Item item;
  std::vector<int> ran;
  item.ran = &ran;
  Be(CpuQ_FS);
  GlobalDispatch::ExecuteAt(instance_, 0, CpuQ_FS, Item::Run, &item, 9, 77, &item.wa);
  EXPECT_EQ(Pass(CpuQ_FS), kNothing);
  GlobalDispatch::SetMyCpuQid(CpuQ_FS, 0);
  GlobalDispatch::Dispatch(false);
  EXPECT_EQ(ran, Numbers(9, 9));
  EXPECT_EQ(DispatchIdKey, 77u);
}

TEST_F(DispatchTest, RemembersTheLastEightCallbacks) {
  struct Other {
    static void Run(void*, int) {}
  };
  GlobalDispatchWA wa;
  CallbackFunc last[10];
  for (int i = 0; i < 9; ++i) Send(0, CpuQ_FS, i);
  Be(0);
  GlobalDispatch::ExecuteAt(CpuQ_FS, Other::Run, nullptr, 0, 0, &wa);
  Pass(CpuQ_FS);
  ASSERT_EQ(GlobalDispatch::GetDispatchHistory(CpuQ_FS, last, 10), 8);
  EXPECT_EQ(last[6], Item::Run);
  EXPECT_EQ(last[7], Other::Run);
}

// Work that its sender waits for.
struct Errand {
  GlobalDispatchWA wa;
  std::atomic<bool> done{false};
  static void Run(void* arg, int) { static_cast<Errand*>(arg)->done = true; }
  void Await() {
    while (!done) std::this_thread::yield();
  }
};

// Two senders keep hitting the moment in which the serving thread goes to
// sleep. If a single wake-up is lost, they wait forever.
TEST_F(DispatchTest, NoWakeUpGetsLost) {
  const int instance = instance_;
  std::thread([instance] {
    GlobalDispatch::SetMyCpuQid(CpuQ_Compress1, instance);
    GlobalDispatch::Dispatch(true);
  }).detach();
  const auto send = [instance] {
    GlobalDispatch::SetMyCpuQid(0, instance);
    for (int i = 0; i < 20000; ++i) {
      Errand errand;
      GlobalDispatch::ExecuteAt(CpuQ_Compress1, Errand::Run, &errand, 0, 0, &errand.wa);
      errand.Await();
    }
  };
  std::thread other(send);
  send();
  other.join();
}

TEST_F(DispatchTest, SleepingServerWakesForTimedWork) {
  Errand errand;
  const int instance = instance_;
  std::thread([instance, &errand] {
    GlobalDispatch::SetMyCpuQid(CpuQ_DBMain, instance);
    GlobalDispatch::AddTimed(20, Errand::Run, &errand, 0, 0, &errand.wa);
    GlobalDispatch::Dispatch(true);
  }).detach();
  errand.Await();
}

}  // namespace
}  // namespace vorl::fs
