#include "fs/client/fileclient/cc/tables/tablet_map.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tables/tablet_lookup.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesTabletMap;

}  // namespace

// Each tablet ends where the next begins; the first begins with the empty key.
struct PrefetchedTabletMap::Map {
  struct FullTabletMapEntry {
    std::string startKey;
    Fid tabletFid;
  };

  void Add(const TabletDesc& desc) {
    // Tablets that were merged between two pages come once more, as one.
    while (!tablets.empty() && tablets.back().startKey >= desc.startkey()) tablets.pop_back();
    tablets.push_back({desc.startkey(), desc.fid()});
    bytes += desc.fid().ByteSizeLong() + desc.startkey().size();
  }

  void FillFromCache(std::string_view startKey, std::string_view endKey,
                     TabletLookupResponse* resp) const {
    auto tablet = std::partition_point(tablets.begin() + 1, tablets.end(),
                                       [&](const auto& t) { return t.startKey <= startKey; });
    for (--tablet; tablet != tablets.end(); ++tablet) {
      if (!endKey.empty() && tablet->startKey > endKey) break;
      TabletDesc* const desc = resp->add_desc();
      tablet->tabletFid.CopyTo(desc->mutable_fid());
      desc->set_startkey(tablet->startKey);
      desc->set_endkey(tablet + 1 == tablets.end() ? "" : tablet[1].startKey);
    }
    resp->set_status(0);
    resp->set_numtotaltablets(tablets.size());
    resp->set_version(version);
  }

  std::vector<FullTabletMapEntry> tablets;
  // The version of the first page. A later page may be newer than the tablets on the first one.
  uint64_t version = 0;
  uint64_t bytes = 0;
};

PrefetchedTabletMap::PrefetchedTabletMap(Inode* table) : table_(table), counted_(table->iTab()) {}

int PrefetchedTabletMap::GetFullTabletMap(std::string_view startKey, std::string_view endKey,
                                          TabletLookupResponse* resp) {
  const Fid& fid = table_->primaryFid();
  GTRACE(Inode, DEBUG, "GetFullTabletMap for fid %llu.%llu.%llu", FID_ARGS(fid));
  resp->Clear();
  std::unique_lock<std::mutex> lock(mtx_);
  if (fetching_) {
    WriteQueue::BlockingScope blocking;
    prefetchCv_.wait(lock, [this] { return !fetching_; });
  }
  std::shared_ptr<const Map> map = map_;
  if (map && Clock::Get().SteadyMillis() - lastUpdateTime_ <= TABLET_MAP_TTL_MILLIS) {
    lock.unlock();
    GTRACE(Inode, DEBUG, "Found cached tablet map for fid %llu.%llu.%llu", FID_ARGS(fid));
    map->FillFromCache(startKey, endKey, resp);
    return 0;
  }

  fetching_ = true;
  clearedMeanwhile_ = false;
  lock.unlock();
  const int err = CodeOf([&] { return Fetch(&map); });
  lock.lock();
  // If the map was cleared during the fetch, the reason for that may be newer than the first page.
  // So the new map isn't kept.
  SetLocked(err || clearedMeanwhile_ ? nullptr : map);
  lastUpdateTime_ = Clock::Get().SteadyMillis();
  fetching_ = false;
  prefetchCv_.notify_all();
  lock.unlock();

  if (err) {
    GTRACE(Inode, ERROR, "GetFullTabletMap failed for fid %llu.%llu.%llu, error = %lld",
           FID_ARGS(fid), err);
  } else {
    GTRACE(Inode, DEBUG,
           "Cached tablet map with %u entries and version %u for fid %llu.%llu.%llu at %llu ms",
           map->tablets.size(), map->version, FID_ARGS(fid), Clock::Get().WallMillis());
    map->FillFromCache(startKey, endKey, resp);
  }
  CheckAndReleaseCacheMemory(table_->iTab());
  return err;
}

// Fetches the map. `*map` is the old one or null, and stays if its version is still the latest.
int PrefetchedTabletMap::Fetch(std::shared_ptr<const Map>* map) {
  const Fid& fid = table_->primaryFid();
  if (TableCacheCheckMax(table_)) {
    GTRACE(Inode, ERROR,
           "GetFullTabletMap for fid %llu.%llu.%lluTable Cache Info already at maximum",
           FID_ARGS(fid));
    return ENOMEM;
  }
  GTRACE(Inode, DEBUG, "Sending RPC to fetch tablet map for fid %llu.%llu.%llu", FID_ARGS(fid));
  const auto fresh = std::make_shared<Map>();
  const int err = ForEachTabletPage(table_, [&](const TabletLookupResponse& page) {
    if (fresh->tablets.empty()) {
      fresh->version = page.version();
      if (*map && (*map)->version == fresh->version) return false;
    }
    for (const TabletDesc& desc : page.desc()) fresh->Add(desc);
    return true;
  });
  if (err) return err;
  if (fresh->tablets.empty()) {
    GTRACE(Inode, DEBUG,
           "Cached tablet map is already at the latest version %u for table fid %llu.%llu.%llu",
           fresh->version, FID_ARGS(fid));
  } else {
    *map = fresh;
  }
  return 0;
}

void PrefetchedTabletMap::ClearTabletMap() {
  GTRACE(Inode, DEBUG, "PrefetchedTabletMap::ClearTabletMap for fid %llu.%llu.%llu",
         FID_ARGS(table_->primaryFid()));
  std::lock_guard<std::mutex> hold(mtx_);
  clearedMeanwhile_ = true;
  SetLocked(nullptr);
}

void PrefetchedTabletMap::ClearIfOlderThan(std::optional<uint64_t> version) {
  std::lock_guard<std::mutex> hold(mtx_);
  if (!map_ || (version && map_->version >= *version)) return;
  GTRACE(Client, DEBUG,
         "Discarding cached tablet map of version %u as server returned version %u for table fid = "
         "%llu.%llu.%llu",
         map_->version, version.value_or(-1), FID_ARGS(table_->primaryFid()));
  SetLocked(nullptr);
}

void PrefetchedTabletMap::SetLocked(std::shared_ptr<const Map> map) {
  counted_.Set(map ? map->bytes : 0);
  map_ = std::move(map);
}

}  // namespace vorl::fs
