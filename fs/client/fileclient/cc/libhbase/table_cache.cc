#include "fs/client/fileclient/cc/libhbase/table_cache.h"

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/libhbase/thread_pool.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseTableCache;

int64_t Now() {
  return Clock::Get().WallMillis();
}

}  // namespace

CachedTable VoduZOTableCache::Find(std::string_view path) {
  const auto found = lookupMap.find(path);
  if (found == lookupMap.end()) return {};
  VoduZOTableInode* const entry = found->second;
  const int64_t left = entry->expireTime - Now();
  if (left < 0) {
    expireInode(entry);
    return {};
  }
  entry->isDue = left < int64_t{250} * getTableOpenThresholdSec();  // a quarter of its time
  if (entry->refCount++ == 0) {
    GTRACE(LibHdfsApi, DEBUG, "getVorlTableInode: Moving from unrefedList to refed List");
    refList.splice(refList.begin(), unrefList, entry->place);
  }
  GTRACE(LibHdfsApi, DEBUG, "getVorlTableInode: ref: %llu", entry->refCount.load());
  return CachedTable(entry);
}

CachedTable VoduZOTableCache::Add(std::shared_ptr<VoduZOConnectionHandle> owner,
                                  std::string_view path, Inode* inode) {
  List added;
  VoduZOTableInode& entry = added.emplace_front(std::move(owner), path, inode,
                                                Now() + int64_t{1000} * getTableOpenThresholdSec());
  lookupMap.emplace(entry.name, &entry);
  entry.place = added.begin();
  refList.splice(refList.begin(), added);
  GTRACE(LibHdfsApi, DEBUG, "getVorlTableInode: OpenTable %s", path);
  return CachedTable(&entry);
}

void VoduZOTableCache::Release(VoduZOTableInode* entry) {
  const uint64_t left = --entry->refCount;
  GTRACE(LibHdfsApi, DEBUG, "releaseVorlTableInode: unRef Inode %s, count %d", entry->name, left);
  if (left > 0) return;
  if (entry->isExpired) return expiredList.splice(expiredList.begin(), refList, entry->place);
  GTRACE(LibHdfsApi, DEBUG, "Moving Inode %s to unrefList", entry->name);
  unrefList.splice(unrefList.begin(), refList, entry->place);
  if (entry->expireTime < Now()) expireInode(entry);
}

CachedTable VoduZOTableCache::NextRefed(const CachedTable& table) {
  const auto next = table ? std::next(table->place) : refList.begin();
  if (next == refList.end()) return {};
  ++next->refCount;
  return CachedTable(&*next);
}

void VoduZOTableCache::expireInode(VoduZOTableInode* entry) {
  if (std::exchange(entry->isExpired, true)) return;
  GTRACE(LibHdfsApi, DEBUG, "expireInode: expiring Inode for %s", entry->name);
  lookupMap.erase(entry->name);
  if (entry->refCount == 0) expiredList.splice(expiredList.begin(), unrefList, entry->place);
}

void VoduZOTableCache::expireTable(std::string_view path) {
  if (const auto found = lookupMap.find(path); found != lookupMap.end()) expireInode(found->second);
}

void VoduZOTableCache::ExpireAll() {
  while (!lookupMap.empty()) expireInode(lookupMap.begin()->second);
}

std::vector<PathCheck> VoduZOTableCache::PathChecks() const {
  std::vector<PathCheck> checks;
  const int64_t now = Now();
  for (const auto& [path, entry] : lookupMap) {
    if (entry->expireTime >= now) {
      checks.push_back({entry->name, entry->inode->primaryFid(), entry->isDue});
    }
  }
  return checks;
}

bool VoduZOTableCache::ExpireReplaced(const PathCheck& check) {
  const auto found = lookupMap.find(check.path);
  if (found == lookupMap.end() || found->second->inode->primaryFid() != check.table) return false;
  expireInode(found->second);
  return true;
}

bool VoduZOTableCache::shouldCleanupUnrefedInodes() const {
  const uint32_t bound = getMaxThreadPoolQueueSize();
  return bound != 0 && lookupMap.size() > bound && !unrefList.empty();
}

bool VoduZOTableCache::shouldCleanupExcessInodes() const {
  return !expiredList.empty() || shouldCleanupUnrefedInodes();
}

VoduZOTableCache::List VoduZOTableCache::getOverflowInodes() {
  List overflow;
  while (shouldCleanupUnrefedInodes()) {
    const VoduZOTableInode& oldest = unrefList.back();
    GTRACE(LibHdfsApi, DEBUG, "Removing Inode %s from Unrefed List", oldest.name);
    lookupMap.erase(oldest.name);
    overflow.splice(overflow.begin(), unrefList, oldest.place);
  }
  for (const VoduZOTableInode& entry : expiredList) {
    GTRACE(LibHdfsApi, DEBUG, "Removing Inode %s from Expired List", entry.name);
  }
  overflow.splice(overflow.begin(), expiredList);
  return overflow;
}

}  // namespace vorl::fs
