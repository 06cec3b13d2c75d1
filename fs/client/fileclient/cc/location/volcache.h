#pragma once

#include <compare>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

class CidCache;
namespace rada {
class ContainerRootLookupResponse;
}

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
  // What is asked for. The volume itself and its mirrors are different things.
  struct VolnameKey {
    std::string volname;
    bool wantMirror = false;
    std::string srcClusterName = {};  // that the link was copied from, if known

    auto operator<=>(const VolnameKey&) const = default;
  };

  // Leaves the first state once. Then it doesn't change any more.
  struct VolnameCacheEntry {
    enum { Asking, Known, Failed } state = Asking;
    uint32_t cid = 0;
    uint32_t addedTime = 0;  // in seconds
    std::condition_variable finished;

    bool Expired() const;
  };

  int ChooseCopy(VolLinkAttributeType vtype, const FidMsg* pfid, VolnameKey* key) const;
  uint32_t LookupOrCreate(const VolnameKey& key);
  void Finish(const VolnameKey& key, uint32_t cid);
  int AskForVolume(const VolnameKey& key, VolLinkAttributeType vtype, bool needZkInfo,
                   bool needRadaInfo, uint32_t* cid);
  uint32_t AddRootContainer(rada::ContainerRootLookupResponse* reply);

  CidCache* const cidCache_;

  std::mutex volnameMtx_;
  // Who waits for an entry keeps it, too. Guarded by volnameMtx_, with the entries.
  std::map<VolnameKey, std::shared_ptr<VolnameCacheEntry>> volnameTab_;
};

}  // namespace vorl::fs
