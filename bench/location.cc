#include <cstdio>
#include <cstdlib>
#include <functional>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "bench/crew.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/security/cluster_options.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/cluster.h"

using namespace vorl::fs;
using vorl::bench::Crew;

namespace {

constexpr uint32_t Localhost = 0x7f000001;

void Must(bool done, const char* what) {
  if (done) return;
  fprintf(stderr, "bench location: %s\n", what);
  exit(1);
}

// The peer of the library's cache: the simplest one that does the same.
class LockedMap {
 public:
  // Takes no lock, so all additions must be done before the threads start to call Find().
  void Add(uint32_t cid, RpcBinding* binding) { bindings_[cid] = binding; }
  // The lock is shared, so readers don't shut each other out, though each still has to update the
  // lock itself.
  RpcBinding* Find(uint32_t cid) {
    std::shared_lock<std::shared_mutex> hold(mtx_);
    const auto found = bindings_.find(cid);
    return found == bindings_.end() ? nullptr : found->second;
  }

 private:
  std::shared_mutex mtx_;
  std::unordered_map<uint32_t, RpcBinding*> bindings_;
};

void MeasureHits(vorl::bench::Table* table) {
  constexpr uint32_t Containers = 1000, FirstCid = 2049;
  constexpr int Lookups = 10'000;
  ClusterClient client("standin");
  CidCache& cache = client.cidCache_;
  LockedMap map;
  cache.Init(1, Localhost, 1, nullptr);
  for (uint32_t i = 0; i < Containers; ++i) {
    const uint32_t ips[] = {Localhost, Localhost, Localhost};
    // The first server's port runs from 1 to 50 and then repeats, so containers 0 and 50 share
    // one. The map gets the very binding that the cache returned, so both sides look up the same
    // pointers.
    const uint16_t ports[] = {static_cast<uint16_t>(1 + i % 50), 51, 52};
    map.Add(FirstCid + i, cache.AddEntriesForCid(FirstCid + i, 3, ips, ports, false));
  }

  // Makes the work of one thread from a lookup function. `find` is copied into the result because
  // the parameter is gone once this returns. The thread number seeds the sequence, so threads
  // differ but runs repeat. The shift drops the low bits, which repeat quickly in such a
  // generator: thread 0 first draws 1013904223, which leads to container 2049 + 563.
  const auto all = [](const auto& find) {
    return [find](int thread) {
      uint32_t random = thread;
      for (int i = 0; i < Lookups; ++i) {
        random = random * 1664525 + 1013904223;
        vorl::bench::Keep(find(FirstCid + (random >> 8) % Containers));
      }
    };
  };
  const auto ours = all([&cache](uint32_t cid) {
    int serverId, err;
    return cache.GetBinding(cid, false, &serverId, &err);
  });
  const auto theirs = all([&map](uint32_t cid) { return map.Find(cid); });
  for (int threads : {1, 8}) {
    Crew crew(threads);
    const std::string what = "known containers, " + std::to_string(threads) + " threads";
    table->Row(
        what.c_str(), "M/s", threads * Lookups / 1e6, [&] { crew.Do(ours); },
        [&] { crew.Do(theirs); });
  }
}

// Lets many threads look up an unknown container at once. Prints how many of them share a call;
// without the cache, each thread would make its own.
void CountCallsOfMisses(vorl::bench::Table* table) {
  constexpr int Threads = 64;
  const int rounds = table->instant() ? 1 : 200;
  standin::Cluster cluster;
  ClusterClient client("standin");
  CidCache& cache = client.cidCache_;
  const uint32_t cid = cluster.AddContainer();
  // The address goes in the upper 32 bits and the port in the lower ones.
  const uint64_t address = uint64_t{Localhost} << 32 | cluster.rada().port();
  uint32_t root;
  Must(cache.Init("vorl.cluster.root", 1, &address, &root, false) == 0, "no cluster");

  Crew crew(Threads);
  for (int i = 0; i < rounds; ++i) {
    // Makes the container unknown again; otherwise only the first round would miss.
    cache.RemoveEntryForCid(cid);
    crew.Do([&](int) {
      int serverId, err;
      Must(cache.GetBinding(cid, false, &serverId, &err), "no server");
    });
  }
  const int calls = cluster.rada().Calls(RadaProgramId, rada::ContainerLookupProc);
  // If each round's 64 threads share one call, 200 rounds make 200 calls and this prints 64. If
  // they shared nothing, it would print 1.
  table->Print("an unknown container: threads for each call", "", 1.0 * Threads * rounds / calls,
               1);
}

}  // namespace

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "location");
  Must(RpcThr::Initialize() >= 0, "no RPC");
  SetClusterConfParsingDone();
  MeasureHits(&table);
  CountCallsOfMisses(&table);
}
