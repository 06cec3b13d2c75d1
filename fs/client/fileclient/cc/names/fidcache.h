#pragma once

#include <sys/types.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/data/buckets.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class ClusterClient;
struct ClientVolAttr;

// What a path ends in, if that is a volume link.
using VolLinkRef = std::shared_ptr<const ClientVolAttr>;

// Of a path, a link's target and a trail.
constexpr size_t MaxPathLen = 4095;

// `path` without "/vorl/NAME", if that is the client's own cluster.
std::string_view WithoutOwnCluster(const ClusterClient& client, std::string_view path);
// Whether that prefix is all of it.
inline bool NamesOwnCluster(const ClusterClient& client, std::string_view path) {
  return !path.empty() && WithoutOwnCluster(client, path).empty();
}

// Never 0.
uint64_t NameHash(std::string_view name);

// How many purges and removals a path cache has seen (FidCache::Purges).
using PurgeCount = uint64_t;

// The path cache: where paths have led in the last seconds. Keys are the callers'
// texts, but for the own cluster's prefix. A path that ends in a symbolic link must
// not be entered.
//
// A hit spares the server's check of the directories on the way. So an entry serves
// only the user for whom the thread acted that made it, and for MaxAge at most; removals
// hit everybody's.
//
// Owned by its client, and off if that has no caches. Any thread may call.
class FidCache {
 public:
  static constexpr size_t MaxEntries = 16410;
  static constexpr uint32_t Lifetime = 3;  // seconds since the last use
  static constexpr uint32_t MaxAge = 30;   // since the servers checked the way from the root

  explicit FidCache(ClusterClient* client) : client_(client) {}

  // `link` may be null.
  bool GetFidFromCache(std::string_view path, Fid* fid, VolLinkRef* link = nullptr);
  // To be noted before a path is resolved, and passed as `since`: a reply that a rename
  // and its purge have overtaken must not bring the old path back.
  PurgeCount Purges() const { return purges_; }
  static constexpr PurgeCount JustNow = UINT64_MAX;
  // After a walk from the root. `byLink`: it went through a volume link, so that the file has
  // another path by its mount.
  void EnterWalked(std::string_view path, const Fid& fid, PurgeCount since, VolLinkRef link,
                   bool byLink);
  // For what was found or made in its directory, which may itself have come from here: the
  // way there counts as checked when the directory's entry says so. All leave out a path that
  // is too long for a walk.
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, PurgeCount since = JustNow,
                           VolLinkRef link = nullptr);
  struct Child {
    std::string_view name;
    Fid fid;
  };
  void CreateFidCacheEntries(std::string_view dirname, std::span<const Child> children,
                             PurgeCount since = JustNow);
  // True if the entry was still live; then `fid`, which may be null, is filled.
  bool DeleteFidCacheEntry(std::string_view path, Fid* fid);
  // For who is about to change something there: drops what the servers haven't checked for some
  // seconds, however busy it is, for others may have renamed it.
  void DropUnchecked(std::string_view path, uint32_t seconds = Lifetime);
  // After an ESTALE of this file. A path that leads to another one by now stays, and so does
  // whoever has that open. Else it is as ClusterClient::DeletePathFromCache.
  void ForgetStale(std::string_view path, const Fid& stale);
  // Drops the paths that begin with one of these texts, and the attributes of those
  // files that aren't in use.
  void PurgeFidCacheEntries(int numPaths, const char* const* paths);
  // As that, for names that were changed in their directories. If one of these may have moved since
  // it was looked up, or something out of it that was then removed with it, or if files may have
  // several paths, nobody knows these, and all entries go.
  // Answers what to pass as `since` after the next change in the same directories.
  struct ChangedPath {
    std::string_view path;
    PurgeCount since;
  };
  PurgeCount PurgeChanged(std::span<const ChangedPath> paths);
  // After a change of who may pass this directory: drops the paths that lead through it, or all
  // if none of its own is here.
  void PurgeBelow(const Fid& dir);

  size_t size();

 private:
  static constexpr size_t NumBuckets = MaxEntries + 1;
  static constexpr size_t PurgesKept = 64;

  struct FidEntry;
  using ByPath = std::map<std::string, FidEntry, std::less<>>;

  struct FidEntry : ListLink<FidEntry> {
    bool IsLive(uint32_t now) const {
      return now - lastTouched < Lifetime && now - checked < MaxAge;
    }

    // Changed only while it is in no bucket.
    ByPath::iterator place;
    std::string_view path;  // its key there
    uint64_t hash = 0;
    Fid fid;
    uid_t uid = 0;
    uint32_t checked = 0;
    VolLinkRef link;

    uint32_t lastTouched = 0;  // changed under the bucket's lock, too
    FidEntry* next = nullptr;
  };

  // Who has found a path, and when.
  struct Finding {
    uid_t uid;
    uint32_t now;
    uint32_t checked;
    PurgeCount since;
  };

  Finding FoundInLocked(std::string_view dirname, uid_t uid, PurgeCount since) const;
  FidEntry* FindLocked(std::string_view path, uint64_t hash) const;
  void TouchLocked(FidEntry* entry, uint32_t now);
  void EnterLocked(std::string_view path, const Fid& fid, const Finding& finding,
                   VolLinkRef link = nullptr);
  bool Delete(std::string_view path, const Fid* only, Fid* fid);
  void PurgeLocked(std::string_view prefix);
  void NotePurgeLocked(std::string_view prefix);
  template <class Counts>
  bool AnyPurgedLocked(PurgeCount since, Counts counts) const;
  bool MayBePurgedLocked(std::string_view path, PurgeCount since) const;
  void DropLocked(ByPath::iterator place);

  ClusterClient* const client_;

  // Taken before the open-file table's, and before a bucket's lock.
  std::mutex fidcacheMutex_;  // guards all below
  ByPath byPath_;             // in order, for purges
  ByPath::node_type spare_;   // the last that was dropped, for the next
  Buckets<FidEntry, &FidEntry::next, NumBuckets> fidtable_;
  bool someByLink_ = false;
  List<FidEntry, FidEntry> lru_;                // the oldest in front
  std::array<std::string, PurgesKept> purged_;  // the texts of the last ones, as a ring
  std::atomic<PurgeCount> purges_{0};           // read without the mutex, too
};

}  // namespace vorl::fs
