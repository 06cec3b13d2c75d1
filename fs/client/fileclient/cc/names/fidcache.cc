#include "fs/client/fileclient/cc/names/fidcache.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesFidcache;

using Hold = std::lock_guard<std::mutex>;

}  // namespace

FidCache* NewFidCache(ClusterClient* client) {
  return new FidCache(client);
}

void RoomDeleter::operator()(FidCache* cache) const {
  delete cache;
}

std::string_view WithoutOwnCluster(const ClusterClient& client, std::string_view path) {
  const std::string& own = client.clusterPath_;
  // Removes the prefix as often as it is there, so that a second call changes nothing.
  while (!own.empty() && path.starts_with(own) &&
         (path.size() == own.size() || path[own.size()] == '/')) {
    path.remove_prefix(own.size());
  }
  return path;
}

uint64_t NameHash(std::string_view name) {
  const uint64_t hash = MurmurHash64A(name.data(), name.size(), 0x7fffffff);
  return std::max<uint64_t>(1, (hash & ~uint64_t{0xff}) ^ (hash << 56));
}

// Call this with fidcacheMutex_ or the lock of the path's bucket held.
FidCache::FidEntry* FidCache::FindLocked(std::string_view path, uint64_t hash) const {
  return fidtable_.Find(hash % NumBuckets, [&](const FidEntry& entry) {
    return entry.hash == hash && entry.path == path;
  });
}

bool FidCache::GetFidFromCache(std::string_view path, Fid* fid, VolLinkRef* link, Fid* dir) {
  if (client_->dontCachePaths_) return false;
  path = WithoutOwnCluster(*client_, path);
  const uint64_t hash = NameHash(path);
  const uid_t uid = client_->GetThreadLocalUserId();
  const auto answer = [&](const FidEntry& entry) {
    *fid = entry.fid;
    if (link) *link = entry.link;
    if (dir) *dir = entry.dir;
    return true;
  };
  {
    const uint32_t now = Clock::Get().WallSeconds();
    Hold inBucket(fidtable_.LockOf(hash % NumBuckets));
    const FidEntry* const entry = FindLocked(path, hash);
    if (!entry || entry->uid != uid) return false;
    if (entry->lastTouched == now) return answer(*entry);
  }

  Hold hold(fidcacheMutex_);
  const uint32_t now = Clock::Get().WallSeconds();
  FidEntry* const entry = FindLocked(path, hash);
  if (!entry || entry->uid != uid) return false;
  if (!entry->IsLive(now)) {
    DropLocked(entry->place);
    return false;
  }
  TouchLocked(entry, now);
  return answer(*entry);
}

void FidCache::TouchLocked(FidEntry* entry, uint32_t now) {
  lru_.PushBack(entry);
  Hold inBucket(fidtable_.LockOf(entry->hash % NumBuckets));
  entry->lastTouched = now;
}

void FidCache::EnterWalked(std::string_view path, const Fid& fid, PurgeCount since, VolLinkRef link,
                           bool byLink, const Fid& dir) {
  if (client_->dontCachePaths_ || path.size() > MaxPathLen) return;
  const uid_t uid = client_->GetThreadLocalUserId();
  Hold hold(fidcacheMutex_);
  // The file has another path by its volume's mount. If anything was purged meanwhile, it may have
  // been that path.
  if (byLink && since != purges_) return;
  someByLink_ |= byLink;
  const uint32_t now = Clock::Get().WallSeconds();
  EnterLocked(path, fid, {uid, now, now, since, dir}, std::move(link));
}

void FidCache::CreateFidCacheEntry(std::string_view path, const Fid& fid, PurgeCount since,
                                   VolLinkRef link, const Fid& dir) {
  if (client_->dontCachePaths_ || path.size() > MaxPathLen) return;
  const std::string_view dirname = path.substr(0, std::min(path.rfind('/'), path.size()));
  const uid_t uid = client_->GetThreadLocalUserId();
  Hold hold(fidcacheMutex_);
  EnterLocked(path, fid, FoundInLocked(dirname, uid, since, dir), std::move(link));
}

