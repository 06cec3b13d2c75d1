#include "fs/client/fileclient/cc/location/busy_places.h"

namespace vorl::fs {
namespace {

uint64_t KeyOf(uint32_t cid, uint32_t cinum) {
  return uint64_t{cid} << 32 | cinum;
}

}  // namespace

ServerName BusyPlaces::Add(uint32_t cid, uint32_t cinum) {
  const uint64_t key = KeyOf(cid, cinum);
  const std::lock_guard lock(mtx_);
  Place* found = nullptr;
  for (Place& place : places_) {
    if (place.numWaiting > 0 && place.key == key) {
      found = &place;
      break;
    }
    if (!found && place.numWaiting == 0) found = &place;
  }
  if (!found) return NoServer;
  found->key = key;
  if (found->numWaiting++ == 0) ++numBusy_;
  return found->name();
}

void BusyPlaces::Remove(ServerName name) {
  if (name == NoServer) return;
  const std::lock_guard lock(mtx_);
  for (Place& place : places_) {
    if (place.name() == name && --place.numWaiting == 0) --numBusy_;
  }
}

// Takes no lock, for all work asks this. If a place changes meanwhile, the answer may be out of
// date, as it may be a moment later anyway.
ServerName BusyPlaces::NameOf(uint32_t cid, uint32_t cinum) const {
  if (numBusy_.load(std::memory_order_relaxed) == 0) return NoServer;
  for (const Place& place : places_) {
    if (place.numWaiting.load(std::memory_order_relaxed) == 0) continue;
    const uint64_t key = place.key.load(std::memory_order_relaxed);
    if (key == KeyOf(cid, cinum) || key == KeyOf(cid, 0)) return place.name();
  }
  return NoServer;
}

}  // namespace vorl::fs
