#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {

// What stream servers do with fetches; docs/standin.md has the rules.
//
// Part of the StreamService. Any thread may use it.
class StreamFetches {
 public:
  explicit StreamFetches(Tables* tables);

  void Serve(const TableServer& server);

  // Without notices, no partition is reported and no fetch waits: a consumer has to keep asking.
  void SetNotices(bool areGiven) { givesNotices_ = areGiven; }
  // Forgets all that a server knows of consumers, as a restart would.
  void ForgetListeners(int server);

 private:
  using FidKey = Tables::FidKey;
  using Time = std::chrono::steady_clock::time_point;

  // A partition that was reported inactive.
  struct Idle {
    FidMsg table;
    std::string startKey, endKey;  // the range that its consumer scanned last
  };
  using IdleOnTablet = std::map<std::string, Idle>;  // by the partition's key prefix

  // What one server knows of one consumer.
  struct Listener {
    std::map<FidKey, IdleOnTablet> idle;  // by tablet
    std::set<FidKey> changed;             // tablets in `idle` that have to be looked at again
    bool hasBeenGreeted = false;
    uint64_t waitingSeq = 0;  // number of the latest notification fetch; older ones get no news
    uint64_t turn = 0;        // rises with each notification fetch, which ends the one that waits
    Time lastHeard;
    std::condition_variable wake;
  };

  int Fetch(const TableServer& server, const MessageFetchRequest& request,
            MessageFetchResponse* reply, Call& call);
  std::shared_ptr<Listener> Hear(int server, const MessageFetchRequest& request,
                                 MessageFetchResponse* reply);
  void Rest(const TableServer& server, const ScanRequest& scan, Listener* listener,
            MessageFetchResponse* reply);
  void Notify(const TableServer& server, const MessageFetchRequest& request, bool mayWait,
              Listener* listener, MessageFetchResponse* reply);
  void LookAt(const TableServer& server, const FidKey& tablet, Listener* listener, uint64_t turn,
              MessageFetchResponse* reply);
  void OnTabletChanged(const FidMsg& tablet);

  std::atomic<bool> givesNotices_ = true;

  std::mutex mtx_;  // locked after a tablet's; guards the listeners and all that is in them
  std::map<std::pair<int, std::string>, std::shared_ptr<Listener>> listeners_;  // by server and id
};

}  // namespace vorl::fs::standin