void FidCache::CreateFidCacheEntries(std::string_view dirname, std::span<const Child> children,
                                     PurgeCount since, const Fid& dir) {
  if (client_->dontCachePaths_ || children.empty()) return;
  while (dirname.ends_with('/')) dirname.remove_suffix(1);
  std::string path = std::string(dirname) + '/';
  const uid_t uid = client_->GetThreadLocalUserId();
  Hold hold(fidcacheMutex_);
  const Finding finding = FoundInLocked(dirname, uid, since, dir);
  for (const Child& child : children) {
    path.resize(dirname.size() + 1);
    path += child.name;
    if (path.size() <= MaxPathLen) EnterLocked(path, child.fid, finding);
  }
}

FidCache::Finding FidCache::FoundInLocked(std::string_view dirname, uid_t uid, PurgeCount since,
                                          const Fid& dir) const {
  const uint32_t now = Clock::Get().WallSeconds();
  dirname = WithoutOwnCluster(*client_, dirname);
  const FidEntry* const known = FindLocked(dirname, NameHash(dirname));
  return {uid, now, known && known->uid == uid ? known->checked : now, since, dir};
}

// Call this after the entries have been dropped. Look-ups don't wait for the mutex, and one that
// began with the new count would else still find an old directory, and enter the paths below it.
void FidCache::NotePurgeLocked(std::string_view prefix) {
  purged_[purges_++ % PurgesKept] = prefix.substr(0, MaxPathLen);
}

template <class Counts>
bool FidCache::AnyPurgedLocked(PurgeCount since, Counts counts) const {
  for (PurgeCount n = since; n < purges_; ++n) {
    if (purges_ - n > PurgesKept || counts(purged_[n % PurgesKept])) return true;
  }
  return false;
}

bool FidCache::MayBePurgedLocked(std::string_view path, PurgeCount since) const {
  return AnyPurgedLocked(since, [path](const auto& purged) { return path.starts_with(purged); });
}

void FidCache::EnterLocked(std::string_view path, const Fid& fid, const Finding& finding,
                           VolLinkRef link) {
  const auto [uid, now, checked, since, dir] = finding;
  if (now - checked >= MaxAge) return;
  // This path stands for the root, whatever else has that name in /vorl.
  if (NamesOwnCluster(*client_, path)) return;
  path = WithoutOwnCluster(*client_, path);
  if (MayBePurgedLocked(path, since)) return;
  // A purge of the file's own path wouldn't find a key with ".." in it.
  if (path.ends_with("/..") || path.find("/../") != path.npos) return;
  const uint64_t hash = NameHash(path);
  if (FidEntry* const old = FindLocked(path, hash)) {
    if (old->fid == fid && old->dir == dir && old->uid == uid && !link) {
      old->checked = std::max(old->checked, checked);
      return TouchLocked(old, now);
    }
    DropLocked(old->place);
  } else if (byPath_.size() == MaxEntries) {
    const FidEntry* const oldest = lru_.Front();
    GTRACE(Fidcache, DEBUG,
           "LRU threshold crossed items = %llu limit = %llu ..removing fid (%llu, %llu)",
           byPath_.size() + 1, NumBuckets, oldest->fid.cid(), oldest->fid.cinum());
    DropLocked(oldest->place);
  }

  ByPath::iterator place;
  if (spare_) {
    spare_.key() = path;
    place = byPath_.insert(std::move(spare_)).position;
  } else {
    place = byPath_.try_emplace(std::string(path)).first;
  }
  FidEntry& entry = place->second;
  entry.place = place;
  entry.path = place->first;
  entry.hash = hash;
  entry.fid = fid;
  entry.dir = dir;
  entry.uid = uid;
  entry.checked = checked;
  entry.link = std::move(link);
  entry.lastTouched = now;
  lru_.PushBack(&entry);
  fidtable_.Add(hash % NumBuckets, &entry);
}

