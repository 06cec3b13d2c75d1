#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <ctime>
#include <filesystem>
#include <functional>
#include <latch>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/common/manual_clock.h"
#include "fs/common/stats.h"

namespace vorl::fs {
namespace {

constexpr ServerName Hung = 8, Well = 16;
constexpr size_t Stack = 1 << 20;

struct Item final : WorkItem {
  Item(std::function<ServerName()> server, std::function<void()> work)
      : server(std::move(server)), work(std::move(work)) {}
  ServerName Server() override { return server(); }
  void Run(JNIEnv**) override {
    work();
    delete this;
  }
  const std::function<ServerName()> server;
  const std::function<void()> work;
};

WorkItem* On(ServerName server, std::function<void()> work) {
  return new Item([server] { return server; }, std::move(work));
}

template <class Condition>
void Until(Condition condition) {
  while (!condition()) std::this_thread::yield();
}

// Time passes only when a test says so. The pool ends before the clock.
struct WorkerPoolTest : testing::TestWithParam<int> {
  // Starts `count` items that hang, and makes them overdue.
  void Hang(WorkerPool* pool, int count, ServerName server, int lane = 0) {
    const int before = hanging;
    for (int i = 0; i < count; i++) {
      pool->Enq(On(server,
                   [this] {
                     hanging++;
                     go.wait();
                     hanging--;
                   }),
                lane);
    }
    Until([&] { return hanging == before + count; });
    clock.Advance(WorkerPool::OverdueMillis);
  }

  // Makes `server` slow: fills the pool with items for it that end only once they are overdue.
  void SlowDown(WorkerPool* pool, int width, ServerName server) {
    std::latch end(1), other(1);
    const int before = hanging;
    for (int i = 0; i < width; i++) {
      pool->Enq(On(server,
                   [&] {
                     hanging++;
                     end.wait();
                     hanging--;
                   }),
                0);
    }
    Until([&] { return hanging == before + width; });
    clock.Advance(WorkerPool::OverdueMillis);
    pool->Enq(On(Well, [&] { other.count_down(); }), 0);
    other.wait();
    end.count_down();
    Until([&] { return hanging == before; });
  }

