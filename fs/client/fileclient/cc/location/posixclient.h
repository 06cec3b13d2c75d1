#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/location/heartbeatstats.h"
#include "fs/client/fileclient/cc/location/networkdevices.h"

namespace vorl::fs {

class CidCache;
class NfsMonitor;
namespace rada {
class FileServerRegisterRequest;
class FileServerRegisterResponse;
}  // namespace rada

// Registers a client with the location service if that client mounts the file system for the
// processes of its host. Also carries out the commands that the location service sends in its
// replies.
//
// Part of a CidCache. Only one thread at a time may use it.
class PosixClient {
 public:
  explicit PosixClient(CidCache* cidCache);
  ~PosixClient();
  PosixClient(const PosixClient&) = delete;
  PosixClient& operator=(const PosixClient&) = delete;

  // See CidCache.
  int RegisterPosixClient(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
                          bool registerAsNfs, int hbInterval);
  int PosixClientHeartbeat(uint64_t fsId, bool* reregister, bool heartbeatAsNfs);

  // For tests.
  NfsMonitor& nfsMonitor() { return *nfsMonitor_; }
  std::function<std::vector<NetworkLink>()> readNetworkLinks_ = ReadNetworkLinks;

 private:
  int Register(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
               bool registerAsNfs, int hbInterval);
  int SendRegistration(const rada::FileServerRegisterRequest& request, const char* mntPath,
                       rada::FileServerRegisterResponse* reply);
  bool ChangeInDeviceInfo();
  int GiveUpAddresses();
  int SendHeartbeat(uint64_t fsId, bool heartbeatAsNfs, bool* reregister);

  CidCache* const cidCache_;
  const std::unique_ptr<NfsMonitor> nfsMonitor_;
  HeartbeatStats stats_;
  std::vector<NetworkDevice> devices_;  // those that the location service knows of
  int numHeartBeats_ = 0;
};

}  // namespace vorl::fs
