#pragma once

#include <cstdint>
#include <utility>

#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/fileclient/cc/location/busy_places.h"

namespace vorl::fs {

// Marks the container or tablet that makes a request wait as busy, until the request ends. The
// worker pool then keeps the place's work apart from all other work of its server.
//
// On the stack of the request's sender.
class BusyMark {
 public:
  explicit BusyMark(BusyPlaces& places) : places_(places) {}
  ~BusyMark() {
    if (name_ == NoServer) return;
    places_.Remove(name_);
    WorkerPool::GoOn(NoServer);  // the wait is over, so it no longer makes the place look slow
  }
  BusyMark(const BusyMark&) = delete;
  BusyMark& operator=(const BusyMark&) = delete;

  // Call this when a server has told the request to try again later, before the request sleeps.
  // Marks a container, or the tablet that is the file `cinum` there. The place that was marked
  // before loses this mark.
  void Set(uint32_t cid, uint32_t cinum = 0) {
    const ServerName former = std::exchange(name_, places_.Add(cid, cinum));
    places_.Remove(former);
    if (name_ != NoServer) WorkerPool::GoOn(name_);
  }
  // Call this if the place has refused the request again. See BusyPlaces::GoesOn().
  bool GoesOn(bool isPatient) { return places_.GoesOn(name_, isPatient); }

 private:
  BusyPlaces& places_;
  ServerName name_ = NoServer;
};

}  // namespace vorl::fs