  ManualClock clock;
  std::latch go{1};
  std::atomic<int> hanging = 0;
};

TEST_P(WorkerPoolTest, AHungServerTakesNoBerthFromOthers) {
  const int lane = GetParam();
  std::atomic<int> started = 0, ran = 0;
  std::latch done(1);
  {
    WorkerPool pool({});
    pool.Start(4, Stack);
    for (int i = 0; i < 20; i++) {
      pool.Enq(On(Hung,
                  [&] {
                    started++;
                    go.wait();
                    ran++;
                  }),
               lane);
    }
    Until([&] { return started == 4; });
    pool.Enq(On(Well, [&] { done.count_down(); }), lane);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_FALSE(done.try_wait());
    clock.Advance(WorkerPool::OverdueMillis);
    done.wait();
    Until([&] { return !pool.HasQueued(); });
    EXPECT_EQ(started, 4);

    // The hung server's items of another lane get a berth, too.
    std::latch otherLane(1);
    pool.Enq(On(Hung, [&] { otherLane.count_down(); }), (lane + 1) % WorkerPool::MaxLanes);
    otherLane.wait();

    // From now on, the hung server's items don't delay others at all.
    std::latch more(100);
    for (int i = 0; i < 100; i++) {
      pool.Enq(On(Hung, [&] { ran++; }), lane);
      pool.Enq(On(Well, [&] { more.count_down(); }), lane);
    }
    more.wait();
    EXPECT_EQ(started, 4);
    go.count_down();
  }
  EXPECT_EQ(ran, 120);
}

INSTANTIATE_TEST_SUITE_P(Lanes, WorkerPoolTest, testing::Range(0, WorkerPool::MaxLanes));

TEST_F(WorkerPoolTest, ASlowServersItemsStartInOrderAndAsManyAsThePoolIsWide) {
  std::atomic<int> next = 0, running = 0;
  {
    WorkerPool pool({});
    pool.Start(1, Stack);
    Hang(&pool, 1, Hung);
    for (int i = 0; i < 500; i++) {
      pool.Enq(On(Hung,
                  [&, i] {
                    EXPECT_EQ(++running, 1);
                    EXPECT_EQ(next++, i);
                    running--;
                  }),
               0);
    }
    go.count_down();
  }
  EXPECT_EQ(next, 500);
}

TEST_F(WorkerPoolTest, FlowsTakeTurns) {
  const char flows[128] = {};
  std::string started;
  {
    WorkerPool pool({});
    for (const char name : std::string(1000, 'a') + "bbbbbc") {
      WorkItem* const item = On(Well, [&started, name] { started += name; });
      item->flow = &flows[static_cast<int>(name)];
      pool.Enq(item, 0);
    }
    pool.Start(1, Stack);
  }
  EXPECT_EQ(started.substr(0, 15), "aabacbabababaaa");
}

TEST_F(WorkerPoolTest, ABerthGoesToTheLaneWithTheFewestRunningItems) {
  std::atomic<int> running[2] = {};
  WorkerPool pool({});
  const auto enq = [&](int lane) {
    pool.Enq(On(Well,
                [&, lane] {
                  running[lane]++;
                  go.wait();
                }),
             lane);
  };
  for (int i = 0; i < 12; i++) enq(0);
  pool.Start(6, Stack);
  Until([&] { return running[0] + running[1] == 6; });
  for (int i = 0; i < 12; i++) enq(1);
  pool.Start(12, Stack);
  Until([&] { return running[0] + running[1] == 12; });
  EXPECT_EQ(running[0], 6);
  go.count_down();
}

// Only one item of this server may run, so none of any lane is running when a berth is free.
TEST_F(WorkerPoolTest, LanesTakeTurnsAtASlowServer) {
  std::latch done(1);
  WorkerPool pool({.maxThreads = 1});
  pool.Start(1, Stack);
  SlowDown(&pool, 1, Hung);
  Hang(&pool, 1, Hung);
  std::function<void()> again = [&] {
    if (!done.try_wait()) pool.Enq(On(Hung, again), 0);
  };
  for (int i = 0; i < 3; i++) again();
  pool.Enq(On(Hung, [&] { done.count_down(); }), 1);
  Until([&] { return !pool.HasQueued(); });
  go.count_down();
  done.wait();
}

TEST_F(WorkerPoolTest, TellsWhoseQueueIsFull) {
  WorkerPool pool({.limit = 10});
  pool.Start(2, Stack);
  Hang(&pool, 2, Hung);
  for (int i = 0; i < 11; i++) {
    EXPECT_FALSE(pool.Enq(On(Hung, [] {}), 0));
    Until([&] { return !pool.HasQueued(); });
  }
  Until([&] { return pool.IsFull(0, Hung); });
  EXPECT_TRUE(pool.Enq(On(Well, [] {}), 0));
  EXPECT_FALSE(pool.Enq(On(Well, [] {}), 1));
  const struct {
    const char* what;
    int lane;
    ServerName server;
    bool full;
  } cases[] = {
      {"its own", 0, Hung, true},
      {"another server's", 0, Well, false},
      {"none's", 0, NoServer, false},
      {"another lane's", 1, Hung, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(pool.IsFull(c.lane, c.server), c.full) << c.what;
  }
  EXPECT_TRUE(pool.HasQueued(Hung));
  Until([&] { return !pool.HasQueued(Well); });
  std::jthread writer([&] {
    pool.Wait(0, Well);
    pool.Wait(0, Hung);
    EXPECT_TRUE(go.try_wait());
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  go.count_down();
}

TEST_F(WorkerPoolTest, AWaitForRoomEndsThoughItemsQueueOthersWithoutEnd) {
  std::atomic<bool> goesOn = true;
  std::function<void()> queueAnother;
  WorkerPool pool({.limit = 10});
  queueAnother = [&] {
    if (goesOn) pool.Enq(On(Well, queueAnother), 0);
  };
  for (int i = 0; i < 20; i++) queueAnother();
  pool.Start(2, Stack);
  pool.Wait(0, Well);
  goesOn = false;
}

TEST_F(WorkerPoolTest, RefusesWhatHasNoRoomIfAskedTo) {
  std::latch ran(3);
  WorkerPool pool({.limit = 2});
  const auto enq = [&](int lane) {
    WorkerPool::Waker waker;
    WorkItem* const item = On(Well, [&] { ran.count_down(); });
    const bool hasRoom = pool.EnqIfRoom(item, lane, &waker);
    if (!hasRoom) delete static_cast<Item*>(item);
    return hasRoom;
  };
  EXPECT_TRUE(enq(0));
  EXPECT_TRUE(enq(0));
  EXPECT_FALSE(enq(0));
  EXPECT_TRUE(enq(1));
  pool.Start(1, Stack);
  ran.wait();
}

TEST_F(WorkerPoolTest, AServerThatIsQuickAgainSharesTheCommonBerths) {
  std::latch again(1);
  std::atomic<int> running = 0;
  WorkerPool pool({});
  pool.Start(2, Stack);
  Hang(&pool, 2, Hung);
  pool.Enq(On(Hung, [] {}), 0);
  Until([&] { return !pool.HasQueued(); });
  go.count_down();
  Until([&] { return hanging == 0; });

  const auto held = [&] {
    running++;
    again.wait();
  };
  // The server counts as quick only once the workers of the items that hung have come back. So try
  // again until then.
  while (pool.numSlowServers() > 0) {
    std::latch quick(1);
    pool.Enq(On(Hung, [&] { quick.count_down(); }), 0);
    quick.wait();
  }
  for (int i = 0; i < 3; i++) pool.Enq(On(Hung, held), 0);
  Until([&] { return running == 2; });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_TRUE(pool.HasQueued());
  again.count_down();
}

TEST_F(WorkerPoolTest, ASlowServersItemsRunSideBySideWhereOthersGoInBatches) {
  std::latch together(3), all(3);
  WorkerPool pool({.batch = 16});
  pool.Start(3, Stack);
  for (int i = 0; i < 3; i++) Hang(&pool, 1, Hung);
  for (int i = 0; i < 3; i++) {
    pool.Enq(On(Hung,
                [&] {
                  together.arrive_and_wait();
                  all.count_down();
                }),
             0);
  }
  Until([&] { return !pool.HasQueued(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  go.count_down();
  all.wait();
}

TEST_F(WorkerPoolTest, ABlockedItemsBerthIsTakenAtOnce) {
  std::latch queued(1), done(1);
  WorkerPool pool({});
  pool.Start(1, Stack);
  pool.Enq(On(Well,
              [&] {
                queued.wait();
                const WorkerPool::BlockingScope blocking;
                done.wait();
              }),
           0);
  pool.Enq(On(Well, [&] { done.count_down(); }), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  queued.count_down();
  done.wait();
}

TEST_F(WorkerPoolTest, SlowServersItemsMayWaitForEachOther) {
  std::latch all(20);
  WorkerPool pool({});
  pool.Start(2, Stack);
  SlowDown(&pool, 2, Hung);
  Hang(&pool, 1, Hung);
  for (int i = 0; i < 20; i++) {
    pool.Enq(On(Hung,
                [&] {
                  std::latch inner(1);
                  const WorkerPool::BlockingScope blocking;
                  pool.Enq(On(Hung, [&] { inner.count_down(); }), 0);
                  inner.wait();
                  all.count_down();
                }),
             0);
  }
  all.wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(pool.numSlowServers(), 1) << "while an item of it hangs";
  go.count_down();
}

TEST_F(WorkerPoolTest, AllSlowServersTogetherHaveABoundButEachHasAThread) {
  std::latch fifth(1);
  std::atomic<int> more = 0;
  WorkerPool pool({.maxThreads = 4});
  pool.Start(2, Stack);
  SlowDown(&pool, 2, 50 * 8);
  for (const int server : {10, 20, 30, 40}) Hang(&pool, server < 30 ? 2 : 1, server * 8);
  Until([&] { return pool.numSlowServers() == 5; });
  for (const int server : {30, 40}) pool.Enq(On(server * 8, [&] { more++; }), 0);
  pool.Enq(On(50 * 8, [&] { fifth.count_down(); }), 0);
  fifth.wait();
  Until([&] { return !pool.HasQueued(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(more, 0);
  go.count_down();
}

TEST_F(WorkerPoolTest, BusyContainersTakeNoThreadsFromSlowServers) {
  std::latch together(2);
  WorkerPool pool({.maxThreads = 2});
  pool.Start(2, Stack);
  SlowDown(&pool, 2, Hung);
  Hang(&pool, 2, 24 | ContainerBit);
  for (int i = 0; i < 2; i++) pool.Enq(On(Hung, [&] { together.arrive_and_wait(); }), 0);
  together.wait();
  go.count_down();
}

// All these servers may hang again at once. Then each of their threads waits for them.
TEST_F(WorkerPoolTest, SlowServersThatAreQuickAgainShareABoundAndTakeTurns) {
  constexpr ServerName First = 24, Second = 32;
  std::latch firstEnd(1), quickEnds[] = {std::latch(1), std::latch(1)};
  std::atomic<int> started = 0, ofSecond = 0, quick = 0;
  std::function<void()> useFirst;
  WorkerPool pool({.maxThreads = 4});
  useFirst = [&] {
    started++;
    firstEnd.wait();
    std::this_thread::sleep_for(std::chrono::microseconds(100));
    if (ofSecond < 3) pool.Enq(On(First, useFirst), 0);  // so that its queue never gets empty
  };
  const auto useSecond = [&] { ofSecond++, started++, go.wait(); };
  pool.Start(3, Stack);
  for (const ServerName server : {First, Second}) SlowDown(&pool, 3, server);
  for (const ServerName server : {First, Second}) {
    std::latch& quickEnd = quickEnds[server == Second];
    const int before = started, quickBefore = quick;
    pool.Enq(On(server, [&] { quick++, quickEnd.wait(); }), 0);
    Until([&] { return quick > quickBefore; });
    for (int i = 0; i < 100; i++) {
      pool.Enq(server == First ? On(server, useFirst) : On(server, useSecond), 0);
    }
    Until([&] { return started == before + 2 && !pool.HasQueued(); });
    quickEnd.count_down();
    if (server == First) Until([&] { return started == 3; });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(started, 5);

  firstEnd.count_down();
  Until([&] { return ofSecond == 3; });
  go.count_down();
}

TEST_F(WorkerPoolTest, AServerThatIsQuickAgainHasAllItsThreadsBackWhileOthersHang) {
  constexpr ServerName Once = 24, Other = 32;
  std::latch end(1), together(2);
  std::atomic<int> started = 0, more = 0;
  static StatsCounter numQueued;
  WorkerPool pool({.maxThreads = 2, .numQueued = []() -> StatsCounter& { return numQueued; }});
  const auto findOverdue = [&] {  // and runs what waits for a berth
    std::latch well(1);
    pool.Enq(On(Well, [&] { well.count_down(); }), 0);
    well.wait();
  };
  pool.Start(3, Stack);
  pool.Enq(On(Once, [&] { started++, end.wait(); }), 0);
  Until([&] { return started == 1; });
  Hang(&pool, 2, Hung);
  findOverdue();
  for (int i = 0; i < 3; i++) {
    pool.Enq(On(Once,
                [&] {
                  if (started++ == 1) return;  // the first one is quick
                  together.arrive_and_wait();
                  go.wait();
                }),
             0);
  }
  Until([&] { return !pool.HasQueued() && numQueued == 3u; });  // all wait in the server's queue
  end.count_down();
  together.wait();

  Hang(&pool, 3, Other);
  findOverdue();
  pool.Enq(On(Once, [&] { more++; }), 0);
  Until([&] { return !pool.HasQueued(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(more, 0) << "though some of its items are overdue again";
  go.count_down();
}

// When a server recovers, its running items must no longer count against `maxThreads`. Otherwise
// slow servers would have one thread less each time.
TEST_F(WorkerPoolTest, AServerThatIsSlowAgainAndAgainTakesNoThreadsFromOthers) {
  constexpr ServerName Other = 24;
  std::latch together(2);
  WorkerPool pool({.maxThreads = 2});
  pool.Start(2, Stack);
  for (int i = 0; i < 3; i++) {
    SlowDown(&pool, 2, Hung);
    std::latch end(1);
    pool.Enq(On(Hung,
                [&] {
                  hanging++;
                  end.wait();
                  hanging--;
                }),
             0);
    Until([&] { return hanging == 1; });
    pool.Enq(On(Hung, [] {}), 0);
    Until([&] { return pool.numSlowServers() == 0; });
    end.count_down();
    Until([&] { return hanging == 0; });
  }
  SlowDown(&pool, 2, Other);
  for (int i = 0; i < 2; i++) pool.Enq(On(Other, [&] { together.arrive_and_wait(); }), 0);
  together.wait();
}

TEST_F(WorkerPoolTest, WhatIsQueuedFollowsItsDataToAnotherServer) {
  std::atomic<ServerName> server = Hung;
  std::latch moved(5);
  WorkerPool pool({.limit = 6});
  pool.Start(2, Stack);
  Hang(&pool, 2, Hung);
  for (int i = 0; i < 5; i++) {
    pool.Enq(new Item([&] { return server.load(); }, [&] { moved.count_down(); }), 0);
    pool.Enq(On(Hung, [] {}), 0);
  }
  Until([&] { return pool.IsFull(0, Hung) && !pool.HasQueued(); });
  EXPECT_FALSE(moved.try_wait());
  std::jthread writer([&] { pool.Wait(0, Hung); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  server = Well;
  // Let time pass more than once: a worker may just be queueing an item that has still named the
  // old server.
  Until([&] {
    clock.Advance(5000);
    return moved.try_wait();
  });
  go.count_down();
}

// What a busy tablet has held up belongs to the tablet's server as soon as that takes its rows.
TEST_F(WorkerPoolTest, ForgetsAServerThatIsQuickAgainWhenItsLastItemsHaveGoneElsewhere) {
  std::atomic<ServerName> server = Hung;
  std::latch moved(5);
  WorkerPool pool({});
  pool.Start(1, Stack);
  pool.Enq(On(Hung,
              [&] {
                hanging++;
                go.wait();
                WorkerPool::GoOn(NoServer);
              }),
           0);
  Until([&] { return hanging == 1; });
  clock.Advance(WorkerPool::OverdueMillis);
  for (int i = 0; i < 5; i++) {
    pool.Enq(new Item([&] { return server.load(); }, [&] { moved.count_down(); }), 0);
  }
  Until([&] { return !pool.HasQueued(); });
  server = Well;
  go.count_down();
  moved.wait();
  Until([&] { return pool.numSlowServers() == 0; });
}

TEST_F(WorkerPoolTest, AnItemWithoutAServerIsReplacedAndNeverHeldBack) {
  std::latch done(1);
  WorkerPool pool({});
  pool.Start(2, Stack);
  const auto numThreads = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  };
  for (int i = 0; i < 10; i++) Hang(&pool, 2, NoServer);
  pool.Enq(On(NoServer, [&] { done.count_down(); }), 0);
  done.wait();
  EXPECT_GT(numThreads(), 20);
  go.count_down();
  Until([&] { return numThreads() < 10; });
}

TEST_F(WorkerPoolTest, AnItemHoldsOnlyTheBerthOfTheServerThatItWaitsFor) {
  constexpr ServerName Other = 24;
  std::latch answered(1), next(1);
  std::atomic<int> requests = 0;
  WorkerPool pool({});
  pool.Start(1, Stack);
  pool.Enq(On(Hung,
              [&] {
                requests++;
                answered.wait();
                WorkerPool::GoOn(Other);
                requests++;
                go.wait();
              }),
           0);
  Until([&] { return requests == 1; });
  clock.Advance(WorkerPool::OverdueMillis);
  pool.Enq(On(Hung, [&] { next.count_down(); }), 0);
  Until([&] { return !pool.HasQueued(); });
  answered.count_down();
  Until([&] { return requests == 2; });
  EXPECT_FALSE(next.try_wait());
  clock.Advance(WorkerPool::OverdueMillis);
  next.wait();

  // A slow server without work is forgotten after a while.
  go.count_down();
  Until([&] {
    clock.Advance(60'000);
    return pool.numSlowServers() == 0;
  });
}

// If every item had a full second until it is overdue, a server that takes 0.9 s for each answer
// would keep all berths.
TEST_F(WorkerPoolTest, AnItemIsOverdueSoonerIfItKnowsItsServer) {
  for (const auto& [server, isOverdue] : {std::pair(Hung, true), {NoServer, false}}) {
    std::latch started(1), end(1), done(1);
    WorkerPool pool({});
    pool.Start(1, Stack);
    pool.Enq(On(server,
                [&] {
                  started.count_down();
                  end.wait();
                }),
             0);
    started.wait();
    pool.Enq(On(Well, [&] { done.count_down(); }), 0);
    clock.Advance(WorkerPool::OverdueMillis / 10);
    if (isOverdue) done.wait();
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(isOverdue, done.try_wait());
    end.count_down();
  }
}

TEST_F(WorkerPoolTest, OnlyTheRequestThatHangsCounts) {
  std::latch second(1), third(1), toThird(1);
  std::atomic<bool> hasQueued = true;
  WorkerPool pool({});
  pool.Start(1, Stack);
  pool.Enq(On(Well,
              [&] {
                clock.Advance(WorkerPool::OverdueMillis);
                WorkerPool::GoOn(Hung);
                {
                  const WorkerPool::BlockingScope blocking;
                  clock.Advance(WorkerPool::OverdueMillis);
                }
                second.count_down();
                toThird.wait();
                hasQueued = pool.HasQueued();
                third.count_down();
                go.wait();
              }),
           0);
  second.wait();
  std::latch well(1);
  pool.Enq(On(Well, [&] { well.count_down(); }), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(pool.numSlowServers(), 0);
  clock.Advance(WorkerPool::OverdueMillis);
  well.wait();
  EXPECT_EQ(pool.numSlowServers(), 1);

  pool.Enq(On(Hung, [] {}), 0);
  Until([&] { return !pool.HasQueued(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  toThird.count_down();
  third.wait();
  EXPECT_TRUE(hasQueued) << "for its own berth";
  go.count_down();
}

TEST_F(WorkerPoolTest, TheRestOfAnOverdueBatchGoesToOthers) {
  std::atomic<int> ran = 0;
  std::latch started(1), all(50);
  const auto inOrder = [&](int i) {
    EXPECT_EQ(ran++, i);
    all.count_down();
  };
  WorkerPool pool({.batch = 100, .replacesBlocked = false});
  for (int i = -1; i < 50; i++) {
    pool.Enq(On(i < 0 ? Hung : Well,
                [&, i] {
                  if (i >= 0) return inOrder(i);
                  WorkItem* next = nullptr;
                  WorkerPool::TakeEach([&](WorkItem* item) {
                    if (next) return false;
                    next = item;
                    return true;
                  });
                  next->Run(nullptr);
                  started.count_down();
                  go.wait();
                }),
             0);
  }
  pool.Start(1, Stack);
  started.wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(ran, 1);
  clock.Advance(WorkerPool::OverdueMillis);
  all.wait();
  go.count_down();
}

// While an item looks at the next one of its batch, the pool seems to have no waiting items. It
// must look for overdue items nevertheless.
TEST_F(WorkerPoolTest, AnItemThatHangsAfterALookAtTheNextIsReplaced) {
  std::latch hangs(1), done(1);
  WorkerPool pool({.batch = 2, .replacesBlocked = false});
  const auto pass = [&](uint64_t millis) {
    clock.Advance(millis);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  };
  pool.Enq(On(NoServer,
              [&] {
                WorkerPool::TakeEach([&](WorkItem*) { return pass(200), false; });
                hangs.count_down();
                go.wait();
              }),
           0);
  pool.Enq(On(Well, [&] { done.count_down(); }), 0);
  pool.Start(1, Stack);
  hangs.wait();
  pass(WorkerPool::OverdueMillis);
  done.wait();
  go.count_down();
}

TEST_F(WorkerPoolTest, PartsOfAnItemRunSideBySide) {
  std::latch together(3), all(3);
  WorkerPool pool({.batch = 100, .replacesBlocked = false});
  const auto meet = [&] {
    together.arrive_and_wait();
    all.count_down();
  };
  WorkItem* const whole = On(NoServer, [&] {
    for (int i = 0; i < 3; i++) WorkerPool::EnqPart(On(Well, meet));
  });
  pool.Start(3, Stack);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));  // until the workers sleep
  pool.Enq(whole, 0);
  all.wait();
}

// Meanwhile the calling worker's berth has gone to an item that hangs, so it can't run the part.
TEST_F(WorkerPoolTest, APartOfAnOverdueItemDoesntWaitForAHungServer) {
  std::latch began(1), ends(1), done(1);
  WorkerPool pool({.batch = 100, .replacesBlocked = false});
  pool.Start(1, Stack);
  pool.Enq(On(NoServer,
              [&] {
                began.count_down();
                ends.wait();
                WorkerPool::EnqPart(On(Well, [&] { done.count_down(); }));
              }),
           0);
  began.wait();
  pool.Enq(On(Hung,
              [&] {
                hanging++;
                go.wait();
              }),
           0);
  clock.Advance(WorkerPool::OverdueMillis);
  Until([&] { return hanging == 1; });
  clock.Advance(WorkerPool::OverdueMillis);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));  // until the watcher sleeps
  ends.count_down();
  done.wait();
  go.count_down();
}

TEST_F(WorkerPoolTest, APartTakesThePlaceOfTheWhole) {
  std::string order;
  {
    WorkerPool pool({});
    pool.Enq(On(Well, [&] { WorkerPool::EnqPart(On(Well, [&] { order += "part "; })); }), 0);
    pool.Enq(On(Well, [&] { order += "next"; }), 0);
    pool.Start(1, Stack);
  }
  EXPECT_EQ(order, "part next");
}

// Otherwise the oldest would wait for as long as new ones come.
TEST_F(WorkerPoolTest, PartsStartInTheirOrderAtASlowServer) {
  std::string order;
  {
    WorkerPool pool({});
    pool.Start(1, Stack);
    Hang(&pool, 1, Hung);
    std::latch queued(3);
    pool.Enq(On(Hung, [&] { order += "first "; }), 0);
    for (const char name : {'a', 'b', 'c'}) {
      pool.Enq(On(NoServer,
                  [&, name] {
                    WorkerPool::EnqPart(On(Hung, [&, name] { order += name; }));
                    queued.count_down();
                  }),
               0);
    }
    queued.wait();
    go.count_down();
  }
  EXPECT_EQ(order, "first abc");
}

TEST_F(WorkerPoolTest, APartOfASlowServersDoesntRunInAHealthyOnesBerth) {
  std::latch looked(1);
  std::atomic<int> ran = 0;
  WorkerPool pool({});
  pool.Start(3, Stack);
  Hang(&pool, 3, Hung);
  pool.Enq(On(NoServer,
              [&] {
                WorkerPool::EnqPart(On(Hung, [&] { ran++; }));
                looked.count_down();
              }),
           0);
  looked.wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(ran, 0);
  go.count_down();
}

// Items of all kinds run while servers become slow and recover.
TEST_F(WorkerPoolTest, RunsEachItemOnce) {
  constexpr int Items = 3000;
  static StatsCounter numQueued;
  for (const int batch : {1, 16}) {
    std::vector<std::atomic<int>> runs(Items);
    {
      WorkerPool pool(
          {.limit = 50, .maxThreads = 6, .batch = batch, .numQueued = []() -> StatsCounter& {
             return numQueued;
           }});
      pool.Start(3, Stack);
      std::vector<std::jthread> writers;
      for (int lane = 0; lane < WorkerPool::MaxLanes; lane++) {
        writers.emplace_back([&, lane] {
          for (int i = lane; i < Items; i += WorkerPool::MaxLanes) {
            const ServerName server = i % 5;
            const auto work = [&, i] {
              if (i % 31 == 0) clock.Advance(700);
              if (i % 7 == 0) const WorkerPool::BlockingScope blocking;
              runs[i]++;
            };
            const auto name = [server, i, asked = 0]() mutable {
              return i % 3 == 0 && asked++ ? server + 1 : server;
            };
            if (pool.Enq(new Item(name, work), lane)) pool.Wait(lane, server);
          }
        });
      }
    }
    for (int i = 0; i < Items; i++) ASSERT_EQ(runs[i], 1) << i;
    EXPECT_EQ(numQueued, 0u);
  }
}

// An item leaves a BlockingScope and then hangs. Another item may have been about to get its berth,
// so the pool must look for overdue items again.
TEST_F(WorkerPoolTest, WhoComesBackToHisBerthAndHangsIsReplaced) {
  std::latch hangs(1), done(1);
  WorkerPool pool({});
  pool.Start(1, Stack);
  pool.Enq(On(Hung,
              [&] {
                {
                  WorkerPool::Waker waker;  // wakes no worker before the scope has ended
                  const WorkerPool::BlockingScope blocking;
                  pool.Enq(On(Well, [&] { done.count_down(); }), 0, &waker);
                }
                hangs.count_down();
                go.wait();
              }),
           0);
  hangs.wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  clock.Advance(WorkerPool::OverdueMillis);
  done.wait();
  go.count_down();
}

// If items found their places slowly, the pool would hold its lock for seconds.
TEST_F(WorkerPoolTest, ToNameAFullQueueAnewTakesNoLongerWhileOthersArrive) {
  constexpr int Items = 50'000;
  std::atomic<int> calls = 0;
  std::atomic<clock_t> last = -1, next = -1;
  const auto cpuMillis = [] {
    timespec used;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    return used.tv_sec * 1000 + used.tv_nsec / 1'000'000;
  };
  WorkerPool pool({.limit = INT_MAX, .batch = 128});
  pool.Start(1, Stack);
  Hang(&pool, 1, Hung);
  // A worker asks each item once. After that, one thread asks all of them again and again.
  const auto name = [&] {
    const int call = ++calls - Items;
    if (call == 1) {
      pool.Enq(On(Hung, [] {}), 0);
      Until([&] { return !pool.HasQueued(); });
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    if (call == Items) last = cpuMillis();
    if (call == Items + 1) next = cpuMillis();
    return Hung;
  };
  for (int i = 0; i < Items; i++) pool.Enq(new Item(name, [] {}), 0);
  Until([&] {
    clock.Advance(calls < Items ? 0 : 5000);
    return next >= 0;
  });
  EXPECT_LT(next - last, 500);
  go.count_down();
}

}  // namespace
}  // namespace vorl::fs
