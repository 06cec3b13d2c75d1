#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "fs/client/fileclient/cc/tables/cached_info.h"

namespace vorl::fs {

class TabletLookupResponse;

// All tablets of a table, for code that lists them or estimates a scan. One thread fetches them
// while others wait for it, and they are good for TABLET_MAP_TTL_MILLIS.
//
// Part of a TableState. Any thread may use it.
class PrefetchedTabletMap {
 public:
  explicit PrefetchedTabletMap(Inode* table);

  // Gives the tablets that cover [startKey, endKey]. An empty `endKey` is the end of the table.
  // Answers ENOMEM while the client has cached too much.
  int GetFullTabletMap(std::string_view startKey, std::string_view endKey,
                       TabletLookupResponse* resp);

  void ClearTabletMap();
  // Call this with the version of a server's map, or with std::nullopt if the server says that it
  // has no map. Clears the cached map if it is older, or if the server has none.
  void ClearIfOlderThan(std::optional<uint64_t> version);

  uint64_t bytes() const { return counted_.bytes(); }

 private:
  struct Map;

  int Fetch(std::shared_ptr<const Map>* map);
  void SetLocked(std::shared_ptr<const Map> map);

  Inode* const table_;
  std::mutex mtx_;  // guards all below
  std::condition_variable prefetchCv_;
  bool fetching_ = false;
  bool clearedMeanwhile_ = false;
  std::shared_ptr<const Map> map_;
  uint64_t lastUpdateTime_ = 0;  // steady ms
  CountedBytes counted_;
};

}  // namespace vorl::fs
