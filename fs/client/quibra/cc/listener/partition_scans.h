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

// Finds the server of a partition if no cache knows it, or if the last fetch has failed. For that
// it scans the table, which also brings the first rows, or tells what is wrong.
//
// A scan may wait for a dead server for long, or without end: that depends on "fs.vorl.hardmount".
// So each server has a queue of its own, and only MaxOfServer scans at once. The caches tell which
// partition waits for which server. While a queue stands still, they are asked again every second,
// because a scan may have found its partition on another server.
//
// Part of a FetchScheduler, under listenerMtx_.
class PartitionScans {
 public:
  static constexpr int MaxOfServer = 14;

  PartitionScans(ListenerImpl* listener, FetchScheduler* scheduler);
  ~PartitionScans();

  // Queues a partition that is on no other list.
  void AddLocked(FeedBuffer* feed);
  // Starts one scan, if there is memory for it. False if none could be started.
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
