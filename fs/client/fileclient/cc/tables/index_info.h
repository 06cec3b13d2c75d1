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

// A table's secondary indexes, as each user was shown them under the present schema.
//
// Part of a TableState. Any thread may use it.
class IndexInfoCache {
 public:
  explicit IndexInfoCache(Inode* table);

  // False, with an empty reply, if this user has no list.
  bool GetCachedIndexInfo(uid_t user, TableReplicaListResponse* reply);

  // To be noted before a listing is asked for: one that a clearing has overtaken isn't kept.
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
