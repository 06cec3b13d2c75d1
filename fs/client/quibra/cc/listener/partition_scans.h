#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/quibra/cc/listener/feedbuffer.h"

namespace vorl::fs {

class FetchScheduler;
class ListenerImpl;

// Finds the servers of partitions that no cache knows, or whose fetch has failed: by a scan of
// the table, which also brings the first rows, or tells what is wrong.
//
// A scan waits for a dead server as long as the mount says. So each server has so many at once,
// and a queue of its own. Who waits for which is told by the caches, and told anew every second
// while a queue stands still: a scan may have found its partition elsewhere.
//
// Part of a FetchScheduler, under listenerMtx_.
class PartitionScans {
 public:
  static constexpr int MaxOfServer = 14;

  PartitionScans(ListenerImpl* listener, FetchScheduler* scheduler);
  ~PartitionScans();

  // It waits for nothing else.
  void AddLocked(FeedBuffer* feed);
  // Starts one that there is memory for. False if there is none.
  bool StartLocked();

 private:
  struct Scan;
  struct Server {
    FeedList<ForFetching> waiting;
    int numRunning = 0;
  };

  bool StartOfServerLocked(ServerName name, Server* server);
  void Run(Scan* scan);
  void FinishLocked(Scan* scan);
  void WatchLocked();
  void SortAnewLocked();

  ListenerImpl* const listener_;
  FetchScheduler& scheduler_;

  std::unordered_map<ServerName, Server> servers_;  // those with a scan, or with a queue
  std::list<Scan*> running_;
  bool isWatching_ = false;
};

}  // namespace vorl::fs
