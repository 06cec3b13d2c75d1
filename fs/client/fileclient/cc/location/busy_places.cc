#include "fs/client/fileclient/cc/location/busy_places.h"

#include "fs/common/clock.h"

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
    if (place.key == key) {
      found = &place;
      break;
    }
    // Takes the idle entry whose requests gave up longest ago. A tablet that refuses without end is
    // idle between two requests, and its count must last.
    if (place.numWaiting == 0 && (!found || place.givenUpAt < found->givenUpAt)) found = &place;
  }
  if (!found) return NoServer;
  if (found->key.exchange(key) != key) found->numGivenUp = 0;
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

bool BusyPlaces::GoesOn(ServerName name, bool isPatient) {
  // A request waits for longer before it loses its patience. So two that do within this time have
  // waited together.
  constexpr uint64_t TogetherMillis = 2000;
  const std::lock_guard lock(mtx_);
  for (Place& place : places_) {
    if (place.name() != name) continue;
    const uint64_t now = Clock::Get().SteadyMillis();
    if (now - place.givenUpAt >= TogetherMillis) place.numGivenUp = 0;
    if (isPatient && place.numGivenUp < 2) break;
    ++place.numGivenUp;
    place.givenUpAt = now;
    return false;
  }
  return isPatient;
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
