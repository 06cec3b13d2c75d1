#include <errno.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <climits>
#include <functional>
#include <latch>
#include <random>
#include <thread>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/location/cidtable.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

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
  const standin::Fault nothing = {.times = Threads, .delayMillis = 20};
  standin::Fault unknown = nothing, placeless = nothing, silent = nothing;
  unknown.status = ENOENT;
  placeless.forge = standin::Change<rada::ContainerLookupResponse>(
      [](auto* reply) { reply->mutable_containers(0)->clear_aservers(); });
  silent.drop = true;
  silent.times = INT_MAX;
  const struct {
    const char* what;
    standin::Fault fault;
    int err;
    int mostLookups;
  } kCases[] = {
      {"an answer", nothing, 0, 1},
      {"an unknown container", unknown, ENOENT, Threads},
      {"one without servers", placeless, ENOENT, Threads},
      {"no answer", silent, EAGAIN, Threads * 3},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    StandinRig rig;
    LocatingClient client("standin");
    CidCache& cache = client.cidCache_;
    rig.Connect(&client);
    cache.setHardMount(false);
    const int cid = rig.cluster_.AddContainer({2, 0});
    rig.Inject(rada::ContainerLookupProc, c.fault);

    std::atomic<int> wrong{0};
    RunThreads(Threads, [&](int) {
      int serverId = 0, err = 0;
      RpcBinding* const binding = cache.GetBinding(cid, true, &serverId, &err);
      wrong += err != c.err || (binding && binding->port_ != rig.cluster_.server(2).port());
    });
    EXPECT_EQ(0, wrong);
    EXPECT_LE(rig.Calls(rada::ContainerLookupProc), c.mostLookups);
  }
}

// Makes a location whose words, except those that the table sets, differ from those of another
// `number`.
ContainerLocation Version(uint32_t cid, uint8_t number) {
  static const char kNames[256] = {};
  ContainerLocation location{
      .cid = cid, .master = number, .numServers = 1, .srcCluster = kNames + number};
  std::fill_n(location.server, ContainerLocation::MaxReplicas, number);
  std::fill_n(location.lastEnodev, ContainerLocation::MaxReplicas, number);
  location.numReachable = number;
  return location;
}

bool IsWhole(const ContainerLocation& location, uint32_t cid) {
  const auto fields = [](const ContainerLocation& of) {
    return std::tuple(of.cid, std::to_array(of.server), of.master, std::to_array(of.lastEnodev),
                      of.numReachable, of.srcCluster);
  };
  return fields(location) == fields(Version(cid, location.master));
}

// Readers without a lock must see one whole location or none, whatever happens
// to the entry that they look at.
TEST(CidCacheThreads, HitsAreWholeWhileEntriesComeAndGo) {
  constexpr uint32_t Busy = 2;  // containers whose locations change all the time
  constexpr uint32_t Cids = CidTable::NumCacheEntries * 2;
  constexpr int Readers = 4, Writers = 2;
  CidTable table;
  for (uint32_t cid = 1; cid <= Busy; ++cid) table.Store(Version(cid, 0));
  std::atomic<int> wrong{0}, hits{0}, writing{Writers};
  RunThreads(Readers + Writers, [&](int thread) {
    std::minstd_rand random(thread + 1);
    const auto someCid = [&] { return 1 + random() % (random() % 4 ? Busy : Cids); };
    ContainerLocation location;
    if (thread < Readers) {
      for (int i = 0; i < 1000 || writing > 0; ++i) {
        const uint32_t cid = someCid();
        if (!table.LookupFast(cid, &location)) continue;
        ++hits;
        wrong += !IsWhole(location, cid);
      }
      return;
    }
    for (int i = 0; i < 30000; ++i) {
      const uint32_t cid = someCid();
      if (cid <= Busy) {
        table.Store(Version(cid, random()));
      } else if (i % 3 == 0) {
        table.Remove(cid);
      } else if (!table.LookupOrCreate(cid, &location)) {
        if (i % 5 != 0) table.Store(Version(cid, random()));
        table.Release(cid);
      }
    }
    --writing;
  });
  EXPECT_EQ(0, wrong);
  EXPECT_GT(hits, 0);
}

// Threads look up more containers at once than the table has room for. Some wait until others are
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
