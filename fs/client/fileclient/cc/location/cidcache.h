#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/location/busy_places.h"
#include "fs/client/fileclient/cc/location/cidcache_owner.h"
#include "fs/client/fileclient/cc/location/cidtable.h"
#include "fs/client/fileclient/cc/location/posixclient.h"
#include "fs/client/fileclient/cc/location/radaclient.h"
#include "fs/client/fileclient/cc/location/server_name.h"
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

// What CidCache::AddContainerInfo() can be told besides the location itself.
struct LocationOptions {
  bool isUpdate = false;                 // answer a binding of the master, not of the first replica
  bool isMirror = false;                 // the container may belong to a mirror
  const char* srcClusterName = nullptr;  // the cluster that the mirror was copied from, if known
  bool onMasterFailover = false;         // for a while only the master is up to date
};

// Where things are in a cluster: which server holds a container, and what else
// the cluster's location service (RADA) knows.
//
// Part of a ClusterClient. Any thread may use it. Error codes are positive.
//
// Each topic has a class with a lock of its own, and no lock is held while a
// server is asked, or during a sleep.
class CidCache {
 public:
  // `clusterName` is empty if the caller knows only an address of the cluster.
  CidCache(CidCacheOwner* client, const std::string& clusterName)
      : client_(client),
        clusterName_(clusterName),
        servers_(clusterName),
        rada_(std::make_shared<RadaClient>(clusterName)) {}
  CidCache(const CidCache&) = delete;
  CidCache& operator=(const CidCache&) = delete;

  // Call one of the two Init functions before anything else. This Init is for a cluster with a
  // location service. `radaIps` has its servers, each as address << 32 | port. Asks them for the
  // root container of the volume `rootVolName`. `dontCache` turns off the cache of volume names.
  int Init(const char* rootVolName, int count, const uint64_t* radaIps, uint32_t* rootVolCid,
           bool dontCache);
  // This Init is for a cluster without a location service. The cache then knows only the containers
  // that its callers add, and they don't expire.
  void Init(uint32_t rootCid, uint32_t ip, uint16_t port, const char* hostname);

  // The servers of a container. Each server has a number in this cache, which no other server ever
  // gets. 0 means none.

  // Finds the server for a request, and answers its binding: the master for an update, a near
  // replica for a read. Asks the location service if need be, and waits as long as the mount
  // allows. Answers null, and sets `err`, if there is no server.
  RpcBinding* GetBinding(uint32_t cid, bool isUpdate, int* serverId, int* err);
  // Finds the server like GetBinding, but answers all of its bindings; none if there is no server.
  ServerBindings GetAllBindings(uint32_t cid, bool isUpdate, int* err);
  // Does the same as GetAllBindings with what is cached, without a call or a wait. Answers none if
  // no server is known, or if it is down.
  ServerBindings GetKnownBindings(uint32_t cid, bool isUpdate);

  // Answers the name of the container's server, never NoServer. All clients of the process get the
  // same name for a server, and another one for another server. Uses only what is cached, so it
  // makes no call and doesn't wait. If the server isn't known, or if the container is busy, answers
  // a name for the container. For the work of a tablet, set `cinum`: if only this tablet is busy,
  // it has a name, too.
  ServerName ServerOf(uint32_t cid, bool isUpdate, uint32_t cinum = 0);
  BusyPlaces& busyPlaces() { return busyPlaces_; }

  bool IsServerAlive(int serverIdx) const;
  // How many replicas of a container are worth a try, by what is cached. Answers 1 for a snapshot's
  // container if neither its location nor its original is known: the next request will look it up.
  int ValidNumFileServers(uint32_t cid);
  // Call this when a read in a hurry (impatience.h) has waited for the server in vain.
  void MarkSlow(int serverId) { servers_[serverId].markSlow(); }
  bool IsSlow(int serverId) const { return servers_[serverId].isSlow(); }
  // Whether the next read of the container goes to a server that isn't marked as slow. Also true if
  // no server is known.
  bool HasQuickServer(uint32_t cid);
  // Whether the container belongs to a snapshot or a mirror. There may be no master then that takes
  // updates.
  bool IsSnapOrMirror(uint32_t cid);

