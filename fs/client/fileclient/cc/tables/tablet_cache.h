#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/tables/range_map.h"

namespace vorl::fs {

class Inode;
class SpaceUsage;
class TabletLookupResponse;

// Where a tablet was when it was looked up. Never changed, and shared by all who use it.
struct TabletEntry {
  bool Holds(std::string_view key) const { return RangeHolds(startKey, endKey, key); }
  bool IsSameAs(const TabletEntry& other) const {
    return fid == other.fid && startKey == other.startKey && endKey == other.endKey;
  }

  Fid fid;
  std::string startKey;
  std::string endKey;                                // empty: the table's end
  std::vector<std::string> partitionStartKeys = {};  // if they were asked for
};
using TabletRef = std::shared_ptr<const TabletEntry>;

// Asks the table's server. EIO for an answer without a tablet that holds the key.
int LookupTabletRPC(Inode* table, std::string_view key, TabletEntry* te, bool isIncrBL);

// The tablets of one table that requests have needed lately. All tables of the process
// together keep less than TabletLRUlimit.
//
// Part of a TableState. Any thread may use it; a hit takes no lock but the table's own.
class TabletCache {
 public:
  explicit TabletCache(Inode* table);
  ~TabletCache();

  // The tablet that holds `key`, looked up if need be: with `isIncrBL`, together with
  // its partitions. `usage`, if it is wanted, is at most 15 seconds old.
  int GetTabletEntry(std::string_view key, TabletRef* tablet, bool isIncrBL = false,
                     SpaceUsage* usage = nullptr);
  // Null if it would have to be looked up.
  TabletRef FindCached(std::string_view key);
  // Whom a request for `key` waits for, as far as the caches know; see CidCache::ServerOf.
  uint64_t ServerOf(std::string_view key);
  // In place of all that it meets.
  void AddTabletEntry(const TabletRef& tablet);
  // After ESTALE or ERANGE. If another tablet is known for its keys by now, that stays.
  void InvalidateTabletEntry(const TabletEntry& tablet);

  struct Followed {
    int err = 0;           // of the look-up; the tablet is still the old one
    bool isFinal = false;  // after ESTALE, the same one again: asking it once more is no use
  };
  // Forgets a tablet that has answered `status`, ESTALE or ERANGE, to a request for `key`, and
  // finds the one that holds the key now.
  Followed FollowTablet(int status, std::string_view key, TabletRef* tablet);

  // Appends the tablets from `startKey` on. 0 if they reach the table's end, else -1.
  int GetCachedTabletEntries(std::string_view startKey, bool needSpaceUsage,
                             TabletLookupResponse* resp);
  // For the tablet that holds `key`, unless what is known of it is fresh.
  void UpdateTabletEntrySpaceUsage(std::string_view key, const SpaceUsage& usage);

  size_t Count();

  struct Tablets;

 private:
  int GetSpaceUsage(const TabletEntry& tablet, bool wasCached, SpaceUsage* usage);

  Inode* const table_;
  const std::shared_ptr<Tablets> tablets_;  // an eviction may hold on to it for a moment
};

}  // namespace vorl::fs