void FidCache::DropLocked(ByPath::iterator place) {
  FidEntry& entry = place->second;
  fidtable_.Remove(entry.hash % NumBuckets, &entry);
  entry.Unlink();
  spare_ = byPath_.extract(place);
}

bool FidCache::DeleteFidCacheEntry(std::string_view path, Fid* fid) {
  return Delete(path, nullptr, fid);
}

void FidCache::DropUnchecked(std::string_view path, uint32_t seconds) {
  path = WithoutOwnCluster(*client_, path);
  Hold hold(fidcacheMutex_);
  const FidEntry* const entry = FindLocked(path, NameHash(path));
  if (entry && Clock::Get().WallSeconds() - entry->checked >= seconds) DropLocked(entry->place);
}

void FidCache::ForgetStale(std::string_view path, const Fid& stale) {
  if (Delete(path, &stale, nullptr)) client_->itab_->Invalidate(stale, /*force=*/true);
}

bool FidCache::Delete(std::string_view path, const Fid* only, Fid* fid) {
  path = WithoutOwnCluster(*client_, path);
  Hold hold(fidcacheMutex_);
  const FidEntry* const entry = FindLocked(path, NameHash(path));
  const bool drops = entry && (!only || entry->fid == *only);
  const bool live = drops && entry->IsLive(Clock::Get().WallSeconds());
  if (live && fid) *fid = entry->fid;
  if (drops) DropLocked(entry->place);
  NotePurgeLocked(path);
  return live;
}

void FidCache::PurgeFidCacheEntries(int numPaths, const char* const* paths) {
  Hold hold(fidcacheMutex_);
  for (int i = 0; i < numPaths; ++i) {
    if (paths[i]) PurgeLocked(WithoutOwnCluster(*client_, paths[i]));
  }
}

PurgeCount FidCache::PurgeChanged(std::span<const ChangedPath> paths) {
  Hold hold(fidcacheMutex_);
  bool all = std::exchange(someByLink_, false);
  for (const ChangedPath& changed : paths) {
    const std::string_view path = WithoutOwnCluster(*client_, changed.path);
    all = all || AnyPurgedLocked(changed.since, [path](std::string_view purged) {
            const bool isBelow =
                purged.starts_with(path) && purged.substr(path.size()).starts_with('/');
            return isBelow || path.starts_with(purged);
          });
  }
  if (all) {
    PurgeLocked("");
    return 0;
  }
  for (const ChangedPath& changed : paths) PurgeLocked(WithoutOwnCluster(*client_, changed.path));
  return purges_;
}

void FidCache::PurgeBelow(const Fid& dir) {
  Hold hold(fidcacheMutex_);
  // The directory has several paths if its volume has several links. A caller that changes the
  // directory by a path has just looked that up, so it is among them.
  std::vector<std::string> prefixes;
  for (FidEntry* entry = lru_.Front(); entry; entry = lru_.Next(entry)) {
    if (entry->fid != dir) continue;
    std::string& prefix = prefixes.emplace_back(entry->path);
    if (!prefix.ends_with('/')) prefix += '/';
  }
  if (prefixes.empty()) prefixes.emplace_back();
  for (const std::string& prefix : prefixes) PurgeLocked(prefix);
}

void FidCache::PurgeLocked(std::string_view prefix) {
  auto next = byPath_.lower_bound(prefix);
  while (next != byPath_.end() && next->first.starts_with(prefix)) {
    client_->itab_->Invalidate(next->second.fid, /*force=*/false);
    DropLocked(next++);
  }
  NotePurgeLocked(prefix);
}

size_t FidCache::size() {
  Hold hold(fidcacheMutex_);
  return byPath_.size();
}

void ClusterClient::DeletePathFromCache(const char* path) {
  if (Fid fid; path && fidCache_->DeleteFidCacheEntry(path, &fid)) {
    itab_->Invalidate(fid, /*force=*/true);
  }
}

}  // namespace vorl::fs
