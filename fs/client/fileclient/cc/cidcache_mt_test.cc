#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/cidcache_testing.h"
#include "fs/client/fileclient/cc/cidtable.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {
namespace {

constexpr uint32_t Cid = 2049;

void RunThreads(int count, const std::function<void(int)>& work) {
  std::latch together(count);
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) {
    threads.emplace_back([&, i] {
      together.arrive_and_wait();
      work(i);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(CidCacheThreads, OneAsksAndTheOthersWait) {
  constexpr int Threads = 32;
  // The RPC thread looks at it until the process ends.
  new ManualClock;
  const struct {
    const char* what;
    TestRada::Container container;
    int status;
    bool dies;
    int port, err;
    int mostLookups;
  } kCases[] = {
      {"an answer", {{1, 2}, 2}, 0, false, 1, 0, 1},
      {"unknown", {{1, 2}, 2}, ENOENT, false, 0, ENOENT, Threads},
      {"no address", {{0}, 0}, 0, false, 0, ENOENT, Threads},
      {"nobody answers any more", {{1, 2}, 2}, 0, true, 0, EAGAIN, Threads * 10},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    TestRada rada;
    ClusterClient client("a");
    rada.Connect(&client);
    client.cidCache_.setHardMount(false);
    rada.Place(Cid, c.container);
    rada.millis = 20;
    if (c.status) {
      rada.node.Inject(RadaProgramId, rada::ContainerLookupProc,
                       {.times = Threads, .status = c.status});
    }
    if (c.dies) {
      rada.node.Inject(RadaProgramId, rada::ContainerLookupProc,
                       {.times = 1'000'000, .delayMillis = 5, .drop = true});
    }
    std::atomic<int> wrong{0};
    RunThreads(Threads, [&](int) {
      int serverId = 0, err = 0;
      RpcBinding* const binding = client.cidCache_.GetBinding(Cid, false, &serverId, &err);
      wrong += (binding ? binding->port_ : 0) != c.port || (!binding && err != c.err);
    });
    EXPECT_EQ(0, wrong);
    EXPECT_LE(rada.Lookups(), c.mostLookups);
  }
}

// Readers without a lock must see one whole location or none, whatever happens
// to the entry that they look at.
TEST(CidCacheThreads, HitsAreWholeWhileEntriesComeAndGo) {
  constexpr uint32_t Cids = CidTable::NumCacheEntries * 2;
  CidTable table;
  std::atomic<int> wrong{0}, hits{0};
  RunThreads(8, [&](int thread) {
    uint32_t random = thread + 1;
    for (int i = 0; i < 20000; ++i) {
      random = random * 1664525 + 1013904223;
      const uint32_t cid = 1 + (random >> 8) % Cids;
      ContainerLocation location;
      if (thread < 4) {
        if (!table.LookupFast(cid, &location)) continue;
        ++hits;
        wrong += location.cid != cid || location.numServers != 1 + cid % 7;
        for (int j = 0; j < location.numServers; ++j) wrong += location.server[j] != cid % 1000 + j;
        continue;
      }
      if (i % 3 == 0) {
        table.Change(cid, [](ContainerLocation*) { return false; });
      } else if (!table.LookupOrCreate(cid, &location)) {
        location = {.cid = cid};
        location.numServers = 1 + cid % 7;
        for (int j = 0; j < location.numServers; ++j) location.server[j] = cid % 1000 + j;
        if (i % 5 != 0) table.Store(location);
        table.Release(cid);
      }
    }
  });
  EXPECT_EQ(0, wrong);
  EXPECT_GT(hits, 0);
}

// More containers at once than there is room for: some wait until others are
// done, and all come to an end.
TEST(CidCacheThreads, WaitForRoom) {
  CidTable table;
  ContainerLocation location;
  for (uint32_t cid = 1; cid <= CidTable::NumCacheEntries; ++cid) {
    ASSERT_FALSE(table.LookupOrCreate(cid, &location));
  }
  RunThreads(3, [&](int thread) {
    if (thread == 0) {
      for (uint32_t cid = 1; cid <= CidTable::NumCacheEntries; ++cid) table.Release(cid);
    } else {
      ContainerLocation found;
      EXPECT_FALSE(table.LookupOrCreate(10000 + thread, &found));
    }
  });
}

}  // namespace
}  // namespace vorl::fs
