/*
 * Caches where containers live in a fixed pool of entries, found by cid through hash chains and
 * recycled from the front of lru_. An entry is either valid and in lru_, or a placeholder outside
 * it while one caller fetches the location. LookupOrCreate hands out that duty by returning false,
 * and the caller must then end it with Store or Release, because other callers for that cid sleep
 * until then. Changes are made under cidMtx_, while LookupFast reads without it and rechecks what
 * it finds.
 */
#include "fs/client/fileclient/cc/location/cidtable.h"

#include <algorithm>

#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/servertable.h"
#include "fs/common/assert.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationCidtable;
constexpr uint32_t RefusalSeconds = 60;

}  // namespace

// Widening addedTime to 64 bits keeps the sum from wrapping near the top of the 32-bit range.
bool ContainerLocation::SticksToMaster() const {
  return onMasterFailover &&
         Clock::Get().WallSeconds() < uint64_t{addedTime} + onMasterFailoverTimeout;
}

// A refusal at second 1000 counts through 1059, and from 1060 the server may be asked again. A
// zero in lastEnodev means it never refused.
bool ContainerLocation::IsRefusedBy(int place) const {
  return receivedEnodev && lastEnodev[place] != 0 &&
         Clock::Get().WallSeconds() < lastEnodev[place] + RefusalSeconds;
}

void ContainerLocation::SetRefusedBy(int row) {
  for (int i = 0; i < numServers; ++i) {
    if (server[i] == row) lastEnodev[i] = Clock::Get().WallSeconds();
  }
}

bool ContainerLocation::Involves(int row) const {
  return row == master || std::count(server, server + numServers, row) != 0;
}

bool ContainerLocation::ShouldRemoveEntry(bool isUpdate, int removedServerIdx,
                                          const ServerTable& servers) const {
  // Losing the master or the last server makes the entry useless at once; otherwise each server
  // left must have refused, however long ago, or be down.
  if (numServers == 0 || (isUpdate && removedServerIdx == master)) return true;
  if (!receivedEnodev) return false;
  for (int i = 0; i < numServers; ++i) {
    // A server that is down isn't asked, so it would never say that it doesn't have the container.
    const FServer* const replica = servers.Get(server[i]);
    if (lastEnodev[i] == 0 && !(replica && replica->isDown())) return false;
  }
  return true;
}

void ContainerLocation::CarryOver(const ContainerLocation& former) {
  noDelete |= former.noDelete;
  // Only a window that is still open is carried over, since Store renews addedTime and would
  // otherwise reopen a closed one.
  onMasterFailover |= former.SticksToMaster();
  receivedEnodev |= former.receivedEnodev;
  if (!srcCluster) srcCluster = former.srcCluster;
  for (int i = 0; i < numServers; ++i) {
    // Matched by server, not by place, as the order may differ: former servers {4, 7} with times
    // {0, 900} give {900, 0} for {7, 4}.
    const uint16_t* const place =
        std::find(former.server, former.server + former.numServers, server[i]);
    if (place != former.server + former.numServers) {
      lastEnodev[i] = former.lastEnodev[place - former.server];
    }
  }
}

void ContainerLocation::RemoveServer(int row) {
  int kept = 0;
  // The places below this old count are the reachable ones, so the test needs it unchanged while
  // numReachable drops. Removing 7 from {4, 7, 9} with two reachable leaves {4, 9} with one.
  const int reachable = numReachable;
  for (int i = 0; i < numServers; ++i) {
    if (server[i] == row) {
      if (i < reachable) --numReachable;
      continue;
    }
    server[kept] = server[i];
    lastEnodev[kept++] = lastEnodev[i];
  }
  numServers = kept;
}

CidTable::CidTable() : cidcachep_(new CidCacheEntry[NumCacheEntries]) {
  for (int i = 0; i < NumCacheEntries; ++i) lru_.PushBack(&cidcachep_[i]);
}

bool CidTable::Lookup(uint32_t cid, ContainerLocation* location) {
  std::lock_guard<std::mutex> hold(cidMtx_);
  const CidCacheEntry* const entry = Find(cid);
  if (!entry) return false;
  *location = LocationOf(*entry);
  return location->valid && !location->Expired();
}

// Entries can be recycled during the unlocked walk, which may stray into another chain and miss a
// cid that is present. The copy's own cid is therefore compared too.
bool CidTable::LookupFast(uint32_t cid, ContainerLocation* location) {
  CidCacheEntry* const entry = Find(cid);
  if (!entry || !entry->location.Load(location)) return false;
  const uint32_t now = Clock::Get().WallSeconds();
  if (location->cid != cid || !location->valid || location->Expired(now)) return false;
  if (entry->usedTime != now) Touch(entry, cid, now);
  return true;
}

