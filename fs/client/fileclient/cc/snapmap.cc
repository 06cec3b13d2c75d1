#include "fs/client/fileclient/cc/snapmap.h"

namespace vorl::fs {

void SnapMap::AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
  if (!isSnapShot(snapCid)) return;
  std::lock_guard<std::mutex> hold(snapCidMapMtx_);
  if (snapCidMap_.size() < snapMapSize) snapCidMap_.emplace(snapCid, rwCid);
}

uint32_t SnapMap::GetRWCid(uint32_t snapCid) {
  if (!isSnapShot(snapCid)) return 0;
  std::lock_guard<std::mutex> hold(snapCidMapMtx_);
  const auto found = snapCidMap_.find(snapCid);
  return found == snapCidMap_.end() ? 0 : found->second;
}

void SnapMap::RemoveSnapMapEntry(uint32_t snapCid) {
  if (!isSnapShot(snapCid)) return;
  std::lock_guard<std::mutex> hold(snapCidMapMtx_);
  snapCidMap_.erase(snapCid);
}

}  // namespace vorl::fs
