#pragma once

#include <cstdint>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

class CidCache;

// Which container holds the root of a volume.
//
// Part of a CidCache. Any thread may use it. When several want the same volume,
// one asks the location service and the others wait for it.
class VolCache {
 public:
  explicit VolCache(CidCache* cidCache) : cidCache_(cidCache) {}

  // See CidCache.
  int GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                      const FidMsg* pfid, bool needZkInfo, bool needRadaInfo);
  void RemoveVolume(const char* volname);
  void RemoveVolumeEntryForCid(uint32_t cid);

 private:
  CidCache* const cidCache_;
};

}  // namespace vorl::fs
