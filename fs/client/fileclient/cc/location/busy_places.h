#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/location/server_name.h"

namespace vorl::fs {

// The containers and tablets of a cluster that are busy: their servers are well, but have told
// requests to try again later, and these requests still wait.
//
// Work for a busy place has a name of its own. So the worker pool takes the place for another
// server, and the threads that sleep between two tries don't hold up the server's other work.
//
// Part of a CidCache. Any thread may use it, and under any lock.
class BusyPlaces {
 public:
  // Call this when a request begins to wait for a container, or for the tablet that is the file
  // `cinum` there. Answers the place's name, or NoServer if too many places are busy.
  ServerName Add(uint32_t cid, uint32_t cinum);
  // Call this with the name that Add() has answered, once the request no longer waits there.
  void Remove(ServerName name);

  // Answers whether a request goes on waiting there if it `isPatient`. Once two that waited
  // together have lost their patience, all others lose theirs, until none has done so for two
  // seconds. They need threads to wait, so the last of a hundred would fail after many seconds.
  bool GoesOn(ServerName name, bool isPatient);

  // Answers the name for work of this tablet, or of the container if `cinum` is 0. NoServer if
  // neither the tablet nor its container is busy.
  ServerName NameOf(uint32_t cid, uint32_t cinum) const;

 private:
  // Each busy place may keep some threads asleep, so their number is limited.
  static constexpr int Most = 64;

  // The name of a place is made from the address of its entry. So the pool sees few different
  // names, even if one place after the other is busy.
  struct Place {
    ServerName name() const { return reinterpret_cast<ServerName>(this) | ContainerBit; }

    std::atomic<uint64_t> key{0};
    std::atomic<int> numWaiting{0};  // if this is 0, another place may take the entry
    uint32_t numGivenUp = 0;         // requests that have lost their patience; guarded by mtx_
    uint64_t givenUpAt = 0;          // when the last one did, in steady ms; guarded by mtx_
  };

  std::mutex mtx_;  // held for every change
  Place places_[Most];
  std::atomic<int> numBusy_{0};
};

}  // namespace vorl::fs
