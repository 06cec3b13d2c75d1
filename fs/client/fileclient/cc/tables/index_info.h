#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/tables/cached_info.h"

namespace vorl::fs {

class TableReplicaDesc;
class TableReplicaListResponse;

// Caches the list of a table's secondary indexes, as the servers gave it to each user. The lists
// are cleared when the schema changes.
//
// Part of a TableState. Any thread may use it.
class IndexInfoCache {
 public:
  explicit IndexInfoCache(Inode* table);

  // False, with an empty reply, if no list is cached for this user.
  bool GetCachedIndexInfo(uid_t user, TableReplicaListResponse* reply);

  // Take this number before you ask the servers for a list, and pass it to UpdateIndexInfoCache().
  // If the cache has been cleared in between, the list isn't kept.
  uint64_t generation();
  void UpdateIndexInfoCache(uid_t user, const TableReplicaListResponse& reply, uint64_t generation);
  void ClearCachedIndexInfo();

  uint64_t bytes() const { return counted_.bytes(); }

 private:
  using Index = std::shared_ptr<const TableReplicaDesc>;

  void StoreLocked(uid_t user, const TableReplicaListResponse& reply);

  Inode* const table_;
  std::mutex mtx_;  // guards all below
  uint64_t generation_ = 0;
  std::map<uid_t, std::vector<Index>> userIdToIndexes_;
  std::map<uint32_t, Index> indexIdToInfo_;
  CountedBytes counted_;
};

}  // namespace vorl::fs
