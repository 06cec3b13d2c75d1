/*
 * Keeps the descriptions of a table's indexes, as one list for each user whose entries share a
 * single copy of each index. A caller that finds no list has to read generation() before it
 * fetches one, and hands both to UpdateIndexInfoCache. One mutex guards the lists, the shared
 * copies and the generation.
 */
#include "fs/client/fileclient/cc/tables/index_info.h"

#include <cerrno>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesIndexInfo;
// Added to the message size of each index when memory is counted: a description of 200 bytes
// counts as 264.
constexpr uint64_t BytesBesideAnIndex = 64;

using Hold = std::lock_guard<std::mutex>;

}  // namespace

IndexInfoCache::IndexInfoCache(Inode* table) : table_(table), counted_(table->iTab()) {}

bool IndexInfoCache::GetCachedIndexInfo(uid_t user, TableReplicaListResponse* reply) {
  const Fid& fid = table_->primaryFid();
  GTRACE(Inode, DEBUG, "GetCachedIndexInfo for fid %llu.%llu.%llu", FID_ARGS(fid));
  reply->Clear();
  reply->set_status(0);
  Hold hold(mtx_);
  const auto list = userIdToIndexes_.find(user);
  if (list == userIdToIndexes_.end()) {
    GTRACE(Inode, DEBUG, "No cached index info found for user %u and fid %llu.%llu.%llu", user,
           FID_ARGS(fid));
    return false;
  }
  GTRACE(Inode, DEBUG, "Found %d index entries in the cache for user %u", list->second.size(),
         user);
  // An empty list is a hit too: the user is known to see no indexes.
  for (const Index& index : list->second) *reply->add_replicas() = *index;
  return true;
}

uint64_t IndexInfoCache::generation() {
  Hold hold(mtx_);
  return generation_;
}

void IndexInfoCache::UpdateIndexInfoCache(uid_t user, const TableReplicaListResponse& reply,
                                          uint64_t generation) {
  const Fid& fid = table_->primaryFid();
  GTRACE(Inode, DEBUG,
         "UpdateIndexInfoCache - caching %d index entries for user %u and fid %llu.%llu.%llu",
         reply.replicas_size(), user, FID_ARGS(fid));
  const bool full = TableCacheCheckMax(table_);
  if (full) {
    GTRACE(Inode, ERROR,
           "UpdateIndexInfoCache for fid %llu.%llu.%lluTable Cache Info already at maximum",
           FID_ARGS(fid));
    GTRACE(Inode, ERROR,
           "Unable to cache index information - error %d for user %u and fid %llu.%llu.%llu",
           ENOMEM, user, FID_ARGS(fid));
  }
  {
    Hold hold(mtx_);
    // The old list goes even if the new one cannot be stored, so the next lookup misses instead of
    // finding outdated entries.
    userIdToIndexes_.erase(user);
    // If the caller read generation 3 and a clearing has made it 4, the reply may be older than
    // the clearing and is dropped.
    if (!full && generation == generation_) StoreLocked(user, reply);
  }
  CheckAndReleaseCacheMemory(table_->iTab());
}

void IndexInfoCache::StoreLocked(uid_t user, const TableReplicaListResponse& reply) {
  std::vector<Index> list;  // goes into the cache only once it is complete
  for (const TableReplicaDesc& replica : reply.replicas()) {
    if (!replica.has_siinfo()) continue;
    Index& index = indexIdToInfo_[replica.idx()];
    // The first description of an index serves all users until the cache is cleared, and is
    // counted once.
    if (!index) {
      index = std::make_shared<const TableReplicaDesc>(replica);
      counted_.Set(counted_.bytes() + replica.ByteSizeLong() + BytesBesideAnIndex);
    }
    list.push_back(index);
  }
  GTRACE(Inode, DEBUG, "%d index entries cached for user %u and fid %llu.%llu.%llu", list.size(),
         user, FID_ARGS(table_->primaryFid()));
  userIdToIndexes_[user] = std::move(list);
}

void IndexInfoCache::ClearCachedIndexInfo() {
  GTRACE(Inode, DEBUG, "ClearCachedIndexInfo for fid %llu.%llu.%llu",
         FID_ARGS(table_->primaryFid()));
  Hold hold(mtx_);
  // Makes lists that are being fetched right now unfit for storing.
  ++generation_;
  userIdToIndexes_.clear();
  indexIdToInfo_.clear();
  counted_.Set(0);
}

}  // namespace vorl::fs
