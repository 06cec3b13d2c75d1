#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/location/cidcache_owner.h"
#include "fs/client/fileclient/cc/location/cidtable.h"
#include "fs/client/fileclient/cc/location/posixclient.h"
#include "fs/client/fileclient/cc/location/radaclient.h"
#include "fs/client/fileclient/cc/location/servertable.h"
#include "fs/client/fileclient/cc/location/snapmap.h"
#include "fs/client/fileclient/cc/location/volcache.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {

class CredentialsMsg;
class RpcBinding;
namespace rada {
class ClusterInfoResponse;
class ContainerInfo;
class ContainerLookupResponse;
class GetZkConnectStringResponse;
class VolumeContainersMapResponse;
}  // namespace rada

// Where things are in a cluster: which server holds a container, and what else
// the cluster's location service (RADA) knows.
//
// Part of a ClusterClient. Any thread may use it. Error codes are positive.
//
// Each topic has a class with a lock of its own, and no lock is held while a
// server is asked, or during a sleep.
class CidCache {
 public:
  // `clusterName` is empty if only an address is known.
  CidCache(CidCacheOwner* client, const std::string& clusterName)
      : client_(client),
        clusterName_(clusterName),
        servers_(clusterName),
        rada_(client, clusterName) {}
  CidCache(const CidCache&) = delete;
  CidCache& operator=(const CidCache&) = delete;

  // One of these comes first. This one asks the location service, whose servers
  // are given as address << 32 | port, for the root container of a volume.
  int Init(const char* rootVolName, int count, const uint64_t* radaIps, uint32_t* rootVolCid,
           bool dontCache);
  // Without a location service: all that is known is what callers add, and it
  // stays for good.
  void Init(uint32_t rootCid, uint32_t ip, uint16_t port, const char* hostname);

  // The servers of a container. A server is told by its number in this cache,
  // which stays its own; 0 is none.

  // Where to send a request: an update to the master, a read to a near replica.
  // Asks the location service if need be, and waits as long as the mount allows.
  // Null with `err` set if there is no server.
  RpcBinding* GetBinding(uint32_t cid, bool isUpdate, int* serverId, int* err);
  // All bindings of that server, one for each of its ports. The array is the same
  // for all containers of the server, and lives as long as the cache.
  RpcBinding* const* GetAllBindings(uint32_t cid, bool isUpdate, int* numBindings, int* err);
  // The same by what is cached, without a call or a wait. Null if no server is known, or if it
  // is down.
  RpcBinding* const* GetKnownBindings(uint32_t cid, bool isUpdate, int* numBindings);

  // A number that tells the server of a container from all others of the process, whoever
  // asks; never 0. By what is cached, without a call or a wait: a server that isn't known goes
  // by its container.
  uint64_t ServerOf(uint32_t cid, bool isUpdate);

  bool IsServerAlive(int serverIdx) const;
  // How many replicas of a container are worth a try, as far as they are known.
  // Of a snapshot's that is still to be looked up by itself, 1.
  int ValidNumFileServers(uint32_t cid);
  // Whether there may be no master that takes updates.
  bool IsSnapOrMirror(uint32_t cid);

  // What went wrong with a request, as `binding` and `serverId` came from
  // GetBinding.
  //
  // A read got no answer: the server counts as down.
  void RemoveServer(uint32_t cid, bool isUpdate, int serverId);
  // An update got no answer: the location service is to find another master. 0
  // once it has, or if the server is alive after all. `refused`: it did answer,
  // but not as the master, so if it is alive the location is out of date.
  int ReportNodeFailure(uint32_t cid, RpcBinding* binding, int serverId, bool refused = false);
  // The server doesn't have the container.
  void HandleEnodevForCid(uint32_t cid, RpcBinding* binding, bool isUpdate, int serverId);
  // The location is out of date.
  void RemoveEntryForCid(uint32_t cid);

  // Locations that somebody else has learnt. They answer a binding of the master
  // for an update, else of the first replica; null if there is none.
  RpcBinding* AddContainerInfo(uint32_t cid, const rada::ContainerInfo& cinfo, bool isUpdate,
                               bool isMirror, const char* srcClusterName, bool onMasterFailover);
  RpcBinding* AddEntryForCid(uint32_t cid, uint32_t ip, uint16_t port, const char* hostname,
                             bool isUpdate);
  RpcBinding* AddEntriesForCid(uint32_t cid, int numServers, const uint32_t* ip,
                               const uint16_t* port, bool isUpdate);
  // Keeps a location for good, or no longer. Too late for one that has expired.
  void setNoDelete(uint32_t cid, bool noDelete);

  // For callers that place work near the data. Both fail with a negative code;
  // each pointer may be null. `master` is the cache's own text, null if not known.
  int GetHostsPortsForCid(uint32_t cid, std::vector<std::string>* hostnames,
                          std::vector<uint16_t>* ports, const char** master, uint16_t* masterPort);
  // Each replica as lowest address << 32 | port.
  int GetIpPortsForCid(uint32_t cid, std::vector<uint64_t>* ipPorts);

