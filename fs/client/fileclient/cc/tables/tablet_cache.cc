#include "fs/client/fileclient/cc/tables/tablet_cache.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <optional>
#include <utility>

#include "fs/client/fileclient/cc/core/busy_mark.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/clock.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesTabletCache;
constexpr uint64_t UsageLifetimeMillis = 15'000;

using Hold = std::lock_guard<std::mutex>;

// A tablet's place in the cache. Guarded by its table's lock, but for the members that Ages uses.
struct Cached : ListLink<Cached> {
  Cached(TabletRef tablet, std::weak_ptr<TabletCache::Tablets> owner);
  ~Cached();

  bool HasFreshUsage() const {
    return usage && Clock::Get().SteadyMillis() - usageTime <= UsageLifetimeMillis;
  }

  const TabletRef tablet;
  const std::weak_ptr<TabletCache::Tablets> owner;
  std::atomic<bool> used{false};  // used since it last went to the young end of Ages
  // It was invalidated. It only stands for its keys until a newer tablet is known for one of them.
  bool isStale = false;
  std::optional<SpaceUsage> usage;
  uint64_t usageTime = 0;
};

// All cached tablets of the process, by age. A tablet that is found in the cache is only marked as
// used. When it becomes the oldest, it goes back to the young end instead of being evicted.
//
// The lock is taken after a table's lock.
struct Ages {
  static Ages& Get() {
    static Ages& ages = *new Ages;
    return ages;
  }

  void ForgetLocked(Cached* cached) {
    if (!cached->linked()) return;
    cached->Unlink();
    --lruItems;
  }

  std::mutex gTabletMtx;
  List<Cached, Cached> oldestFirst;  // guarded by gTabletMtx
  int64_t lruItems = 0;              // guarded by gTabletMtx
};

Cached::Cached(TabletRef tablet, std::weak_ptr<TabletCache::Tablets> owner)
    : tablet(std::move(tablet)), owner(std::move(owner)) {
  Ages& ages = Ages::Get();
  Hold hold(ages.gTabletMtx);
  ages.oldestFirst.PushBack(this);
  ++ages.lruItems;
  GTRACE(Tabletcache, DEBUG, "TabletCache LRU items = %lld", ages.lruItems);
}

Cached::~Cached() {
  Ages& ages = Ages::Get();
  Hold hold(ages.gTabletMtx);
  ages.ForgetLocked(this);
}

}  // namespace

struct TabletCache::Tablets {
  Cached* FindLocked(std::string_view key) {
    const auto* found = map.Lookup(key);
    return found && !(*found)->isStale ? found->get() : nullptr;
  }
  Cached* FindLocked(const TabletEntry& tablet) {
    Cached* const cached = FindLocked(tablet.startKey);
    return cached && cached->tablet->IsSameAs(tablet) ? cached : nullptr;
  }
  // Invalidates every entry with this tablet's fid, even if the tablet has grown or shrunk
  // meanwhile. A caller that still got the same fid would give up.
  bool Invalidate(const TabletEntry& tablet) {
    Hold hold(mtx);
    ++invalidations;
    bool wasValid = false;
    for (auto old = map.Find(tablet.startKey); map.Meets(old, tablet.startKey, tablet.endKey);
         ++old) {
      Cached& cached = *old->second.value;
      if (cached.tablet->fid == tablet.fid) wasValid |= !std::exchange(cached.isStale, true);
    }
    return wasValid;
  }

  std::mutex mtx;
  RangeMap<std::unique_ptr<Cached>> map;   // guarded by mtx
  std::atomic<uint64_t> invalidations{0};  // raised under mtx
};

