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

// Describes the volume link in which a path ends. Null if the path ends in something else.
using VolLinkRef = std::shared_ptr<const ClientVolAttr>;

// The longest path, also for the target of a link and for a trail, the path that goes on in another
// cluster.
constexpr size_t MaxPathLen = 4095;

// `path` without "/vorl/NAME", if that is the client's own cluster.
std::string_view WithoutOwnCluster(const ClusterClient& client, std::string_view path);
// Whether `path` is no more than "/vorl/NAME" with the client's own cluster.
inline bool NamesOwnCluster(const ClusterClient& client, std::string_view path) {
  return !path.empty() && WithoutOwnCluster(client, path).empty();
}

// Answers the hash of a name, which is never 0.
uint64_t NameHash(std::string_view name);

// How many purges and removals a path cache has seen (FidCache::Purges).
using PurgeCount = uint64_t;

// The path cache: where paths have led in the last seconds. The keys are the callers' paths,
// without the prefix of the own cluster. A path that ends in a symbolic link must not be entered.
//
// If a path is found here, no server checks whether the user may pass the directories on the way.
// So an entry serves only the user for whom it was made, and for MaxAge at most. Removals concern
// the entries of all users.
//
// Owned by its client. Does nothing if the client has no caches. Any thread may call.
class FidCache {
 public:
  static constexpr size_t MaxEntries = 16410;
  static constexpr uint32_t Lifetime = 3;  // seconds since the last use
  static constexpr uint32_t MaxAge = 30;  // seconds since the servers checked the way from the root

  explicit FidCache(ClusterClient* client) : client_(client) {}

  // Answers false if the cache has no live entry for this path and user. `link` and `dir` may be
  // null. `dir` receives the directory that had the path's last name, or an empty fid if that isn't
  // known.
  bool GetFidFromCache(std::string_view path, Fid* fid, VolLinkRef* link = nullptr,
                       Fid* dir = nullptr);
  // Note this number before you resolve a path, and pass it as `since` when you enter the path. If
  // the path was renamed and purged meanwhile, the reply is out of date, and the path isn't
  // entered. JustNow turns this check off.
  PurgeCount Purges() const { return purges_; }
  static constexpr PurgeCount JustNow = UINT64_MAX;
  // Enters a path after a walk from the root. Set `byLink` if the walk went through a volume link:
  // then the file has another path, by the mount of its volume. `dir` is the directory that has the
  // path's last name, where the next open looks this name up. Without `dir`, that open walks from
  // the root.
  void EnterWalked(std::string_view path, const Fid& fid, PurgeCount since, VolLinkRef link,
                   bool byLink, const Fid& dir = {});
  // CreateFidCacheEntry and CreateFidCacheEntries enter files that were found or made in their
  // directory, without a walk from the root. The directory itself may have come from this cache, so
  // the way to it counts as checked when the directory's entry says so. They leave out a path that
  // is too long for a walk, like EnterWalked. `dir` is the same as there.
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, PurgeCount since = JustNow,
                           VolLinkRef link = nullptr, const Fid& dir = {});
  struct Child {
    std::string_view name;
    Fid fid;
  };
  void CreateFidCacheEntries(std::string_view dirname, std::span<const Child> children,
                             PurgeCount since = JustNow, const Fid& dir = {});
  // Removes an entry. Answers true if it was still live, and then fills `fid`, which may be null.
  bool DeleteFidCacheEntry(std::string_view path, Fid* fid);
  // Call this before you change the file or directory at `path`. Drops its entry if the servers
  // last checked it `seconds` ago or earlier, even if it is in constant use: another client may
  // have renamed that file, and the change would still go to it.
  void DropUnchecked(std::string_view path, uint32_t seconds = Lifetime);
  // Call this after a server has answered ESTALE for the file `stale`. Does the same as
  // ClusterClient::DeletePathFromCache, unless the path leads to another file by now: then its
  // entry stays, and so do the streams on that file.
  void ForgetStale(std::string_view path, const Fid& stale);
  // Drops the paths that begin with one of these texts. Also drops the cached attributes of their
  // files, but not of those that are in use.
  void PurgeFidCacheEntries(int numPaths, const char* const* paths);
  // Does the same as PurgeFidCacheEntries after names were changed in their directories. Drops all
  // entries if the right ones aren't known for sure. This is so if one of `paths` may have been
  // moved since it was looked up, or if something may have been moved out of it; or if files may
  // have several paths. Answers what to pass as `since` after the next change in the same
  // directories.
  struct ChangedPath {
    std::string_view path;
    PurgeCount since;
  };
  PurgeCount PurgeChanged(std::span<const ChangedPath> paths);
  // Call this after a change of the users who may pass the directory `dir`. Drops the paths that
  // lead through it, or all paths if the cache has none for `dir` itself.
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

    // These members change only while the entry is in no bucket.
    ByPath::iterator place;
    std::string_view path;  // the key at `place`
    uint64_t hash = 0;
    Fid fid;
    Fid dir;
    uid_t uid = 0;
    uint32_t checked = 0;
    VolLinkRef link;

    uint32_t lastTouched = 0;  // changed under the mutex and the bucket's lock
    FidEntry* next = nullptr;
  };

  // For which user a path was found, when, and in which directory.
  struct Finding {
    uid_t uid;
    uint32_t now;
    uint32_t checked;
    PurgeCount since;
    Fid dir;
  };

  Finding FoundInLocked(std::string_view dirname, uid_t uid, PurgeCount since,
                        const Fid& dir) const;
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

  // Lock order: this one before the open-file table's, and before a bucket's.
  std::mutex fidcacheMutex_;  // guards all below
  ByPath byPath_;             // in order, for purges
  ByPath::node_type spare_;   // the node of the last dropped entry, for the next new one
  Buckets<FidEntry, &FidEntry::next, NumBuckets> fidtable_;
  bool someByLink_ = false;
  List<FidEntry, FidEntry> lru_;  // the entry that wasn't used for longest is in front
  // A ring buffer with the last purges: the texts with which the purged paths began.
  std::array<std::string, PurgesKept> purged_;
  std::atomic<PurgeCount> purges_{0};  // read without the mutex, too
};

}  // namespace vorl::fs
