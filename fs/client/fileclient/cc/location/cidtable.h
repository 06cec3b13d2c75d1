#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/published.h"
#include "fs/client/fileclient/cc/location/waitlist.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class ServerTable;

// Where a container is. Servers are given by their rows in a ServerTable, where 0 means none. Times
// are in seconds.
struct ContainerLocation {
  static constexpr int MaxReplicas = 7;

  uint32_t cid = 0;
  uint32_t addedTime = 0;
  uint16_t server[MaxReplicas] = {};  // in the order of preference
  uint16_t master = 0;                // need not be in `server`
  // When each server said that it doesn't have the container; 0: never.
  uint32_t lastEnodev[MaxReplicas] = {};
  // When the location service was last asked where the container is, in ms of the steady clock.
  uint32_t askedMillis = 0;
  uint8_t numServers = 0;
  uint8_t numReachable = 0;          // how many the location service reached; these come first
  bool valid = false;                // false while a thread asks for the location
  bool noDelete = false;             // pinned: doesn't expire, and failures don't remove it
  bool isSnap = false;               // belongs to a snapshot
  bool isMirror = false;             // belongs to a mirror
  bool receivedEnodev = false;       // false: lastEnodev doesn't count
  bool onMasterFailover = false;     // for a while only the master is up to date
  const char* srcCluster = nullptr;  // the cluster that a mirror was copied from; null: not known

  bool Expired(uint32_t now = Clock::Get().WallSeconds()) const {
    return !noDelete && HasExpired(addedTime, now);
  }
  // Whether it belongs to a snapshot or a mirror. Then there may be no master.
  bool IsCopy() const { return isSnap || isMirror; }
  bool SticksToMaster() const;
  // Whether the server at this index of `server` said a short time ago that it doesn't have the
  // container.
  bool IsRefusedBy(int place) const;
  void SetRefusedBy(int row);
  bool Involves(int row) const;

  // Call this when a request to the server `removedServerIdx` has failed. True if what is left of
  // the location isn't worth keeping.
  bool ShouldRemoveEntry(bool isUpdate, int removedServerIdx, const ServerTable& servers) const;
  void RemoveServer(int row);
  // Takes over what still holds of the location that this one replaces.
  void CarryOver(const ContainerLocation& former);
};

// The locations that a cache knows. Their number is fixed: a new one replaces the one that wasn't
// used for longest.
//
// Any thread may use it.
class CidTable {
 public:
  static constexpr int CidTabSz = 1021;
  static constexpr int NumCacheEntries = 4096;

  CidTable();

  // Both answer false if no valid location is known. LookupFast takes no lock, but may miss a
  // location that another thread is changing.
  bool Lookup(uint32_t cid, ContainerLocation* location);
  bool LookupFast(uint32_t cid, ContainerLocation* location);

  // Answers false if no valid location is known. Then the caller must ask for it, and call Release
  // in the end, even if it got none. Other threads that look for this container wait until then.
  bool LookupOrCreate(uint32_t cid, ContainerLocation* location);
  void Release(uint32_t cid);

  // Stores a location that is valid from now on, and wakes the threads that wait for it.
  void Store(const ContainerLocation& location);

  // Calls `change` with the location, under the table's lock. It may change the location, or answer
  // false to remove it. Does nothing if no valid location is known.
  void Change(uint32_t cid, const std::function<bool(ContainerLocation*)>& change);
  void Remove(uint32_t cid) {
    Change(cid, [](ContainerLocation*) { return false; });
  }

 private:
  struct ByUse;

  // An entry is in one of three states: free, and in lru_; being filled, and in its hash chain;
  // valid, and in both. Thanks to the alignment it takes just two cache lines.
  struct alignas(64) CidCacheEntry : ListLink<ByUse> {
    std::atomic<uint32_t> cid{0};       // 0: free
    std::atomic<uint32_t> usedTime{0};  // when it was put at the end of lru_
    std::atomic<CidCacheEntry*> hashNext{nullptr};
    Published<ContainerLocation> location;
    WaitList waiters;  // guarded by cidMtx_
  };

  static ContainerLocation LocationOf(const CidCacheEntry& entry);
  std::atomic<CidCacheEntry*>& ChainOf(uint32_t cid) { return cidTab_[cid % CidTabSz]; }
  CidCacheEntry* Find(uint32_t cid);
  void Touch(CidCacheEntry* entry, uint32_t cid, uint32_t now);
  CidCacheEntry* Create(uint32_t cid);
  void RemoveAndDeleteUnlocked(CidCacheEntry* entry);
  void RemoveFromHash(CidCacheEntry* entry);

  // Held for every change. LookupFast takes no lock, so the chains may change while it follows
  // them. That does no harm: entries are never freed, and if it is led astray it finds nothing,
  // after which the caller looks again with the lock.
  std::mutex cidMtx_;
  std::atomic<CidCacheEntry*> cidTab_[CidTabSz] = {};
  const std::unique_ptr<CidCacheEntry[]> cidcachep_;
  List<CidCacheEntry, ByUse> lru_;  // the entry that is reused next comes first; guarded by cidMtx_
  // Threads that wait because all entries are being filled; guarded by cidMtx_.
  WaitList forRoom_;
};

}  // namespace vorl::fs