namespace {

// Evicts the oldest unused tablet if the cache is full. But never `added`: nothing can have used
// that yet.
void UpdateLRU(const TabletRef& added) {
  Ages& ages = Ages::Get();
  std::unique_lock<std::mutex> lock(ages.gTabletMtx);
  if (ages.lruItems < TabletLRUlimit || ages.oldestFirst.empty()) return;
  for (int64_t n = ages.lruItems; n > 0; --n) {
    Cached* const oldest = ages.oldestFirst.Front();
    if (!oldest->used.exchange(false) && oldest->tablet != added) break;
    ages.oldestFirst.PushBack(oldest);
  }
  Cached* const victim = ages.oldestFirst.Front();
  const TabletRef tablet = victim->tablet;
  const std::shared_ptr<TabletCache::Tablets> owner = victim->owner.lock();
  GTRACE(Tabletcache, DEBUG,
         "TabletCache LRU threshold crossed items = %llu limit = %llu ..removing tablet "
         "%llu.%llu.%llu",
         ages.lruItems, TabletLRUlimit.load(), FID_ARGS(tablet->fid));
  ages.ForgetLocked(victim);
  lock.unlock();
  if (!owner) return;
  Hold hold(owner->mtx);
  owner->map.Remove(tablet->startKey, tablet->endKey);
}

// Adds a tablet that was looked up. `invalidations` is the count from before the look-up. If it has
// changed since, the tablet isn't kept: it may be the very one that was invalidated.
void Add(const std::shared_ptr<TabletCache::Tablets>& tablets, Inode* table,
         const TabletRef& tablet, std::optional<uint64_t> invalidations) {
  const std::string &start = tablet->startKey, &end = tablet->endKey;
  {
    Hold hold(tablets->mtx);
    if (invalidations && *invalidations != tablets->invalidations) return;
    if (tablets->FindLocked(*tablet)) return;
    auto& map = tablets->map;
    for (auto old = map.Find(start); map.Meets(old, start, end); old = map.Remove(old)) {
      const TabletEntry* const entry = old->second.value->tablet.get();
      GTRACE(Tabletcache, DEBUG, "TabletCache removing name %s %llu.%llu.%llu %p\n", table->name(),
             FID_ARGS(entry->fid), entry);
    }
    map.Insert(start, end, std::make_unique<Cached>(tablet, tablets));
  }
  GTRACE(Tabletcache, DEBUG, "TabletCache AddTablet tablename=%s, TE[%s,%s]", table->name(),
         Printable(start), Printable(end));
  UpdateLRU(tablet);
}

}  // namespace

TabletCache::TabletCache(Inode* table) : table_(table), tablets_(std::make_shared<Tablets>()) {}

TabletCache::~TabletCache() = default;

int TabletCache::GetTabletEntry(std::string_view key, TabletRef* tablet, bool isIncrBL,
                                SpaceUsage* usage) {
  const SlowOperation timer;
  TabletRef found = FindCached(key);
  const bool wasCached = found != nullptr;
  if (!wasCached) {
    GTRACE(Tabletcache, DEBUG, "TabletCache GetTablet MISS search table %s, key %s", table_->name(),
           Printable(key));
    auto fresh = std::make_shared<TabletEntry>();
    const uint64_t invalidations = tablets_->invalidations;
    if (const int err = LookupTabletRPC(table_, key, fresh.get(), isIncrBL)) return err;
    found = std::move(fresh);
    Add(tablets_, table_, found, invalidations);
  }
  *tablet = std::move(found);
  if (const int err = usage ? GetSpaceUsage(**tablet, wasCached, usage) : 0) return err;
  if (const uint64_t millis = timer.MillisIfSlow()) {
    GTRACE(Tabletcache, ERROR, "GetTableEntry for table %s took %lld ms", table_->name(), millis);
  }
  return 0;
}

// If the tablet isn't cached, the request first waits for the table's own server, which knows it.
// But if others pause for a tablet that held the key, the request will soon pause with them.
ServerName TabletCache::ServerOf(std::string_view key) {
  ClusterClient* const client = table_->iTab()->client();
  if (!client) return NoServer;
  Fid fid = table_->primaryFid();
  {
    Hold hold(tablets_->mtx);
    const BusyPlaces& places = client->cidCache_.busyPlaces();
    if (const auto* found = tablets_->map.Lookup(key)) {
      const Fid& known = (*found)->tablet->fid;
      if (!(*found)->isStale || places.NameOf(known.cid(), known.cinum())) fid = known;
    }
  }
  return ServerOfCid{client, fid.cid(), fid.cinum()}();
}

TabletRef TabletCache::FindCached(std::string_view key) {
  Hold hold(tablets_->mtx);
  Cached* const cached = tablets_->FindLocked(key);
  if (!cached) return nullptr;
  GTRACE(Tabletcache, DEBUG, "TabletCache GetTablet HIT VALID search table %s, key %s TE[%s,%s]",
         table_->name(), Printable(key), Printable(cached->tablet->startKey),
         Printable(cached->tablet->endKey));
  cached->used.store(true, std::memory_order_relaxed);
  return cached->tablet;
}

