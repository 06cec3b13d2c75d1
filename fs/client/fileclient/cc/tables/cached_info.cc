#include "fs/client/fileclient/cc/tables/cached_info.h"

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesCachedInfo;

// Answers how many bytes it has freed.
uint64_t ClearCachedInfo(TableState& table) {
  const uint64_t bytes = table.tabletMap().bytes() + table.indexInfo().bytes();
  if (bytes == 0) return 0;
  GTRACE(Inode, DEBUG, "Clearing table cache info for inode %p freeing memory %u bytes",
         table.inode(), bytes);
  table.indexInfo().ClearCachedIndexInfo();
  table.tabletMap().ClearTabletMap();
  return bytes;
}

}  // namespace

void CountedBytes::Set(uint64_t bytes) {
  const uint64_t before = bytes_.exchange(bytes);
  if (bytes == before) return;
  const uint64_t total = itab_->tableCachedInfoSize_ += bytes - before;
  GTRACE(Inode, DEBUG, "%s tableCachedInfoSize_ by %u bytes to %u bytes",
         bytes > before ? "Increased" : "Decreased",
         bytes > before ? bytes - before : before - bytes, total);
}

bool TableCacheCheckMax(Inode* table) {
  InodeTab* const itab = table->iTab();
  const bool full = itab->tableCachedInfoSize_ > TABLE_CACHE_MAX_SIZE;
  if (full) itab->ForEachUnusedTable([](TableState& other) { return ClearCachedInfo(other) == 0; });
  GTRACE(Inode, DEBUG, "TableCacheCheckMax returning %d for %llu.%llu.%llu", full,
         FID_ARGS(table->primaryFid()));
  return full;
}

void CheckAndReleaseCacheMemory(InodeTab* itab) {
  const auto tooMuch = [itab] { return itab->tableCachedInfoSize_ > TABLE_CACHE_MAX_LRU_SIZE; };
  int ejected = 0;
  uint64_t freed = 0;
  if (tooMuch()) {
    itab->ForEachUnusedTable([&](TableState& table) {
      const uint64_t bytes = ClearCachedInfo(table);
      ejected += bytes > 0;
      freed += bytes;
      return tooMuch();
    });
  }
  GTRACE(Inode, DEBUG, "tableCachedInfoSize_ is %u bytes, inodes ejected %d, memFreed = %u",
         itab->tableCachedInfoSize_.load(), ejected, freed);
}

}  // namespace vorl::fs
