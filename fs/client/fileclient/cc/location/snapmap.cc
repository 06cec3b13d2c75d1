#include "fs/client/fileclient/cc/location/snapmap.h"

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationSnapmap;

}  // namespace

void SnapMap::AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
  if (!isSnapShot(snapCid)) return;
  GTRACE(Cidcache, DEBUG, "AddSnapMapEntry(): snapCid = %d is a snapCid, rwCid = %d", snapCid,
         rwCid);
  bool isNew;
  size_t snapMapCount;
  {
    std::lock_guard<std::mutex> hold(snapCidMapMtx_);
    if (snapCidMap_.size() == snapMapSize) return;
    isNew = snapCidMap_.try_emplace(snapCid, rwCid).second;
    snapMapCount = snapCidMap_.size();
  }
  if (!isNew) {
    GTRACE(Cidcache, DEBUG, "AddSnapMapEntry(): snapCid = %d, rwCid = %d, entry exists", snapCid,
           rwCid);
    return;
  }
  GTRACE(Cidcache, DEBUG, "AddSnapMapEntry(): snapCid = %d, rwCid = %d, map added", snapCid, rwCid);
  GTRACE(Cidcache, DEBUG, "AddSnapMapEntry(): snapMapCount = %d", snapMapCount);
}

uint32_t SnapMap::GetRWCid(uint32_t snapCid) {
  if (!isSnapShot(snapCid)) return 0;
  GTRACE(Cidcache, DEBUG, "GetRWCid(): snapCid = %d is a snapCid", snapCid);
  uint32_t rwCid = 0;
  {
    std::lock_guard<std::mutex> hold(snapCidMapMtx_);
    const auto found = snapCidMap_.find(snapCid);
    if (found != snapCidMap_.end()) rwCid = found->second;
  }
  if (rwCid != 0) {
    GTRACE(Cidcache, DEBUG, "GetRWCid(): found rwCid = %d for the snapCid = %d, in the cache",
           rwCid, snapCid);
  } else {
    GTRACE(Cidcache, DEBUG, "GetRWCid(): didn't find rwCid = %d for the snapCid = %d, in the cache",
           0, snapCid);
  }
  return rwCid;
}

void SnapMap::RemoveSnapMapEntry(uint32_t snapCid) {
  if (!isSnapShot(snapCid)) return;
  GTRACE(Cidcache, DEBUG, "RemoveSnapMapEntry(): snapCid = %d is a snapCid", snapCid);
  std::lock_guard<std::mutex> hold(snapCidMapMtx_);
  snapCidMap_.erase(snapCid);
}

}  // namespace vorl::fs
