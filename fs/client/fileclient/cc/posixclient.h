#pragma once

#include <cstdint>

namespace vorl::fs {

class CidCache;

// Makes a client that mounts the file system for its host's processes known to
// the location service, and carries out what that asks for in return.
//
// Part of a CidCache. One thread at a time.
class PosixClient {
 public:
  explicit PosixClient(CidCache* cidCache) : cidCache_(cidCache) {}

  // See CidCache.
  int RegisterPosixClient(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
                          bool registerAsNfs, int hbInterval);
  int PosixClientHeartbeat(uint64_t fsId, bool* reregister, bool heartbeatAsNfs);

  uint16_t nfsMonPort_ = 9995;

 private:
  CidCache* const cidCache_;
};

}  // namespace vorl::fs