int TabletCache::GetSpaceUsage(const TabletEntry& tablet, bool wasCached, SpaceUsage* usage) {
  {
    Hold hold(tablets_->mtx);
    if (const Cached* cached = tablets_->FindLocked(tablet); cached && cached->HasFreshUsage()) {
      *usage = *cached->usage;
      return 0;
    }
  }
  const FidMsg fid = tablet.fid.ToMsg();
  TabletStatResponse reply;
  if (const int err = table_->iTab()->client()->TabletStat(&fid, &reply)) {
    GTRACE(Tabletcache, ERROR,
           "GetTabletEntrySpaceUsage for tablet fid %llu.%llu.%llu failed with error %lld\n",
           FID_ARGS(fid), err);
    GTRACE(
        Tabletcache, ERROR,
        "GetTabletEntry failed to %s space usage for tablet fid %llu.%llu.%llu with error %lld\n",
        wasCached ? "update" : "get", FID_ARGS(fid), err);
    return err;
  }
  *usage = reply.usage();
  UpdateTabletEntrySpaceUsage(tablet.startKey, *usage);
  return 0;
}

void TabletCache::AddTabletEntry(const TabletRef& tablet) {
  Add(tablets_, table_, tablet, std::nullopt);
}

void TabletCache::InvalidateTabletEntry(const TabletEntry& tablet) {
  table_->table().tabletMap().ClearTabletMap();
  if (!tablets_->Invalidate(tablet)) return;
  GTRACE(Tabletcache, DEBUG, "TabletCache invalidate name %s %llu.%llu.%llu %p\n", table_->name(),
         FID_ARGS(tablet.fid), &tablet);
}

// Pauses between the other two steps. If it forgot the tablet later, other threads would go on
// asking it. If it looked for the new one earlier, that one might have moved by the end of the
// pause.
TabletCache::Followed TabletCache::FollowTablet(int status, std::string_view key, TabletRef* tablet,
                                                RetryPace* pace) {
  const Fid asked = (*tablet)->fid;
  InvalidateTabletEntry(**tablet);
  BusyMark busyTablet(table_->table().client()->cidCache_.busyPlaces());
  if (pace) {
    busyTablet.Set(asked.cid(), asked.cinum());
    pace->Relocated();
    // Another thread may have looked it up meanwhile, at a server that didn't know of the move yet.
    InvalidateTabletEntry(**tablet);
  }
  if (const int err = GetTabletEntry(key, tablet)) return {.err = err};
  const bool isRefused = status == ESTALE && (*tablet)->fid == asked;
  return {.isFinal = isRefused && !(pace && busyTablet.GoesOn(pace->HasPatienceWith(asked)))};
}

int TabletCache::GetCachedTabletEntries(std::string_view startKey, bool needSpaceUsage,
                                        TabletLookupResponse* resp) {
  Hold hold(tablets_->mtx);
  while (const Cached* const cached = tablets_->FindLocked(startKey)) {
    const TabletEntry& tablet = *cached->tablet;
    TabletDesc* const desc = resp->add_desc();
    tablet.fid.CopyTo(desc->mutable_fid());
    if (!tablet.startKey.empty()) desc->set_startkey(tablet.startKey);
    if (needSpaceUsage && cached->usage) *desc->mutable_spaceusage() = *cached->usage;
    if (tablet.endKey.empty()) return 0;
    desc->set_endkey(tablet.endKey);
    startKey = tablet.endKey;
  }
  return -1;
}

void TabletCache::UpdateTabletEntrySpaceUsage(std::string_view key, const SpaceUsage& usage) {
  Hold hold(tablets_->mtx);
  Cached* const cached = tablets_->FindLocked(key);
  if (!cached || cached->HasFreshUsage()) return;
  cached->usage = usage;
  cached->usageTime = Clock::Get().SteadyMillis();
}

size_t TabletCache::Count() {
  Hold hold(tablets_->mtx);
  return tablets_->map.Count();
}

}  // namespace vorl::fs
