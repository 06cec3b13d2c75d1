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

// Where a container is. Servers are rows of a ServerTable, 0 is none; times are
// in seconds.
struct ContainerLocation {
  static constexpr int MaxReplicas = 7;

  uint32_t cid = 0;
  uint32_t addedTime = 0;
  uint16_t server[MaxReplicas] = {};      // in the order of preference
  uint16_t master = 0;                    // need not be one of them
  uint32_t lastEnodev[MaxReplicas] = {};  // when each said that it doesn't have it; 0: never
  uint8_t numServers = 0;
  uint8_t numReachable = 0;          // these come first, as the location service saw it
  bool valid = false;                // else somebody is finding out
  bool noDelete = false;             // stays for good, whatever happens
  bool isSnap = false;               // a snapshot's
  bool isMirror = false;             // a mirror's
  bool receivedEnodev = false;       // lastEnodev counts
  bool onMasterFailover = false;     // for a while only the master is up to date
  const char* srcCluster = nullptr;  // of a mirror, if known

  bool Expired(uint32_t now = Clock::Get().WallSeconds()) const {
    return !noDelete && HasExpired(addedTime, now);
  }
  bool SticksToMaster() const;
  // Whether the server said a short time ago that it doesn't have the container.
  bool IsRefusedBy(int place) const;
  void SetRefusedBy(int row);
  bool Involves(int row) const;

  // Whether nothing is left of it that is worth keeping, now that a request to
  // this server has failed.
  bool ShouldRemoveEntry(bool isUpdate, int removedServerIdx, const ServerTable& servers) const;
  void RemoveServer(int row);
  // Servers that remain keep what is known of them.
  void CarryOver(const ContainerLocation& former);
};

// The locations that a cache knows: a fixed number of them, of which those that
// weren't used for longest make room for others.
//
// Any thread may use it.
class CidTable {
 public:
  static constexpr int CidTabSz = 1021;
  static constexpr int NumCacheEntries = 4096;

  CidTable();

  // False if nothing valid is known. The fast one takes no lock, but may miss
  // what somebody is just changing.
  bool Lookup(uint32_t cid, ContainerLocation* location);
  bool LookupFast(uint32_t cid, ContainerLocation* location);

  // If nothing valid is known, false: then the caller must find out, and call
  // Release in the end, whatever came of it. Others that ask meanwhile wait.
  bool LookupOrCreate(uint32_t cid, ContainerLocation* location);
  void Release(uint32_t cid);

  // Takes over what somebody found out, and wakes who waits for it.
  void Store(const ContainerLocation& location);

  // Lets `change` look at a valid location, under the table's lock, and change
  // it. False from it removes the location. Does nothing if nothing valid is
  // known.
  void Change(uint32_t cid, const std::function<bool(ContainerLocation*)>& change);
  void Remove(uint32_t cid) {
    Change(cid, [](ContainerLocation*) { return false; });
  }

 private:
  struct ByUse;

  // It is in one of three states: free, in the list; being filled, in its chain;
  // valid, in both. Aligned, it takes two cache lines.
  struct alignas(64) CidCacheEntry : ListLink<ByUse> {
    std::atomic<uint32_t> cid{0};       // 0: free
    std::atomic<uint32_t> usedTime{0};  // when it was put at the list's end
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

  // Held for every change. Hits do without, and are prepared for chains that
  // change under their feet: entries are never freed, and a wrong turn ends in a
  // miss, after which the caller looks again with the lock.
  std::mutex cidMtx_;
  std::atomic<CidCacheEntry*> cidTab_[CidTabSz] = {};
  const std::unique_ptr<CidCacheEntry[]> cidcachep_;
  List<CidCacheEntry, ByUse> lru_;  // the next to be reused first; guarded by cidMtx_
  WaitList forRoom_;                // while all are being filled; guarded by cidMtx_
};

}  // namespace vorl::fs