bool CidTable::LookupOrCreate(uint32_t cid, ContainerLocation* location) {
  std::unique_lock<std::mutex> lock(cidMtx_);
  for (;;) {
    CidCacheEntry* const entry = Find(cid);
    if (!entry) {
      if (Create(cid)) return false;
      // The wait gives up the lock, so another thread may have created this cid meanwhile and the
      // search starts over.
      forRoom_.Wait(lock);
      continue;
    }
    *location = LocationOf(*entry);
    if (!location->valid) {
      entry->waiters.Wait(lock);
      continue;
    }
    if (!location->Expired()) return true;
    // The entry stays in its hash chain as a placeholder, so later callers wait on it, and leaving
    // lru_ keeps Create from recycling it.
    entry->location.Store({.cid = cid});
    entry->Unlink();
    lock.unlock();
    GTRACE(Cidcache, DEBUG, "cidcache entry for cid %llu has expired, refreshing", cid);
    return false;
  }
}

// Ends a fetch that failed: a woken waiter finds no entry and takes over the fetch. Does nothing
// if Store has already filled the entry.
void CidTable::Release(uint32_t cid) {
  std::lock_guard<std::mutex> hold(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (entry && !LocationOf(*entry).valid) RemoveAndDeleteUnlocked(entry);
}

void CidTable::Store(const ContainerLocation& location) {
  std::lock_guard<std::mutex> hold(cidMtx_);
  CidCacheEntry* entry = Find(location.cid);
  if (!entry) entry = Create(location.cid);
  if (!entry) return;  // no room: the next caller that needs it will ask again
  ContainerLocation updated = location;
  const ContainerLocation former = LocationOf(*entry);
  if (former.valid) updated.CarryOver(former);
  updated.valid = true;
  updated.addedTime = Clock::Get().WallSeconds();
  updated.askedMillis = Clock::Get().SteadyMillis();
  entry->location.Store(updated);
  // Back in lru_, the entry can be recycled again, which is why threads waiting for room are woken
  // too.
  lru_.PushBack(entry);
  entry->waiters.WakeAll();
  forRoom_.WakeAll();
}

// The callback runs under cidMtx_, so it must not call methods here that take that lock. Returning
// false drops the entry; placeholders are left to whoever is filling them.
void CidTable::Change(uint32_t cid, const std::function<bool(ContainerLocation*)>& change) {
  std::lock_guard<std::mutex> hold(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (!entry) return;
  ContainerLocation location = LocationOf(*entry);
  if (!location.valid) return;
  if (change(&location)) {
    entry->location.Store(location);
  } else {
    RemoveAndDeleteUnlocked(entry);
  }
}

// The caller holds the lock, so no other thread is changing the entry.
ContainerLocation CidTable::LocationOf(const CidCacheEntry& entry) {
  ContainerLocation location;
  VORL_ASSERT(entry.location.Load(&location));
  return location;
}

CidTable::CidCacheEntry* CidTable::Find(uint32_t cid) {
  CidCacheEntry* entry = ChainOf(cid);
  while (entry && entry->cid != cid) entry = entry->hashNext;
  return entry;
}

// Marks an entry as used. Does it once a second at most, or all threads would wait for the lock.
void CidTable::Touch(CidCacheEntry* entry, uint32_t cid, uint32_t now) {
  // If two threads bring 499 to 500, the first gets 499 back and goes on, the second gets 500 and
  // returns.
  if (entry->usedTime.exchange(now) == now) return;
  std::lock_guard<std::mutex> hold(cidMtx_);
  // Before the lock was taken the entry may have been recycled or become a placeholder, and a
  // placeholder put in lru_ could be recycled in mid-fetch.
  if (entry->cid == cid && entry->linked()) lru_.PushBack(entry);
}

// Answers null if all entries are being filled.
CidTable::CidCacheEntry* CidTable::Create(uint32_t cid) {
  CidCacheEntry* const entry = lru_.PopFront();
  if (!entry) return nullptr;
  // A cid of 0 marks an entry that is in no chain, so 0 can't serve as a real cid.
  if (entry->cid != 0) RemoveFromHash(entry);
  entry->location.Store({.cid = cid});
  entry->cid = cid;
  // The link is set before the entry becomes the head, so unlocked readers can always reach the
  // rest of the chain.
  entry->hashNext = ChainOf(cid).load();
  ChainOf(cid) = entry;
  return entry;
}

void CidTable::RemoveAndDeleteUnlocked(CidCacheEntry* entry) {
  // Must come before the cid is cleared, since the cid selects the chain to search.
  RemoveFromHash(entry);
  entry->cid = 0;
  entry->location.Store({});
  // At the front, the emptied entry is reused before any valid one is evicted.
  lru_.PushFront(entry);
  entry->waiters.WakeAll();
  forRoom_.WakeAll();
}

void CidTable::RemoveFromHash(CidCacheEntry* entry) {
  std::atomic<CidCacheEntry*>* link = &ChainOf(entry->cid);
  while (*link != entry) {
    VORL_ASSERT(*link);
    link = &link->load()->hashNext;
  }
  *link = entry->hashNext.load();
}

}  // namespace vorl::fs
