#pragma once

#include <array>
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

// Tells which container holds the root of a volume.
//
// Part of a CidCache. Any thread may use it. When several threads want the same volume, one asks
// the location service and the others wait for it.
class VolCache {
 public:
  explicit VolCache(CidCache* cidCache) : cidCache_(cidCache) {}

  // See CidCache.
  int GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                      const FidMsg* link, bool needZkInfo, bool needRadaInfo);
  void RemoveVolume(const char* volname);
  void RemoveVolumeEntryForCid(uint32_t cid);

 private:
  // What a caller asks for. The volume itself and its mirrors have different keys.
  struct VolnameKey {
    std::string volname;
    bool wantMirror = false;
    std::string srcClusterName = {};  // the cluster that the link was copied from, if known
    // The link's number and uniq. If another volume gets the name and is mounted in place of this
    // one, the mount is a new link. So the name is asked for again. In a snapshot, the link has
    // another container, and still leads to the same volume.
    std::array<uint32_t, 2> link = {};

    auto operator<=>(const VolnameKey&) const = default;
  };

  // The state changes once, from Asking to Known or Failed. After that the entry stays as it is.
  struct VolnameCacheEntry {
    enum { Asking, Known, Failed } state = Asking;
    uint32_t cid = 0;        // unless Known: what was known before
    uint32_t addedTime = 0;  // in seconds
    std::condition_variable finished;

    bool Expired() const;
  };

  int ChooseCopy(VolLinkAttributeType vtype, const FidMsg* link, VolnameKey* key) const;
  uint32_t LookupOrCreate(const VolnameKey& key);
  void Finish(const VolnameKey& key, uint32_t cid);
  int AskForVolume(const VolnameKey& key, VolLinkAttributeType vtype, bool needZkInfo,
                   bool needRadaInfo, uint32_t* cid);
  uint32_t AddRootContainer(const VolnameKey& key, rada::ContainerRootLookupResponse* reply);

  CidCache* const cidCache_;

  std::mutex volnameMtx_;
  // A thread that waits for an entry owns it, too, so the entry may leave the map meanwhile.
  // Guarded by volnameMtx_, with the entries.
  std::map<VolnameKey, std::shared_ptr<VolnameCacheEntry>> volnameTab_;
};

}  // namespace vorl::fs
