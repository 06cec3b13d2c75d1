#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

// Which read-write container a snapshot's container was taken from: where the
// one is, the other is too.
//
// Part of a CidCache. Any thread may use it. Ids that can't be a snapshot's are
// left alone by all of these.
class SnapMap {
 public:
  static constexpr size_t snapMapSize = 131072;

  static bool isSnapShot(uint32_t cid) {
    const VorlClusterDefaults& defaults = VorlClusterDefaults::default_instance();
    return cid > defaults.snapcontainermin() && cid < defaults.snapcontainermax();
  }

  // Keeps what it knows already. Once full, it learns nothing more.
  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid);
  // 0 if not known.
  uint32_t GetRWCid(uint32_t snapCid);
  void RemoveSnapMapEntry(uint32_t snapCid);

 private:
  std::mutex snapCidMapMtx_;
  std::unordered_map<uint32_t, uint32_t> snapCidMap_;  // guarded by snapCidMapMtx_
};

}  // namespace vorl::fs