  // With these functions callers report what went wrong with a request. `binding` and `serverId`
  // are those that GetBinding gave for it.
  //
  // Call this if a read got no answer. The server then counts as down.
  void RemoveServer(uint32_t cid, bool isUpdate, int serverId);
  // Call this if an update got no answer: the location service has to find another master. Answers
  // 0 if the update is worth another try after a pause: the server may be alive after all, or the
  // location service may still be choosing. Set `refused` if the server did answer, but not as the
  // master. If it is alive then, the cached location is out of date and is removed.
  int ReportNodeFailure(uint32_t cid, RpcBinding* binding, int serverId, bool refused = false);
  // Call this if the server answered that it doesn't have the container.
  void HandleEnodevForCid(uint32_t cid, RpcBinding* binding, bool isUpdate, int serverId);
  // Call this if the cached location is out of date: removes it.
  void RemoveEntryForCid(uint32_t cid);
  // Call this if the cached location may be out of date, and callers come again and again. Removes
  // the location only if it is some seconds old, and answers whether it has done so.
  bool ForgetOldLocation(uint32_t cid);

  // These store locations that the caller has learnt elsewhere, such as from a server's reply. They
  // answer a binding of the master if `isUpdate` is set, else of the first replica; null if there
  // is none.
  RpcBinding* AddContainerInfo(uint32_t cid, const rada::ContainerInfo& cinfo,
                               const LocationOptions& options = {});
  RpcBinding* AddEntryForCid(uint32_t cid, uint32_t ip, uint16_t port, const char* hostname,
                             bool isUpdate);
  RpcBinding* AddEntriesForCid(uint32_t cid, int numServers, const uint32_t* ip,
                               const uint16_t* port, bool isUpdate);
  // Pins a location, so that it doesn't expire and isn't removed after a failure; or ends that. A
  // location that has expired already isn't pinned, but removed.
  void setNoDelete(uint32_t cid, bool noDelete);

  // For callers that place work near the data. Both answer 0 or a negative error code.
  //
  // Answers the names and ports of the replicas' servers and of the master. Each pointer may be
  // null. `master` gets a text that the cache owns, or null if the master isn't known.
  int GetHostsPortsForCid(uint32_t cid, std::vector<std::string>* hostnames,
                          std::vector<uint16_t>* ports, const char** master, uint16_t* masterPort);
  // Answers each replica's server as its lowest address << 32 | port.
  int GetIpPortsForCid(uint32_t cid, std::vector<uint64_t>* ipPorts);

  // Asks the location service for several containers at once. The answer isn't cached.
  int getContainerInfo(const uint32_t* cidList, int cidLen, rada::ContainerLookupResponse* resp);
  // Asks the location service for the container's master, whatever is cached. Answers the binding
  // that GetBinding would give for it, or null if there is none.
  RpcBinding* AskForMaster(uint32_t cid);