  // Of several containers, straight from the location service.
  int getContainerInfo(const uint32_t* cidList, int cidLen, rada::ContainerLookupResponse* resp);

  // Snapshots and volumes.

  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
    snapMap_.AddSnapMapEntry(snapCid, rwCid);
  }
  uint32_t GetRWCid(uint32_t snapCid) { return snapMap_.GetRWCid(snapCid); }

  // The root container of a volume. `pfid` is the directory that holds the link
  // to it, null if there is none.
  int GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                      const FidMsg* pfid, bool needZkInfo = false, bool needRadaInfo = false) {
    return volCache_.GetCidForVolume(volname, vtype, volcid, pfid, needZkInfo, needRadaInfo);
  }
  void RemoveVolume(const char* volname) { volCache_.RemoveVolume(volname); }

  // Questions to the location service. Nothing of the answers is kept.

  int getClusterInfo(rada::ClusterInfoResponse* resp, bool diskUsageOnly);
  int getZkConnectInfo(rada::GetZkConnectStringResponse* resp);
  std::string getZkConnectString();  // empty if nobody knows
  // In bytes, of the cluster and of the volume that holds a file. Either pointer
  // may be null.
  int getDiskStatus(uint64_t* capacity, uint64_t* used);
  int GetDiskStatusForFid(const FidMsg* fid, uint64_t* capacity, uint64_t* used);
  // -ENOENT if the volume isn't mounted.
  int GetVolumeMountPoint(int volId, FidMsg* mntPnt, bool* isClusterRoot);
  int GetUserInfoFromRADA(const char* username, uid_t* uid, std::vector<gid_t>* gids,
                          std::string* encryptedImpersonationMsg);
  int DeleteSnapshot(int snapshotId, const CredentialsMsg& userCreds);
  int ListVolumeContainers(uint32_t nameCid, uint32_t startCid,
                           rada::VolumeContainersMapResponse* resp);

  // Clients that mount the file system. `fsId` 0 asks for a new one; `shutdown`
  // and `reregister` tell what the client has to do next.
  int RegisterPosixClient(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
                          bool registerAsNfs, int hbInterval) {
    return posixClient_.RegisterPosixClient(mntPath, posixClientType, fsId, shutdown, registerAsNfs,
                                            hbInterval);
  }
  int PosixClientHeartbeat(uint64_t fsId, bool* reregister, bool heartbeatAsNfs) {
    return posixClient_.PosixClientHeartbeat(fsId, reregister, heartbeatAsNfs);
  }

  // Whether requests are repeated without end.
  bool isHardMount() const { return rada_.isHardMount(); }
  void setHardMount(bool hard) { rada_.setHardMount(hard); }

  // For the classes of the single topics, and for tests.

  CidCacheOwner* client() { return client_; }
  const std::string& clusterName() const { return clusterName_; }
  RadaClient& rada() { return rada_; }
  PosixClient& posixClient() { return posixClient_; }
  bool dontCache() const { return dontCache_; }

  // Of a container's volume, if it is cached: whether it is a mirror, and of
  // which cluster's (empty if not known). False if nothing is known.
  bool LookupMirror(uint32_t cid, bool* isMirror, std::string* srcClusterName);

  // This client's path in the network, as the location service sees it. Empty
  // until known.
  std::string myTopology() const;
  void setMyTopology(const std::string& topology);
  bool myTopologyNeedsRefresh() const;

 private:
  // The container whose location counts: of a snapshot's, the one it was taken of.
  uint32_t LocatedBy(uint32_t cid);

  int FindServer(const char* function, uint32_t* locatedBy, bool isUpdate, int* err);
  int FindServerSlowly(const char* function, uint32_t cid, bool isUpdate, int* err);
  int GetServerIndex(const ContainerLocation& location, bool isUpdate) const;
  int ReviveServer(const ContainerLocation& location);

  int AllocateAndFillEntry(uint32_t cid, bool isUpdate, ContainerLocation* location,
                           bool* fresh = nullptr);
  int AskForContainer(uint32_t cid, bool isUpdate, ContainerLocation* location);
  ContainerLocation PopulateEntry(uint32_t cid, rada::ContainerInfo cinfo);
  // For log lines; 0 for row 0.
  uint64_t PeerOf(int row) const;

  CidCacheOwner* const client_;
  const std::string clusterName_;
  bool dontCache_ = true;  // of volume names; fixed by Init

  ServerTable servers_;
  CidTable cidTab_;
  RadaClient rada_;
  SnapMap snapMap_;
  VolCache volCache_{this};
  PosixClient posixClient_{this};

  mutable std::mutex topologyMtx_;
  std::string myTopology_;                // guarded by topologyMtx_
  uint32_t myTopologyLastRefreshed_ = 0;  // too
};

}  // namespace vorl::fs
