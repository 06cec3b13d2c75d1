#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/location/server_name.h"
#include "fs/client/fileclient/cc/tables/range_map.h"

namespace vorl::fs {

class Inode;
class RetryPace;
class SpaceUsage;
class TabletLookupResponse;

// Where a tablet was when it was looked up. Never changed, so that threads can share it.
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

// Asks the table's server which tablet holds `key`. EIO if the answer has no such tablet.
int LookupTabletRPC(Inode* table, std::string_view key, TabletEntry* te, bool isIncrBL);

// The tablets of one table that requests have needed lately. All tables of the process
// together keep less than TabletLRUlimit.
//
// Part of a TableState. Any thread may use it; a hit takes no lock but the table's own.
class TabletCache {
 public:
  explicit TabletCache(Inode* table);
  ~TabletCache();

  // Gives the tablet that holds `key`, and looks it up if it isn't cached. With `isIncrBL` the
  // look-up also brings the tablet's partitions. `usage` may be null; its figures are at most 15
  // seconds old.
  int GetTabletEntry(std::string_view key, TabletRef* tablet, bool isIncrBL = false,
                     SpaceUsage* usage = nullptr);
  // The tablet that holds `key`, or null if it isn't cached.
  TabletRef FindCached(std::string_view key);
  // The server that a request for `key` would wait for, as far as the caches know. The name is that
  // of CidCache::ServerOf().
  ServerName ServerOf(std::string_view key);
  // Adds a tablet, in place of all cached ones that have keys in common with it.
  void AddTabletEntry(const TabletRef& tablet);
  // Call this after a tablet has answered ESTALE or ERANGE. Forgets it; but if another tablet is
  // cached for its keys by now, that one stays.
  void InvalidateTabletEntry(const TabletEntry& tablet);

  struct Followed {
    int err = 0;  // of the look-up; after an error, `*tablet` is still the old tablet
    // The look-up gives the same tablet that has just answered ESTALE. If there is a pace, it has
    // lost its patience with that tablet: don't ask it once more.
    bool isFinal = false;
  };
  // Forgets a tablet that has answered `status`, ESTALE or ERANGE, to a request for `key`, and
  // finds the one that holds the key now. With a `pace` this first pauses, if the pace says so.
  Followed FollowTablet(int status, std::string_view key, TabletRef* tablet,
                        RetryPace* pace = nullptr);

  // Appends the cached tablets from `startKey` on. 0 if they reach the table's end without a gap,
  // else -1.
  int GetCachedTabletEntries(std::string_view startKey, bool needSpaceUsage,
                             TabletLookupResponse* resp);
  // Stores the usage of the tablet that holds `key`, unless the stored one is still fresh.
  void UpdateTabletEntrySpaceUsage(std::string_view key, const SpaceUsage& usage);

  size_t Count();

  struct Tablets;

 private:
  int GetSpaceUsage(const TabletEntry& tablet, bool wasCached, SpaceUsage* usage);

  Inode* const table_;
  // Shared, because a thread that evicts a tablet may still use it when this object goes.
  const std::shared_ptr<Tablets> tablets_;
};

}  // namespace vorl::fs
