#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

// Tells which read-write container a snapshot's container was taken from. Both lie on the same
// servers.
//
// Part of a CidCache. Any thread may use it. All functions ignore ids that can't be a snapshot's.
class SnapMap {
 public:
  static constexpr size_t snapMapSize = 131072;

  static bool isSnapShot(uint32_t cid) {
    const VorlClusterDefaults& defaults = VorlClusterDefaults::default_instance();
    return cid > defaults.snapcontainermin() && cid < defaults.snapcontainermax();
  }

  // Does nothing if `snapCid` is known already, or if the map is full.
  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid);
  // Answers 0 if the container isn't known.
  uint32_t GetRWCid(uint32_t snapCid);
  void RemoveSnapMapEntry(uint32_t snapCid);

 private:
  std::mutex snapCidMapMtx_;
  std::unordered_map<uint32_t, uint32_t> snapCidMap_;  // guarded by snapCidMapMtx_
};

}  // namespace vorl::fs