  // Snapshots and volumes.

  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
    snapMap_.AddSnapMapEntry(snapCid, rwCid);
  }
  uint32_t GetRWCid(uint32_t snapCid) { return snapMap_.GetRWCid(snapCid); }

  // Finds the root container of a volume. `link` is the volume link that leads there, or null if
  // there is none.
  int GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                      const FidMsg* link, bool needZkInfo = false, bool needRadaInfo = false) {
    return volCache_.GetCidForVolume(volname, vtype, volcid, link, needZkInfo, needRadaInfo);
  }
  void RemoveVolume(const char* volname) { volCache_.RemoveVolume(volname); }
  // Whether this thread has last asked the location service for this container, and the answer was
  // that there is none.
  bool IsGone(uint32_t cid) const { return cid && gone_.cache == this && gone_.cid == cid; }

  // Questions to the location service. Nothing of the answers is kept.

  int getClusterInfo(rada::ClusterInfoResponse* resp, bool diskUsageOnly);
  int getZkConnectInfo(rada::GetZkConnectStringResponse* resp);
  std::string getZkConnectString();  // empty if no server tells it
  // Sizes in bytes: getDiskStatus tells those of the cluster, GetDiskStatusForFid those of the
  // volume that holds a file. `capacity` and `used` may be null.
  int getDiskStatus(uint64_t* capacity, uint64_t* used);
  int GetDiskStatusForFid(const FidMsg* fid, uint64_t* capacity, uint64_t* used);
  // Answers -ENOENT if the volume isn't mounted.
  int GetVolumeMountPoint(int volId, FidMsg* mntPnt, bool* isClusterRoot);
  int GetUserInfoFromRADA(const char* username, uid_t* uid, std::vector<gid_t>* gids,
                          std::string* encryptedImpersonationMsg);
  int DeleteSnapshot(int snapshotId, const CredentialsMsg& userCreds);
  int ListVolumeContainers(uint32_t nameCid, uint32_t startCid,
                           rada::VolumeContainersMapResponse* resp);

  // For clients that mount the file system: they register, and then send heartbeats. If `fsId` is
  // 0, the client gets an id. `shutdown` and `reregister` tell what the client has to do next.
  int RegisterPosixClient(const char* mntPath, int posixClientType, uint64_t* fsId, bool* shutdown,
                          bool registerAsNfs, int hbInterval) {
    return posixClient_.RegisterPosixClient(mntPath, posixClientType, fsId, shutdown, registerAsNfs,
                                            hbInterval);
  }
  int PosixClientHeartbeat(uint64_t fsId, bool* reregister, bool heartbeatAsNfs) {
    return posixClient_.PosixClientHeartbeat(fsId, reregister, heartbeatAsNfs);
  }

  // Whether requests are repeated without end.
  bool isHardMount() const { return rada_->isHardMount(); }
  void setHardMount(bool hard) { rada_->setHardMount(hard); }

  // For the classes that this one consists of, and for tests.

  CidCacheOwner* client() { return client_; }
  const std::string& clusterName() const { return clusterName_; }
  RadaClient& rada() { return *rada_; }
  PosixClient& posixClient() { return posixClient_; }
  bool dontCache() const { return dontCache_; }

  // Tells whether a container belongs to a mirror, and from which cluster that was copied (empty if
  // not known). Answers false, and sets nothing, if the container isn't cached.
  bool LookupMirror(uint32_t cid, bool* isMirror, std::string* srcClusterName);

  // This client's path in the network, as the location service sees it. Empty
  // until known.
  std::string myTopology() const;
  void setMyTopology(const std::string& topology);
  bool myTopologyNeedsRefresh() const;

 private:
  // Answers the container whose location to use: for a snapshot's container the one that it was
  // taken of, if that is known, else `cid` itself.
  uint32_t LocatedBy(uint32_t cid);

  int FindServer(const char* function, uint32_t* locatedBy, bool isUpdate, int* err);
  int FindServerSlowly(const char* function, uint32_t wanted, bool isUpdate, int* err);
  int Locate(uint32_t cid, bool isUpdate, ContainerLocation* location);
  bool IsTimeToAskAgain(uint32_t cid);
  int GetServerIndex(const ContainerLocation& location, bool isUpdate) const;
  int ReviveServer(const ContainerLocation& location);

  int AllocateAndFillEntry(uint32_t cid, bool isUpdate, ContainerLocation* location);
  int AskForContainer(uint32_t cid, bool isUpdate, ContainerLocation* location);
  // The log hears once that a container has no master, and once that it is served again.
  void TellIfServed(uint32_t cid, bool isServed);
  // Call this if calls for the container fail by now, for example because it was removed.
  void ForgetUnserved(uint32_t cid);
  ContainerLocation PopulateEntry(uint32_t cid, rada::ContainerInfo cinfo);
  // The server's lowest address << 32 | port; 0 for row 0.
  uint64_t PeerOf(int row) const;

  CidCacheOwner* const client_;
  const std::string clusterName_;
  bool dontCache_ = true;  // whether volume names aren't cached; set by Init only

  ServerTable servers_;
  CidTable cidTab_;
  const std::shared_ptr<RadaClient> rada_;
  SnapMap snapMap_;
  BusyPlaces busyPlaces_;
  VolCache volCache_{this};
  struct Gone {
    const CidCache* cache;
    uint32_t cid;
  };
  static constinit thread_local Gone gone_;
  PosixClient posixClient_{this};

  mutable std::mutex topologyMtx_;
  std::string myTopology_;                // guarded by topologyMtx_
  uint32_t myTopologyLastRefreshed_ = 0;  // guarded by topologyMtx_

  std::mutex unservedMtx_;
  // The containers that the log has said to have no master; guarded by unservedMtx_.
  std::set<uint32_t> unserved_;
};

}  // namespace vorl::fs
