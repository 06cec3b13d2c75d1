#pragma once

#include <climits>

#include "fs/client/fileclient/cc/libhbase/thread_pool.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class VoduZOGetHandle;

// Gets that share a request. They have their open table and their tablet in common.
//
//   Enqueue -> waits for a worker, and further gets join it -> doWork -> read -> called back
//
// Part of the group's first get, so a group needs no memory. While it waits for a worker, a lock
// that all groups share guards its list.
class GetGroup final : public ClientAsyncHandle {
 public:
  using Gets = List<VoduZOGetHandle, GetGroup>;

  explicit GetGroup(VoduZOGetHandle* first) : first_(*first) {}

  // Lets the gets join groups that wait already, and queues new groups for the others. The tablet
  // of the first get may be given. Without a `waker`, call this at the end of an item of the pool,
  // see EnqPart().
  static void Enqueue(Gets* gets, TabletRef firstTablet = nullptr,
                      WorkerPool::Waker* waker = nullptr);

  ServerName Server() override;
  void doWork() override;

 private:
  TabletCache& tablets() const;
  void TakeFrom(Gets* gets, int most = INT_MAX);
  GetGroup** PlaceLocked() const;
  bool JoinAnother();
  void StopWaiting();
  int FindTablet();
  int Read();
  int ReadRows();
  void EnqAgain(int err);

  VoduZOGetHandle& first_;
  Gets gets_;
  int numGets_ = 0;
  TabletRef tablet_;              // has the rows of all these gets; null if it isn't known
  GetGroup* inBucket_ = nullptr;  // another waiting group with the same hash
};

}  // namespace vorl::fs
